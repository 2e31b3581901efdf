import { lstatSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getBackupDir, getDbPath } from '../db/paths.ts';
import { listFolder, pathEntryExists, UNFINISHED_COPY } from '../db/replacement/files.ts';
import { host } from '../platform/host.ts';
import { log } from '../platform/log.ts';
import { DAY_MS } from '../rules/durations.ts';
import { unlessUnreadable } from '../rules/errors.ts';
import { STAGING_FOLDER } from './files/staging-folder.ts';
import { getLocalBackupDir, ownerMark } from './local/folder.ts';

/** A copy on its way to the owner's folder, or a copy of that copy. */
const LOCAL_STAGING = /^\.{1,2}mirel-backup-([0-9a-f]{8})(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp(?:\.tmp-[0-9a-f]{8})?$/;

/** What a replacement writes before its journal. Without one, the database was not touched. */
const BEFORE_JOURNAL = /^(mirel-(?:restore|reset)-recovery-[0-9a-f]{16})\.(?:db|json\.tmp)$/;

/** A small file of the data folder on its way to its own name. */
const UNFINISHED_RECORD = /^[\w.-]+\.(?:tmp-[0-9a-f]{8}|[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp)$/;

/**
 * Removes what a killed process was writing or using. Call it with the instance lock held, when no replacement is left to
 * recover and before any copy is made. Never throws.
 */
export function removeLeftovers(): void {
  removeEntries(dirname(getDbPath()), (name) => STAGING_FOLDER.test(name));
  removeEntries(host().dataDir, (name) => UNFINISHED_RECORD.test(name));
  removeEntries(getBackupDir(), (name) => UNFINISHED_COPY.test(name) || hasNoJournal(name));
  removeEntries(getLocalBackupDir(), (name, path) => {
    const [, mark] = LOCAL_STAGING.exec(name) ?? [];
    // Another register that shares the owner's documents may be writing a copy at this moment.
    return mark === ownerMark() || (mark !== undefined && Date.now() - lstatSync(path).mtimeMs > DAY_MS);
  });
}

function hasNoJournal(name: string): boolean {
  const [, journal] = BEFORE_JOURNAL.exec(name) ?? [];
  return journal !== undefined && !pathEntryExists(join(getBackupDir(), `${journal}.json`));
}

function removeEntries(folder: string, isLeftover: (name: string, path: string) => boolean): void {
  for (const name of unlessUnreadable(() => listFolder(folder)) ?? []) {
    const path = join(folder, name);
    try {
      if (!isLeftover(name, path)) continue;
      rmSync(path, { recursive: true, force: true });
      log.info('[DB] Removed what an interrupted backup or restore had left:', path);
    } catch (error) {
      log.warn(`[DB] Could not remove ${path}:`, error);
    }
  }
}
