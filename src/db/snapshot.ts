import { openSqlite } from '../platform/sqlite.ts';
import { adoptConnection, getCurrentSchemaVersion, getDatabase, getSettingsRevision } from './connection.ts';
import { registerOrderSearchFunctions } from './search-functions.ts';
import { sqlValue } from './sql.ts';

/** Each read fills a new page cache. Getting the driver's usual 16 MB from the system takes longer than it saves. */
const CACHE_KIB = 4000;

/** For a reader process: makes its connection a read-only one that sees the file as it is now, until it is closed. */
export function openSnapshot(path: string): void {
  const db = openSqlite(path, { readonly: true });
  adoptConnection(db);
  registerOrderSearchFunctions(db);
  db.exec('BEGIN');
  // A transaction takes its snapshot with its first read.
  getCurrentSchemaVersion(db);
  db.pragma(`cache_size = -${CACHE_KIB}`);
}

/** A snapshot lives for one read. That is too short to be worth filling a temporary index for. */
export function isSnapshot(): boolean {
  return getDatabase().readonly;
}

/** Changes with every write of this connection or another, and when the connection is replaced. */
export function databaseRevision(): string {
  const ownWrites = sqlValue<number>('SELECT total_changes()').get();
  const otherWrites = sqlValue<number>('PRAGMA data_version').get();
  return `${getSettingsRevision()}:${ownWrites}:${otherWrites}`;
}
