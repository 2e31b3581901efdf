import { appendCashDrawerPulse } from '../../print/escpos/encoder.ts';
import type { ZReportSnapshot } from '../../print/layouts/z-snapshot.ts';
import type { PrintWarning } from '../../print/text/warnings.ts';
import { nativePaper, type PaperOptions, paperFor } from '../paper.ts';
import type { PrintDispatchResult } from '../results.ts';
import type { PrintTarget } from '../targets.ts';
import { buildZReportBody, buildZReportSections } from '../z-report-lines.ts';
import { type Printout, runJob, sendOrHandBack } from './job.ts';
import { rasterizeIfEnabled } from './raster-fallback.ts';

/** Always opens the drawer, which is about to be counted. */
export function printZReport(
  z: ZReportSnapshot,
  signal?: AbortSignal,
  targetPrinter?: PrintTarget,
): Promise<PrintDispatchResult> {
  return runJob('[Printer] Z-report dispatch failed:', { targetPrinter, signal }, async (printer) => {
    const { data, warnings } = await printoutOf(z, {
      ...paperFor(printer, { arabicShaping: false }),
      cutMode: 'full',
    });
    return sendOrHandBack(printer, { data: appendCashDrawerPulse(data), warnings }, signal);
  });
}

async function printoutOf(z: ZReportSnapshot, paper: PaperOptions): Promise<Printout> {
  const warnings: PrintWarning[] = [];
  const native = { data: buildZReportBody(z, undefined, nativePaper(paper), warnings), warnings };
  const layOut = () => {
    const { sections, rasterGroups } = buildZReportSections(z, undefined, paper);
    return { lines: sections, rasterGroups };
  };
  return rasterizeIfEnabled('z-report', native, layOut, paper);
}
