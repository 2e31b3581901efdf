/** Reads the CSV text of a menu file, within limits that bound the work on any input. */
import { BYTE_ORDER_MARK, FORMULA_TRIGGER_PREFIX } from './csv.ts';

const MAX_CSV_BYTES = 100_000;
const MAX_CSV_ROWS = 10_000;
const MAX_CSV_COLUMNS = 64;
const MAX_CSV_CELL_LENGTH = 10_000;

const TEXT_HEADER_FIELDS = new Set([
  'name',
  'description',
  'color',
  'icon',
  'sku',
  'category',
  'tags',
  'group_name',
  'addon_name',
]);

/** The cells of a data row by lower-cased header name. It has a key for every column of the file, and no other. */
export type CsvRecord = ReadonlyMap<string, string>;

/** A text that cannot be read at all. The message is for the user. */
export class CsvImportError extends Error {
  override readonly name = 'CsvImportError';
}

/** The rows that are not blank. A "row" in a message is the physical line on which the fault was found. */
export function parseCSV(file: unknown): string[][] {
  if (typeof file !== 'string') throw new CsvImportError('CSV data must be a string');
  const text = file.startsWith(BYTE_ORDER_MARK) ? file.slice(1) : file;
  if (new TextEncoder().encode(text.slice(0, MAX_CSV_BYTES + 1)).length > MAX_CSV_BYTES) {
    throw new CsvImportError(`CSV exceeds the ${MAX_CSV_BYTES}-byte size limit`);
  }
  assertSavedAsCsvUtf8(text);
  const scanner = new Scanner(text);
  const rows: string[][] = [];
  while (!scanner.done) {
    const row = scanner.readRow();
    if (row.some((cell) => cell.trim())) rows.push(row);
    if (rows.length > MAX_CSV_ROWS) throw new CsvImportError(`CSV exceeds the ${MAX_CSV_ROWS}-row limit`);
  }
  return rows;
}

/** Refuses what spreadsheet programs save when they are not asked for this form. It would read as other names. */
function assertSavedAsCsvUtf8(text: string): void {
  // Decoding puts this character in place of each letter that is not UTF-8.
  const unreadable = text.indexOf('\uFFFD');
  if (unreadable >= 0) {
    const row = text.slice(0, unreadable).split(/\r\n?|\n/).length;
    throw new CsvImportError(`CSV has unreadable letters on row ${row}; save the file as "CSV UTF-8"`);
  }
  const [header = ''] = text.trimStart().split(/[\r\n]/, 1);
  // Where semicolons separate, a file with commas is opened as one column, and saved with a semicolon after it.
  if (/^[^,]*[;\t][^,]*$|;$/.test(header)) {
    throw new CsvImportError('CSV cells must be separated by commas, not by semicolons or tabs');
  }
}

class Scanner {
  private at = 0;
  private line = 1;

  constructor(private readonly text: string) {}

  get done(): boolean {
    return this.at >= this.text.length;
  }

  readRow(): string[] {
    const cells: string[] = [];
    do {
      cells.push(this.take('"') ? this.readQuotedCell() : this.readPlainCell());
      if (cells.length > MAX_CSV_COLUMNS) {
        throw new CsvImportError(`CSV row ${this.line} exceeds the ${MAX_CSV_COLUMNS}-cell limit`);
      }
    } while (this.take(','));
    this.take('\r');
    this.take('\n');
    this.line += 1;
    return cells;
  }

  private readPlainCell(): string {
    let cell = '';
    while (!this.atCellEnd()) {
      if (this.take('"')) throw this.malformed('unexpected quote');
      cell = this.extend(cell, this.text.charAt(this.at++));
    }
    return cell;
  }

  private readQuotedCell(): string {
    let cell = '';
    for (;;) {
      if (this.done) throw this.malformed('unterminated quoted field');
      const character = this.text.charAt(this.at++);
      if (character === '"' && !this.take('"')) break;
      cell = this.extend(cell, character);
      if (character === '\n' || (character === '\r' && this.text[this.at] !== '\n')) this.line += 1;
    }
    if (!this.atCellEnd()) throw this.malformed('unexpected character after closing quote');
    return cell;
  }

  private extend(cell: string, character: string): string {
    if (cell.length < MAX_CSV_CELL_LENGTH) return cell + character;
    throw new CsvImportError(`CSV cell on row ${this.line} exceeds the ${MAX_CSV_CELL_LENGTH}-character length limit`);
  }

  private atCellEnd(): boolean {
    return this.done || ',\r\n'.includes(this.text.charAt(this.at));
  }

  private take(character: string): boolean {
    if (this.text[this.at] !== character) return false;
    this.at += 1;
    return true;
  }

  private malformed(fault: string): CsvImportError {
    return new CsvImportError(`Malformed CSV: ${fault} on row ${this.line}`);
  }
}

/** Takes the first row as the header. Of two columns with one name, the later counts. */
export function toObjects([header = [], ...rows]: readonly (readonly string[])[]): CsvRecord[] {
  const names = header.map((name) => name.trim().toLowerCase());
  return rows.map((cells, index) => {
    if (cells.length > names.length) {
      throw new CsvImportError(`CSV row ${index + 2} has ${cells.length} cells; expected at most ${names.length}`);
    }
    return new Map(names.map((name, column) => [name, trimCell(name, cells[column] ?? '')]));
  });
}

/** Blanks ahead of a formula character belong to the text. */
function trimCell(name: string, cell: string): string {
  return TEXT_HEADER_FIELDS.has(name) && FORMULA_TRIGGER_PREFIX.test(cell) ? cell.trimEnd() : cell.trim();
}
