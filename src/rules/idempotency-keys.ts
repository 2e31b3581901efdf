const MAX_IDEMPOTENCY_KEY_LENGTH = 128;

export const INVALID_IDEMPOTENCY_KEY = 'Idempotency-Key is invalid or too long';

/** Printable ASCII without blanks, and not too long. */
export function isIdempotencyKey(key: string): boolean {
  return key.length <= MAX_IDEMPOTENCY_KEY_LENGTH && /^[!-~]+$/.test(key);
}
