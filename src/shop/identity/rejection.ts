import type { CapturePoint } from '../../rules/diagnostics/registry.ts';
import { Refusal } from '../../rules/refusal.ts';
import { captureOperationFailure } from '../diagnostics/capture.ts';

/**
 * A refusal that has been recorded at its capture point. Refusals about staff and permissions are recorded here and not
 * by their routes, because each names its own point and none carries an operation id.
 */
export function rejection(point: CapturePoint, ...reason: ConstructorParameters<typeof Refusal>): Refusal {
  const refusal = new Refusal(...reason);
  captureOperationFailure({ capture_point: point, outcome: 'not_applied', facts: refusal.diagnosis.facts });
  return refusal;
}
