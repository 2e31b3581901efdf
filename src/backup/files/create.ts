import { randomBytes } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { stampBackupFile } from '../../db/backup-stamp.ts';
import { getCurrentSchemaVersion, getDatabase } from '../../db/connection.ts';
import { throwIfDatabaseMaintenanceAborted, withDatabaseMaintenanceLock } from '../../db/maintenance/admission.ts';
import { getBackupDir } from '../../db/paths.ts';
import { companionsOf, copyDurably, requireFolderSynced } from '../../db/replacement/files.ts';
import { syncDirectory, syncFile } from '../../platform/atomic-file.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { fileNameTime } from '../../rules/backup-names.ts';
import { errorCode } from '../../rules/errors.ts';
import { isOneOf } from '../../rules/fields.ts';
import { ignoringFailure } from '../failures.ts';
import { isLiveDatabaseOrCompanion } from '../live-file.ts';

export interface BackupResult {
  path: string;
  schemaVersion: number;
}

export interface BackupOptions {
  /** Where the copy is made, in place of the backups folder. */
  readonly stagingDirectory?: string;
}

const PAGES_PER_STEP = 100;

/** Copies the live database into one stamped, self-contained file: the target, or else a new managed backup. */
export function createBackup(target?: string, signal?: AbortSignal, options?: BackupOptions): Promise<BackupResult> {
  return withDatabaseMaintenanceLock((lockSignal) => createBackupUnlocked(target, lockSignal, options), signal);
}

/** For a caller that holds the maintenance lock. A failure leaves no part of a file, and a target as it was. */
export async function createBackupUnlocked(
  target?: string,
  signal?: AbortSignal,
  { stagingDirectory }: BackupOptions = {},
): Promise<BackupResult> {
  throwIfDatabaseMaintenanceAborted(signal);
  log.info('[DB] createBackup: Starting...');
  const suffix = randomBytes(4).toString('hex');
  const stagingFolder = stagingDirectory ? resolve(stagingDirectory) : getBackupDir();
  const temporary = join(stagingFolder, `mirel-backup-${fileNameTime(new Date())}-${suffix}.db`);
  const path = target ? resolve(target) : temporary;
  const stagedTarget = join(dirname(path), `.${basename(path)}.tmp-${suffix}`);
  for (const folder of [getBackupDir(), stagingFolder]) mkdirSync(folder, { recursive: true });
  assertSafeTarget(path);

  try {
    const schemaVersion = await copyLiveDatabase(temporary, signal);
    if (target) moveIntoPlace(temporary, stagedTarget, path);
    removeQuietly(companionsOf(path));
    syncFile(path);
    requireFolderSynced(dirname(path), 'Could not durably persist backup file');
    log.info(`[DB] ${target ? 'Backup saved to' : 'Backup created'}: ${path} (schema v${schemaVersion})`);
    return { path, schemaVersion };
  } catch (error) {
    removeQuietly([temporary, stagedTarget, ...companionsOf(temporary)]);
    throw error;
  }
}

function assertSafeTarget(path: string): void {
  if (isLiveDatabaseOrCompanion(path)) {
    throw new Error('Backup target cannot be the live database or its SQLite sidecars');
  }
  if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) {
    throw new Error('Backup target cannot be a symbolic link');
  }
}

/** Gives the version that it stamped. */
async function copyLiveDatabase(path: string, signal?: AbortSignal): Promise<number> {
  log.info('[DB] createBackup: Backing up to temp:', path);
  await getDatabase().backup(path, {
    progress() {
      throwIfDatabaseMaintenanceAborted(signal);
      return PAGES_PER_STEP;
    },
  });
  throwIfDatabaseMaintenanceAborted(signal);
  const schemaVersion = getCurrentSchemaVersion();
  stampBackupFile(path, schemaVersion, host().version);
  return schemaVersion;
}

/** The target may be on another file system, so the copy goes beside it first and takes its name only when complete. */
function moveIntoPlace(temporary: string, stagedTarget: string, path: string): void {
  const onWindows = process.platform === 'win32';
  copyDurably(temporary, stagedTarget);
  requireFolderSynced(dirname(path), 'Could not durably stage backup target');
  try {
    renameSync(stagedTarget, path);
  } catch (error) {
    if (!onWindows || !existsSync(path)) throw error;
    rmSync(path);
    renameSync(stagedTarget, path);
  }
  syncDirectory(dirname(path));
  try {
    rmSync(temporary);
  } catch (error) {
    // A virus scanner may hold a new file for a moment.
    if (!onWindows || !isOneOf(['EBUSY', 'EPERM'], errorCode(error))) throw error;
    log.warn(`[DB] Could not remove the temporary backup ${temporary}:`, error);
  }
}

function removeQuietly(paths: readonly string[]): void {
  for (const path of paths) ignoringFailure(() => rmSync(path, { force: true }));
}
