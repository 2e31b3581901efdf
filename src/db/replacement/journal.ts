import { fsyncSync, lstatSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { log } from '../../platform/log.ts';
import { closeDatabase, currentConnection, isDatabaseOpen, liveFileDescriptor } from '../connection.ts';
import { initDatabase, type OpenOptions } from '../open.ts';
import { getBackupDir, getDbPath } from '../paths.ts';
import { removeReplacementArtifactsDurably, restoreReplacementCleanupEvidence } from './cleanup.ts';
import { isUsableSnapshot } from './file-health.ts';
import {
  copyAsSnapshot,
  type InstallMessages,
  installSnapshot,
  pathEntryExists,
  requireFolderSynced,
  writeWhole,
} from './files.ts';
import {
  type DatabaseReplacementJournal,
  listJournals,
  type ReplacementKind,
  readReplacementJournal,
  replacementJournalPath,
  snapshotPathOf,
  writeReplacementJournal,
} from './journal-file.ts';

/**
 * Replacing the database so that a crash at any instant leaves the old one or the new. Under the maintenance lock:
 * checkpoint, begin, replace and reopen, commit; then finalize, or after a failure abort or roll back.
 *
 * The next start puts a prepared journal's snapshot back, and so discards every sale made since. A replacement that
 * fails therefore ends with its journal removed or with the connection closed.
 */

export interface ReplacementJournalHandle {
  phase: DatabaseReplacementJournal['phase'];
  readonly journalPath: string;
  readonly recoveryPath: string;
  readonly dbPath: string;
}

/** Keeps a snapshot of the source, which must be complete without its log, and records that it is the one to trust. */
export function beginDatabaseReplacementJournal(
  recoverySource: string,
  kind: ReplacementKind,
  baselineViolations?: Iterable<string>,
): ReplacementJournalHandle {
  const journalPath = replacementJournalPath(kind);
  const handle: ReplacementJournalHandle = {
    phase: 'prepared',
    journalPath,
    recoveryPath: snapshotPathOf(journalPath),
    dbPath: getDbPath(),
  };
  try {
    writeWhole(handle.recoveryPath, (unfinished) => copyAsSnapshot(recoverySource, unfinished));
    record(handle, 'prepared', baselineViolations);
    return handle;
  } catch (error) {
    discardUnbegun(handle);
    throw error;
  }
}

function discardUnbegun({ journalPath, recoveryPath }: ReplacementJournalHandle): void {
  try {
    if (pathEntryExists(journalPath)) removePreparedJournal(journalPath);
    else for (const path of [`${journalPath}.tmp`, recoveryPath]) rmSync(path, { force: true });
  } catch (error) {
    log.error('[DB] Could not remove an unused replacement journal:', error);
  }
}

function removePreparedJournal(journalPath: string): void {
  try {
    removeReplacementArtifactsDurably(journalPath);
  } catch (error) {
    closeDatabase();
    log.error(`[DB] Could not remove ${journalPath}. The database stays closed until the next start:`, error);
    throw error;
  }
}

/**
 * Flushes the new database to disk, then marks the journal "committed". After a failure, `handle.phase` tells which
 * database is the valid one.
 */
export function commitDatabaseReplacementJournal(
  handle: ReplacementJournalHandle,
  baselineViolations?: Iterable<string>,
  notDurable = 'Could not durably commit database replacement',
): void {
  currentConnection().pragma('wal_checkpoint(TRUNCATE)');
  fsyncSync(liveFileDescriptor());
  requireFolderSynced(dirname(handle.dbPath), notDurable);
  try {
    record(handle, 'committed', baselineViolations);
    handle.phase = 'committed';
  } catch (error) {
    if (readReplacementJournal(handle.journalPath)?.phase === 'committed') handle.phase = 'committed';
    throw error;
  }
}

function record(
  { journalPath, recoveryPath, dbPath }: ReplacementJournalHandle,
  phase: ReplacementJournalHandle['phase'],
  baselineViolations?: Iterable<string>,
): void {
  writeReplacementJournal(journalPath, {
    phase,
    recoveryPath,
    dbPath,
    baselineForeignKeyViolations: baselineViolations && [...baselineViolations],
    driveInvalidationRequired: true,
  });
}

/**
 * Drops the journal of a replacement that did not go ahead. While the connection is closed the old database has not been
 * put back and the snapshot may be the only copy of the shop, so the journal then stays for the next start.
 */
export function abortDatabaseReplacementJournal({ journalPath }: ReplacementJournalHandle): void {
  if (isDatabaseOpen() && readReplacementJournal(journalPath)?.phase === 'prepared') removePreparedJournal(journalPath);
}

export function finalizeDatabaseReplacementJournal({ journalPath }: ReplacementJournalHandle): void {
  if (readReplacementJournal(journalPath)?.phase !== 'committed')
    throw new Error('Database replacement is not committed');
  removeReplacementArtifactsDurably(journalPath);
}

/** Opens whatever the live file now holds, also during a shutdown. A half-opened connection is not left behind. */
export function reopenDatabase(options?: OpenOptions): void {
  try {
    initDatabase(false, true, options);
  } catch (error) {
    closeDatabase();
    throw error;
  }
}

/** Makes a prepared journal's snapshot the live database again. When any step fails, the connection stays closed. */
export function putSnapshotBack(handle: ReplacementJournalHandle, messages: InstallMessages): void {
  closeDatabase();
  installSnapshot(handle.recoveryPath, handle.dbPath, messages);
  removePreparedJournal(handle.journalPath);
  reopenDatabase();
}

/** Goes on with the old database, which was never replaced. When any step fails, the connection stays closed. */
export function keepOldDatabase({ journalPath }: ReplacementJournalHandle): void {
  reopenDatabase();
  removePreparedJournal(journalPath);
}

/** `putSnapshotBack`, after checking the journal and the snapshot on disk. A committed replacement is not undone. */
export function recoverDatabaseReplacementJournal(handle: ReplacementJournalHandle): void {
  const { journalPath, recoveryPath, dbPath } = handle;
  const journal = readReplacementJournal(journalPath);
  if (journal?.phase === 'committed') return;
  closeDatabase();
  if (journal?.recoveryPath !== recoveryPath || journal.dbPath !== dbPath) {
    throw new Error('Database replacement journal could not be validated');
  }
  // Throws the file system's own error when the snapshot is missing.
  lstatSync(recoveryPath);
  if (!isUsableSnapshot(recoveryPath)) throw new Error('Database replacement recovery snapshot could not be validated');
  putSnapshotBack(handle, {
    filesRemain: 'Could not clear failed database replacement',
    notDurable: 'Could not durably recover failed database replacement',
  });
}

/** The newest journal, if it is valid. An older one behind an invalid one is not looked at. */
export function getDatabaseReplacementJournal(): ReplacementJournalHandle | null {
  restoreReplacementCleanupEvidence(getBackupDir(), getDbPath());
  const journalPath = newestJournalPath();
  const journal = journalPath && readReplacementJournal(journalPath);
  return journal
    ? { phase: journal.phase, journalPath, recoveryPath: journal.recoveryPath, dbPath: journal.dbPath }
    : null;
}

function newestJournalPath(): string | undefined {
  try {
    return listJournals(getBackupDir())[0];
  } catch {
    return undefined;
  }
}
