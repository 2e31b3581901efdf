/*
 * Puts a staged backup in the place of the live database file once the copy has passed its checks.
 * directRestore repairs and validates the copy and opens a journal; swapFile then exchanges the
 * files, and adoptRestoredData carries the captured live state into the restored database and
 * tests the result. The journal's phase decides what a failure means: before the commit the swap
 * is rolled back and an error is thrown, afterwards the restore counts as done.
 */
import { copyFileSync } from 'node:fs';
import { closeDatabase, currentConnection, getDatabase, withTxn } from '../../db/connection.ts';
import { getDbHealth, runStartupIntegrityCheck } from '../../db/health.ts';
import { throwIfDatabaseMaintenanceAborted } from '../../db/maintenance/admission.ts';
import { getDbPath } from '../../db/paths.ts';
import { readDatabaseFile } from '../../db/replacement/file-health.ts';
import { requireDatabaseFilesRemoved } from '../../db/replacement/files.ts';
import { getReadableViolationKeys } from '../../db/replacement/foreign-key-violations.ts';
import { commitDatabaseReplacementJournal, reopenDatabase } from '../../db/replacement/journal.ts';
import { retainRestoreSafetyCopy } from '../../db/replacement/safety-copy.ts';
import { clearGoogleDriveRestoreBinding } from '../../db/settings/settings-store.ts';
import { getTables } from '../../db/tables.ts';
import { log } from '../../platform/log.ts';
import { rebuildSequences } from '../derived-data.ts';
import { type Baseline, countNewViolations } from '../foreign-keys.ts';
import { beginRestoreJournal, rollBack } from '../live-file.ts';
import { type LiveState, mergeLiveState } from '../live-state/live-state.ts';
import { notRestored, type RestoreAttempt, type RestoreResult, restored } from './result.ts';
import { repairStagedBackupSchema, validateDirectBackup } from './validation.ts';

const ROLLBACK_MESSAGES = {
  filesRemain: 'Could not remove database files during recovery',
  notDurable: 'Could not durably recover direct-restore database',
  bothFailed: (failure: string, rollbackFailure: string) =>
    `Direct restore failed: ${failure}; live database recovery failed: ${rollbackFailure}`,
};

/** Swaps the live file for a backup of the same schema version. The committed journal is left for the boundary. */
export function directRestore(
  stagedPath: string,
  attempt: RestoreAttempt,
  liveState: LiveState,
  signal?: AbortSignal,
): RestoreResult {
  throwIfDatabaseMaintenanceAborted(signal);
  const db = getDatabase();
  const version = attempt.currentSchemaVersion;
  repairStagedBackupSchema(stagedPath, version);
  // Read after the repair and while the live connection is still open, since it takes both
  // databases. Validation, the journal and the final test all use this one baseline.
  const baseline = readDatabaseFile(stagedPath, (backup) => getReadableViolationKeys(db, backup));
  const objection = validateDirectBackup(stagedPath, db, version, baseline);
  if (objection) return notRestored(attempt, objection);

  log.info('[DB] restoreBackup: Direct restore (same schema version)');
  const journal = beginRestoreJournal(baseline);
  let cleanupPending = false;
  try {
    swapFile(stagedPath, signal);
    adoptRestoredData(liveState, baseline);
    // The last point at which an abort still undoes the swap. Once the commit is through, the
    // signal is no longer consulted.
    throwIfDatabaseMaintenanceAborted(signal);
    commitDatabaseReplacementJournal(journal, baseline, 'Could not durably commit restored database');
  } catch (error) {
    // The phase decides here, not the kind of error. When the commit step throws although the
    // phase is already 'committed', the restored database stands, so the error is only logged and
    // reported as pending cleanup.
    if (journal.phase !== 'committed') throw rollBack(journal, error, ROLLBACK_MESSAGES);
    log.warn('[DB] Direct restore committed; cleanup remains pending:', error);
    cleanupPending = true;
  }
  retainRestoreSafetyCopy(journal.recoveryPath, version);
  return restored(attempt, getTables(currentConnection()).length, cleanupPending);
}

function swapFile(stagedPath: string, signal?: AbortSignal): void {
  throwIfDatabaseMaintenanceAborted(signal);
  // The order matters: the connection lets go of the files before they are removed, and the old
  // files are gone before the copy arrives, because SQLite could otherwise apply a leftover
  // write-ahead log to the new file.
  closeDatabase();
  requireDatabaseFilesRemoved(getDbPath());
  copyFileSync(stagedPath, getDbPath());
  // The check is put off because adoptRestoredData runs it itself, after the live state has been
  // merged.
  reopenDatabase({ deferIntegrityCheck: true });
}

function adoptRestoredData(liveState: LiveState, baseline: Baseline): void {
  const db = currentConnection();
  // One transaction, so that the three changes take effect together or not at all. The sequences
  // follow the merge so that they are rebuilt with the merged rows in place.
  withTxn(() => {
    mergeLiveState(db, liveState);
    rebuildSequences(db);
    clearGoogleDriveRestoreBinding(db);
  });
  runStartupIntegrityCheck();
  // The check above hands back no result here; its finding is read through getDbHealth, so it has
  // to run first. Throwing comes before the commit and so makes directRestore roll back.
  if (!getDbHealth().ok || countNewViolations(db, baseline) > 0) {
    throw new Error('Restored database failed integrity validation');
  }
}
