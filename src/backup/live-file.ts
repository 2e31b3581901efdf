import { dirname } from 'node:path';
import { closeDatabase, currentConnection } from '../db/connection.ts';
import { initDatabase } from '../db/open.ts';
import { getDbPath } from '../db/paths.ts';
import { removeReplacementArtifactsDurably } from '../db/replacement/cleanup.ts';
import {
  companionsOf,
  copyDurably,
  isLiveDatabaseTarget,
  removeDatabaseFiles,
  requireFolderSynced,
} from '../db/replacement/files.ts';
import { beginDatabaseReplacementJournal, type ReplacementJournalHandle } from '../db/replacement/journal.ts';

/** The words in which a caller reports the two ways that putting a database back can fail. */
export interface RollbackWording {
  readonly filesRemain: string;
  readonly notDurable: string;
}

export function isLiveDatabaseOrCompanion(path: string): boolean {
  const dbPath = getDbPath();
  return [dbPath, ...companionsOf(dbPath)].some((file) => isLiveDatabaseTarget(path, file));
}

/** Takes the live file as the snapshot. That needs all of its log in it, which another program's open read can prevent. */
export function beginRestoreJournal(baselineViolations?: Iterable<string>): ReplacementJournalHandle {
  const isBusy = currentConnection().pragma('wal_checkpoint(TRUNCATE)', { simple: true }) !== 0;
  if (isBusy) throw new Error('Another program is using the database');
  return beginDatabaseReplacementJournal(getDbPath(), 'restore', baselineViolations);
}

/** The connection must be closed. */
export function removeLiveFiles(failure = 'Could not remove database files'): void {
  const remaining = removeDatabaseFiles(getDbPath());
  if (remaining.length > 0) throw new Error(`${failure}: ${remaining.join(', ')}`);
}

/** Opens whatever the live file now holds, also during a shutdown. A half-opened connection is not left behind. */
export function reopenDatabase(): void {
  try {
    initDatabase(false, true);
  } catch (error) {
    closeDatabase();
    throw error;
  }
}

/**
 * Undoes a replacement that was not committed. The snapshot is not tested first, because a damaged database is still the
 * shop's. When it cannot be reopened the connection stays closed: the next start would discard any sale taken meanwhile.
 */
export function putSnapshotBack(journal: ReplacementJournalHandle, wording: RollbackWording): void {
  closeDatabase();
  removeLiveFiles(wording.filesRemain);
  copyDurably(journal.recoveryPath, journal.dbPath);
  requireFolderSynced(dirname(journal.dbPath), wording.notDurable);
  reopenDatabase();
  removeReplacementArtifactsDurably(journal.journalPath);
}
