import { existsSync, statSync, writeFileSync } from 'node:fs';
import { envText } from '../platform/environment.ts';
import { host } from '../platform/host.ts';
import { log } from '../platform/log.ts';
import { CodedError } from '../rules/errors.ts';
import { getDbInitializedMarkerPath } from './paths.ts';
import { now } from './timestamps.ts';

/** A shop whose file has gone or was emptied must restore a backup, not start selling into an empty database. */
export function assertDatabaseNotLost(dbPath: string): void {
  if (isGuarded() && holdsNoDatabase(dbPath) && existsSync(getDbInitializedMarkerPath())) {
    throw createDatabaseMissingError(dbPath);
  }
}

/**
 * Records that this installation has had a database. A failure is only logged: the database opens, but its loss would
 * not be detected.
 */
export function writeInitializedMarker(): void {
  if (!isGuarded()) return;
  const write = () => writeFileSync(getDbInitializedMarkerPath(), now());
  try {
    write();
  } catch {
    try {
      write();
    } catch (error) {
      log.debug('[DB] Failed to write init marker after retry:', error);
      log.error(
        '[DB] Failed to write .mirel-db-initialized marker after retry — the #278 missing-database guard will not protect this install until a future boot succeeds:',
        error,
      );
    }
  }
}

/** SQLite treats a one-byte file as empty, and would create a new database in it. */
function holdsNoDatabase(dbPath: string): boolean {
  return !existsSync(dbPath) || statSync(dbPath).size <= 1;
}

function isGuarded(): boolean {
  return host().isInstalled && !envText('MIREL_E2E_DB_PATH');
}

function createDatabaseMissingError(dbPath: string): CodedError {
  return new CodedError(
    'ERR_DATABASE_MISSING',
    `Database file is missing at ${dbPath}, but this install was previously initialized. Refusing to start with a new, empty database to avoid silently losing existing data. Restore from a backup (Settings → Backup & Restore, or the backups folder) and restart Pellic.`,
  );
}
