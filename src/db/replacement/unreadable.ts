import type { Database } from 'better-sqlite3';
import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import { sql, sqlValue } from '../sql.ts';
import { quoteIdentifier } from '../tables.ts';

/** Damage is the main reason to replace the live database, so a part of it that cannot be read must not prevent that. */

/** Gives undefined, and logs it, when the live table cannot be read whole. `part` is what the log calls it. */
export function readIfPossible<T>(db: Database, table: string, read: () => T, part = table): T | undefined {
  try {
    if (hasZeroedRows(db, table)) throw new Error('some of its rows are lost');
    return read();
  } catch (error) {
    log.warn(`[DB] Could not read ${part} in the live database ${db.name}; treated as empty:`, errorMessage(error));
    return undefined;
  }
}

export function rowsIfReadable<Row>(db: Database, table: string, query: string): Row[] {
  return readIfPossible(db, table, () => sql<Row>(query, db).all()) ?? [];
}

/**
 * When only part of a page is zeroed, SQLite raises no error: it reads each row that lay there as an empty row with row
 * id 0, which no real row has. The "+" makes it scan the table, because a search by row id would miss them.
 */
function hasZeroedRows(db: Database, table: string): boolean {
  return sqlValue(`SELECT 1 FROM ${quoteIdentifier(table)} NOT INDEXED WHERE +rowid = 0`, db).get() !== undefined;
}
