/*
 * Prepares and judges a staged backup that is to become the live database as a whole file.
 * repairStagedBackupSchema comes first and may write to the copy; validateDirectBackup then reads
 * it and returns the first objection, or null. The checks share that convention and are chained
 * with ??, so each can build on the ones before it: the ledger is read only when the required
 * tables and columns are known to exist.
 */
import type { Database } from 'better-sqlite3';
import { getCurrentSchemaVersion } from '../../db/connection.ts';
import { readDatabaseFile } from '../../db/replacement/file-health.ts';
import { isRegularFile } from '../../db/replacement/files.ts';
import { getSchemaDefinitions } from '../../db/schema/definitions.ts';
import { applySafeFixes } from '../../db/schema/health-check.ts';
import { columnsOf } from '../../db/schema/pragmas.ts';
import { findSchemaDeviation, getRecoverySchemaReference, type ReferenceSchema } from '../../db/schema/reference.ts';
import { sqlValue } from '../../db/sql.ts';
import { getTables } from '../../db/tables.ts';
import { log } from '../../platform/log.ts';
import { openSqlite } from '../../platform/sqlite.ts';
import { parseCanonicalSchemaVersion } from '../../rules/backup-names.ts';
import { reasonOf } from '../failures.ts';
import { readStamp } from '../files/stamp.ts';
import { type Baseline, countNewViolations } from '../foreign-keys.ts';
import { validateInventoryLedgerReplacement } from '../ledger/checks.ts';
import { inspectInventoryLedger, readStockToReplace } from '../ledger/stored-ledger.ts';
import { hasCompanions } from './staging.ts';

type Connection = Database;

/** Adds what is missing from the staged copy's schema, so that a lost index does not make the backup unusable. */
export function repairStagedBackupSchema(path: string, version: number): void {
  let staged: Connection | undefined;
  try {
    staged = openSqlite(path, { fileMustExist: true });
    // A copy of another version is left untouched; checkVersion refuses it afterwards.
    if (getCurrentSchemaVersion(staged) !== version) return;
    const { applied, errors } = applySafeFixes(undefined, staged);
    if (applied.length > 0) {
      log.info(`[DB] restoreBackup: repaired ${applied.length} schema difference(s) in the staged backup`);
    }
    for (const { id, error } of errors) log.warn(`[DB] restoreBackup: could not repair ${id}: ${error}`);
  } catch (error) {
    // Neither an error here nor a repair that failed stops the restore. validateDirectBackup
    // decides on the file as it then stands.
    log.warn('[DB] restoreBackup: staged backup schema repair skipped:', error);
  } finally {
    // Closing matters for the next step: in write-ahead mode SQLite normally folds the log into
    // the file when the last connection closes, and validation refuses a file that still has
    // companions.
    staged?.close();
  }
}

/** Why the file may not become the live database, or null. It will run as it is, triggers and all, so the test is strict. */
export function validateDirectBackup(
  path: string,
  live: Connection,
  version: number,
  baseline: Baseline,
): string | null {
  if (!isRegularFile(path)) return 'Direct restore source must be a regular file';
  // Staging asked this of the source, but the repair has since had the copy open for writing.
  if (hasCompanions(path)) return 'Direct restore source must not have SQLite sidecars';
  try {
    // The definitions come last, so that a missing table or column is named by its own message and
    // not reported as a general difference.
    return readDatabaseFile(
      path,
      (backup) =>
        checkVersion(backup, version) ??
        checkSoundness(backup, baseline) ??
        checkTables(backup, getRecoverySchemaReference(version)) ??
        checkLedger(backup, live) ??
        checkDefinitions(backup, getRecoverySchemaReference(version)),
    );
  } catch (error) {
    // Nothing has been replaced yet, so even a file that cannot be read gives an objection and not
    // an exception.
    return `Backup validation failed: ${reasonOf(error)}`;
  }
}

/** The damage that SQLite finds in the file, or null. */
function findDamage(db: Connection): string | null {
  const lines = sqlValue<string>('PRAGMA integrity_check', db).all();
  // SQLite answers with the single row 'ok' when it finds nothing wrong, and otherwise with a row
  // for each problem; rows "a" and "b" become "a; b".
  return lines.every((line) => line === 'ok') ? null : lines.join('; ');
}

function checkVersion(backup: Connection, version: number): string | null {
  const stamp = parseCanonicalSchemaVersion(readStamp(backup).get('schema_version'));
  // For version 12, both the stamp and the header must say 12. Unlike in restoreBackup, a header
  // alone is not enough.
  const agrees = stamp === version && getCurrentSchemaVersion(backup) === version;
  return agrees ? null : `Direct restore requires matching metadata/header schema v${version}`;
}

function checkSoundness(backup: Connection, baseline: Baseline): string | null {
  const damage = findDamage(backup);
  if (damage) return `Backup integrity check failed: ${damage}`;
  // Counted against the baseline, so violations listed there do not by themselves disqualify the
  // backup.
  const violations = countNewViolations(backup, baseline);
  return violations > 0 ? `Backup contains ${violations} new foreign-key violation(s)` : null;
}

function checkTables(backup: Connection, { tables }: ReferenceSchema): string | null {
  const present = getTables(backup);
  const missingTables = [...tables.keys()].filter((table) => !present.includes(table));
  if (missingTables.length > 0) return `Backup is missing required table(s): ${missingTables.join(', ')}`;
  for (const [table, required] of tables) {
    const columns = columnsOf(backup, table).map(({ name }) => name);
    // Compares names only, and in one direction. If id, name and price are required and the table
    // has id, name and note, price is reported and note passes.
    const missing = required.filter((column) => !columns.includes(column));
    if (missing.length > 0) return `Backup table ${table} is missing required column(s): ${missing.join(', ')}`;
  }
  return null;
}

function checkLedger(backup: Connection, live: Connection): string | null {
  const ledger = inspectInventoryLedger(backup);
  // The backup's own ledger must be in order before it is compared with the live stock; a problem
  // found in it ends the check.
  return ledger.problem ?? validateInventoryLedgerReplacement(readStockToReplace(live, true), ledger);
}

function checkDefinitions(backup: Connection, reference: ReferenceSchema): string | null {
  // Looks at the file after the repair, so an index that could be put back no longer counts as a
  // deviation.
  const deviation = findSchemaDeviation(getSchemaDefinitions(backup), reference);
  if (!deviation) return null;
  return deviation.kind === 'unapproved'
    ? `Backup contains unapproved schema object ${deviation.key}`
    : `Backup schema object ${deviation.key} is missing or differs from the current definition`;
}
