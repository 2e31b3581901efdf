/** Adds a correlation id to each job, and a code and a class to a failure. Diagnostics get these, never the detail. */
import { correlationId } from '../../platform/correlated-error.ts';
import { hasFinancialPrintWarning } from '../../print/text/warnings.ts';
import { captureOperationFailure } from '../../shop/diagnostics/capture.ts';
import { classifyPrintFailure, extractPlatformErrorCode } from '../failure-classes.ts';
import type { PrintDispatchResult } from '../results.ts';
import { getPrinterConfig } from '../targets.ts';
import { printPaymentTicket } from './payment-ticket.ts';
import { printReceipt } from './receipt.ts';
import { printDeliverySlip, printKOT } from './tickets.ts';

type PrintKind = 'receipt' | 'kot' | 'delivery_slip' | 'payment_ticket';

export interface DetailedPrintResult extends PrintDispatchResult {
  correlationId: string;
  /** "prepare" when a receipt was refused before anything was sent. */
  stage: 'prepare' | 'dispatch';
  code?: `print.${PrintKind}.failed`;
}

export const printReceiptDetailed = detailed('receipt', printReceipt);
export const printKOTDetailed = detailed('kot', printKOT);
export const printDeliverySlipDetailed = detailed('delivery_slip', printDeliverySlip);
export const printPaymentTicketDetailed = detailed('payment_ticket', printPaymentTicket);

function detailed<Args extends unknown[], Result extends PrintDispatchResult>(
  kind: PrintKind,
  job: (...args: Args) => Promise<Result>,
) {
  return async (...args: Args): Promise<Result & DetailedPrintResult> => {
    // Read first: once the job has waited for a printer, the database may be closed for maintenance.
    const connectionType = defaultConnectionType();
    const result = { ...(await job(...args)), correlationId: correlationId() };
    if (result.ok) return { ...result, stage: 'dispatch' };

    const { detail, warnings = [] } = result;
    const failed: Result & DetailedPrintResult = {
      ...result,
      stage: kind === 'receipt' && hasFinancialPrintWarning(warnings) ? 'prepare' : 'dispatch',
      code: `print.${kind}.failed`,
      failureClass: result.failureClass ?? classifyPrintFailure(detail),
      platformErrorCode: result.platformErrorCode ?? extractPlatformErrorCode(detail),
    };
    reportPrintFailure(kind, failed, connectionType);
    return failed;
  };
}

/** Payment tickets have no capture point. */
function reportPrintFailure(kind: PrintKind, result: DetailedPrintResult, connection_type: string): void {
  if (kind === 'payment_ticket') return;
  const { failureClass = 'unknown', stage } = result;
  captureOperationFailure({
    capture_point: `hb.backend.printer.${kind}.${failureClass === 'timeout' ? 'timeout' : 'queue'}`,
    outcome: stage === 'prepare' ? 'not_applied' : 'unknown',
    correlation_id: result.correlationId,
    facts: { connection_type, failure_class: failureClass, kind },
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
