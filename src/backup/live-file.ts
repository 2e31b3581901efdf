import { closeDatabase, currentConnection } from '../db/connection.ts';
import { initDatabase, type OpenOptions } from '../db/open.ts';
import { getDbPath } from '../db/paths.ts';
import { removeReplacementArtifactsDurably } from '../db/replacement/cleanup.ts';
import { companionsOf, type InstallWording, installSnapshot, isLiveDatabaseTarget } from '../db/replacement/files.ts';
import { beginDatabaseReplacementJournal, type ReplacementJournalHandle } from '../db/replacement/journal.ts';
import { reasonOf } from './failures.ts';

interface RollbackWording extends InstallWording {
  /** Tells of the failure that called for the rollback together with the rollback's own. */
  bothFailed(failure: string, rollbackFailure: string): string;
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

/** Opens whatever the live file now holds, also during a shutdown. A half-opened connection is not left behind. */
export function reopenDatabase(options?: OpenOptions): void {
  try {
    initDatabase(false, true, options);
  } catch (error) {
    closeDatabase();
    throw error;
  }
}

/**
 * Undoes a replacement that was not committed, and gives the error to report: the failure itself, unless undoing it
 * failed too. The snapshot is not tested first, because a damaged database is still the shop's. When it cannot be
 * reopened the connection stays closed: the next start would discard any sale taken meanwhile.
 */
export function rollBack(journal: ReplacementJournalHandle, failure: unknown, wording: RollbackWording): unknown {
  try {
    closeDatabase();
    installSnapshot(journal.recoveryPath, journal.dbPath, wording);
    reopenDatabase();
    removeReplacementArtifactsDurably(journal.journalPath);
    return failure;
  } catch (cause) {
    return new Error(wording.bothFailed(reasonOf(failure), reasonOf(cause)), { cause });
  }
}
