/** A receipt for the screen. It needs neither a printer nor the raster surface. */
import { escPosToText } from '../../print/escpos/preview.ts';
import { rasterCapabilityEnabled } from '../../print/raster/bands.ts';
import { displayCellWidth } from '../../print/text/display-cells.ts';
import { stripTokens } from '../../print/text/tokens.ts';
import { type PaperOptions, paperFor } from '../paper.ts';
import { getPrinterConfig, PREVIEW_PRINTER } from '../targets.ts';
import { type Layout, renderNatively } from './raster-fallback.ts';
import { type Receipt, receiptLayout } from './receipt.ts';

const PREVIEW_CONTROL_LINE_RE = /^\s*\{(?:INIT|CUT|FEED|RAW_BYTES:[^}]*)\}\s*$/;

export function previewReceipt(receipt: Receipt) {
  const printer = getPrinterConfig() ?? PREVIEW_PRINTER;
  const paper = paperFor(printer, receipt);
  const layOut = receiptLayout(receipt);
  const native = renderNatively(layOut, paper);
  const printsImages = native.warnings.length > 0 && rasterCapabilityEnabled(paper.capabilities);
  const { text, warnings } = printsImages
    ? previewReceiptText(layOut, paper)
    : { text: escPosToText(native.data), warnings: native.warnings };
  return {
    columns: paper.columns,
    printer: { id: printer.id, name: printer.name },
    text,
    escpos_base64: native.data.toString('base64'),
    warnings,
  };
}

/** Shows also the lines that will print as images, and so drops the warnings about them. */
function previewReceiptText(layOut: Layout, paper: PaperOptions) {
  const { lines, warnings, columns = paper.columns } = layOut(paper);
  const shown = lines
    .filter((line) => !PREVIEW_CONTROL_LINE_RE.test(line))
    .map((line) => {
      const plain = stripTokens(line);
      const margin = line.includes('{CENTER}') ? Math.floor((columns - displayCellWidth(plain)) / 2) : 0;
      return ' '.repeat(Math.max(0, margin)) + plain;
    });
  const shownKeys = new Set(shown.map(lineKey).filter(Boolean));
  return { text: shown.join('\n'), warnings: warnings.filter(({ text }) => !shownKeys.has(lineKey(text))) };
}

/** Digits and letters beyond ASCII, since a warning may spell in ASCII the currency sign that the preview keeps. */
function lineKey(text: string): string {
  return text.replace(/[^\p{L}\p{N}]|[A-Za-z]/gu, '');
}
