import type { CapturePoint } from '../../rules/diagnostics/registry.ts';
import { Refusal } from '../../rules/refusal.ts';
import { captureOperationFailure } from './capture.ts';

/**
 * A refusal that has been recorded at its capture point. For operations in which each check names its own point and
 * none carries an operation id; other refusals are recorded by their route's failure policy.
 */
export function rejection(point: CapturePoint, ...reason: ConstructorParameters<typeof Refusal>): Refusal {
  const refusal = new Refusal(...reason);
  captureOperationFailure({ capture_point: point, outcome: 'not_applied', facts: refusal.diagnosis.facts });
  return refusal;
}
