import { isDatabaseOpen } from '../db/connection.ts';
import { throwIfDatabaseMaintenanceAborted } from '../db/maintenance/admission.ts';
import { getBackupDir } from '../db/paths.ts';
import { createBackupUnlocked } from './files/create.ts';
import { missingRoom, removeQuietly, requireRoom, sizeOfLiveDatabase } from './files/disk.ts';

/**
 * Makes the backup that can undo a reset or an import, and then runs that. The caller holds the maintenance lock. A restore
 * makes none, because it must also work on a disk with little room.
 */
export async function withSafetyBackup<T>(signal: AbortSignal, replace: (path: string) => T | Promise<T>): Promise<T> {
  const folder = getBackupDir();
  const size = await sizeOfLiveDatabase();
  // A reset keeps a second copy until it is complete, and an import writes about as much to SQLite's log.
  await requireRoom(folder, size, size);
  const { path } = await createBackupUnlocked(signal);
  try {
    throwIfDatabaseMaintenanceAborted(signal);
    return await replace(path);
  } catch (error) {
    // The old database is in use again, and its next sales may need the room.
    if (isDatabaseOpen() && (await missingRoom(folder, 0)) > 0) await removeQuietly(path);
    throw error;
  }
}
