/** Gives a failed job a code, a class and a reference, and tells the diagnostics, which never learn the detail. */
import { correlationId } from '../../platform/correlated-error.ts';
import { hasFinancialPrintWarning } from '../../print/text/warnings.ts';
import { Refusal } from '../../rules/refusal.ts';
import { captureOperationFailure } from '../../shop/diagnostics/capture.ts';
import { classifyPrintFailure } from '../failure-classes.ts';
import type { PrintDispatchResult } from '../results.ts';
import { getPrinterConfig } from '../targets.ts';

/** The words of the answer when the job gave none. */
const FALLBACK_MESSAGES = {
  receipt: 'Print failed. Check printer connection and settings.',
  kot: 'KOT print failed. Check printer connection.',
  delivery_slip: 'Delivery slip print failed. Check printer connection.',
  payment_ticket: 'Payment ticket print failed. Check printer connection.',
} as const;

type PrintKind = keyof typeof FALLBACK_MESSAGES;

/** Records the failure, and gives the refusal with which a request for the print is answered. */
export function reportPrintFailure(kind: PrintKind, result: PrintDispatchResult): Refusal {
  const { detail, warnings = [], failureClass = classifyPrintFailure(detail) } = result;
  const stage = kind === 'receipt' && hasFinancialPrintWarning(warnings) ? 'prepare' : 'dispatch';
  const correlation_id = correlationId();
  if (kind !== 'payment_ticket') {
    captureOperationFailure({
      capture_point: `hb.backend.printer.${kind}.${failureClass === 'timeout' ? 'timeout' : 'queue'}`,
      outcome: stage === 'prepare' ? 'not_applied' : 'unknown',
      correlation_id,
      facts: { connection_type: defaultConnectionType(), failure_class: failureClass, kind },
    });
  }
  return new Refusal(502, detail || FALLBACK_MESSAGES[kind], {
    detail,
    failure_class: failureClass,
    code: `print.${kind}.failed`,
    correlation_id,
    stage,
    ...(kind === 'receipt' && { warnings }),
  });
}

/** Of the default print target, which need not be the printer that failed. */
function defaultConnectionType(): string {
  try {
    return getPrinterConfig()?.connection_type ?? 'unknown';
  } catch {
    return 'unknown';
  }
}
