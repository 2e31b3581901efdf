import { errorMessage } from '../../rules/errors.ts';

/** The value, or every violation found, in the order of the checks. */
export type Validation<T> =
  { readonly ok: true; readonly value: T } | { readonly ok: false; readonly errors: readonly string[] };

/** A value as a message quotes it. */
export function quoted(value: unknown): string {
  try {
    return JSON.stringify(value) ?? 'undefined';
  } catch {
    // Parsed JSON can nest deeper than it can be written again.
    return 'a value nested too deeply';
  }
}

export function* unknownFields(where: string, record: object, allowed: readonly string[]): Generator<string> {
  for (const key of Object.keys(record)) {
    if (!allowed.includes(key)) yield `${where}: unknown field "${key}" (allowed: ${allowed.join(', ')})`;
  }
}

/** The end of an error message ("is … bytes; …") for a text over its limit in UTF-8 bytes; null when it fits. */
export function sizeExcess(text: string, maxBytes: number): string | null {
  const bytes = new TextEncoder().encode(text).length;
  return bytes > maxBytes ? `is ${bytes} bytes; the maximum allowed size is ${maxBytes} bytes` : null;
}

/** Fails with the parser's own message. */
export function parseJsonText(text: string): Validation<unknown> {
  try {
    return { ok: true, value: JSON.parse(text) };
  } catch (error) {
    return { ok: false, errors: [errorMessage(error)] };
  }
}
