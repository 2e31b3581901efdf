import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { newPatience, patiently } from './held-files.ts';

/** As long as a virus scanner takes for a new small file. Such files are also written between two sales. */
const A_MOMENT_MS = 500;

/** Replaces a file so that a crash or a full disk leaves either its old content or the new, never a part. */
export function writeFileAtomically(path: string, content: string | Uint8Array, mode = 0o600): void {
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, content, { mode, flag: 'wx', flush: true });
    patiently(() => renameSync(temporary, path), newPatience(A_MOMENT_MS));
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
  syncDirectory(dirname(path));
}

export function syncFile(path: string): void {
  sync(path, 'r+');
}

/** Makes a rename or removal in the folder durable. False where folders cannot be synchronised, as on Windows. */
export function syncDirectory(path: string): boolean {
  try {
    sync(path, 'r');
    return true;
  } catch {
    return false;
  }
}

function sync(path: string, flags: string): void {
  const descriptor = openSync(path, flags);
  try {
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}
