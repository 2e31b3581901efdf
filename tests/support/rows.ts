/** Reads the register's database directly, to see what an answer does not show. */
import { type SqlValue, sql, sqlValue } from '../../src/db/sql.ts';
import type { Json } from './client.ts';

export const rows = (query: string, ...values: SqlValue[]): Json[] => sql<Json>(query).all(...values);

export const column = (query: string) => sqlValue<unknown>(query).all();

/** A whole table, oldest row first. */
export const rowsOf = (table: string) => rows(`SELECT * FROM ${table} ORDER BY rowid`);

/** How many rows each table holds, to show that a refusal wrote nothing. */
export function rowCounts(...tables: string[]): (number | undefined)[] {
  return tables.map((table) => sqlValue<number>(`SELECT COUNT(*) FROM ${table}`).get());
}
