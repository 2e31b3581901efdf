import type { Database } from 'better-sqlite3';
import { closeDatabase, currentConnection, getDatabase, isDatabaseOpen } from '../../db/connection.ts';
import { throwIfDatabaseMaintenanceAborted } from '../../db/maintenance/admission.ts';
import { readDatabaseFile } from '../../db/replacement/file-health.ts';
import { getForeignKeyViolationKeys } from '../../db/replacement/foreign-key-violations.ts';
import {
  abortDatabaseReplacementJournal,
  commitDatabaseReplacementJournal,
  type ReplacementJournalHandle,
  recoverDatabaseReplacementJournal,
} from '../../db/replacement/journal.ts';
import { retainRestoreSafetyCopy } from '../../db/replacement/safety-copy.ts';
import { clearGoogleDriveRestoreBinding } from '../../db/settings/settings-store.ts';
import { sqlValue } from '../../db/sql.ts';
import { getColumns, getTables, isSafeIdentifier, quoteIdentifier } from '../../db/tables.ts';
import { retireTempIndexes } from '../../db/temp-index.ts';
import { log } from '../../platform/log.ts';
import { rebuildSearchIndex, rebuildSequences } from '../derived-data.ts';
import { ignoringFailure, reasonOf } from '../failures.ts';
import { type Baseline, countNewViolations, enforceForeignKeys, enforcesForeignKeys } from '../foreign-keys.ts';
import { validateInventoryLedgerReplacement } from '../ledger/checks.ts';
import {
  inspectInventoryLedger,
  LEDGER_TABLE,
  readStockToReplace,
  validateInventoryLedgerDatabase,
} from '../ledger/stored-ledger.ts';
import { beginRestoreJournal, isLiveDatabaseOrCompanion, reopenDatabase } from '../live-file.ts';
import { type LiveState, mergeLiveState } from '../live-state/live-state.ts';
import { columnList } from '../rows.ts';
import { notRestored, type RestoreAttempt, type RestoreResult, restored } from './result.ts';

const SOURCE = '_restore_src';

/** The columns of each table, in the backup's order. */
type Tables = ReadonlyMap<string, readonly string[]>;

interface Copy {
  readonly stagedPath: string;
  readonly tables: Tables;
  readonly liveState: LiveState;
  readonly baseline: Baseline;
  readonly signal?: AbortSignal;
}

/** Restores a backup of another schema version into the live file: the tables and columns that both have, and no others. */
export function dataOnlyRestore(
  stagedPath: string,
  attempt: RestoreAttempt,
  liveState: LiveState,
  signal?: AbortSignal,
): RestoreResult {
  throwIfDatabaseMaintenanceAborted(signal);
  if (isLiveDatabaseOrCompanion(stagedPath)) {
    return notRestored(attempt, 'Data-only restore source cannot be the live database or its SQLite sidecars');
  }
  const db = getDatabase();
  const { objection, backupTables } = readDatabaseFile(stagedPath, (backup) => inspectBackup(backup, db));
  if (objection) return notRestored(attempt, objection);

  const baseline = getForeignKeyViolationKeys(db);
  const tables = commonTables(backupTables, db);
  const wasEnforcing = enforcesForeignKeys(db);
  try {
    detachSource(db);
  } catch (error) {
    return notRestored(attempt, `Could not clear a previous restore attachment: ${reasonOf(error)}`);
  }
  let journal: ReplacementJournalHandle;
  try {
    journal = beginRestoreJournal();
  } catch (error) {
    return notRestored(attempt, reasonOf(error, 'Could not prepare restore recovery journal'));
  }

  try {
    copyInOneTransaction(db, { stagedPath, tables, liveState, baseline, signal });
    commitJournal(db, journal);
    letGoOfSource(db);
    return restored(attempt, tables.size);
  } catch (error) {
    const reason = cleanUpAfter(error, db, journal);
    if (journal.phase === 'committed') {
      log.warn('[DB] Data-only restore committed; cleanup remains pending:', error);
      return restored(attempt, tables.size, true);
    }
    throwIfDatabaseMaintenanceAborted(signal);
    log.error('[DB] dataOnlyRestore failed:', error);
    return notRestored(attempt, reason);
  } finally {
    if (journal.phase === 'committed') retainRestoreSafetyCopy(journal.recoveryPath, attempt.currentSchemaVersion);
    if (isDatabaseOpen()) enforceForeignKeys(currentConnection(), wasEnforcing);
  }
}

