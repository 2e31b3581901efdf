import { renderMenuViaDocument } from '../../print/layouts/menu.ts';
import type { MenuDocument } from '../../print/layouts/menu-document.ts';
import { nativePaper, type PaperOptions, paperFor } from '../paper.ts';
import { failure, type PrintDispatchResult } from '../results.ts';
import { type JobOptions, runJob, sendOrHandBack } from './job.ts';
import { rasterizeIfEnabled } from './raster-fallback.ts';

/** A price list with a line missing would mislead, so any warning refuses it. */
export function printMenuDocument(
  menu: MenuDocument,
  language: string,
  options: JobOptions,
): Promise<PrintDispatchResult> {
  return runJob('[Printer] Menu print failed:', options, async (printer) => {
    const paper = paperFor(printer);
    const layOut = (paper: PaperOptions) => renderMenuViaDocument(menu, { ...paper, language });
    const printout = await rasterizeIfEnabled('menu', layOut(nativePaper(paper)), layOut, paper);
    const { warnings, rasterFailed } = printout;
    if (warnings.length > 0) {
      const reason = rasterFailed
        ? 'Menu raster rendering failed'
        : 'Menu text is not supported by the selected printer';
      return { ...failure(reason), warnings };
    }
    return sendOrHandBack(printer, printout, options.signal);
  });
}
