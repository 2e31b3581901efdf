import { isList, parseJson } from '../rules/fields.ts';
import { currentConnection } from './connection.ts';
import { type SqlValue, sql, sqlValue } from './sql.ts';
import { isSafeIdentifier } from './tables.ts';

/**
 * Appends to the JSON list in a column. A single stored value becomes the first entry; unreadable text is dropped.
 * Exported for tests; the register does not call it.
 */
export function appendJsonArray(
  table: string,
  idColumn: string,
  idValue: SqlValue,
  column: string,
  value: unknown,
): void {
  if (![table, idColumn, column].every(isSafeIdentifier)) {
    throw new Error(`Invalid identifier: table=${table}, idColumn=${idColumn}, column=${column}`);
  }
  const db = currentConnection();
  const stored = parseJson(sqlValue(`SELECT ${column} FROM ${table} WHERE ${idColumn} = ?`, db).get(idValue));
  const list = stored === undefined ? [] : isList(stored) ? stored : [stored];
  sql(`UPDATE ${table} SET ${column} = ? WHERE ${idColumn} = ?`, db).run(JSON.stringify([...list, value]), idValue);
}
