import type { Database } from 'better-sqlite3';
import { one, sqlValue } from './sql.ts';

/** Whether a table or column name may be put into SQL text as it is. */
export function isSafeIdentifier(name: string): boolean {
  return /^[A-Za-z_][A-Za-z0-9_]*$/.test(name);
}

export function quoteIdentifier(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}

/** The tables that hold data: not SQLite's own, the search indexes and their shadow tables, or a backup's stamp. */
export function getTables(db: Database): string[] {
  try {
    return sqlValue<string>(
      `SELECT name FROM sqlite_master
       WHERE type = 'table' AND (sql IS NULL OR sql NOT LIKE 'CREATE VIRTUAL TABLE%')
         AND name NOT LIKE 'sqlite_%' AND name NOT LIKE '%_fts_%' AND name NOT LIKE '%_fts' AND name <> '_mirel_meta'`,
      db,
    ).all();
  } catch {
    return [];
  }
}

export function hasTable(db: Database, table: string): boolean {
  return sqlValue("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?", db).get(table) !== undefined;
}

/** The column names in table order; none when the table is missing or cannot be read. */
export function getColumns(db: Database, table: string): string[] {
  try {
    return sqlValue<string>('SELECT name FROM pragma_table_info(?)', db).all(table);
  } catch {
    return [];
  }
}

export function countTableRows(db: Database, table: string): number {
  return one(sqlValue<number>(`SELECT COUNT(*) FROM ${quoteIdentifier(table)}`, db).get());
}
