import { getDatabase } from '../../src/db/connection.ts';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { fieldsOf } from '../../src/rules/fields.ts';

/** What the register notes about failures and deliveries. A refusal may well write here. */
const RECORDS_OF_TROUBLE = /diagnostic/;

/** Where Drive's jobs, which outlive their request, note their progress. */
const DRIVE_STATE = "key GLOB 'google_drive_*'";

/** Never reckoned with, and so not checked. */
const STORED_AS_SENT = /\.sort_order$|^kitchen_stations\./;

export type Books = ReadonlyMap<string, readonly unknown[]>;

export function businessTables(): string[] {
  return sqlValue<string>("SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table'")
    .all()
    .filter((name) => !name.startsWith('sqlite_') && !RECORDS_OF_TROUBLE.test(name));
}

export function readBooks(): Books {
  const rowsOf = (table: string) =>
    sql(`SELECT * FROM ${table} ${table === 'settings' ? `WHERE NOT ${DRIVE_STATE}` : ''}`);
  return new Map(businessTables().map((table) => [table, rowsOf(table).all()]));
}

/** The tables whose rows are no longer those of the books. */
export function changedTables(before: Books): string[] {
  return [...readBooks()].flatMap(([table, rows]) =>
    JSON.stringify(rows) === JSON.stringify(before.get(table)) ? [] : table,
  );
}

/** Gives a cheap test of whether anything may have been written since. */
export function watchWrites(): () => boolean {
  const countWrites = () => sqlValue<number>('SELECT total_changes()').get();
  const [connection, writes] = [getDatabase(), countWrites()];
  return () => getDatabase() !== connection || countWrites() !== writes;
}

/** The columns that hold a number with which nothing can be reckoned any more. */
export function infiniteColumns(): string[] {
  const columns = [...readBooks()].flatMap(([table, rows]) =>
    rows.flatMap((row) =>
      Object.entries(fieldsOf(row)).flatMap(([column, value]) =>
        typeof value === 'number' && !Number.isFinite(value) ? `${table}.${column}` : [],
      ),
    ),
  );
  return [...new Set(columns)].filter((column) => !STORED_AS_SENT.test(column));
}
