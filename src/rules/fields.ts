/** Readers for values from outside. Whatever JSON they are given, they never throw. */

export type Fields = Readonly<Record<string, unknown>>;

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The value's fields, or none when it is not an object. */
export function fieldsOf(value: unknown): Fields {
  return isRecord(value) ? value : {};
}

/** `Array.isArray` without its `any[]`. */
export function isList(value: unknown): value is unknown[] {
  return Array.isArray(value);
}

export function isOneOf<const T>(allowed: readonly T[], value: unknown): value is T {
  return allowed.some((candidate) => candidate === value);
}

/** Looks a key up by own property only, so that "constructor" and "__proto__" are unknown like any other name. */
export function ownValue<T>(table: Readonly<Record<string, T>>, key: string): T | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined;
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

export function isSafeInteger(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

export function isPositiveInteger(value: unknown): value is number {
  return isSafeInteger(value) && value > 0;
}

/** Absent, null or the empty text: the three ways in which a request says "none". */
export function isNone(value: unknown): value is undefined | null | '' {
  return value === undefined || value === null || value === '';
}

/** Reads a field of a partial update. Undefined, for a field that was not sent, keeps the stored value. */
export function whenSent<T>(value: unknown, read: (value: unknown) => T): T | undefined {
  return value === undefined ? undefined : read(value);
}

/** The text without surrounding blanks; the empty text for anything that is not text. */
export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** Trims a text and leaves anything else for a later check to refuse. */
export function trimmedIfText(value: unknown): unknown {
  return typeof value === 'string' ? value.trim() : value;
}

/** Any value as trimmed text, cut to a length instead of being refused for it. */
export function clippedText(value: unknown, maxLength: number): string {
  return toText(value ?? '')
    .trim()
    .slice(0, maxLength);
}

/** `String(value)`, which itself throws on an object such as `{"toString": 1}`. */
export function toText(value: unknown): string {
  try {
    return String(value);
  } catch {
    return '[object Object]';
  }
}

/** Room for the largest and the smallest number written out in full. */
const MAX_DECIMAL_LENGTH = 500;
const DECIMAL_TEXT = /^[+-]?((\d+(\.\d*)?|\.\d+)([eE][+-]?\d+)?|Infinity|NaN)$/;

/**
 * Whether the text is a number in base ten, finite or not. `Number` and decimal.js would also read "0x10", and the
 * latter takes seconds over a long one.
 */
export function isDecimalText(text: string): boolean {
  return text.length <= MAX_DECIMAL_LENGTH && DECIMAL_TEXT.test(text);
}

/** `Number(value)`, with NaN for a text that is no decimal and for an object that cannot be converted. */
export function toNumber(value: unknown): number {
  const text = typeof value === 'string' || isList(value) ? toText(value).trim() : '';
  try {
    return text === '' || isDecimalText(text) ? Number(value) : Number.NaN;
  } catch {
    return Number.NaN;
  }
}

/** The parsed value, or undefined when the input is not JSON text. */
export function parseJson(text: unknown): unknown {
  if (typeof text !== 'string') return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function textOrUndefined(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

export function withoutFields(fields: Fields, names: readonly string[]): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([name]) => !names.includes(name)));
}
