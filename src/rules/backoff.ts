/** A wait that doubles with every failure in a row, from `firstMs` up to `maxMs`. */
export interface Backoff {
  readonly firstMs: number;
  readonly maxMs: number;
}

/** For everything that an outbox sends to the admin service. */
export const OUTBOX_BACKOFF: Backoff = { firstMs: 2000, maxMs: 256_000 };

/** `failures` includes the one that has just happened. */
export function backoffMs({ firstMs, maxMs }: Backoff, failures: number): number {
  return Math.min(maxMs, firstMs * 2 ** Math.max(failures - 1, 0));
}
