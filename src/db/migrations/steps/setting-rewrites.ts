/*
 * Corrects and carries over rows of the key/value `settings` table in an existing database. Each
 * exported function is a step of its own that takes the open database and keeps no state between
 * calls. Setting values are text, so switches are compared with strings such as '0' or 'true', not
 * with booleans.
 */
import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import { now } from '../../timestamps.ts';
import { hasColumn } from '../schema-edits.ts';
import { deleteSettings, ensureSetting, overwriteSetting, readSetting, seedSettings } from '../setting-edits.ts';

export function turnOnSeededCloudSync(db: Database): void {
  // A seeded value has SQLite's time format. One that the merchant chose has an ISO time, with a "T", and is kept.
  db.prepare(
    `UPDATE settings SET value = '1', updated_at = ?
     WHERE key = 'cloud_sync_enabled' AND value = '0' AND COALESCE(updated_at, '') NOT LIKE '%T%'`,
  ).run(now());
  deleteSettings(db, ['cloud_pending_store_id']);
  seedSettings(db, { taxes_enabled: 'false' });
}

/**
 * 'true' becomes '1' and 'false' becomes '0' for four cloud switches. The filter on `value`
 * protects the ELSE branch: without it, a switch already at '1' would fall through to '0'.
 */
export function normalizeCloudFlags(db: Database): void {
  db.exec(`
    UPDATE settings SET value = CASE value WHEN 'true' THEN '1' ELSE '0' END
    WHERE value IN ('true', 'false')
      AND key IN ('cloud_sync_enabled', 'cloud_orders_enabled', 'cloud_reports_enabled', 'cloud_command_polling_enabled')`);
}

/**
 * The old keys stay in place beside the new ones. A new key that already has a row keeps its
 * value, and a missing old key selects no row, so nothing is written for it.
 */
export function copyToGenericTaxKeys(db: Database): void {
  const copy = db.prepare(
    `INSERT OR IGNORE INTO settings (key, value, updated_at)
     SELECT @to, value, CURRENT_TIMESTAMP FROM settings WHERE key = @from`,
  );
  copy.run({ from: 'gstin', to: 'tax_registration_number' });
  copy.run({ from: 'bill_show_gstn', to: 'bill_show_tax_id' });
}

/** Older error texts could hold credentials. */
export function scrubCloudLastError(db: Database): void {
  if (readSetting(db, 'cloud_last_error')) overwriteSetting(db, 'cloud_last_error', 'Cloud service request failed');
}

export function carryOverDrawerPulse(db: Database): void {
  if (!hasColumn(db, 'printers', 'cash_drawer_pulse_enabled')) return;
  // The default printer sorts first, then the name decides. With a default printer at 0 and
  // another at 1, the result is 0 and no setting is seeded; with no printer it is undefined, which
  // also fails the test for 1.
  const receiptPrinterPulses = db
    .prepare(
      `SELECT cash_drawer_pulse_enabled FROM printers
       WHERE connection_type != 'webusb' ORDER BY is_default DESC, name LIMIT 1`,
    )
    .pluck()
    .get();
  if (receiptPrinterPulses === 1) seedSettings(db, { cash_drawer_pulse_enabled: 'true' });
}

/**
 * Keeps a refusal of consent. Switches transmission on for a store that is in use and never made a choice, because its
 * stored "false" was only a default.
 */
export function settleDiagnosticsSwitches(db: Database): void {
  const refused = readSetting(db, 'diagnostics_consent') === 'false';
  const explicit = readSetting(db, 'diagnostics_settings_explicit') === 'true';
  const transmissionOff = readSetting(db, 'diagnostics_transmission_enabled') === 'false';
  const hasUsers = db.prepare('SELECT 1 FROM users LIMIT 1').get() !== undefined;

  seedSettings(db, { diagnostics_settings_explicit: 'false', diagnostics_consent_sync_pending: 'false' });
  // The order of the branches matters: a refusal wins even when the explicit flag or the presence
  // of users would lead elsewhere.
  if (refused) {
    overwriteSetting(db, 'diagnostics_settings_explicit', 'true');
    overwriteSetting(db, 'diagnostics_consent_sync_pending', 'true');
  } else if (explicit && transmissionOff) {
    overwriteSetting(db, 'diagnostics_consent_sync_pending', 'true');
  } else if (!explicit && hasUsers) {
    overwriteSetting(db, 'diagnostics_transmission_enabled', 'true');
  }
  // Read again, because a branch above may just have set it to 'true'.
  if (readSetting(db, 'diagnostics_consent_sync_pending') === 'true') {
    ensureSetting(db, 'diagnostics_consent_change_id', randomUUID);
  }
}
