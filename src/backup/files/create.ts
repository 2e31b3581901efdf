import { randomBytes } from 'node:crypto';
import { lstatSync, mkdirSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { stampBackupFile } from '../../db/backup-stamp.ts';
import { getCurrentSchemaVersion, getDatabase } from '../../db/connection.ts';
import { throwIfDatabaseMaintenanceAborted, withDatabaseCopyLock } from '../../db/maintenance/admission.ts';
import { getBackupDir } from '../../db/paths.ts';
import { companionsOf, unfinishedPathFor } from '../../db/replacement/files.ts';
import { onceFree } from '../../platform/held-files.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { fileNameTime } from '../../rules/backup-names.ts';
import { errorCode } from '../../rules/errors.ts';
import { isOneOf } from '../../rules/fields.ts';
import { isLiveDatabaseOrCompanion } from '../live-file.ts';
import { copyAndFlush, flushFile, flushFolder, removeQuietly, requireRoomForCopy } from './disk.ts';

export interface BackupResult {
  path: string;
  schemaVersion: number;
}

export interface BackupOptions {
  /** Where the copy is made, in place of the backups folder. */
  readonly stagingDirectory?: string;
}

interface BackupPaths {
  /** Where SQLite writes its copy. */
  readonly temporary: string;
  readonly stagedTarget: string;
  readonly path: string;
}

/** Runs the work alone on the database. */
type Exclusively = <T>(work: (signal?: AbortSignal) => Promise<T>) => Promise<T>;

const PAGES_PER_STEP = 100;

/**
 * Copies the live database into one stamped, self-contained file: the target, or else a new managed backup. Tills are
 * kept out only while SQLite copies. A failure leaves no part of a file, and a target as it was.
 */
export async function createBackup(
  target?: string,
  signal?: AbortSignal,
  options: BackupOptions = {},
): Promise<BackupResult> {
  const stagingFolder = stagingFolderOf(options);
  await requireRoomForCopy(stagingFolder, ...(target ? [dirname(resolve(target))] : []));
  const exclusively: Exclusively = (work) =>
    withDatabaseCopyLock(async (signal) => {
      // The backup that this one waited for may have taken the room. The target can be on a network drive that does not
      // answer, so nobody is kept out for its sake.
      await requireRoomForCopy(stagingFolder);
      return work(signal);
    }, signal);
  return backUp(exclusively, target, options);
}

/** A managed backup, for a caller that holds the maintenance lock and has looked for room. */
export function createBackupUnlocked(signal: AbortSignal): Promise<BackupResult> {
  return backUp((work) => work(signal));
}

async function backUp(exclusively: Exclusively, target?: string, options?: BackupOptions): Promise<BackupResult> {
  let paths: BackupPaths | undefined;
  try {
    const { schemaVersion, signal, ...made } = await exclusively(async (signal) => {
      throwIfDatabaseMaintenanceAborted(signal);
      log.info('[DB] createBackup: Starting...');
      paths = preparePaths(target, options);
      return { ...paths, signal, schemaVersion: await copyLiveDatabase(paths.temporary, signal) };
    });
    const { path } = made;
    await moveIntoPlace(made, signal);
    await removeQuietly(...companionsOf(path));
    await flushFile(path);
    await requireFolderFlushed(dirname(path), 'Could not durably persist backup file');
    log.info(`[DB] ${target ? 'Backup saved to' : 'Backup created'}: ${path} (schema v${schemaVersion})`);
    return { path, schemaVersion };
  } catch (error) {
    if (paths) {
      const { temporary, stagedTarget, path } = paths;
      // On a full disk, SQLite leaves a journal.
      await removeQuietly(temporary, `${temporary}-journal`, ...companionsOf(temporary), stagedTarget);
      // A target may hold an older backup. Without one, the file is this failed backup's own.
      if (!target) await removeQuietly(path);
    }
    throw error;
  }
}

function stagingFolderOf({ stagingDirectory }: BackupOptions): string {
  return resolve(stagingDirectory || getBackupDir());
}

function preparePaths(target: string | undefined, options: BackupOptions = {}): BackupPaths {
  const stagingFolder = stagingFolderOf(options);
  const managed = join(stagingFolder, `mirel-backup-${fileNameTime(new Date())}-${randomBytes(4).toString('hex')}.db`);
  const path = target ? resolve(target) : managed;
  for (const folder of [getBackupDir(), stagingFolder]) mkdirSync(folder, { recursive: true });
  assertSafeTarget(path);
  return { temporary: unfinishedPathFor(managed), stagedTarget: unfinishedPathFor(path), path };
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
  // SQLite's last step flushes the copy and blocks the event loop. Flushing in the background keeps that step short. A
  // disk error can be ignored here, because that step still reports it.
  let flushing: Promise<void> | undefined;
  const flushed = () => {
    flushing = undefined;
  };
  try {
    await getDatabase().backup(path, {
      progress() {
        throwIfDatabaseMaintenanceAborted(signal);
        flushing ??= flushFile(path).then(flushed, flushed);
        return PAGES_PER_STEP;
      },
    });
  } finally {
    await flushing;
  }
  throwIfDatabaseMaintenanceAborted(signal);
  const schemaVersion = getCurrentSchemaVersion();
  stampBackupFile(path, schemaVersion, host().version);
  return schemaVersion;
}

/** The target may be on another file system, so the file goes beside it first and takes its name only when complete. */
async function moveIntoPlace({ temporary, stagedTarget, path }: BackupPaths, signal?: AbortSignal): Promise<void> {
  await onceFree(() => rename(temporary, stagedTarget)).catch(() => copyAndFlush(temporary, stagedTarget, signal));
  await requireFolderFlushed(dirname(path), 'Could not durably stage backup target');
  await onceFree(() => rename(stagedTarget, path));
  await flushFolder(dirname(path));
  try {
    await onceFree(() => rm(temporary, { force: true }));
  } catch (error) {
    if (process.platform !== 'win32' || !isOneOf(['EBUSY', 'EPERM'], errorCode(error))) throw error;
    log.warn(`[DB] Could not remove the temporary backup ${temporary}:`, error);
  }
}

async function requireFolderFlushed(folder: string, message: string): Promise<void> {
  if (!(await flushFolder(folder)) && process.platform !== 'win32') throw new Error(message);
}
