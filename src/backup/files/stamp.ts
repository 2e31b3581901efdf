import type { Database } from 'better-sqlite3';
import { readDatabaseFile } from '../../db/replacement/file-health.ts';
import { sql } from '../../db/sql.ts';
import { parseCanonicalSchemaVersion } from '../../rules/backup-names.ts';
import { toText } from '../../rules/fields.ts';

export interface BackupMetadata {
  schemaVersion: number | null;
  appVersion: string | null;
  backupCreatedAt: string | null;
}

type Stamp = ReadonlyMap<string, unknown>;

/** Throws when the database has no stamp table. */
export function readStamp(db: Database): Stamp {
  const rows = sql<{ key: string; value: unknown }>('SELECT key, value FROM _mirel_meta', db).all();
  return new Map(rows.map(({ key, value }) => [key, value]));
}

/** Never throws: what cannot be read is null. */
export function getBackupMetadata(path: string): BackupMetadata {
  const stamp = stampOfFile(path);
  const text = (value: unknown) => (typeof value === 'string' && value ? value : null);
  return {
    schemaVersion: parseCanonicalSchemaVersion(stamp.get('schema_version')),
    appVersion: text(stamp.get('app_version')),
    backupCreatedAt: text(stamp.get('backup_created_at')),
  };
}

export function readBackupSchemaVersion(path: string): number | null {
  return getBackupMetadata(path).schemaVersion;
}

/** A lenient reading, enough to choose how to restore. The restore itself holds the stamp to its exact form. */
export function getSchemaVersionFromBackup(path: string): number | null {
  const version = Number.parseInt(toText(stampOfFile(path).get('schema_version')), 10);
  return version >= 0 ? version : null;
}

function stampOfFile(path: string): Stamp {
  try {
    return readDatabaseFile(path, readStamp);
  } catch {
    return new Map();
  }
}
