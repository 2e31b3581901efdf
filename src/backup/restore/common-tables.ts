import type { Database } from 'better-sqlite3';
import { throwIfDatabaseMaintenanceAborted } from '../../db/maintenance/admission.ts';
import { sqlValue } from '../../db/sql.ts';
import { getColumns, getTables, isSafeIdentifier, quoteIdentifier } from '../../db/tables.ts';
import { log } from '../../platform/log.ts';
import { columnList } from '../rows.ts';

/** Copying what a backup of another schema version has in common with the current schema. */

const SOURCE = '_restore_src';

/** The columns of each table, in the backup's order. */
export type Tables = ReadonlyMap<string, readonly string[]>;

/** Without the tables that have no column in common. */
export function commonTables(backupTables: Tables, live: Database): Tables {
  const liveTables = getTables(live);
  const common = new Map<string, string[]>();
  for (const [table, backupColumns] of backupTables) {
    if (!liveTables.includes(table)) continue;
    if (!isSafeIdentifier(table)) {
      log.warn(`[DB] dataOnlyRestore: skipping unsafe table: ${JSON.stringify(table)}`);
      continue;
    }
    const liveColumns = getColumns(live, table);
    const shared = backupColumns.filter((column) => liveColumns.includes(column));
    for (const column of shared.filter((name) => !isSafeIdentifier(name))) {
      log.warn(`[DB] dataOnlyRestore: skipping unsafe column: ${JSON.stringify(column)} in ${table}`);
    }
    if (shared.some(isSafeIdentifier)) common.set(table, shared.filter(isSafeIdentifier));
  }
  return common;
}

export function attachSource(db: Database, stagedPath: string): void {
  db.prepare(`ATTACH DATABASE ? AS ${SOURCE}`).run(stagedPath);
}

/** Replaces the rows of these tables by those of the attached source. Foreign keys must be off. */
export function copyFromSource(db: Database, tables: Tables, signal?: AbortSignal): void {
  for (const [table, columns] of tables) {
    throwIfDatabaseMaintenanceAborted(signal);
    const [name, list] = [quoteIdentifier(table), columnList(columns)];
    db.exec(`DELETE FROM main.${name}; INSERT INTO main.${name} (${list}) SELECT ${list} FROM ${SOURCE}.${name}`);
    log.info(`[DB] Restored ${table}: ${columns.length} columns`);
  }
}

export function detachSource(db: Database): void {
  const isAttached = sqlValue('SELECT 1 FROM pragma_database_list WHERE name = ?', db).get(SOURCE);
  if (isAttached) db.exec(`DETACH DATABASE ${SOURCE}`);
}
