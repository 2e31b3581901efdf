/*
 * Lists, deletes and recognises the backup files in the backup folder. The folder is read afresh
 * for each listing and nothing is cached, so a cursor marks a place in the sort order and not an
 * index. Listing and recognition share one name test, while deletion checks the name against its
 * own pattern.
 */
import { existsSync, lstatSync, realpathSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import { getBackupDir } from '../../db/paths.ts';
import { listFolder } from '../../db/replacement/files.ts';
import { onceFree } from '../../platform/held-files.ts';
import { encodeBackupCursor, isRestoreSafetyCopyName } from '../../rules/backup-names.ts';
import { CodedError } from '../../rules/errors.ts';
import {
  assertBackupPageLimit,
  type BackupCursor,
  type BackupPageOptions,
  decodeBackupCursor,
  newestFirst,
} from './pagination.ts';
import { readBackupSchemaVersion } from './stamp.ts';

interface BackupFile {
  fileName: string;
  path: string;
  sizeBytes: number;
  /**
   * The file's modification time in ISO form, so a later write to the file moves it in the list.
   */
  createdAt: string;
  kind: 'auto' | 'manual';
}

export interface BackupPage {
  backups: (BackupFile & { schemaVersion: number | null })[];
  /**
   * Null on the last page, and so also whenever no limit was given.
   */
  nextCursor: string | null;
  hasMore: boolean;
}

/** The managed backups, newest first; all of them unless a limit is given. Only the page's files are opened. */
export function listBackupsPage({ limit, cursor }: BackupPageOptions = {}): BackupPage {
  if (limit !== undefined) assertBackupPageLimit(limit);
  const after = cursor === undefined ? undefined : decodeBackupCursor(cursor);
  // Keeps the files that sort strictly after the cursor. The file it names, the last of the
  // previous page, is not repeated, and it may have been deleted since.
  const remaining = listManagedFiles()
    .filter((file) => !after || newestFirst(after, placeOf(file)) < 0)
    .sort((one, other) => newestFirst(placeOf(one), placeOf(other)));

  // With five files left and a limit of 2, the page holds two, hasMore is true and the cursor
  // names the second. Without a limit, slice returns them all.
  const page = remaining.slice(0, limit);
  const hasMore = page.length < remaining.length;
  const last = page.at(-1);
  return {
    backups: page.map((file) => ({ ...file, schemaVersion: readBackupSchemaVersion(file.path) })),
    nextCursor: hasMore && last ? encodeBackupCursor(last.createdAt, last.fileName) : null,
    hasMore,
  };
}

export async function deleteBackup(fileName: string): Promise<void> {
  // The pattern admits no separator, so the name cannot lead out of the folder.
  if (!/^mirel-backup-[\w.-]+\.db$/.test(fileName)) {
    throw new CodedError('ERR_INVALID_BACKUP_NAME', 'Invalid backup file name');
  }
  const path = join(getBackupDir(), fileName);
  if (!existsSync(path)) throw new CodedError('ERR_BACKUP_NOT_FOUND', 'Backup not found');
  await onceFree(() => rm(path));
}

/** Checks the file that the path really leads to, after following symbolic links. */
export function isManagedBackupFile(path: unknown): boolean {
  if (typeof path !== 'string' || !path) return false;
  try {
    const real = realpathSync(path);
    // Both sides are resolved, so a backup folder that is itself a symbolic link still matches.
    // The added separator keeps a sibling such as "backups-old" from passing as "backups".
    const isInside = real.startsWith(realpathSync(getBackupDir()) + sep);
    return isInside && isManagedName(basename(real)) && statSync(real).isFile();
  } catch {
    // A path that does not exist makes realpathSync throw, and so counts as not managed.
    return false;
  }
}

function isManagedName(name: string): boolean {
  return name.startsWith('mirel-backup-') && name.endsWith('.db');
}

function listManagedFiles(): BackupFile[] {
  const folder = getBackupDir();
  return listFolder(folder)
    .filter(isManagedName)
    .flatMap((fileName) => {
      const path = join(folder, fileName);
      const stats = lstatSync(path);
      // lstat does not follow links, so a symbolic link is left out like a folder, even when its
      // name fits.
      if (!stats.isFile()) return [];
      // Judged by the name alone: "mirel-backup-x-pre-v3.db" is auto, and so is a restore safety
      // copy.
      const kind = fileName.includes('-pre-v') || isRestoreSafetyCopyName(fileName) ? 'auto' : 'manual';
      return [{ fileName, path, sizeBytes: stats.size, createdAt: stats.mtime.toISOString(), kind }];
    });
}

function placeOf({ createdAt, fileName }: BackupFile): BackupCursor {
  // The name serves as the id because it is unique in the folder, whereas two files can share a
  // modification time.
  return { createdAt, id: fileName };
}