function inspectBackup(backup: Database, live: Database): { objection: string | null; backupTables: Tables } {
  const backupTables = new Map(getTables(backup).map((table) => [table, getColumns(backup, table)]));
  const hasLedger = backupTables.has(LEDGER_TABLE);
  if (!backupTables.has('products')) {
    const objection = hasLedger
      ? 'Data-only restore source cannot contain inventory movement history without products'
      : null;
    return { objection, backupTables };
  }
  const ledger = inspectInventoryLedger(backup);
  const objection = ledger.problem ?? validateInventoryLedgerReplacement(readStockToReplace(live, hasLedger), ledger);
  return { objection, backupTables };
}

/** Without the tables that have no column in common. */
function commonTables(backupTables: Tables, live: Database): Tables {
  const liveTables = getTables(live);
  const common = new Map<string, string[]>();
  for (const [table, backupColumns] of backupTables) {
    if (!liveTables.includes(table)) continue;
    if (!isSafeIdentifier(table)) {
      log.warn(`[DB] dataOnlyRestore: skipping unsafe table: ${JSON.stringify(table)}`);
      continue;
    }
    const liveColumns = getColumns(live, table);
    const shared = backupColumns.filter((column) => liveColumns.includes(column));
    for (const column of shared.filter((name) => !isSafeIdentifier(name))) {
      log.warn(`[DB] dataOnlyRestore: skipping unsafe column: ${JSON.stringify(column)} in ${table}`);
    }
    if (shared.some(isSafeIdentifier)) common.set(table, shared.filter(isSafeIdentifier));
  }
  return common;
}

/** With foreign keys off the order of the tables does not matter; one comparison at the end takes their place. */
function copyInOneTransaction(db: Database, { stagedPath, tables, liveState, baseline, signal }: Copy): void {
  enforceForeignKeys(db, false);
  db.prepare(`ATTACH DATABASE ? AS ${SOURCE}`).run(stagedPath);
  db.exec('BEGIN IMMEDIATE');
  retireTempIndexes(db);
  for (const [table, columns] of tables) {
    throwIfDatabaseMaintenanceAborted(signal);
    const [name, list] = [quoteIdentifier(table), columnList(columns)];
    db.exec(`DELETE FROM main.${name}; INSERT INTO main.${name} (${list}) SELECT ${list} FROM ${SOURCE}.${name}`);
    log.info(`[DB] Restored ${table}: ${columns.length} columns`);
  }
  mergeLiveState(db, liveState);
  clearGoogleDriveRestoreBinding(db);
  rebuildSequences(db);
  rebuildSearchIndex(db);

  const problem = validateInventoryLedgerDatabase(db);
  if (problem) throw new Error(`Restore would violate the inventory ledger: ${problem}`);
  const violations = countNewViolations(db, baseline);
  if (violations > 0) throw new Error(`Restore would introduce ${violations} new foreign-key violation(s)`);
  throwIfDatabaseMaintenanceAborted(signal);
  db.exec('COMMIT');
}

/** The rows are committed already, so without the journal's commit the snapshot has to come back. */
function commitJournal(db: Database, journal: ReplacementJournalHandle): void {
  try {
    commitDatabaseReplacementJournal(journal);
  } catch (failure) {
    try {
      recoverDatabaseReplacementJournal(journal);
    } catch (cause) {
      // Still the connection with the restored rows: no sale may be taken on what the next start will discard.
      if (db.open) closeDatabase();
      const message = `Restore journal commit failed: ${reasonOf(failure)}; database recovery also failed: ${reasonOf(cause)}`;
      throw new Error(message, { cause });
    }
    throw failure;
  }
}

function letGoOfSource(db: Database): void {
  try {
    detachSource(db);
  } catch (failure) {
    try {
      reopenDatabase();
    } catch (cause) {
      const message = `Restore committed but source cleanup failed: ${reasonOf(failure)}; database reopen also failed: ${reasonOf(cause)}`;
      throw new Error(message, { cause });
    }
  }
}

/** Leaves the connection without a transaction or an attachment, or else closed. Gives the words for the failure. */
function cleanUpAfter(failure: unknown, db: Database, journal: ReplacementJournalHandle): string {
  const reason = reasonOf(failure, 'Restore failed');
  try {
    if (db.inTransaction) db.exec('ROLLBACK');
    if (db.open) detachSource(db);
  } catch (cleanupFailure) {
    try {
      reopenDatabase();
    } catch (reopenFailure) {
      return `${reason}; cleanup failed: ${reasonOf(cleanupFailure)}; database reopen failed: ${reasonOf(reopenFailure)}`;
    }
  }
  // Left in place beside an open database, the journal would undo every later sale at the next start.
  ignoringFailure(() => abortDatabaseReplacementJournal(journal));
  return reason;
}

function detachSource(db: Database): void {
  const isAttached = sqlValue('SELECT 1 FROM pragma_database_list WHERE name = ?', db).get(SOURCE);
  if (isAttached) db.exec(`DETACH DATABASE ${SOURCE}`);
}
