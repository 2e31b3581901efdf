/** A backup may hold gigabytes. Copying, flushing or even deleting one on the event loop would make every till wait. */
import { createReadStream } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { throwIfDatabaseMaintenanceAborted } from '../../db/maintenance/admission.ts';

const COPY_CHUNK_BYTES = 8 * 1024 * 1024;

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
  await Promise.allSettled(paths.map((path) => rm(path, { force: true })));
}

async function flush(path: string, flags: string): Promise<void> {
  const file = await open(path, flags);
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
