import type { Database } from 'better-sqlite3';
import { announceReplacement, currentConnection, getDatabase, isDatabaseOpen } from '../../db/connection.ts';
import { throwIfDatabaseMaintenanceAborted } from '../../db/maintenance/admission.ts';
import { passesIntegrityCheck, readDatabaseFile } from '../../db/replacement/file-health.ts';
import { getReadableViolationKeys } from '../../db/replacement/foreign-key-violations.ts';
import {
  abortDatabaseReplacementJournal,
  commitDatabaseReplacementJournal,
  type ReplacementJournalHandle,
  recoverDatabaseReplacementJournal,
  reopenDatabase,
} from '../../db/replacement/journal.ts';
import { retainRestoreSafetyCopy } from '../../db/replacement/safety-copy.ts';
import { clearGoogleDriveRestoreBinding } from '../../db/settings/settings-store.ts';
import { getColumns, getTables } from '../../db/tables.ts';
import { retireTempIndexes } from '../../db/temp-index.ts';
import { log } from '../../platform/log.ts';
import { errorCode } from '../../rules/errors.ts';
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
import { beginRestoreJournal, isLiveDatabaseOrCompanion } from '../live-file.ts';
import { type LiveState, mergeLiveState } from '../live-state/live-state.ts';
import { attachSource, commonTables, copyFromSource, detachSource, type Tables } from './common-tables.ts';
import { directRestore } from './direct.ts';
import { buildRestoredFile, type RebuiltFile } from './rebuilt-file.ts';
import { notRestored, type RestoreAttempt, type RestoreResult, restored } from './result.ts';

interface Copy {
  readonly stagedPath: string;
  readonly tables: Tables;
  readonly liveState: LiveState;
  readonly baseline: Baseline;
  readonly signal?: AbortSignal;
}

/**
 * Restores a backup of another schema version: the tables and columns that both have, and no others. They are copied
 * into the live file or, when that is damaged, into a new one that takes its place.
 */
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
  let backupTables: Tables;
  let rebuilt: RebuiltFile | undefined;
  try {
    const backup = readDatabaseFile(stagedPath, (file) => inspectBackup(file, db));
    if (backup.objection) return notRestored(attempt, backup.objection);
    backupTables = backup.backupTables;
    if (!passesIntegrityCheck(db)) rebuilt = buildRestoredFile(stagedPath, backupTables, db, signal);
  } catch (error) {
    if (!isDamage(error)) throw error;
    return notRestored(attempt, describeFailure(error));
  }
  if (rebuilt) {
    const result = directRestore(rebuilt.path, attempt, liveState, signal);
    return result.success ? { ...result, tablesRestored: rebuilt.tablesRestored } : result;
  }
  const baseline = getReadableViolationKeys(db);
  return restoreInPlace(db, attempt, {
    stagedPath,
    tables: commonTables(backupTables, db),
    liveState,
    baseline,
    signal,
  });
}

function restoreInPlace(db: Database, attempt: RestoreAttempt, copy: Copy): RestoreResult {
  const { tables, signal } = copy;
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
    copyInOneTransaction(db, copy);
    commitJournal(journal);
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

/** Foreign keys are off, so the order of the tables does not matter. They are checked once at the end. */
function copyInOneTransaction(db: Database, { stagedPath, tables, liveState, baseline, signal }: Copy): void {
  enforceForeignKeys(db, false);
  attachSource(db, stagedPath);
  db.exec('BEGIN IMMEDIATE');
  retireTempIndexes(db);
  copyFromSource(db, tables, signal);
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
  announceReplacement();
}

/** The rows are already committed, so if the journal's commit fails, the snapshot must be put back. */
function commitJournal(journal: ReplacementJournalHandle): void {
  try {
    commitDatabaseReplacementJournal(journal);
  } catch (failure) {
    try {
      recoverDatabaseReplacementJournal(journal);
    } catch (cause) {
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

/** Leaves the connection with no transaction and no attached database, or else closed. Returns the error message. */
function cleanUpAfter(failure: unknown, db: Database, journal: ReplacementJournalHandle): string {
  const reason = describeFailure(failure);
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
  // When the journal cannot be removed, this logs why and closes the connection.
  ignoringFailure(() => abortDatabaseReplacementJournal(journal));
  return reason;
}

function isDamage(error: unknown): boolean {
  return errorCode(error) === 'SQLITE_CORRUPT';
}

/**
 * A corruption error must come from the backup: a damaged live file is never written to, and its unreadable parts count
 * as empty.
 */
function describeFailure(error: unknown): string {
  const reason = reasonOf(error, 'Restore failed');
  return isDamage(error) ? `The backup file is damaged: ${reason}` : reason;
}
