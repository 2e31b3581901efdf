import type { Database } from 'better-sqlite3';
import { getCurrentSchemaVersion, getDatabase, withTxn } from '../../db/connection.ts';
import { sql } from '../../db/sql.ts';
import { getColumns, getTables, isSafeIdentifier, quoteIdentifier } from '../../db/tables.ts';
import { log } from '../../platform/log.ts';
import { type Fields, isOneOf } from '../../rules/fields.ts';
import { columnList } from '../rows.ts';
import { EXPORT_EXCLUDE_TABLES, EXPORT_SETTINGS_REDACT, REDACTED, USER_REDACT_COLS } from './withheld.ts';

export interface ExportDocument {
  version: 1;
  app: 'MirelDesktop';
  exported_at: string;
  schema_version: string;
  /** What was withheld, in the order met. */
  redacted_fields: string[];
  data: Record<string, Fields[]>;
}

/** The whole shop as it is at one moment, without its secrets. */
export function exportDatabase(): ExportDocument {
  const db = getDatabase();
  const withheld: string[] = [];
  const data: ExportDocument['data'] = {};
  withTxn(() => {
    for (const table of getTables(db)) {
      if (!isSafeIdentifier(table)) log.warn(`[DB Export] Skipping unsafe table name: ${table}`);
      else if (EXPORT_EXCLUDE_TABLES.includes(table)) withheld.push(`table:${table}`);
      else data[table] = exportTable(db, table, withheld);
    }
  });
  return {
    version: 1,
    app: 'MirelDesktop',
    exported_at: new Date().toISOString(),
    schema_version: String(getCurrentSchemaVersion()),
    redacted_fields: withheld,
    data,
  };
}

/** Generated columns are left out: they could not be written back. */
function exportTable(db: Database, table: string, withheld: string[]): Fields[] {
  const columns = getColumns(db, table);
  const secret = table === 'users' ? USER_REDACT_COLS.filter((column) => columns.includes(column)) : [];
  const shown = columnList(columns.filter((column) => !secret.includes(column)));
  const rows = sql<Fields>(`SELECT ${shown} FROM ${quoteIdentifier(table)} NOT INDEXED`, db).all();
  if (rows.length > 0) withheld.push(...secret.map((column) => `users.${column}`));
  if (table !== 'settings') return rows;
  return rows.map((row) => {
    if (!isOneOf(EXPORT_SETTINGS_REDACT, row.key)) return row;
    withheld.push(`settings.${row.key}`);
    return { ...row, value: REDACTED };
  });
}
