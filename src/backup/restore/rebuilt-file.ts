/*
 * Builds a fresh database file from two sources, using the live connection for reading only. The
 * file starts as an empty database of the live schema version; tables shared with the backup are
 * copied from it, and the others get the live rows that can still be read. All rows and the search
 * index are written in one transaction, and the stamp follows once the file is closed.
 */
import { writeFileSync } from 'node:fs';
import type { Database } from 'better-sqlite3';
import { stampBackupFile } from '../../db/backup-stamp.ts';
import { getCurrentSchemaVersion } from '../../db/connection.ts';
import { readIfPossible } from '../../db/replacement/unreadable.ts';
import { readIdealSchema } from '../../db/schema/reference.ts';
import { registerOrderSearchFunctions } from '../../db/search-functions.ts';
import { getTables, quoteIdentifier } from '../../db/tables.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { openSqlite } from '../../platform/sqlite.ts';
import { rebuildSearchIndex } from '../derived-data.ts';
import { enforceForeignKeys } from '../foreign-keys.ts';
import { insertSnapshotRows, readAllRows } from '../rows.ts';
import { attachSource, commonTables, copyFromSource, type Tables } from './common-tables.ts';

export interface RebuiltFile {
  readonly path: string;
  readonly tablesRestored: number;
}

/**
 * A damaged database cannot take a backup's rows. This makes, beside the staged backup, a new file that holds what a
 * data-only restore would have left: the backup's rows, and the readable live rows of the tables that the backup lacks.
 */
export function buildRestoredFile(
  stagedPath: string,
  backupTables: Tables,
  live: Database,
  signal?: AbortSignal,
): RebuiltFile {
  const path = `${stagedPath}.rebuilt`;
  log.warn(`[DB] The live database ${live.name} is damaged; restoring the data into a new file`);
  const version = getCurrentSchemaVersion(live);
  const empty = readIdealSchema(version, (ideal) => ideal.serialize());
  writeFileSync(path, empty);

  const db = openSqlite(path);
  let tables: Tables;
  try {
    registerOrderSearchFunctions(db);
    // Tables are filled without regard to which refers to which, so a row may arrive before its
    // parent. SQLite ignores a change of this setting inside a transaction, hence its place before
    // BEGIN.
    enforceForeignKeys(db, false);
    tables = commonTables(backupTables, db);
    attachSource(db, stagedPath);
    db.exec('BEGIN');
    for (const table of getTables(db).filter((name) => !tables.has(name))) {
      // Clears any rows that the new file starts with, so that they cannot collide with the live
      // ones. A live table that cannot be read ends up empty instead of stopping the restore.
      db.exec(`DELETE FROM main.${quoteIdentifier(table)}`);
      insertSnapshotRows(db, table, readIfPossible(live, table, () => readAllRows(live, table)) ?? []);
    }
    copyFromSource(db, tables, signal);
    rebuildSearchIndex(db);
    db.exec('COMMIT');
  } finally {
    db.close();
  }
  // Reached only after a successful commit, so a build that failed is not stamped. The count
  // returned covers the tables taken from the backup, not those kept from the live database.
  stampBackupFile(path, version, host().version);
  return { path, tablesRestored: tables.size };
}
