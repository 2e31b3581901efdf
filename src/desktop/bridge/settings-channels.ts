/*
 * Lets the page read the stored settings, with secrets masked, and write a short list of keys.
 * Both directions run through `usingDatabase`, so a database error comes back as a result.
 */
import { listStoredSettings, upsertSetting } from '../../db/settings/settings-store.ts';
import { isOrdersLayout, isThemeMode } from '../../shop/settings/preferences.ts';
import { type Channel, failure, SUCCESS, usingDatabase } from './channel.ts';

/** The window has no signed-in user here, so every other key is left to the API and its permissions. */
const ALLOWED_IPC_KEYS = ['theme_mode', 'orders_layout'];
const MAX_VALUE_CHARS = 10_000;

const MASK = '****';
const SENSITIVE_SETTING_KEYS = ['jwt_secret', 'cloud_api_key', 'cloud_device_secret', 'cloud_deletion_status_token'];
const REPLACED_VALUES = new Map([
  ['cloud_last_error', 'Cloud service request failed'],
  ['mobile_pairing_code', MASK],
  ['telegram_link_code', MASK],
  ['wallet_card_key', MASK],
]);

/**
 * A write passes `failure` along so that database errors have the same shape as its own refusals.
 */
export const settingsChannels: readonly Channel[] = [
  ['get-settings', () => usingDatabase(readSettings)],
  ['set-setting', ([key, value]) => usingDatabase(() => writeSetting(key, value), failure)],
];

function readSettings() {
  return Object.fromEntries(listStoredSettings().map(({ key, value }) => [key, masked(key, value)]));
}

function masked(key: string, value: string | null): string | null {
  // A sensitive value keeps its last four characters, so 'abcdefgh' shows as '****efgh'. Keys in
  // neither list give undefined here and pass through unchanged below.
  const shown = SENSITIVE_SETTING_KEYS.includes(key) ? MASK + value?.slice(-4) : REPLACED_VALUES.get(key);
  if (shown === undefined) return value;
  // A null or empty value shows as empty, not as a mask, so the page can tell that nothing is
  // stored.
  return value ? shown : '';
}

function writeSetting(key: unknown, value: unknown) {
  if (typeof key !== 'string' || typeof value !== 'string' || value.length > MAX_VALUE_CHARS) {
    return failure('Invalid setting value');
  }
  // This must precede the write, since the checks below cover only the two allowed keys.
  if (!ALLOWED_IPC_KEYS.includes(key)) return failure('Setting not allowed via IPC');
  if (key === 'theme_mode' && !isThemeMode(value)) return failure('Invalid theme_mode value');
  if (key === 'orders_layout' && !isOrdersLayout(value)) return failure('orders_layout must be "split" or "cards"');
  upsertSetting(key, value);
  return SUCCESS;
}
