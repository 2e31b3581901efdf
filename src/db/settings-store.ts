import { bumpSettingsRevision, currentConnection } from './connection.ts';
import { sql, sqlValue } from './sql.ts';
import { now } from './timestamps.ts';

export function getSettingValue(key: string, db = currentConnection()): string | null {
  return sqlValue<string | null>('SELECT value FROM settings WHERE key = ?', db).get(key) ?? null;
}

/** Stores each entry as text and skips the undefined ones. Atomic only inside the caller's transaction. */
export function upsertSettings(entries: Readonly<Record<string, unknown>>): void {
  for (const [key, value] of Object.entries(entries)) {
    if (value !== undefined) writeSetting(key, settingText(value));
  }
  bumpSettingsRevision();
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
