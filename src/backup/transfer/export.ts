/*
 * Produces the shop's tables as pieces of JSON text, row by row. exportDatabase yields a heading
 * that names what is withheld, and then a data object with one array for each exported table.
 * rowsOf leaves withheld user columns out of the query, while secret settings are read and have
 * their value replaced. Work is done only as the consumer asks for the next piece, so the database
 * must stay open until the last one.
 */
import type { Database } from 'better-sqlite3';
import { getCurrentSchemaVersion, getDatabase } from '../../db/connection.ts';
import { sql } from '../../db/sql.ts';
import { countTableRows, getColumns, getTables, isSafeIdentifier, quoteIdentifier } from '../../db/tables.ts';
import { log } from '../../platform/log.ts';
import { type Fields, isOneOf } from '../../rules/fields.ts';
import { columnList } from '../rows.ts';
import { EXPORT_EXCLUDE_TABLES, EXPORT_SETTINGS_REDACT, REDACTED, USER_REDACT_COLS } from './withheld.ts';

/**
 * The whole shop without its secrets, as the pieces of one JSON document. A large shop's is longer than a string can
 * be. It shows one moment only when it is read inside one transaction.
 */
export function* exportDatabase(): Generator<string> {
  const db = getDatabase();
  const tables = getTables(db).filter((table) => {
    if (!isSafeIdentifier(table)) log.warn(`[DB Export] Skipping unsafe table name: ${table}`);
    return isSafeIdentifier(table);
  });
  const heading = {
    version: 1,
    app: 'MirelDesktop',
    exported_at: new Date(Date.now()).toISOString(),
    schema_version: String(getCurrentSchemaVersion()),
    redacted_fields: tables.flatMap((table) => withheldOf(db, table)),
  };
  // Cuts off the heading's closing brace so that data becomes one more member: {"version":1} would
  // turn into {"version":1,"data":{. The last yield closes both objects.
  yield `${JSON.stringify(heading).slice(0, -1)},"data":{`;
  // Excluded tables are dropped before the numbering, so index 0 is the first table written and
  // the commas fall between tables only.
  for (const [index, table] of tables.filter((table) => !EXPORT_EXCLUDE_TABLES.includes(table)).entries()) {
    yield `${index > 0 ? ',' : ''}"${table}":[`;
    let separator = '';
    for (const row of rowsOf(db, table)) {
      // The setting keeps its key and loses only its value. The separator is empty before the
      // first row, so a table without rows gives [].
      yield separator + JSON.stringify(table === 'settings' && isSecret(row) ? { ...row, value: REDACTED } : row);
      separator = ',';
    }
    yield ']';
  }
  yield '}}';
}

const isSecret = (setting: Fields) => isOneOf(EXPORT_SETTINGS_REDACT, setting.key);

function withheldOf(db: Database, table: string): string[] {
  if (EXPORT_EXCLUDE_TABLES.includes(table)) return [`table:${table}`];
  if (table === 'settings') return [...rowsOf(db, table)].filter(isSecret).map(({ key }) => `settings.${key}`);
  // An empty users table withholds nothing and is not mentioned. Otherwise only the columns that
  // this database really has are listed.
  if (table !== 'users' || countTableRows(db, table) === 0) return [];
  return USER_REDACT_COLS.filter((column) => getColumns(db, table).includes(column)).map((column) => `users.${column}`);
}

/** Generated columns are left out: they could not be written back. */
function rowsOf(db: Database, table: string): Iterable<Fields> {
  const shown = getColumns(db, table).filter((column) => table !== 'users' || !isOneOf(USER_REDACT_COLS, column));
  // NOT INDEXED makes SQLite read the table itself and not go through an index. Iterating fetches
  // one row at a time, which keeps a large table out of memory.
  return sql<Fields>(`SELECT ${columnList(shown)} FROM ${quoteIdentifier(table)} NOT INDEXED`, db).iterate();
}
