import type { TelegramOutboxRow } from '../../db/rows/outboxes.ts';
import { upsertSetting } from '../../db/settings/settings-store.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { isOfflineMode, wasInterrupted } from '../../platform/offline-mode.ts';
import { BackgroundSender } from '../background-sender.ts';
import { Outage } from '../outage.ts';
import { sendChatMessage, type TelegramChat } from './bot-api.ts';
import { readBotToken } from './bot-token.ts';
import { redactedErrorText, TelegramApiError } from './errors.ts';
import { checkLowStockAlerts, isAlertStillOpen } from './low-stock.ts';
import { splitTelegramText } from './message-parts.ts';
import { discardPendingMessage, listDueMessages, requeueFailedMessages, updateMessage } from './outbox.ts';
import { isDefinitiveRefusal, retryAfterFailure } from './retries.ts';
import { isDeliveryConfigured, TELEGRAM_SETTING_KEYS, telegramSetting } from './settings.ts';

const TELEGRAM_MAX_ATTEMPTS = 10;

type RunControl = 'go on' | 'end';

const outage = new Outage();

let lastTokenState: string | undefined;

export const telegramSender = new BackgroundSender({
  tickMs: 30_000,
  firstRunMs: 10_000,
  flush,
  onRunFailed: (error) => log.error('[Telegram] Sender run failed:', redactedErrorText(error)),
});

export function retryFailedTelegramMessages(): number {
  const requeued = requeueFailedMessages();
  telegramSender.kick();
  return requeued;
}

/** The number of new alerts. A failure is logged, and the next check makes up for it. */
export function tryLowStockCheck(): number {
  try {
    return checkLowStockAlerts();
  } catch (error) {
    log.error('[Telegram] Low-stock check failed:', redactedErrorText(error));
    return 0;
  }
}

async function flush(stopping: AbortSignal): Promise<void> {
  tryLowStockCheck();
  if (!isDeliveryConfigured() || isOfflineMode()) return;
  const token = tokenOrWarning();
  if (token === null) return;

  for (const message of listDueMessages()) {
    if (stopping.aborted || isOfflineMode()) return;
    // Read for each message, because the one before may have found the group upgraded.
    const chatId = telegramSetting('chatId');
    if (chatId === null) return;
    if (message.kind === 'low_stock' && !isAlertStillOpen(message.id)) discardPendingMessage(message.id);
    else if ((await deliver(message, { token, chatId }, stopping)) === 'end') return;
  }
}

function tokenOrWarning(): string | null {
  const { state, token } = readBotToken();
  if (token === null && state !== lastTokenState) log.warn(`[Telegram] Messages are waiting: bot token is ${state}`);
  lastTokenState = state;
  return token;
}

async function deliver(message: TelegramOutboxRow, chat: TelegramChat, stopping: AbortSignal): Promise<RunControl> {
  const { id, payload, attempts } = message;
  let { parts_sent } = message;
  try {
    for (const part of splitTelegramText(payload).slice(parts_sent)) {
      await sendChatMessage(chat, part, stopping);
      parts_sent += 1;
      updateMessage(id, { parts_sent });
    }
  } catch (error) {
    return wasInterrupted(error, stopping) ? 'end' : recordFailure(message, error);
  }
  updateMessage(id, { status: 'sent', sent_at: now(), attempts: attempts + 1, last_error: null });
  if (outage.end()) log.info('[Telegram] Messages are delivered again');
  return 'go on';
}

function recordFailure(message: TelegramOutboxRow, error: unknown): RunControl {
  if (error instanceof TelegramApiError && error.migrateToChatId) {
    upsertSetting(TELEGRAM_SETTING_KEYS.chatId, error.migrateToChatId);
    log.warn('[Telegram] Group was upgraded; switched to the new chat id');
    return 'go on';
  }
  const attempts = message.attempts + 1;
  const givingUp = isDefinitiveRefusal(error) && attempts >= TELEGRAM_MAX_ATTEMPTS;
  const { dueAt, throttled } = retryAfterFailure(error, attempts);
  const last_error = redactedErrorText(error);
  updateMessage(message.id, { attempts, status: givingUp ? 'failed' : 'pending', next_attempt_at: dueAt, last_error });
  const attempt = `attempt ${attempts}/${TELEGRAM_MAX_ATTEMPTS}${givingUp ? ', giving up' : ''}`;
  const level = givingUp ? 'warn' : outage.noteFailure(last_error);
  log[level](`[Telegram] Delivery of message ${message.id} failed (${attempt}): ${last_error}`);
  return throttled ? 'end' : 'go on';
}
