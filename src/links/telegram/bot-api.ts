import { assertOnlineAllowed } from '../../platform/offline-mode.ts';
import { fetchOutside } from '../../platform/outbound-http.ts';
import { isTelegramApiUrl, TELEGRAM_API_HOST } from '../../rules/allowed-urls.ts';
import { type Fields, fieldsOf, isFiniteNumber, parseJson, toText } from '../../rules/fields.ts';
import { TelegramApiError, TelegramError } from './errors.ts';

const FEATURE = 'Telegram';
const REQUEST_TIMEOUT_MS = 15_000;

/** A bot, and the chat that it posts to. */
export interface TelegramChat {
  readonly token: string;
  readonly chatId: string;
}

export function isBotToken(text: string): boolean {
  return /^\d{1,20}:[\w-]{20,100}$/.test(text);
}

/** Calls one Bot API method and gives its `result`. */
export async function callTelegram(
  token: string,
  method: 'getMe' | 'getUpdates' | 'sendMessage' | 'sendDocument',
  body: Fields | FormData,
  signal?: AbortSignal,
  fetchImpl: typeof fetch = fetch,
): Promise<unknown> {
  assertOnlineAllowed(FEATURE);
  const url = `https://${TELEGRAM_API_HOST}/bot${token}/${method}`;
  if (!isTelegramApiUrl(url)) throw new TelegramError(400, 'token_invalid', 'The bot token has an unexpected format');

  const response = await fetchOutside(url, {
    feature: FEATURE,
    timeoutMs: REQUEST_TIMEOUT_MS,
    signal,
    fetchImpl,
    method: 'POST',
    ...(body instanceof FormData
      ? { body }
      : { body: JSON.stringify(body), headers: { 'content-type': 'application/json' } }),
  });
  const answer = fieldsOf(parseJson(await response.text()));
  if (!response.ok || answer.ok !== true) throw refusalOf(response.status, answer);
  return answer.result;
}

export async function sendChatMessage({ token, chatId }: TelegramChat, text: string, signal?: AbortSignal) {
  await callTelegram(token, 'sendMessage', { chat_id: chatId, text, disable_web_page_preview: true }, signal);
}

function refusalOf(status: number, { description, parameters }: Fields): TelegramApiError {
  const { retry_after, migrate_to_chat_id = null } = fieldsOf(parameters);
  return new TelegramApiError(
    status,
    toText(description || `Telegram responded with HTTP ${status}`),
    isFiniteNumber(retry_after) ? retry_after : null,
    migrate_to_chat_id === null ? null : toText(migrate_to_chat_id),
  );
}
