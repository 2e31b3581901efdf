/** One data row of a menu file, and the ways in which it can fail without stopping the others. */
import { decodeLegacyProvenField, decodeQuoteV1Field, resolveCsvRowEncoding } from '../../../rules/csv.ts';
import type { CsvRecord } from '../../../rules/csv-reader.ts';
import { canonicalizeLocalizedAmount, type LocalizedAmountFormat } from '../../../rules/regional/localized-amounts.ts';

const NUMBER_TOKEN = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?$/;
const TRUTH_VALUE = /^(?:yes|true|1)$/i;

/** Thrown before the row has written anything. The message is the row's line in the result. */
export class RowFailure extends Error {}

interface NumberRule {
  /** What an empty cell means; without it, an empty cell fails. */
  readonly whenEmpty?: number;
  readonly whole?: boolean;
  readonly min?: number;
  readonly max?: number;
  /** Reads the cell as an amount in this notation. */
  readonly notation?: LocalizedAmountFormat;
}

export class ImportRow {
  readonly marked: boolean;
  /** What the row is about; its failures name it once it is known. */
  subject = '';

  /** `place` counts the rows that the reader kept, with the header as the first. */
  constructor(
    private readonly record: CsvRecord,
    private readonly place: number,
  ) {
    const encoding = resolveCsvRowEncoding(record);
    if ('failure' in encoding) this.fail(encoding.failure);
    this.marked = encoding.mode !== 'unmarked';
  }

  /** Whether the file has this column. */
  has(column: string): boolean {
    return this.record.has(column);
  }

  /** The cell as read; empty when the file lacks the column. */
  cell(column: string): string {
    return this.record.get(column) ?? '';
  }

  /**
   * The cell without the apostrophe that the export adds before a formula. In an unmarked row, the apostrophe is
   * removed only when the rest matches a stored value.
   */
  text(column: string, ...stored: (string | null | undefined)[]): string {
    const cell = this.cell(column);
    return this.marked ? decodeQuoteV1Field(cell) : stored.reduce<string>(decodeLegacyProvenField, cell);
  }

  /** A truth value as its column holds it; undefined when the file lacks the column. */
  flag(column: string): number | undefined {
    return this.has(column) ? Number(TRUTH_VALUE.test(this.cell(column))) : undefined;
  }

  number(column: string, { whenEmpty, whole, min = -Infinity, max = Infinity, notation }: NumberRule): number {
    const cell = this.cell(column);
    if (!cell && whenEmpty !== undefined) return whenEmpty;
    const token = (notation ? canonicalizeLocalizedAmount(cell, notation) : cell) ?? '';
    const value = NUMBER_TOKEN.test(token) ? Number(token) : Number.NaN;
    const fits = Number.isFinite(value) && value >= min && value <= max && (!whole || Number.isInteger(value));
    return fits ? value : this.fail(`invalid ${column} "${cell}"`);
  }

  fail(reason: string): never {
    throw new RowFailure(`Row ${this.place}${this.subject && ` (${this.subject})`}: ${reason}`);
  }
}
