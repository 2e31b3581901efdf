import { currentConnection } from '../db/connection.ts';
import { getDbPath } from '../db/paths.ts';
import {
  companionsOf,
  DatabaseFileStays,
  type InstallMessages,
  isLiveDatabaseTarget,
} from '../db/replacement/files.ts';
import {
  beginDatabaseReplacementJournal,
  keepOldDatabase,
  putSnapshotBack,
  type ReplacementJournalHandle,
} from '../db/replacement/journal.ts';
import { reasonOf } from './failures.ts';

interface RollbackMessages extends InstallMessages {
  /** One message for both the original failure and the failure of the rollback. */
  bothFailed(failure: string, rollbackFailure: string): string;
}

export function isLiveDatabaseOrCompanion(path: string): boolean {
  const dbPath = getDbPath();
  return [dbPath, ...companionsOf(dbPath)].some((file) => isLiveDatabaseTarget(path, file));
}

/** Uses the live file as the snapshot. That needs a full checkpoint, which a reader in another program can block. */
export function beginRestoreJournal(baselineViolations?: Iterable<string>): ReplacementJournalHandle {
  const isBusy = currentConnection().pragma('wal_checkpoint(TRUNCATE)', { simple: true }) !== 0;
  if (isBusy) throw new Error('Another program is using the database');
  return beginDatabaseReplacementJournal(getDbPath(), 'restore', baselineViolations);
}

/** Undoes a replacement that was not committed. Returns the error to report, which also names a failed rollback. */
export function rollBack(journal: ReplacementJournalHandle, failure: unknown, messages: RollbackMessages): unknown {
  try {
    if (failure instanceof DatabaseFileStays) keepOldDatabase(journal);
    else putSnapshotBack(journal, messages);
    return failure;
  } catch (cause) {
    return new Error(messages.bothFailed(reasonOf(failure), reasonOf(cause)), { cause });
  }
}
