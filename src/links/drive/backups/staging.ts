import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, lstatSync, mkdirSync, realpathSync, rmSync } from 'node:fs';
import { basename, join, resolve, sep } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { ignoringFailure } from '../../../backup/failures.ts';
import { companionsOf, isRegularFile, listFolder, pathEntryExists } from '../../../db/replacement/files.ts';
import { host } from '../../../platform/host.ts';
import { SHUTDOWN_TIMEOUT_MS } from '../../../platform/shutdown-timeout.ts';
import { DAY_MS } from '../../../rules/durations.ts';
import { readPendingUpload } from './pending-upload.ts';

/** The private folder in which snapshots wait for their upload, and downloads for their checks. */

const STAGING_CLEANUP_RETRY_MS = 50;
const ABANDONED_AFTER_MS = DAY_MS;

type Direction = 'upload' | 'download';

export function stagingFolder(): string {
  return join(host().dataDir, 'google-drive-staging');
}

export function newStagingPath(direction: Direction): string {
  createStagingFolder();
  return join(stagingFolder(), `${direction}-${randomUUID()}.db`);
}

/** A path out of a stored record is read or deleted only when it passes this. */
export function isStagingFile(path: string, direction: Direction): boolean {
  try {
    const isNamedSo = basename(path).startsWith(`${direction}-`) && path.endsWith('.db');
    return isNamedSo && isRegularFile(path) && realpathSync(path).startsWith(realpathSync(stagingFolder()) + sep);
  } catch {
    return false;
  }
}

export function removeStagingFile(path: string): void {
  if (isStagingFile(path, 'upload') || isStagingFile(path, 'download')) removeWithCompanions(path);
}

export function removeAllStagingFiles(): void {
  for (const path of stagedPaths()) removeStagingFile(path);
}

/** On Windows a file that was just closed may stay locked for a moment. */
export async function removeDownloadStagingFileWithRetry(path: string): Promise<void> {
  if (!isStagingFile(path, 'download')) return;
  const deadline = performance.now() + SHUTDOWN_TIMEOUT_MS;
  while (!removeWithCompanions(path) && performance.now() < deadline) await delay(STAGING_CLEANUP_RETRY_MS);
}

/** Removes what crashes have left behind. Pass 0 only while no Drive work runs. */
export function cleanupStaging(abandonedAfterMs = ABANDONED_AFTER_MS): void {
  ignoringFailure(() => {
    createStagingFolder();
    const pending = readPendingUpload();
    for (const path of stagedPaths()) {
      if (pending && resolve(pending.local_path) === resolve(path)) continue;
      ignoringFailure(() => {
        if (Date.now() - lstatSync(path).mtimeMs > abandonedAfterMs) rmSync(path, { recursive: true, force: true });
      });
    }
  });
}

export async function hashFile(path: string): Promise<{ sha256: string; byte_count: number }> {
  const hash = createHash('sha256');
  const content = createReadStream(path);
  for await (const chunk of content) hash.update(chunk);
  return { sha256: hash.digest('hex'), byte_count: content.bytesRead };
}

function createStagingFolder(): void {
  mkdirSync(stagingFolder(), { recursive: true, mode: 0o700 });
}

function stagedPaths(): string[] {
  return listFolder(stagingFolder()).map((name) => join(stagingFolder(), name));
}

/** True when nothing is left. */
function removeWithCompanions(path: string): boolean {
  const paths = [path, ...companionsOf(path)];
  for (const each of paths) ignoringFailure(() => rmSync(each, { force: true }));
  return !paths.some(pathEntryExists);
}
