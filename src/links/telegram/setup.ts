import { bindToDatabase } from '../../db/maintenance/admission.ts';
import { upsertSettings } from '../../db/settings/settings-store.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { hasProtectedKeyStore } from '../../platform/secure-file.ts';
import { printLabel } from '../../print/labels/catalogue.ts';
import { type Fields, fieldsOf, toText, trimmedText } from '../../rules/fields.ts';
import { resolveReportLanguage } from '../../shop/settings/report-language.ts';
import { saveSettings } from '../../shop/settings/values.ts';
import { callTelegram, isBotToken, sendChatMessage, type TelegramChat } from './bot-api.ts';
import { deleteBotToken, readBotToken, requireBotToken, writeBotToken } from './bot-token.ts';
import { TelegramError, toRouteError } from './errors.ts';
import { pickGroupWithLinkCode } from './link-command.ts';
import { withAlertSeeding } from './low-stock.ts';
import { type OutboxSummary, summarizeOutbox } from './outbox.ts';
import { telegramSender } from './sender.ts';
import {
  ensureLinkCode,
  isNoticeWanted,
  isSendingEnabled,
  TELEGRAM_SETTING_KEYS as KEYS,
  newLinkCode,
  telegramSetting,
} from './settings.ts';

const MAX_TITLE_LENGTH = 200;
const MAX_USERNAME_LENGTH = 100;

/** The last hundred, without waiting for more. */
const LATEST_UPDATES = { allowed_updates: ['my_chat_member', 'message'], timeout: 0, offset: -100, limit: 100 };

interface TelegramStatus extends OutboxSummary {
  enabled: boolean;
  encryption_available: boolean;
  token_state: 'missing' | 'unreadable' | 'stored';
  bot_username: string | null;
  chat_id: string | null;
  chat_title: string | null;
  link_code: string;
  low_stock_alerts: boolean;
  shift_close_report: boolean;
  offline_mode: boolean;
}

export function getTelegramStatus(): TelegramStatus {
  return {
    enabled: isSendingEnabled(),
    encryption_available: hasProtectedKeyStore(),
    token_state: readBotToken().state,
    bot_username: telegramSetting('botUsername'),
    chat_id: telegramSetting('chatId'),
    chat_title: telegramSetting('chatTitle'),
    link_code: ensureLinkCode(),
    low_stock_alerts: isNoticeWanted('lowStock'),
    shift_close_report: isNoticeWanted('shiftClose'),
    offline_mode: isOfflineMode(),
    ...summarizeOutbox(),
  };
}

export function saveBotToken(pasted: unknown): TelegramStatus {
  const token = trimmedText(pasted);
  if (!isBotToken(token)) throw new TelegramError(400, 'token_invalid', 'This does not look like a Telegram bot token');
  if (!hasProtectedKeyStore()) {
    const message = 'Secure storage is not available on this device, so the bot token cannot be saved';
    throw new TelegramError(503, 'encryption_unavailable', message);
  }
  const previous = readBotToken().token;
  writeBotToken(token);
  if (token !== previous) clearBinding();
  return getTelegramStatus();
}

export function clearBotToken(): TelegramStatus {
  deleteBotToken();
  clearBinding();
  return getTelegramStatus();
}

export function updateTelegramSettings(body: Fields): TelegramStatus {
  const changes = {
    [KEYS.enabled]: readSwitch(body, 'enabled'),
    [KEYS.lowStock]: readSwitch(body, 'low_stock_alerts'),
    [KEYS.shiftClose]: readSwitch(body, 'shift_close_report'),
  };
  if (body.enabled) requireGroup();
  withAlertSeeding(() => upsertSettings(changes));
  if (body.enabled) telegramSender.kick();
  return getTelegramStatus();
}

/** Binds the group that posted the link code, and uses the code up. Sending stays as it was. */
export async function bindTelegramGroup(): Promise<TelegramStatus> {
  const token = requireBotToken();
  const inSameDatabase = bindToDatabase();
  const { bot, updates } = await readLatestUpdates(token);
  return inSameDatabase(() => bindGroupAmong(updates, bot));
}

async function readLatestUpdates(token: string) {
  try {
    const bot = fieldsOf(await callTelegram(token, 'getMe', {}));
    return { bot, updates: await callTelegram(token, 'getUpdates', LATEST_UPDATES) };
  } catch (error) {
    throw toRouteError(error);
  }
}

function bindGroupAmong(updates: unknown, bot: Fields): TelegramStatus {
  const code = ensureLinkCode();
  const group = pickGroupWithLinkCode(updates, code);
  if (!group) {
    const message = `No group sent /link ${code}. Add the bot to the group, send /link ${code} there, and try again.`;
    throw new TelegramError(404, 'group_not_found', message);
  }
  withAlertSeeding(() =>
    upsertSettings({
      [KEYS.chatId]: group.id,
      [KEYS.chatTitle]: group.title.slice(0, MAX_TITLE_LENGTH),
      [KEYS.botUsername]: toText(bot.username ?? '').slice(0, MAX_USERNAME_LENGTH),
      [KEYS.linkCode]: newLinkCode(),
    }),
  );
  return getTelegramStatus();
}

/** Sent at once, without the outbox, even while sending is off. */
export async function sendTelegramTestMessage(): Promise<void> {
  const group = requireGroup();
  try {
    await sendChatMessage(group, printLabel(resolveReportLanguage(), 'print.restock.telegramTest'));
  } catch (error) {
    throw toRouteError(error);
  }
}

function requireGroup(): TelegramChat {
  const token = requireBotToken();
  const chatId = telegramSetting('chatId');
  if (chatId === null) throw new TelegramError(409, 'chat_missing', 'Link a Telegram group first');
  return { token, chatId };
}

function clearBinding(): void {
  saveSettings({ [KEYS.enabled]: false, [KEYS.chatId]: '', [KEYS.chatTitle]: '', [KEYS.botUsername]: '' });
}

function readSwitch(body: Fields, field: string): boolean | undefined {
  const value = body[field];
  if (value === undefined || typeof value === 'boolean') return value;
  throw new TelegramError(400, 'invalid_setting', `${field} must be a boolean`);
}
