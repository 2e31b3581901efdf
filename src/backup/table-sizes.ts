import { getDatabase } from '../db/connection.ts';
import { sqlValue } from '../db/sql.ts';
import { countTableRows, isSafeIdentifier } from '../db/tables.ts';

/** Every table with its number of rows, including the search indexes and their shadow tables. */
export function listTableSizes(): { name: string; rows: number }[] {
  return sqlValue<string>(
    `SELECT name FROM sqlite_master
     WHERE type = 'table' AND name NOT LIKE 'sqlite_%' AND name <> '_mirel_meta' ORDER BY name`,
  )
    .all()
    .filter(isSafeIdentifier)
    .map((name) => ({ name, rows: countTableRows(getDatabase(), name) }));
}
