import { doubleHeight, doubleWidth, rawBytesOf, stripTokens } from './tokens.ts';

export const PRINTER_TEXT_SIZES = ['normal', 'large', 'extra_large'] as const;
export type PrinterTextSize = (typeof PRINTER_TEXT_SIZES)[number];

/** These must stay at the head of a line, or it is no longer centred. */
const LEADING_MARKERS = /^(?:\{(?:STORE_NAME|FINANCIAL|CENTER)\})*/;

export function normalizePrinterTextSize(value: unknown): PrinterTextSize {
  return PRINTER_TEXT_SIZES.find((size) => size === value) ?? 'normal';
}

export function layoutColumnsForTextSize(physicalColumns: number, size: PrinterTextSize): number {
  return size === 'extra_large' ? Math.max(1, Math.floor(physicalColumns / 2)) : physicalColumns;
}

export function physicalColumnsForTextSize(layoutColumns: number, size: PrinterTextSize): number {
  return size === 'extra_large' ? layoutColumns * 2 : layoutColumns;
}

/** Idempotent, so a line may pass both the raster pass and the encoder. Enlarged text never prints in Font B. */
export function applyTextSizeToLine(line: string, size: PrinterTextSize): string {
  if (size === 'normal' || rawBytesOf(line) !== null || !stripTokens(line).trim()) return line;
  const fontA = line.replace(/\{\/?FONT_B\}/g, '');
  const markers = LEADING_MARKERS.exec(fontA)?.[0] ?? '';
  const rest = fontA.slice(markers.length);
  const wide = size === 'extra_large' && !rest.includes('{DOUBLE_WIDTH}') ? doubleWidth(rest) : rest;
  return markers + (rest.includes('{DOUBLE_HEIGHT}') ? wide : doubleHeight(wide));
}

export function applyTextSizeToLines(lines: readonly string[], size: PrinterTextSize): readonly string[] {
  return size === 'normal' ? lines : lines.map((line) => applyTextSizeToLine(line, size));
}
