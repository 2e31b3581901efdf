import { fsyncSync, lstatSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { log } from '../../platform/log.ts';
import { closeDatabase, currentConnection, isDatabaseOpen, liveFileDescriptor } from '../connection.ts';
import { initDatabase } from '../open.ts';
import { getBackupDir, getDbPath } from '../paths.ts';
import { removeReplacementArtifactsDurably, restoreReplacementCleanupEvidence } from './cleanup.ts';
import { isUsableSnapshot } from './file-health.ts';
import { copyAsSnapshot, installSnapshot, pathEntryExists, requireFolderSynced } from './files.ts';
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
    copyAsSnapshot(recoverySource, handle.recoveryPath);
    record(handle, 'prepared', baselineViolations);
    return handle;
  } catch (error) {
    discardUnbegun(handle);
    throw error;
  }
}

function discardUnbegun({ journalPath, recoveryPath }: ReplacementJournalHandle): void {
  try {
    // Without a journal nothing refers to the snapshot, and a full disk would have no room for evidence of it.
    if (pathEntryExists(journalPath)) removeReplacementArtifactsDurably(journalPath);
    else for (const path of [`${journalPath}.tmp`, recoveryPath]) rmSync(path, { force: true });
  } catch (error) {
    log.error('[DB] Could not remove an unused replacement journal:', error);
  }
}

/** Makes the new database durable and then authoritative. After a failure the handle's phase tells which one is. */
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
  if (isDatabaseOpen() && readReplacementJournal(journalPath)?.phase === 'prepared') {
    removeReplacementArtifactsDurably(journalPath);
  }
}

export function finalizeDatabaseReplacementJournal({ journalPath }: ReplacementJournalHandle): void {
  if (readReplacementJournal(journalPath)?.phase !== 'committed')
    throw new Error('Database replacement is not committed');
  removeReplacementArtifactsDurably(journalPath);
}

/** Puts the snapshot of a prepared replacement back and reopens it. A committed replacement stands. */
export function recoverDatabaseReplacementJournal({
  journalPath,
  recoveryPath,
  dbPath,
}: ReplacementJournalHandle): void {
  const journal = readReplacementJournal(journalPath);
  if (journal?.phase === 'committed') return;
  if (journal?.recoveryPath !== recoveryPath || journal.dbPath !== dbPath) {
    throw new Error('Database replacement journal could not be validated');
  }
  try {
    // A snapshot that is missing is reported in the file system's own words.
    lstatSync(recoveryPath);
    if (!isUsableSnapshot(recoveryPath, new Set(journal.baselineForeignKeyViolations))) {
      throw new Error('Database replacement recovery snapshot could not be validated');
    }
    closeDatabase();
    installSnapshot(recoveryPath, dbPath, {
      filesRemain: 'Could not clear failed database replacement',
      notDurable: 'Could not durably recover failed database replacement',
    });
    initDatabase(false, true);
  } catch (error) {
    // The next start will put the snapshot back, and would discard any sale taken until then.
    closeDatabase();
    throw error;
  }
  removeReplacementArtifactsDurably(journalPath);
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
