/** A receipt for the screen. It needs neither a connected printer nor the raster surface. */
import {
  GENERIC_THERMAL_CAPABILITIES,
  isThermalTextRepresentable,
  normalizeThermalText,
} from '../../print/escpos/capabilities.ts';
import { escPosToText } from '../../print/escpos/preview.ts';
import { rasterCapabilityEnabled } from '../../print/raster/bands.ts';
import { displayCellWidth } from '../../print/text/display-cells.ts';
import { stripTokens } from '../../print/text/tokens.ts';
import type { PrintTarget } from '../targets.ts';
import { type PreparedReceipt, prepareReceipt, type Receipt, receiptDocumentLines } from './receipt.ts';

const PREVIEW_CONTROL_LINE_RE = /^\s*\{(?:INIT|CUT|FEED|RAW_BYTES:[^}]*)\}\s*$/;

export function previewReceipt(receipt: Receipt, printer: PrintTarget) {
  const prepared = prepareReceipt(receipt, printer);
  const preview = previewReceiptText(prepared, receipt);
  return {
    columns: prepared.paper.columns,
    printer: { id: printer.id, name: printer.name },
    text: preview?.text ?? escPosToText(prepared.data),
    escpos_base64: prepared.data.toString('base64'),
    warnings: (preview ?? prepared).warnings,
  };
}

/** A preview that includes the lines which will print as images, without their warnings. Undefined if none will. */
function previewReceiptText({ paper }: PreparedReceipt, receipt: Receipt) {
  if (!rasterCapabilityEnabled(paper.capabilities)) return undefined;
  const { lines, warnings, columns = paper.columns } = receiptDocumentLines(receipt, paper);
  if (lines.every((line) => isThermalTextRepresentable(stripTokens(line), paper.capabilities))) return undefined;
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

/** Leaves out what may be ASCII in a warning, as "EUR" for "€" and "Mueller" for "Müller", unless nothing else is left. */
function lineKey(text: string): string {
  const keyOf = (written: string) => written.replace(/[^\p{L}\p{N}]|[A-Za-z]/gu, '');
  return keyOf(normalizeThermalText(text, GENERIC_THERMAL_CAPABILITIES)) || keyOf(text) || text.trim();
}
