/** The add-on routes read leniently, and report every bad field of a request at once. */

import type { CapturePoint } from '../../../rules/diagnostics/registry.ts';
import { type Fields, fieldsOf, isNone, toNumber, trimmedText } from '../../../rules/fields.ts';
import type { Refusal } from '../../../rules/refusal.ts';
import { rejection } from '../../diagnostics/rejection.ts';

const INPUT_VALIDATION = 'hb.backend.addon_group.input_validation';
const NO_WORDS = ['false', '0', 'no', 'n'];

type FieldErrors = Record<string, string[]>;

/** A refusal whose answer has `errors`, by field, in place of `error`. */
export function fieldRejection(point: CapturePoint, errors: FieldErrors): Refusal {
  return rejection(point, 400, Object.values(errors).join('; '), { error: undefined, errors });
}

export function rejectInput(message: string): never {
  throw rejection(INPUT_VALIDATION, 400, message);
}

/** A bad field is noted and read as a harmless value; call `assertValid` before using any of them. */
export class FieldReader {
  constructor(
    readonly sent: Fields,
    private readonly prefix = '',
    private readonly errors: FieldErrors = {},
  ) {}

  /** A reader of one entry of a list, whose errors join this one's. */
  entry(list: string, index: number, entry: unknown): FieldReader {
    return new FieldReader(fieldsOf(entry), `${list}.${index}.`, this.errors);
  }

  has(field: string): boolean {
    return this.sent[field] !== undefined;
  }

  /** Whether the field was sent with anything but null. */
  hasValue(field: string): boolean {
    return this.has(field) && this.sent[field] !== null;
  }

  name(): string {
    const name = trimmedText(this.sent.name);
    if (!name) this.breaks('name', 'is required');
    return name;
  }

  /** Without a fallback, an absent value is an error, but null and empty text are read as zero. */
  amount(field: string, fallback?: number): number {
    if (fallback !== undefined && isNone(this.sent[field])) return fallback;
    const amount = toNumber(this.sent[field]);
    if (Number.isFinite(amount) && amount >= 0) return amount;
    this.breaks(field, 'must be a finite non-negative number');
    return 0;
  }

  count<Fallback>(field: string, fallback: Fallback): number | Fallback {
    if (isNone(this.sent[field])) return fallback;
    const count = toNumber(this.sent[field]);
    if (Number.isInteger(count) && count >= 0) return count;
    this.breaks(field, 'must be a non-negative integer');
    return fallback;
  }

  /** A flag as its column holds it. */
  flag(field: string, fallback: boolean): number {
    const value = this.sent[field];
    if (isNone(value)) return Number(fallback);
    return Number(typeof value === 'string' ? !NO_WORDS.includes(value.trim().toLowerCase()) : Boolean(value));
  }

  /** Undefined, which keeps the stored flag, when the field was not sent. */
  flagIfSent(field: string, fallback: boolean): number | undefined {
    return this.has(field) ? this.flag(field, fallback) : undefined;
  }

  fail(field: string, message: string): void {
    this.errors[this.prefix + field] = [message];
  }

  assertValid(): void {
    if (Object.keys(this.errors).length > 0) throw fieldRejection(INPUT_VALIDATION, this.errors);
  }

  private breaks(field: string, rule: string): void {
    this.fail(field, `${this.prefix}${field} ${rule}`);
  }
}
