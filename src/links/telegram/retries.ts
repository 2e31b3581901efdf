import { toDbTimestamp } from '../../db/timestamps.ts';
import { TelegramApiError } from './errors.ts';

const BASE_BACKOFF_MS = 30_000;
const MAX_BACKOFF_MS = 60 * 60_000;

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

/** Only such an answer ever leads to giving up; an outage or a rate limit passes. */
export function isDefinitiveRefusal(error: unknown): boolean {
  return (
    error instanceof TelegramApiError && error.httpStatus >= 400 && error.httpStatus < 500 && error.httpStatus !== 429
  );
}

function telegramBackoffMs(attempts: number): number {
  return Math.min(MAX_BACKOFF_MS, BASE_BACKOFF_MS * 2 ** (Math.max(attempts, 1) - 1));
}
