import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Database } from 'better-sqlite3';
import { host } from '../platform/host.ts';
import { log } from '../platform/log.ts';
import { loadSqlite, openSqlite } from '../platform/sqlite.ts';
import { assertWritable } from '../platform/startup-error.ts';
import { adoptConnection, assertDatabaseAccessOpen, bumpSettingsRevision, closeDatabase } from './connection.ts';
import { runStartupIntegrityCheck } from './health.ts';
import { assertDatabaseNotLost, writeInitializedMarker } from './initialized-marker.ts';
import { runMigrations, supportedVersion } from './migrations/runner.ts';
import { getBackupDir, getDbPath } from './paths.ts';
import { autoRepairDefaultPrinter } from './repairs/default-printer.ts';
import { autoRepairPaymentDetails } from './repairs/payment-details.ts';
import { repairSequences } from './repairs/sequence-counters.ts';
import { companionsOf } from './replacement/files.ts';
import { recoverInterruptedDatabaseReplacement } from './replacement/startup-recovery.ts';
import { registerOrderSearchFunctions } from './search-functions.ts';
import { registerSettingsRevisionTriggers } from './settings/revision-triggers.ts';

export interface OpenOptions {
  /** For a caller that has just checked the file, and runs the check itself once it has written to it. */
  readonly deferIntegrityCheck?: boolean;
  /** Runs once no interrupted replacement is left, and before anything needs free space. */
  tidyUp?(): void;
}

/**
 * Opens the database, migrates it, checks it and repairs it. Start-up uses the defaults; whoever has just replaced the
 * file reopens it with `(false, true)`. When a migration fails the connection stays open for the caller to close.
 */
export function initDatabase(
  recoverInterruptedReplacement = true,
  allowDuringShutdown = false,
  { deferIntegrityCheck = false, tidyUp }: OpenOptions = {},
): void {
  if (!allowDuringShutdown) assertDatabaseAccessOpen();
  closeDatabase();

  const dbPath = getDbPath();
  const backupDir = getBackupDir();
  mkdirSync(backupDir, { recursive: true });
  if (recoverInterruptedReplacement) {
    // Without its driver, the recovery would take every file for a damaged one.
    loadSqlite();
    recoverInterruptedDatabaseReplacement(dbPath, backupDir);
    assertDatabaseNotLost(dbPath);
  }
  tidyUp?.();

  log.info(`[DB] Opening database at: ${dbPath}`);
  const db = openSupportedFile(dbPath);
  adoptConnection(db);
  registerOrderSearchFunctions(db);
  db.pragma('journal_mode = WAL');
  db.pragma('synchronous = NORMAL');
  db.pragma('busy_timeout = 5000');

  db.pragma('foreign_keys = OFF');
  runMigrations(db, { backupDir, appVersion: host().version });
  db.pragma('foreign_keys = ON');
  // The migrations wrote settings before any trigger could see it.
  bumpSettingsRevision();
  registerSettingsRevisionTriggers(db);

  if (!deferIntegrityCheck) runStartupIntegrityCheck();
  repairSequences();
  autoRepairPaymentDetails();
  autoRepairDefaultPrinter();
  writeInitializedMarker();
}

/**
 * A file that is refused never becomes the live connection, so nothing can write to it. File permissions are checked
 * first: SQLite opens a read-only file without an error, and leaves read-only "-wal" and "-shm" files beside it.
 */
function openSupportedFile(dbPath: string): Database {
  for (const path of [dirname(dbPath), dbPath, ...companionsOf(dbPath)]) assertWritable(path);
  const db = openSqlite(dbPath);
  try {
    supportedVersion(db);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}
