import type { Database } from 'better-sqlite3';
import { getDatabase, withTxn } from './connection.ts';
import { sql, sqlValue } from './sql.ts';

/** A table of this connection alone that stands in for an index which the stored schema lacks. */
interface TempIndex {
  readonly table: string;
  /** Creates the table and the triggers that keep it, unless they exist. Each trigger is named `<table>_…`, the insert trigger `<table>_ai`. */
  readonly schema: string;
  /** Fills the empty table. */
  readonly fill: string;
}

/**
 * Builds the table on first use, and again when another program has written to the file, unseen by the triggers. Whether
 * it stands is asked of SQLite and not remembered here, because a rollback around this call takes it away again.
 */
export function ensureTempIndex({ table, schema, fill }: TempIndex): void {
  const dataVersion = sqlValue<number>('PRAGMA data_version').get() ?? null;
  const exists = sqlValue<1>('SELECT 1 FROM sqlite_temp_master WHERE name = ?').get(`${table}_ai`);
  if (exists && sqlValue<number>(`SELECT data_version FROM ${table}_source`).get() === dataVersion) return;

  withTxn(() => {
    getDatabase().exec(`${schema}
      CREATE TEMP TABLE IF NOT EXISTS ${table}_source (data_version INTEGER);
      DELETE FROM ${table};
      DELETE FROM ${table}_source;
      ${fill};`);
    sql(`INSERT INTO ${table}_source VALUES (?)`).run(dataVersion);
  });
}

/** For a transaction that rewrites whole tables: nothing is kept up row by row, and each table is built anew on its next use. */
export function retireTempIndexes(db: Database): void {
  const triggers = sqlValue<string>(
    `SELECT keeper.name FROM sqlite_temp_master keeper JOIN sqlite_temp_master kept ON keeper.name GLOB kept.name || '_*'
     WHERE keeper.type = 'trigger' AND kept.type = 'table'`,
    db,
  ).all();
  for (const trigger of triggers) db.exec(`DROP TRIGGER IF EXISTS temp.${trigger}`);
}
