const NAMED_WIDTHS = new Map([
  ['58mm', 32],
  ['58mm-36', 36],
  ['80mm-42', 42],
]);

/** The columns that a configured paper width fixes. Plain "80mm" fixes none: there it depends on the print head. */
export function columnsForPaperWidth(paperWidth: unknown): number | null {
  if (typeof paperWidth !== 'string') return null;
  const columns = Number(/^cols-(\d\d)$/.exec(paperWidth)?.[1]);
  return columns >= 32 && columns <= 48 ? columns : (NAMED_WIDTHS.get(paperWidth) ?? null);
}

/** The width of the given columns of Font A, whose characters take 12 dots, in the whole bytes that an image is sent in. */
export function dotsForColumns(columns: number): number {
  return Math.floor((columns * 12) / 8) * 8;
}

/** 42 is what Font A holds on a 512-dot head, the narrower of the two kinds of 80 mm printer. */
function columnsForReceiptPaperSize(millimetres: number): number {
  return millimetres === 58 ? 32 : 42;
}

/** Exported for the screens, whose own print path knows no printer profile. */
export function columnsForConfiguredPrinter(paperWidth: unknown, millimetres: number): number {
  return columnsForPaperWidth(paperWidth) ?? columnsForReceiptPaperSize(millimetres);
}
