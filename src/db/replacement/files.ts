import { randomBytes } from 'node:crypto';
import {
  closeSync,
  constants,
  copyFileSync,
  fsyncSync,
  linkSync,
  lstatSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { syncDirectory, syncFile } from '../../platform/atomic-file.ts';
import { newPatience, patiently } from '../../platform/held-files.ts';
import { log } from '../../platform/log.ts';
import { errorCode } from '../../rules/errors.ts';
import { currentConnection, isDatabaseOpen, liveFileDescriptor } from '../connection.ts';

const COPY_CHUNK_BYTES = 1024 * 1024;

/** In an SQLite header these two bytes are 2 for a file that keeps a write-ahead log, and 1 for one that does not. */
const FILE_FORMAT_OFFSET = 18;
const WAL_FORMAT = Buffer.from([2, 2]);
const ROLLBACK_FORMAT = Buffer.from([1, 1]);

/** The write-ahead log and its index, which SQLite keeps beside a database file. */
export function companionsOf(path: string): string[] {
  return [`${path}-wal`, `${path}-shm`];
}

/** The entry itself, not what it links to; undefined when there is none or it cannot be examined. */
function examine(path: string): Stats | undefined {
  try {
    return lstatSync(path);
  } catch {
    return undefined;
  }
}

export function pathEntryExists(path: string): boolean {
  return examine(path) !== undefined;
}

/** False for a symbolic link, wherever it leads. */
export function isRegularFile(path: string): boolean {
  return examine(path)?.isFile() ?? false;
}

/** The names in a folder; none when the folder does not exist. */
export function listFolder(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}

/** The paths of the folder's entries with a matching name, the one modified last first. */
export function listNewestFirst(folder: string, matches: (name: string) => boolean): string[] {
  return listFolder(folder)
    .filter(matches)
    .map((name) => ({ path: join(folder, name), modified: examine(join(folder, name))?.mtimeMs ?? 0 }))
    .sort((one, other) => other.modified - one.modified)
    .map(({ path }) => path);
}

/** Fails with the message when the folder cannot be flushed, except on Windows, where many cannot. */
export function requireFolderSynced(folder: string, message: string): void {
  if (!syncDirectory(folder) && process.platform !== 'win32') throw new Error(message);
}

export function copyDurably(source: string, target: string): void {
  copyFileSync(source, target, constants.COPYFILE_FICLONE);
  syncFile(target);
}

/** The names that `unfinishedPathFor` gives to this system's own files, and what SQLite keeps beside them. */
export const UNFINISHED_COPY = /^\.mirel-.+\.tmp-[0-9a-f]{8}(-wal|-shm|-journal)?$/;

/**
 * Where a copy of the database is written until it is whole and gets its own name. No list shows such a file, and the
 * next start removes what a killed process has left.
 */
export function unfinishedPathFor(path: string): string {
  return join(dirname(path), `.${basename(path)}.tmp-${randomBytes(4).toString('hex')}`);
}

/** Lets the file appear only when it has been written whole, so that a kill leaves no part of it under its name. */
export function writeWhole(path: string, write: (unfinished: string) => void): void {
  const unfinished = unfinishedPathFor(path);
  try {
    write(unfinished);
    patiently(() => renameSync(unfinished, path));
  } catch (error) {
    removeDatabaseFiles(unfinished);
    throw error;
  }
}

/** Copies a checkpointed database as a file without a write-ahead log, so that reading it never leaves companions. */
export function copyAsSnapshot(source: string, snapshot: string): void {
  if (isDatabaseOpen() && isLiveDatabaseTarget(source, currentConnection().name)) {
    copyOpenFile(liveFileDescriptor(), snapshot);
  } else {
    copyFileSync(source, snapshot, constants.COPYFILE_FICLONE);
  }

  // Not by pragma: a database is often replaced because it is too damaged for SQLite to write to.
  withDescriptor(snapshot, 'r+', (descriptor) => {
    const format = Buffer.alloc(WAL_FORMAT.length);
    readSync(descriptor, format, 0, format.length, FILE_FORMAT_OFFSET);
    if (format.equals(WAL_FORMAT)) writeSync(descriptor, ROLLBACK_FORMAT, 0, format.length, FILE_FORMAT_OFFSET);
    fsyncSync(descriptor);
  });
}

/** Copies in pieces, because Node reads no file of more than 2 GiB at once. */
export function copyOpenFile(source: number, target: string, mode?: number): void {
  const chunk = Buffer.allocUnsafe(COPY_CHUNK_BYTES);
  const copy = (descriptor: number) => {
    for (let position = 0; ; ) {
      const length = readSync(source, chunk, 0, chunk.length, position);
      if (length === 0) return;
      writeFileSync(descriptor, chunk.subarray(0, length));
      position += length;
    }
  };
  withDescriptor(target, 'w', copy, mode);
}

function withDescriptor(path: string, flags: string, use: (descriptor: number) => void, mode?: number): void {
  const descriptor = openSync(path, flags, mode);
  try {
    use(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/**
 * Deletes a database file and its companions, and gives the paths that could not be deleted. A crash while SQLite switches
 * a file to WAL leaves a "-journal". That must go too: SQLite would play it back into the next file of this name. A file
 * that stays keeps all of them, because they may be a part of it.
 */
export function removeDatabaseFiles(dbPath: string): string[] {
  const patience = newPatience();
  const remaining: string[] = [];
  for (const path of [dbPath, ...companionsOf(dbPath), `${dbPath}-journal`]) {
    if (remaining.includes(dbPath)) break;
    try {
      patiently(() => rmSync(path, { force: true }), patience);
    } catch (error) {
      log.warn(`[DB] Could not remove ${path}:`, error);
      remaining.push(path);
    }
  }
  return remaining;
}

/** The database file could not be removed, and is as it was. */
export class DatabaseFileStays extends Error {}

/** Like `removeDatabaseFiles`, but fails with the message and the paths that remain. */
export function requireDatabaseFilesRemoved(dbPath: string, message = 'Could not remove database files'): void {
  const remaining = removeDatabaseFiles(dbPath);
  if (remaining.length === 0) return;
  const Failure = remaining.includes(dbPath) ? DatabaseFileStays : Error;
  throw new Failure(`${message}: ${remaining.join(', ')}`);
}

/** The caller's error messages for the two ways in which putting a snapshot back can fail. */
export interface InstallMessages {
  readonly filesRemain?: string;
  readonly notDurable: string;
}

/**
 * Makes the snapshot the database again, by a hard link (which needs no free space) or else by a copy. The connection
 * must stay closed until the journal has been removed: a write would change the snapshot too.
 */
export function installSnapshot(snapshot: string, dbPath: string, { filesRemain, notDurable }: InstallMessages): void {
  requireDatabaseFilesRemoved(dbPath, filesRemain);
  if (!linkIfUnshared(snapshot, dbPath)) copyDurably(snapshot, dbPath);
  requireFolderSynced(dirname(dbPath), notDurable);
}

/** A snapshot with a second hard link is also a safety copy, so the live database must not be linked to it. */
function linkIfUnshared(snapshot: string, dbPath: string): boolean {
  try {
    if (statSync(snapshot).nlink > 1) return false;
    linkSync(snapshot, dbPath);
    return true;
  } catch {
    return false;
  }
}

/** Whether a path leads to the given file, however it is written and also through links. */
export function isLiveDatabaseTarget(candidate: string, dbPath: string): boolean {
  if (isSamePath(resolve(candidate), resolve(dbPath)) || isSameFile(candidate, dbPath)) return true;
  try {
    return isSamePath(join(realpathSync(dirname(candidate)), basename(candidate)), realpathSync(dbPath));
  } catch {
    return false;
  }
}

function isSamePath(one: string, other: string): boolean {
  const ignoresCase = process.platform === 'win32' || process.platform === 'darwin';
  return ignoresCase ? one.toLowerCase() === other.toLowerCase() : one === other;
}

function isSameFile(one: string, other: string): boolean {
  try {
    const first = statSync(one, { bigint: true });
    const second = statSync(other, { bigint: true });
    return first.dev === second.dev && first.ino === second.ino;
  } catch {
    return false;
  }
}
