import { appendCashDrawerPulse } from '../../print/escpos/encoder.ts';
import { resolvePrinterContext } from '../../print/escpos/profiles.ts';
import type { ZReportSnapshot } from '../../print/layouts/z-snapshot.ts';
import type { PrintWarning } from '../../print/text/warnings.ts';
import type { PrintDispatchResult } from '../results.ts';
import type { PrintTarget } from '../targets.ts';
import { buildZReportBody } from '../z-report-lines.ts';
import { runJob, sendOrHandBack } from './job.ts';

/** Always opens the drawer, which is about to be counted. */
export function printZReport(
  z: ZReportSnapshot,
  signal?: AbortSignal,
  targetPrinter?: PrintTarget,
): Promise<PrintDispatchResult> {
  return runJob('[Printer] Z-report dispatch failed:', { targetPrinter, signal }, (printer) => {
    const warnings: PrintWarning[] = [];
    const body = buildZReportBody(z, undefined, resolvePrinterContext(printer, false), warnings);
    return sendOrHandBack(printer, { data: appendCashDrawerPulse(body), warnings }, signal);
  });
}
