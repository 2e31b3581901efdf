import { GOOGLE_DRIVE_PRIVATE_SETTING_KEYS } from '../../rules/setting-keys.ts';
import { bumpSettingsRevision, currentConnection } from '../connection.ts';
import type { SettingRow } from '../rows/configuration.ts';
import { JSON_LIST, sql, sqlValue } from '../sql.ts';
import { now } from '../timestamps.ts';

export function getSettingValue(key: string, db = currentConnection()): string | null {
  return sqlValue<string | null>('SELECT value FROM settings WHERE key = ?', db).get(key) ?? null;
}

/** The stored text, or the fallback when the setting is missing or empty. */
export function settingOr(key: string, fallback: string): string {
  return getSettingValue(key) || fallback;
}

/** For a switch that is off until it has been turned on. */
export function isSettingTrue(key: string): boolean {
  return getSettingValue(key) === 'true';
}

/** For a switch that is on until it has been turned off. */
export function isSettingNotFalse(key: string): boolean {
  return getSettingValue(key) !== 'false';
}

/** For the older switches, which some installations hold as "1". */
export function isSettingTrueOrOne(key: string): boolean {
  const value = getSettingValue(key);
  return value === 'true' || value === '1';
}

/** Every row as it is stored, secrets included. */
export function listStoredSettings(): Pick<SettingRow, 'key' | 'value'>[] {
  return sql<Pick<SettingRow, 'key' | 'value'>>('SELECT key, value FROM settings').all();
}

/** Stores each entry as text and skips the undefined ones. Atomic only inside the caller's transaction. */
export function upsertSettings(entries: Readonly<Record<string, unknown>>): void {
  for (const [key, value] of Object.entries(entries)) {
    if (value !== undefined) writeSetting(key, settingText(value));
  }
  bumpSettingsRevision();
}

/** Reads every row through the index of the keys, so it throws when a page of either is damaged. */
export function assertSettingsReadable(): void {
  sql('SELECT key, value FROM settings ORDER BY key').all();
}

/** Stores the value as it is, NULL included. */
export function upsertSetting(key: string, value: string | null): void {
  writeSetting(key, value);
  bumpSettingsRevision();
}

export function insertSettingIfMissing(key: string, value: string): void {
  sql('INSERT OR IGNORE INTO settings (key, value, updated_at) VALUES (?, ?, ?)', currentConnection()).run(
    key,
    value,
    now(),
  );
  bumpSettingsRevision();
}

/** A restored or imported database must never carry the Drive account of the installation that it came from. */
export function clearGoogleDriveRestoreBinding(db = currentConnection()): void {
  sql(`DELETE FROM settings WHERE key IN ${JSON_LIST}`, db).run(JSON.stringify(GOOGLE_DRIVE_PRIVATE_SETTING_KEYS));
  bumpSettingsRevision();
}

/** Switches compare exact text, so false must become "false" and never "0". */
export function settingText(value: unknown): string {
  if (value === null) return '';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

function writeSetting(key: string, value: string | null): void {
  sql(
    `INSERT INTO settings (key, value, updated_at) VALUES (?, ?, ?)
     ON CONFLICT(key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`,
    currentConnection(),
  ).run(key, value, now());
}
