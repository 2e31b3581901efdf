import type { Database } from 'better-sqlite3';
import { type Query, type SqlValue, sql } from '../db/sql.ts';
import { getColumns, quoteIdentifier } from '../db/tables.ts';
import type { Fields } from '../rules/fields.ts';

/** Whole rows of tables that are known only by name. */

export function readAllRows(db: Database, table: string): Fields[] {
  return sql<Fields>(`SELECT * FROM ${quoteIdentifier(table)}`, db).all();
}

export function columnList(columns: readonly string[]): string {
  return columns.map(quoteIdentifier).join(', ');
}

/** Takes the values in the order of the columns. */
function insertStatement(db: Database, table: string, columns: readonly string[]): Query<never> {
  const placeholders = columns.map(() => '?').join(', ');
  return sql(`INSERT INTO ${quoteIdentifier(table)} (${columnList(columns)}) VALUES (${placeholders})`, db);
}

/** Inserts the columns of each row; one that a row lacks is written as NULL. */
export function insertRows(db: Database, table: string, columns: readonly string[], rows: Iterable<Fields>): void {
  const insert = insertStatement(db, table, columns);
  for (const row of rows) insert.run(...columns.map((column) => storable(row[column])));
}

/** Puts back rows that were read from a table of this name, without the columns that it no longer has. */
export function insertSnapshotRows(db: Database, table: string, rows: readonly Fields[]): void {
  const [first] = rows;
  if (!first) return;
  const existing = getColumns(db, table);
  const columns = Object.keys(first).filter((column) => existing.includes(column));
  insertRows(db, table, columns, rows);
}

/** A whole number is bound as an integer: as a real, 7 would reach a text column as "7.0". */
function storable(value: unknown): SqlValue {
  if (value === undefined || value === null) return null;
  if (typeof value === 'number') return Number.isSafeInteger(value) ? BigInt(value) : value;
  if (typeof value === 'string' || Buffer.isBuffer(value)) return value;
  throw new TypeError(`A value of type ${typeof value} cannot be stored`);
}
