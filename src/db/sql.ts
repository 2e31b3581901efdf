import type { Database, RunResult } from 'better-sqlite3';
import { getDatabase } from './connection.ts';

/** What SQLite can be given. A number is bound as REAL, so convert an integer to text for a TEXT column. */
export type SqlValue = string | number | bigint | Buffer | null;

/** Positional values, or one record for `@named` parameters. */
type Bindings = SqlValue[] | [named: object];

/** Statements that are built from filters are limited in number, but there can be many. */
const MAX_CACHED_STATEMENTS = 2000;

type StatementCache = WeakMap<Database, Map<string, unknown>>;
const rowStatements: StatementCache = new WeakMap();
const valueStatements: StatementCache = new WeakMap();

/** A statement that is shared by all callers, and so offers nothing that would change its mode. */
export interface Query<Row> {
  get(...values: Bindings): Row | undefined;
  all(...values: Bindings): Row[];
  iterate(...values: Bindings): IterableIterator<Row>;
  run(...values: Bindings): RunResult;
}

/** The statement for this text, prepared once per connection. */
export function sql<Row = never>(text: string, db: Database = getDatabase()): Query<Row> {
  return cached(rowStatements, db, text, () => db.prepare<unknown[], Row>(text));
}

/** Like `sql`, but each result is the first column alone. */
export function sqlValue<Value>(text: string, db: Database = getDatabase()): Query<Value> {
  return cached(valueStatements, db, text, () => db.prepare<unknown[], Value>(text).pluck());
}

function cached<T>(cache: StatementCache, db: Database, text: string, prepare: () => T): T {
  let statements = cache.get(db);
  if (!statements) {
    statements = new Map();
    cache.set(db, statements);
  }
  let statement = statements.get(text);
  if (!statement) {
    if (statements.size >= MAX_CACHED_STATEMENTS) statements.clear();
    statement = prepare();
    statements.set(text, statement);
  }
  return statement as T;
}

/** The result of a query that always has one, such as an aggregate or the row just written. */
export function one<Row>(row: Row | undefined): Row {
  if (row === undefined) throw new Error('The query returned no row');
  return row;
}

/** Follows `IN` and takes `JSON.stringify(values)`, so that lists of any length share one statement. */
export const JSON_LIST = '(SELECT value FROM json_each(?))';

/** Inserts a row and gives its rowid. Undefined values leave the column to its default. Keys come from code only. */
export function insertRow<Row extends object>(table: string, row: Partial<Row>): number {
  return Number(sql(`INSERT ${intoValues(table, row)}`).run(row).lastInsertRowid);
}

/** Like `insertRow`, but a row that collides with a stored one is dropped. */
export function insertRowOrIgnore(table: string, row: object): void {
  sql(`INSERT OR IGNORE ${intoValues(table, row)}`).run(row);
}

function intoValues(table: string, row: object): string {
  const columns = definedColumns(row);
  return `INTO ${table} (${columns.join(', ')}) VALUES (@${columns.join(', @')})`;
}

/** Sets the defined values on the row with this `id` and tells whether there was one. Keys come from code only. */
export function updateRow<Row extends object>(table: string, id: string | number, changes: Partial<Row>): boolean {
  const assignments = definedColumns(changes).map((column) => `${column} = @${column}`);
  const text = `UPDATE ${table} SET ${assignments.join(', ')} WHERE id = @rowId`;
  return sql(text).run({ ...changes, rowId: id }).changes > 0;
}

function definedColumns(row: object): string[] {
  return Object.entries(row).flatMap(([column, value]) => (value === undefined ? [] : [column]));
}
