import { linkSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { syncDirectory, syncFile } from '../../platform/atomic-file.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { fileNameTime, isRestoreSafetyCopyName, restoreSafetyCopyName } from '../../rules/backup-names.ts';
import { stampBackupFile } from '../backup-stamp.ts';
import { getCurrentSchemaVersion } from '../connection.ts';
import { getBackupDir } from '../paths.ts';
import { readDatabaseFile } from './file-health.ts';
import { copyDurably, listFolder, listNewestFirst, pathEntryExists, writeWhole } from './files.ts';

const MAX_RETAINED_RESTORE_SAFETY_COPIES = 3;

/**
 * Keeps what a committed restore replaced as a backup that can undo it, and gives its path. The snapshot is copied, not
 * moved, because the journal refers to it until it is finalized. Never throws: the restore has succeeded.
 */
export function retainRestoreSafetyCopy(snapshotPath: string, schemaVersion: number): string | null {
  if (!pathEntryExists(snapshotPath)) return null;
  const backupDir = getBackupDir();
  let path: string;
  try {
    stampIfPossible(snapshotPath, schemaVersion);
    path = join(backupDir, restoreSafetyCopyName(statSync(snapshotPath).mtime, schemaVersion));
    copyOrLink(snapshotPath, path);
    syncDirectory(backupDir);
  } catch (error) {
    log.warn('[DB] Could not retain the pre-restore safety copy:', error);
    return null;
  }
  removeSurplusCopies(backupDir, path);
  return path;
}

/** Makes up for a kill between the commit of a restore and its safety copy. Never throws. */
export function retainMissedSafetyCopy(snapshotPath: string, dbPath: string): void {
  try {
    // A snapshot's own copy is named after its time. The order of the files proves nothing once the clock was set back.
    const time = fileNameTime(statSync(snapshotPath).mtime);
    if (listFolder(getBackupDir()).some((name) => isRestoreSafetyCopyName(name) && name.includes(time))) return;
    // A restore does not change the version, and no migration has run yet.
    retainRestoreSafetyCopy(snapshotPath, readDatabaseFile(dbPath, getCurrentSchemaVersion));
  } catch (error) {
    log.warn('[DB] Could not retain the pre-restore safety copy:', error);
  }
}

/** A file that is too damaged to be stamped is kept all the same: it holds the only record of the latest sales. */
function stampIfPossible(snapshotPath: string, schemaVersion: number): void {
  try {
    stampBackupFile(snapshotPath, schemaVersion, host().version);
    syncFile(snapshotPath);
  } catch (error) {
    log.warn('[DB] Could not stamp the pre-restore safety copy:', error);
  }
}

/** On a disk without room for a copy, a hard link keeps the file when the journal's removal deletes the snapshot. */
function copyOrLink(snapshotPath: string, path: string): void {
  try {
    writeWhole(path, (unfinished) => copyDurably(snapshotPath, unfinished));
  } catch {
    linkSync(snapshotPath, path);
  }
}

/** Keeps the latest copy even if the others have later dates, as after the clock has been set back. */
function removeSurplusCopies(backupDir: string, latest: string): void {
  try {
    const earlier = listNewestFirst(backupDir, isRestoreSafetyCopyName).filter((path) => path !== latest);
    for (const path of earlier.slice(MAX_RETAINED_RESTORE_SAFETY_COPIES - 1)) rmSync(path);
    syncDirectory(backupDir);
  } catch (error) {
    log.warn('[DB] Could not apply pre-restore safety copy retention:', error);
  }
}
