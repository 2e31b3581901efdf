import { toDbTimestamp } from '../../db/timestamps.ts';
import { backoffMs } from '../../rules/backoff.ts';
import { HOUR_MS } from '../../rules/durations.ts';
import { TelegramApiError } from './errors.ts';

const telegramBackoffMs = (attempts: number) => backoffMs({ firstMs: 30_000, maxMs: HOUR_MS }, attempts);

interface Retry {
  readonly dueAt: string;
  /** The Bot API asked for a wait, so nothing else may be sent in this run either. */
  readonly throttled: boolean;
}

export function retryAfterFailure(error: unknown, attempts: number): Retry {
  const askedSeconds = error instanceof TelegramApiError ? error.retryAfterSeconds : null;
  const delayMs = askedSeconds === null ? telegramBackoffMs(attempts) : askedSeconds * 1000;
  return { dueAt: toDbTimestamp(Date.now() + delayMs), throttled: askedSeconds !== null };
}

/** Only such an answer makes the sender give up. An outage or a rate limit is temporary. */
export function isDefinitiveRefusal(error: unknown): boolean {
  return (
    error instanceof TelegramApiError && error.httpStatus >= 400 && error.httpStatus < 500 && error.httpStatus !== 429
  );
}
