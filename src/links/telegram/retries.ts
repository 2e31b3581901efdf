import { MAX_WAIT_MS } from '../../db/outbox-table.ts';
import { toDbTimestamp } from '../../db/timestamps.ts';
import { backoffMs } from '../../rules/backoff.ts';
import { TelegramApiError } from './errors.ts';

const telegramBackoffMs = (attempts: number) => backoffMs({ firstMs: 30_000, maxMs: MAX_WAIT_MS }, attempts);

interface Retry {
  readonly dueAt: string;
  /** The Bot API asked for a wait, so nothing else may be sent in this run either. */
  readonly throttled: boolean;
}

/** When the Bot API asks for more than the longest wait, it is asked again after that one. */
export function retryAfterFailure(error: unknown, attempts: number): Retry {
  const askedSeconds = error instanceof TelegramApiError ? error.retryAfterSeconds : null;
  const delayMs = askedSeconds === null ? telegramBackoffMs(attempts) : Math.min(askedSeconds * 1000, MAX_WAIT_MS);
  return { dueAt: toDbTimestamp(Date.now() + delayMs), throttled: askedSeconds !== null };
}

/** Only such an answer makes the sender give up. An outage or a rate limit is temporary. */
export function isDefinitiveRefusal(error: unknown): boolean {
  return (
    error instanceof TelegramApiError && error.httpStatus >= 400 && error.httpStatus < 500 && error.httpStatus !== 429
  );
}
