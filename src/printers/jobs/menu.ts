import { renderMenuViaDocument } from '../../print/layouts/menu.ts';
import type { MenuDocument } from '../../print/layouts/menu-document.ts';
import { rasterCapabilityEnabled } from '../../print/raster/bands.ts';
import { paperFor } from '../paper.ts';
import { rasterizeDocumentLines } from '../raster/raster-pass.ts';
import { failure, type PrintDispatchResult } from '../results.ts';
import { type JobOptions, runJob, sendOrHandBack } from './job.ts';

/** A price list with a line missing would mislead, so any warning refuses it. */
export function printMenuDocument(
  menu: MenuDocument,
  language: string,
  options: JobOptions,
): Promise<PrintDispatchResult> {
  return runJob('[Printer] Menu print failed:', options, async (printer) => {
    const paper = paperFor(printer);
    const sheet = renderMenuViaDocument(menu, { ...paper, language });
    const raster = rasterCapabilityEnabled(paper.capabilities)
      ? await rasterizeDocumentLines(sheet, paper, 'menu')
      : undefined;
    const { data, warnings } = raster ?? sheet;
    if (raster?.rasterFailed) return { ...failure('Menu raster rendering failed'), warnings };
    if (warnings.length > 0) return { ...failure('Menu text is not supported by the selected printer'), warnings };
    return sendOrHandBack(printer, { data, warnings }, options.signal);
  });
}
