import { log } from '../../platform/log.ts';
import { type FailureReport, serializeOperationFailure } from '../../rules/diagnostics/operation-failure.ts';

/** Records a failed operation. Never throws: diagnostics must not change a business answer. */
export function captureOperationFailure(report: FailureReport): void {
  const record = serializeOperationFailure(report);
  if (record) log.debug('[Diagnostics]', record.capture_point, record.outcome);
}
