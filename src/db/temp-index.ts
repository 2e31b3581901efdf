import type { Database } from 'better-sqlite3';
import { getDatabase, withTxn } from './connection.ts';
import { sql, sqlValue } from './sql.ts';

/** A TEMP table that is used in place of an index which the stored schema lacks. Only this connection sees it. */
interface TempIndex {
  readonly table: string;
  /**
   * Creates the table and the triggers that update it, unless they exist. Each trigger is named `<table>_…`, the insert
   * trigger `<table>_ai`.
   */
  readonly schema: string;
  /** Fills the empty table. */
  readonly fill: string;
}

/**
 * Builds the table on first use, and again when another program has written to the file, which the triggers miss. Every
 * call asks SQLite whether the table exists, because a rollback of the caller's transaction can remove it.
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

/** Drops the triggers, for a transaction that rewrites whole tables. Each TEMP table is rebuilt on its next use. */
export function retireTempIndexes(db: Database): void {
  const triggers = sqlValue<string>(
    `SELECT keeper.name FROM sqlite_temp_master keeper JOIN sqlite_temp_master kept ON keeper.name GLOB kept.name || '_*'
     WHERE keeper.type = 'trigger' AND kept.type = 'table'`,
    db,
  ).all();
  for (const trigger of triggers) db.exec(`DROP TRIGGER IF EXISTS temp.${trigger}`);
}
