import { log } from '../../platform/log.ts';
import { isOfflineMode, OfflineModeError } from '../../platform/offline-mode.ts';
import { errorMessage } from '../../rules/errors.ts';
import { Refusal } from '../../rules/refusal.ts';

const MAX_ERROR_TEXT_LENGTH = 500;

/** What the owner is told when a Telegram operation cannot be done. */
export class TelegramError extends Refusal {
  constructor(status: number, code: string, message: string) {
    super(status, message, { code });
    this.name = 'TelegramError';
  }
}

/** A refusal from the Bot API. */
export class TelegramApiError extends Error {
  constructor(
    readonly httpStatus: number,
    message: string,
    readonly retryAfterSeconds: number | null,
    /** The group's new id, once it has become a supergroup. */
    readonly migrateToChatId: string | null,
  ) {
    super(redactTokens(message));
    this.name = 'TelegramApiError';
  }
}

/** The only form in which a failure may be logged or stored: the token is part of every URL that an error may quote. */
export function redactedErrorText(error: unknown): string {
  return redactTokens(errorMessage(error)).slice(0, MAX_ERROR_TEXT_LENGTH);
}

function redactTokens(text: string): string {
  return text.replace(/bot\d{1,20}:[\w-]+/g, 'bot<redacted>').replace(/\d{1,20}:[\w-]{20,100}/g, '<redacted>');
}

export function toRouteError(error: unknown): TelegramError {
  if (error instanceof TelegramError) return error;
  if (error instanceof OfflineModeError || isOfflineMode()) {
    return new TelegramError(409, 'offline_mode', 'Offline mode is on');
  }
  if (error instanceof TelegramApiError) {
    return error.httpStatus === 401 || error.httpStatus === 404
      ? new TelegramError(400, 'token_rejected', 'Telegram rejected the bot token')
      : new TelegramError(502, 'telegram_error', error.message);
  }
  log.warn('[Telegram] Request failed:', redactedErrorText(error));
  return new TelegramError(502, 'telegram_unreachable', 'Could not reach Telegram');
}
