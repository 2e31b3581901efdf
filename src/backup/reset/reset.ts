import { setImmediate } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';
import { throwIfDatabaseMaintenanceAborted, withDatabaseMaintenanceLock } from '../../db/admission.ts';
import { closeDatabase, currentConnection, getDatabase, withTxn } from '../../db/connection.ts';
import { getForeignKeyViolationKeys } from '../../db/replacement/foreign-key-violations.ts';
import {
  beginDatabaseReplacementJournal,
  commitDatabaseReplacementJournal,
  type ReplacementJournalHandle,
} from '../../db/replacement/journal.ts';
import { log } from '../../platform/log.ts';
import { reasonOf } from '../failures.ts';
import { createBackupUnlocked } from '../files/create.ts';
import { putSnapshotBack, removeLiveFiles, reopenDatabase } from '../live-file.ts';
import { captureSettings, writeSettings } from '../live-state/settings.ts';
import { LOCAL_BACKUP_SETTING_KEY } from '../local/service.ts';

export interface ResetResult {
  /** The safety backup of what was there before. */
  readonly backupPath: string;
  readonly committed: true;
  readonly cleanupPending: boolean;
}

/** Both count as "yes" when they have no row, so losing them would undo the owner's "no". */
const CARRIED_OVER = [LOCAL_BACKUP_SETTING_KEY, 'support_remote_access'];

/** Replaces the database by one as on a first start. The caller has opened the replacement boundary. */
export function resetDatabaseWithBackup(signal?: AbortSignal): Promise<ResetResult> {
  return withDatabaseMaintenanceLock((lockSignal) => resetDatabaseWithBackupUnlocked(lockSignal), signal);
}

/** `furnish` puts into the fresh database what is to survive; when it throws, the old database comes back. */
export async function resetDatabaseWithBackupUnlocked(
  signal: AbortSignal,
  furnish?: (fresh: Database) => void,
): Promise<ResetResult> {
  const { path: backupPath } = await createBackupUnlocked(undefined, signal);
  throwIfDatabaseMaintenanceAborted(signal);
  const baseline = getForeignKeyViolationKeys(getDatabase());
  const carried = captureSettings(getDatabase(), CARRIED_OVER);
  const journal = beginDatabaseReplacementJournal(backupPath, 'reset', baseline);

  try {
    closeDatabase();
    await giveWay(signal);
    removeLiveFiles();
    await giveWay(signal);
    reopenDatabase();
    await giveWay(signal);
    withTxn(() => {
      writeSettings(carried);
      furnish?.(currentConnection());
    });
    await giveWay(signal);
    commitDatabaseReplacementJournal(journal, baseline, 'Could not durably commit reset database');
    return { backupPath, committed: true, cleanupPending: false };
  } catch (error) {
    if (journal.phase !== 'committed') throw rollBack(journal, error);
    log.warn('[DB] Reset committed; cleanup remains pending:', error);
    return { backupPath, committed: true, cleanupPending: true };
  }
}

/** Lets the event loop turn once, so that a shutdown can make itself heard between two steps. */
async function giveWay(signal: AbortSignal): Promise<void> {
  await setImmediate();
  throwIfDatabaseMaintenanceAborted(signal);
}

/** Gives the error to report: the failure itself, unless the old database could not be put back either. */
function rollBack(journal: ReplacementJournalHandle, failure: unknown): unknown {
  try {
    putSnapshotBack(journal, {
      filesRemain: 'Could not remove database files',
      notDurable: 'Could not durably recover reset database',
    });
    return failure;
  } catch (cause) {
    const message = `Database reset failed: ${reasonOf(failure)}; database recovery also failed: ${reasonOf(cause)}`;
    return new Error(message, { cause });
  }
}
