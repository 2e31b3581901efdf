import { listStoredSettings } from '../../db/settings/settings-store.ts';
import { sql } from '../../db/sql.ts';
import { ownValue } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { isPrivateIntegrationSettingKey, OPTIONAL_SETTING_DEFAULTS, SENSITIVE_SETTING_KEYS } from './keys.ts';
import { unsealSecret } from './secret-settings.ts';

export interface Setting {
  key: string;
  value: string | null;
  /** Null for a default that has no row. */
  updated_at: string | null;
}

const MASK = '****';

function maskSetting(key: string, value: string | null): string | null {
  if (!SENSITIVE_SETTING_KEYS.has(key)) return value;
  if (!value) return '';
  // No last characters for these two: an error text may quote a request, and they would reveal most of a short code.
  if (key === 'cloud_last_error') return 'Cloud service request failed';
  return key === 'mobile_pairing_code' ? MASK : MASK + unsealSecret(value).slice(-4);
}

/** A screen sends back what it was shown, and a mask must never replace the secret behind it. */
export function isMaskedSecret(value: unknown): boolean {
  return typeof value === 'string' && value.startsWith(MASK);
}

/** Every stored setting that a screen may see, including the logo, with the secrets masked. */
export function listPublicSettings(): Record<string, string | null> {
  return Object.fromEntries(
    listStoredSettings()
      .filter(({ key }) => !isPrivateIntegrationSettingKey(key))
      .map(({ key, value }) => [key, maskSetting(key, value)]),
  );
}

/** One setting as stored, or its default. */
export function readPublicSetting(key: string): Setting {
  if (SENSITIVE_SETTING_KEYS.has(key) || isPrivateIntegrationSettingKey(key)) {
    refuse(403, 'This setting is sensitive and cannot be read directly');
  }
  const row = sql<Setting>('SELECT key, value, updated_at FROM settings WHERE key = ?').get(key);
  if (row) return row;
  return { key, value: ownValue(OPTIONAL_SETTING_DEFAULTS, key) ?? refuse(404, 'Setting not found'), updated_at: null };
}
