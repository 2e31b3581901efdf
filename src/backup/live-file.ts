import { currentConnection } from '../db/connection.ts';
import { getDbPath } from '../db/paths.ts';
import { companionsOf, type InstallWording, isLiveDatabaseTarget } from '../db/replacement/files.ts';
import {
  beginDatabaseReplacementJournal,
  putSnapshotBack,
  type ReplacementJournalHandle,
} from '../db/replacement/journal.ts';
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

/** Undoes a replacement that was not committed, and gives the error to report: the failure, unless undoing it failed too. */
export function rollBack(journal: ReplacementJournalHandle, failure: unknown, wording: RollbackWording): unknown {
  try {
    putSnapshotBack(journal, wording);
    return failure;
  } catch (cause) {
    return new Error(wording.bothFailed(reasonOf(failure), reasonOf(cause)), { cause });
  }
}
