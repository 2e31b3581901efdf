import { randomInt } from 'node:crypto';
import { getSettingValue, isSettingTrue, settingOr, upsertSetting } from '../../db/settings/settings-store.ts';

export const TELEGRAM_SETTING_KEYS = {
  enabled: 'telegram_enabled',
  chatId: 'telegram_chat_id',
  chatTitle: 'telegram_chat_title',
  botUsername: 'telegram_bot_username',
  lowStock: 'telegram_low_stock_alerts',
  shiftClose: 'telegram_shift_close_report',
  linkCode: 'telegram_link_code',
} as const;

type Notice = 'lowStock' | 'shiftClose';

/** Null when missing or empty. */
export function telegramSetting(name: keyof typeof TELEGRAM_SETTING_KEYS): string | null {
  return getSettingValue(TELEGRAM_SETTING_KEYS[name]) || null;
}

export function isSendingEnabled(): boolean {
  return isSettingTrue(TELEGRAM_SETTING_KEYS.enabled);
}

export function isDeliveryConfigured(): boolean {
  return isSendingEnabled() && telegramSetting('chatId') !== null;
}

export function isNoticeWanted(notice: Notice): boolean {
  return settingOr(TELEGRAM_SETTING_KEYS[notice], 'true') === 'true';
}

export function isNoticeActive(notice: Notice): boolean {
  return isDeliveryConfigured() && isNoticeWanted(notice);
}

export function ensureLinkCode(): string {
  const stored = telegramSetting('linkCode') ?? '';
  if (/^\d{6}$/.test(stored)) return stored;
  const code = newLinkCode();
  upsertSetting(TELEGRAM_SETTING_KEYS.linkCode, code);
  return code;
}

export function newLinkCode(): string {
  return String(randomInt(100_000, 1_000_000));
}
