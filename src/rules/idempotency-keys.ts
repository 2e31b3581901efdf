import { isList, isRecord } from './fields.ts';

const MAX_IDEMPOTENCY_KEY_LENGTH = 128;

export const INVALID_IDEMPOTENCY_KEY = 'Idempotency-Key is invalid or too long';

/** Printable ASCII without blanks, and not too long. */
export function isIdempotencyKey(key: string): boolean {
  return key.length <= MAX_IDEMPOTENCY_KEY_LENGTH && /^[!-~]+$/.test(key);
}

/**
 * The text that is hashed to tell a retry from another request under the same key. Stored hashes must stay repeatable,
 * so it never changes: keys are sorted, and an absent value is written "undefined".
 */
export function canonicalizeRequest(value: unknown): string {
  if (isList(value)) return `[${value.map(canonicalizeRequest).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? 'undefined';
  const members = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalizeRequest(value[key])}`);
  return `{${members.join(',')}}`;
}
