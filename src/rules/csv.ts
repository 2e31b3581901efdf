/** Writes every CSV line of the system, and holds the encoding that lets a menu file come back unchanged. */

export type CsvField = string | number | null | undefined;

export const MIREL_CSV_ENCODING_COLUMN = 'mirel_csv_encoding';
export const MIREL_CSV_ENCODING_QUOTE_V1 = 'quote-v1';

/** At the start of a file, it tells spreadsheet programs that the text is UTF-8, so that names survive. */
export const BYTE_ORDER_MARK = '\uFEFF';

/** What a spreadsheet program would take for a formula. */
export const FORMULA_TRIGGER_PREFIX = /^\s*[=+\-@]/;
const QUOTE_V1_ADDED_APOSTROPHE = /^'(?:'|\s*[=+\-@])/;

/**
 * In much of the world spreadsheet programs split a line at its semicolons, and then also at the line breaks in a quoted
 * cell. So what follows one of these in a text is guarded like a cell of its own. Quotes do not disarm a formula there.
 */
const BREAK_BEFORE_FORMULA = /[;\r\n](?=(?:[^\S\r\n]|")*[=+\-@])/g;
const QUOTE_V1_APOSTROPHE_AFTER_BREAK = /([;\r\n])'(?='|(?:[^\S\r\n]|")*[=+\-@])/g;

/** One line without its terminator. A text that looks like a formula gets an apostrophe; a number never does. */
export function toCsvRow(fields: readonly CsvField[]): string {
  return fields.map(toCell).join(',');
}

function toCell(field: CsvField): string {
  if (field === null || field === undefined) return '';
  if (typeof field === 'number') return plainDecimal(field);
  const text = guardFormulas(field);
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

function guardFormulas(text: string): string {
  // Few texts have a break, and testing for one is quicker than replacing nothing.
  const guarded = /[;\r\n]/.test(text) ? text.replace(BREAK_BEFORE_FORMULA, "$&'") : text;
  return FORMULA_TRIGGER_PREFIX.test(text) ? `'${guarded}` : guarded;
}

/** The number's shortest exact text, with the exponent of a very small or very large one written out. */
function plainDecimal(value: number): string {
  const [, sign, first, rest = '', power] = /^(-?)(\d)(?:\.(\d+))?e([+-]\d+)$/.exec(String(value)) ?? [];
  if (power === undefined) return String(value);
  const exponent = Number(power);
  return exponent < 0
    ? `${sign}0.${'0'.repeat(-exponent - 1)}${first}${rest}`
    : `${sign}${first}${rest.padEnd(exponent, '0')}`;
}

/** Like `toCsvRow`, but `decodeQuoteV1Field` can tell the writer's apostrophes from those of the data. */
export function toQuoteV1CsvRow(fields: readonly CsvField[]): string {
  return toCsvRow(fields.map(encodeQuoteV1Field));
}

function encodeQuoteV1Field(field: CsvField): CsvField {
  return typeof field === 'string' ? field.replace(/(^|[;\r\n])'/g, "$1''") : field;
}

export function decodeQuoteV1Field(cell: string): string {
  const text = cell.replace(QUOTE_V1_APOSTROPHE_AFTER_BREAK, '$1');
  return QUOTE_V1_ADDED_APOSTROPHE.test(text) ? text.slice(1) : text;
}

/** For files without the marker: apostrophes are removed only when the stored value shows that the writer added them. */
export function decodeLegacyProvenField(csvValue: string, storedValue: string | null | undefined): string {
  const guarded = guardFormulas(storedValue ?? '');
  if (!storedValue || guarded === storedValue) return csvValue;
  // Files from before the marker have no more than the first apostrophe.
  return [guarded, `'${storedValue}`].some((written) => csvValue === written.trimEnd()) ? storedValue : csvValue;
}

/** Each row carries its own marker, so one file may mix both modes. */
export function resolveCsvRowEncoding(
  row: ReadonlyMap<string, string>,
): { mode: 'unmarked' | typeof MIREL_CSV_ENCODING_QUOTE_V1 } | { failure: string } {
  const marker = row.get(MIREL_CSV_ENCODING_COLUMN);
  if (!marker) return { mode: 'unmarked' };
  if (marker === MIREL_CSV_ENCODING_QUOTE_V1) return { mode: marker };
  return { failure: `unsupported ${MIREL_CSV_ENCODING_COLUMN} "${marker}"` };
}
