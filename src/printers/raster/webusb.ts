/** Raster bytes for a till that drives its own USB printer. The desktop bridge has checked the documents and options. */
import type { PrintDocument } from '../../print/documents/bill-document.ts';
import type { KotDocument } from '../../print/documents/kitchen-ticket.ts';
import { renderBillDocumentToClassicLines } from '../../print/layouts/classic-receipt.ts';
import { renderBillDocumentToCompactLines } from '../../print/layouts/compact-receipt.ts';
import { renderKotDocumentToLines } from '../../print/layouts/kitchen-ticket.ts';
import { encodeSheet, type Sheet } from '../../print/layouts/sheet.ts';
import { rasterCapabilityEnabled } from '../../print/raster/bands.ts';
import { hasFinancialPrintWarning, makeFinancialPrintRefusalMessage } from '../../print/text/warnings.ts';
import { rasterizeIfEnabled } from '../jobs/raster-fallback.ts';
import { languageOfNames, nativePaper, type PaperOptions, paperFor } from '../paper.ts';
import type { RasterizedDocument } from './raster-pass.ts';

export interface WebUsbTicketOptions {
  /** From 32 to 48. */
  columns: number;
  language: string;
  locale: string;
  timezone?: string;
  useUnicode: boolean;
  arabicShaping: boolean;
}

export interface WebUsbBillOptions extends WebUsbTicketOptions {
  currency: string;
  currencySymbol: string;
  trimDecimals: boolean;
}

export type WebUsbRasterResult = ({ ok: true } & RasterizedDocument) | { ok: false; error: string };

export function rasterizePrintDocumentForWebUsb(
  document: PrintDocument,
  template: 'classic' | 'compact',
  profileId: string,
  options: WebUsbBillOptions,
): Promise<WebUsbRasterResult> {
  const layOut = template === 'compact' ? renderBillDocumentToCompactLines : renderBillDocumentToClassicLines;
  return rasterize('receipt', profileId, options, (paper) => {
    const preserveCurrencySymbol = paper.capabilities.raster.enabled;
    return layOut(document, { ...options, ...paper, preserveCurrencySymbol, maskCustomerPhone: false });
  });
}

export function rasterizeKotDocumentForWebUsb(
  document: KotDocument,
  profileId: string,
  options: WebUsbTicketOptions,
): Promise<WebUsbRasterResult> {
  return rasterize('kot', profileId, options, (paper) => renderKotDocumentToLines(document, { ...options, ...paper }));
}

async function rasterize(
  kind: 'receipt' | 'kot',
  profileId: string,
  options: WebUsbTicketOptions,
  layOut: (paper: PaperOptions) => Sheet,
): Promise<WebUsbRasterResult> {
  const language = languageOfNames(options.language, options.locale);
  const paper = paperFor({ profileId, paper_width: `cols-${options.columns}` }, options, language);
  if (!rasterCapabilityEnabled(paper.capabilities)) {
    return { ok: false, error: 'Raster output is not enabled for this printer profile' };
  }
  const textAlone = nativePaper(paper);
  const result = await rasterizeIfEnabled(kind, encodeSheet(layOut(textAlone), textAlone), layOut, paper);
  if (hasFinancialPrintWarning(result.warnings)) {
    return { ok: false, error: makeFinancialPrintRefusalMessage(result.warnings) };
  }
  return { ok: true, ...result };
}
