import { lstatSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getCurrentSchemaVersion } from '../db/connection.ts';
import { getBackupDir, getDbPath } from '../db/paths.ts';
import { readDatabaseFile } from '../db/replacement/file-health.ts';
import { listFolder, pathEntryExists, UNFINISHED_COPY } from '../db/replacement/files.ts';
import { retainRestoreSafetyCopy } from '../db/replacement/safety-copy.ts';
import { host } from '../platform/host.ts';
import { log } from '../platform/log.ts';
import { DAY_MS } from '../rules/durations.ts';
import { unlessUnreadable } from '../rules/errors.ts';
import { STAGING_FOLDER } from './files/staging-folder.ts';
import { getLocalBackupDir, ownerMark } from './local/folder.ts';

/** A copy on its way to the owner's folder, or a copy of that copy. */
const LOCAL_STAGING = /^\.{1,2}mirel-backup-([0-9a-f]{8})(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp(?:\.tmp-[0-9a-f]{8})?$/;

/** What a replacement writes before its journal. */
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
  removeEntries(
    getBackupDir(),
    (name, path) => UNFINISHED_COPY.test(name) || (hasNoJournal(name) && isDispensable(name, path)),
  );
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

/**
 * Without its journal, a snapshot should be one of an untouched database. But a power cut can also lose the journal, and a
 * restore's snapshot may then be the only whole copy of the shop. So that becomes a backup, which is listed. A reset has
 * made one before.
 */
function isDispensable(name: string, path: string): boolean {
  if (!/^mirel-restore-.+\.db$/.test(name)) return true;
  // Throws when it cannot be read, for instance because another program holds it. The file then stays.
  const version = readDatabaseFile(path, getCurrentSchemaVersion);
  if (version === 0) return true;
  const backup = retainRestoreSafetyCopy(path, version);
  if (backup) log.warn(`[DB] Found the database from before a restore that left no journal, and kept it as ${backup}`);
  return backup !== null;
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
