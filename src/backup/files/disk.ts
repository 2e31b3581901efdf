/** A backup may hold gigabytes. Copying, flushing or even deleting one on the event loop would make every till wait. */
import { createReadStream } from 'node:fs';
import { open, rm, stat, statfs } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { throwIfDatabaseMaintenanceAborted } from '../../db/maintenance/admission.ts';
import { getDbPath } from '../../db/paths.ts';
import { onceFree } from '../../platform/held-files.ts';
import { Refusal } from '../../rules/refusal.ts';

const COPY_CHUNK_BYTES = 8 * 1024 * 1024;
const MEGABYTE = 1024 * 1024;
/** What a copy must leave free on its disk, because the shop's next sales need it. */
const SPARE_BYTES = 100 * MEGABYTE;
const FREEING_SECONDS = 60;

/** Its message names the folder and what to free, so it is shown where other failures are only logged. */
export class NoRoomRefusal extends Refusal {}

/**
 * Fails when a folder's disk has no room for one more copy of the database: a copy that fills the disk stops the sales.
 * `createBackup` asks this for the folders that it writes to.
 */
export async function requireRoomForCopy(...folders: string[]): Promise<void> {
  const size = await sizeOfLiveDatabase();
  for (const folder of folders) await requireRoom(folder, size);
}

/** `meanwhile` is what else is written to that disk while nobody sells. It may take the room that the sales need later. */
export async function requireRoom(folder: string, size: number, meanwhile = 0): Promise<void> {
  const missing = await missingRoom(folder, size + Math.max(0, meanwhile - SPARE_BYTES));
  if (missing === 0) return;
  const megabytes = (bytes: number) => `${Math.ceil(bytes / MEGABYTE)} MB`;
  throw new NoRoomRefusal(
    500,
    `No room in ${folder} for a backup of ${megabytes(size)}. Free ${megabytes(missing)} more on that disk`,
  );
}

/** How many bytes must still become free on the folder's disk before it can take a file of this size. */
export async function missingRoom(folder: string, size: number): Promise<number> {
  return Math.max(0, size + SPARE_BYTES - (await freeBytes(folder)));
}

/** `missingRoom` after a removal that should bring it down to `expected`. Some disks free the room later: btrfs takes half a minute. */
export async function missingRoomAfterRemoval(
  folder: string,
  size: number,
  expected: number,
  signal: AbortSignal,
): Promise<number> {
  for (let seconds = 0; ; seconds++) {
    const missing = await missingRoom(folder, size);
    if (missing <= expected || seconds === FREEING_SECONDS) return missing;
    await delay(1000, undefined, { signal });
  }
}

export async function areOnOneDisk(...folders: [string, string]): Promise<boolean> {
  const [one, other] = await Promise.all(folders.map((folder) => stat(folder)));
  return one?.dev === other?.dev;
}

/** With its log, from which a copy takes the latest pages. */
export async function sizeOfLiveDatabase(): Promise<number> {
  const dbPath = getDbPath();
  const sizes = [dbPath, `${dbPath}-wal`].map((path) =>
    stat(path).then(
      ({ size }) => size,
      () => 0,
    ),
  );
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size);
}

/** Infinite where the system does not tell, as on some network drives. */
function freeBytes(folder: string): Promise<number> {
  return statfs(folder).then(
    ({ bavail, bsize, blocks }) => (blocks > 0 ? bavail * bsize : Number.POSITIVE_INFINITY),
    () => Number.POSITIVE_INFINITY,
  );
}

/** Flushes as it goes, so that an abort never has to wait for much unwritten data. */
export async function copyAndFlush(source: string, target: string, signal?: AbortSignal): Promise<void> {
  const file = await open(target, 'w');
  try {
    for await (const chunk of createReadStream(source, { highWaterMark: COPY_CHUNK_BYTES })) {
      throwIfDatabaseMaintenanceAborted(signal);
      await file.writeFile(chunk);
      await file.sync();
    }
  } finally {
    await file.close();
  }
}

export function flushFile(path: string): Promise<void> {
  return flush(path, 'r+');
}

/** Makes a new name in the folder durable. False where folders cannot be flushed, as on Windows. */
export function flushFolder(path: string): Promise<boolean> {
  return flush(path, 'r').then(
    () => true,
    () => false,
  );
}

/** For tidying up: never fails. */
export async function removeQuietly(...paths: string[]): Promise<void> {
  await Promise.allSettled(paths.map((path) => onceFree(() => rm(path, { force: true }))));
}

async function flush(path: string, flags: string): Promise<void> {
  const file = await open(path, flags);
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
