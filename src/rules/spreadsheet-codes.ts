/**
 * Codes of digits that a spreadsheet program took for numbers and wrote back in another form: 0012 becomes 12, and
 * 4006400001234 becomes 4.0064E+12.
 */

const WRITTEN_NUMBER = /^(?:0|[1-9]\d*)(?:[.,]\d+)?(E\+\d+)?$/i;
const READ_AS_NUMBER = /^\d+(?:\.\d+)?(?:E\+?\d+)?$/i;

/** Spreadsheets keep 15 digits of a number. Beside an exponent they may show fewer, depending on the cell's format. */
const KEPT_DIGITS = 15;
const DIGITS_BESIDE_EXPONENT = [3, 6, KEPT_DIGITS];
/** Some round a longer number, and others write zeros for the rest. */
const LOST_DIGITS = /(?<=^0*[1-9]\d{14})\d+$/;

/** Which of the codes became this cell. Undefined when none did, or when it may have been more than one. */
export function findOriginalCode(cell: string, codes: readonly string[]): string | undefined {
  const number = WRITTEN_NUMBER.exec(cell);
  if (!number) return undefined;
  const value = Number(cell.replace(',', '.'));
  const precisions = number[1] ? DIGITS_BESIDE_EXPONENT : [KEPT_DIGITS];
  const isWritten = (code: string) => precisions.some((digits) => Number(Number(code).toPrecision(digits)) === value);
  const matches = codes.filter(
    (code) => READ_AS_NUMBER.test(code) && (isWritten(code) || isWritten(code.replace(LOST_DIGITS, toZeros))),
  );
  return matches.length === 1 ? matches[0] : undefined;
}

function toZeros(digits: string): string {
  return '0'.repeat(digits.length);
}

/** Whether digits were lost, so that no new code can be read from the cell. */
export function isInExponentForm(cell: string): boolean {
  return WRITTEN_NUMBER.exec(cell)?.[1] !== undefined;
}
