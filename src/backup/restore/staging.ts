/*
 * Copies the file chosen for a restore into a staging folder and returns the copy's path with the
 * means to remove it. copySource accepts only a regular file without companions, and compares its
 * identity, size and modification time around the copying, so that a source replaced or altered
 * meanwhile is refused. After success the caller must call discard; after a failure the folder is
 * removed here.
 */
import { type BigIntStats, closeSync, constants, fstatSync, lstatSync, openSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { getDbPath } from '../../db/paths.ts';
import { companionsOf, copyOpenFile, pathEntryExists } from '../../db/replacement/files.ts';
import { ignoringFailure } from '../failures.ts';
import { createStagingFolder } from '../files/staging-folder.ts';
import { isLiveDatabaseOrCompanion } from '../live-file.ts';

export interface StagedSource {
  readonly path: string;
  discard(): void;
}

/** Makes a private copy, so that what is validated is what is restored, and the owner's file is never written to. */
export function materializeRestoreSource(source: string): StagedSource {
  const folder = createStagingFolder('restore-source');
  const path = join(folder, 'source.db');
  // A failed removal is ignored, so that it cannot hide the restore's outcome or the error that
  // led to it.
  const discard = () => ignoringFailure(() => rmSync(folder, { recursive: true, force: true }));
  try {
    copySource(source, path);
    return { path, discard };
  } catch (error) {
    discard();
    throw error;
  }
}

export function hasCompanions(path: string): boolean {
  return companionsOf(path).some(pathEntryExists);
}

function copySource(source: string, target: string): void {
  // lstat describes a symbolic link itself, so a link fails the next test. Big integers keep large
  // inode numbers exact and provide the time in nanoseconds.
  const examined = lstatSync(source, { bigint: true });
  if (!examined.isFile()) throw new Error('Restore source must be a regular file');
  // A write-ahead log can hold committed changes that a copy of the main file alone would miss.
  if (hasCompanions(source)) throw new Error('Restore source must not have SQLite sidecars');
  if (isLiveDatabaseOrCompanion(source)) {
    throw new Error('Restore source cannot be the live database or its SQLite sidecars');
  }

  // Windows has no O_NOFOLLOW.
  const descriptor = openSync(source, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const opened = fstatSync(descriptor, { bigint: true });
    // The path may have come to name another file since it was examined; the descriptor shows what
    // was really opened.
    if (!isSameFile(opened, examined) || opened.size !== examined.size) {
      throw new Error('Restore source changed while it was being opened');
    }
    // Compares the files and not their names, so a hard link to the live database is caught too.
    if (isSameFile(opened, statSync(getDbPath(), { bigint: true }))) {
      throw new Error('Restore source cannot be the live database');
    }
    copyOpenFile(descriptor, target, 0o600);
    const read = fstatSync(descriptor, { bigint: true });
    // The modification time reveals a rewrite in place that left the size as it was.
    if (!isSameFile(read, opened) || read.size !== opened.size || read.mtimeNs !== opened.mtimeNs) {
      throw new Error('Restore source changed while it was being read');
    }
    if (hasCompanions(source)) throw new Error('Restore source acquired SQLite sidecars while it was being read');
  } finally {
    closeSync(descriptor);
  }
}

/**
 * An inode number is unique only within its device, so both must match.
 */
function isSameFile(one: BigIntStats, other: BigIntStats): boolean {
  return one.dev === other.dev && one.ino === other.ino;
}
