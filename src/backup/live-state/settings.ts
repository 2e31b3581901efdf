import type { Database } from 'better-sqlite3';
import { bumpSettingsRevision } from '../../db/connection.ts';
import { readIfPossible } from '../../db/replacement/unreadable.ts';
import { ensureCloudIdentity } from '../../db/settings/installation-identity.ts';
import { getSettingValue, upsertSetting } from '../../db/settings/settings-store.ts';
import { JSON_LIST, sql, sqlValue } from '../../db/sql.ts';
import { normalizeEmail } from '../../rules/access/credentials.ts';
import { RESTORE_PROTECTED_SETTING_KEYS } from '../../rules/setting-keys.ts';
import { ignoringFailure } from '../failures.ts';

/** The rows that are carried over. A key without a row is absent here too. */
export type CarriedSettings = ReadonlyMap<string, string | null>;

const IS_PROTECTED = `key IN ${JSON_LIST} OR key GLOB 'cloud_*'`;

/** Losing one of these would undo an owner's "no". When the live rows cannot be read, the backup's are kept. */
const OPT_OUT_KEYS = ['offline_mode', 'local_backup_enabled', 'support_remote_access'];

export function captureSettings(db: Database, keys: readonly string[]): CarriedSettings {
  return readSettings(db, `key IN ${JSON_LIST}`, keys) ?? new Map();
}

export function writeSettings(settings: CarriedSettings): void {
  for (const [key, value] of settings) upsertSetting(key, value);
}

/** A missing row means that the kitchen display is on, so "true" is carried over in place of the backup's value. */
export function captureKdsEnabledSetting(db: Database): CarriedSettings {
  return new Map([['kds_enabled', 'true'], ...captureSettings(db, ['kds_enabled'])]);
}

/** What belongs to this installation rather than to the shop's data: its secrets, identity and privacy choices. */
export function captureRestoreProtectedSettings(db: Database): CarriedSettings | undefined {
  const settings = readSettings(db, IS_PROTECTED, RESTORE_PROTECTED_SETTING_KEYS);
  if (!settings) return undefined;
  settings.delete('mobile_pairing_code');
  settings.delete('mobile_pairing_code_expires_at');
  // The hash is derived from the secret, so it would not match a new secret.
  if (!settings.get('cloud_device_secret')) settings.delete('cloud_pos_hash');
  return settings;
}

/** Call it after the accounts are merged: it looks for the registered owner among them. */
export function mergeRestoreProtectedSettings(db: Database, captured: CarriedSettings | undefined): void {
  const settings = captured ?? captureSettings(db, OPT_OUT_KEYS);
  sql(`DELETE FROM settings WHERE ${IS_PROTECTED}`, db).run(JSON.stringify(RESTORE_PROTECTED_SETTING_KEYS));
  writeSettings(settings);
  ignoringFailure(() => resyncOwnerEmail(db));
  if (!settings.has('cloud_device_secret') || !settings.has('cloud_pos_hash')) ensureCloudIdentity();
  bumpSettingsRevision();
}

function resyncOwnerEmail(db: Database): void {
  const owners = sqlValue<string>(
    "SELECT email FROM users WHERE role = 'owner' AND is_active = 1 AND TRIM(email) != '' ORDER BY created_at, id",
    db,
  )
    .all()
    .map(normalizeEmail);
  const [oldest] = owners;
  if (oldest && !owners.includes(normalizeEmail(getSettingValue('email', db)))) upsertSetting('email', oldest);
}

function readSettings(
  db: Database,
  condition: string,
  keys: readonly string[],
): Map<string, string | null> | undefined {
  const query = `SELECT key, value FROM settings WHERE ${condition}`;
  const rows = readIfPossible(db, 'settings', () =>
    sql<{ key: string; value: string | null }>(query, db).all(JSON.stringify(keys)),
  );
  return rows && new Map(rows.map(({ key, value }) => [key, value]));
}
