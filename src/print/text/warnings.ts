export interface PrintWarning {
  /** The kind of row, such as "financial row" or "store name". */
  field: string;
  text: string;
  message: string;
  /** "financial" means that a money row did not print, and the job must be refused. Template fallbacks have no kind. */
  kind?: 'financial' | 'line';
}

const isFinancial = (warning: PrintWarning) => warning.kind === 'financial';

export function hasFinancialPrintWarning(warnings: readonly PrintWarning[]): boolean {
  return warnings.some(isFinancial);
}

export function makeFinancialPrintRefusalMessage(warnings: readonly PrintWarning[]): string {
  const financial = warnings.filter(isFinancial);
  const row = financial.find(({ text }) => text.trim());
  const rasterFailure = financial.find(({ message }) => message.startsWith('Raster rendering failed'));
  const rowPart = row ? `: ${row.text.trim().replace(/(?<!\s)\s*\n\s*/g, ' / ')}` : '';
  const cause = rasterFailure
    ? `The printer cannot print these characters as text, and printing them as an image failed (${rasterFailure.message}).`
    : 'The printer cannot print these characters as text, and no image fallback is available on this print path.';
  return `Receipt not printed: a financial row contains unsupported printer text${rowPart}. ${cause} Nothing was printed, so no amount is missing. Try again, or use system/browser printing.`;
}
