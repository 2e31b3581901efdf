import { setImmediate } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';
import { closeDatabase, currentConnection, getDatabase, withTxn } from '../../db/connection.ts';
import { throwIfDatabaseMaintenanceAborted, withDatabaseMaintenanceLock } from '../../db/maintenance/admission.ts';
import { requireDatabaseFilesRemoved } from '../../db/replacement/files.ts';
import { getReadableViolationKeys } from '../../db/replacement/foreign-key-violations.ts';
import {
  beginDatabaseReplacementJournal,
  commitDatabaseReplacementJournal,
  reopenDatabase,
} from '../../db/replacement/journal.ts';
import { SWITCHED_OFF } from '../../db/settings/cloud-defaults.ts';
import { upsertSettings } from '../../db/settings/settings-store.ts';
import { log } from '../../platform/log.ts';
import { rollBack } from '../live-file.ts';
import { captureSettings, writeSettings } from '../live-state/settings.ts';
import { LOCAL_BACKUP_SETTING_KEY } from '../local/service.ts';
import { withSafetyBackup } from '../safety-backup.ts';

export interface ResetResult {
  /** The safety backup of what was there before. */
  readonly backupPath: string;
  readonly committed: true;
  readonly cleanupPending: boolean;
}

/** Both count as "yes" when they have no row, so losing them would undo the owner's "no". */
const CARRIED_OVER = [LOCAL_BACKUP_SETTING_KEY, 'support_remote_access'];

const ROLLBACK_MESSAGES = {
  notDurable: 'Could not durably recover reset database',
  bothFailed: (failure: string, rollbackFailure: string) =>
    `Database reset failed: ${failure}; database recovery also failed: ${rollbackFailure}`,
};

/** Replaces the database by one as on a first start. The caller has opened the replacement boundary. */
export function resetDatabaseWithBackup(signal?: AbortSignal): Promise<ResetResult> {
  return withDatabaseMaintenanceLock((lockSignal) => resetDatabaseWithBackupUnlocked(lockSignal), signal);
}

/** `furnish` writes the data to keep into the new database. If it throws, the old database is put back. */
export function resetDatabaseWithBackupUnlocked(
  signal: AbortSignal,
  furnish?: (fresh: Database) => void,
): Promise<ResetResult> {
  return withSafetyBackup(signal, (backupPath) => startAfresh(backupPath, signal, furnish));
}

async function startAfresh(
  backupPath: string,
  signal: AbortSignal,
  furnish?: (fresh: Database) => void,
): Promise<ResetResult> {
  const baseline = getReadableViolationKeys(getDatabase());
  const carried = captureSettings(getDatabase(), CARRIED_OVER);
  const journal = beginDatabaseReplacementJournal(backupPath, 'reset', baseline);

  try {
    closeDatabase();
    await giveWay(signal);
    requireDatabaseFilesRemoved(journal.dbPath);
    await giveWay(signal);
    reopenDatabase();
    // The migrations leave telemetry and the cloud on. Nothing may run before they are off, as on a first start.
    upsertSettings(SWITCHED_OFF);
    await giveWay(signal);
    withTxn(() => {
      writeSettings(carried);
      furnish?.(currentConnection());
    });
    await giveWay(signal);
    commitDatabaseReplacementJournal(journal, baseline, 'Could not durably commit reset database');
    return { backupPath, committed: true, cleanupPending: false };
  } catch (error) {
    if (journal.phase !== 'committed') throw rollBack(journal, error, ROLLBACK_MESSAGES);
    log.warn('[DB] Reset committed; cleanup remains pending:', error);
    return { backupPath, committed: true, cleanupPending: true };
  }
}

/** Yields to the event loop once, so that a shutdown request is noticed between two steps. */
async function giveWay(signal: AbortSignal): Promise<void> {
  await setImmediate();
  throwIfDatabaseMaintenanceAborted(signal);
}
