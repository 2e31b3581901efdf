import { rmSync } from 'node:fs';
import type { Database } from 'better-sqlite3';
import { newPatience, patiently } from '../../platform/held-files.ts';
import { openSqlite } from '../../platform/sqlite.ts';
import { getCurrentSchemaVersion } from '../connection.ts';
import { LATEST_SCHEMA_VERSION } from '../migrations/registry.ts';
import { getSchemaDefinitions } from '../schema/definitions.ts';
import { findSchemaDeviation, getRecoverySchemaReference } from '../schema/reference.ts';
import { sqlValue } from '../sql.ts';
import { companionsOf, isRegularFile, pathEntryExists } from './files.ts';
import { getForeignKeyViolationKeys } from './foreign-key-violations.ts';

/** The dangling references that a file may have: those with these keys, or any. */
type AllowedViolations = ReadonlySet<string> | 'all';

/** Whether a file is an undamaged database of ours, with the schema of its own version. Never throws. */
export function isHealthyDatabaseFile(
  path: string,
  allowed: AllowedViolations = new Set(),
  requireStamp = true,
): boolean {
  try {
    return readDatabaseFile(path, (db) => {
      if (!passesIntegrityCheck(db)) return false;
      if (allowed !== 'all' && ![...getForeignKeyViolationKeys(db)].every((key) => allowed.has(key))) return false;
      const version = getCurrentSchemaVersion(db);
      if (!isSupportedVersion(version)) return false;
      if (requireStamp && stampedVersion(db) !== String(version)) return false;
      return matchesReference(db, version);
    });
  } catch {
    return false;
  }
}

/** Never throws. SQLite throws for a page that is too damaged to describe, and that counts as a failed check. */
export function passesIntegrityCheck(db: Database): boolean {
  try {
    return db.pragma('main.integrity_check', { simple: true }) === 'ok';
  } catch {
    return false;
  }
}

/**
 * Whether a snapshot can be put back. It need not be healthy, because a damaged database is still the shop's. It must be
 * a database of ours and stand alone: a log beside it would mean that part of it is elsewhere.
 */
export function isUsableSnapshot(path: string): boolean {
  if (!isRegularFile(path) || companionsOf(path).some(pathEntryExists)) return false;
  try {
    return isSupportedVersion(readDatabaseFile(path, getCurrentSchemaVersion));
  } catch {
    return false;
  }
}

/** A read-only connection creates "-wal" and "-shm" files but cannot remove them, so this removes those it created. */
export function readDatabaseFile<T>(path: string, read: (db: Database) => T): T {
  const hadCompanions = companionsOf(path).some(pathEntryExists);
  const db = openSqlite(path, { readonly: true, fileMustExist: true });
  try {
    return read(db);
  } finally {
    db.close();
    const patience = newPatience();
    if (!hadCompanions) {
      for (const companion of companionsOf(path)) patiently(() => rmSync(companion, { force: true }), patience);
    }
  }
}

function isSupportedVersion(version: number): boolean {
  return version >= 1 && version <= LATEST_SCHEMA_VERSION;
}

function stampedVersion(db: Database): unknown {
  return sqlValue("SELECT value FROM _mirel_meta WHERE key = 'schema_version'", db).get();
}

/** An extra column is allowed. Any other extra, missing or different object is a mismatch. */
function matchesReference(db: Database, version: number): boolean {
  const reference = getRecoverySchemaReference(version);
  return !findSchemaDeviation(getSchemaDefinitions(db, reference.tables), reference);
}
