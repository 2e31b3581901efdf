import type { Database } from 'better-sqlite3';
import { indexBy } from '../../rules/lists.ts';
import { getCurrentSchemaVersion } from '../connection.ts';
import { getTables, isSafeIdentifier } from '../tables.ts';
import { columnsOf, type ForeignKeyInfo, foreignKeysOf, indexColumns, indexesOf, schemaObjects } from './pragmas.ts';

export interface ColumnSnapshot {
  name: string;
  /** Upper case; empty when the column has none. */
  type: string;
  notnull: boolean;
  /**
   * SQL text, so a string default keeps its quotes. DEFAULT NULL gives the text "NULL", while a
   * column without a default gives null; effectiveDefault makes the two equal.
   */
  dfltValue: string | null;
}

export interface IndexSnapshot {
  name: string;
  unique: boolean;
  columns: (string | null)[];
  createSql: string | null;
}

export interface TableSnapshot {
  name: string;
  createSql: string | null;
  columns: ColumnSnapshot[];
  /** Without those that SQLite makes for constraints. */
  indexes: IndexSnapshot[];
  foreignKeys: ForeignKeyInfo[];
}

export interface TriggerSnapshot {
  name: string;
  table: string;
  createSql: string | null;
}

export interface SchemaSnapshot {
  tables: Map<string, TableSnapshot>;
  triggers: Map<string, TriggerSnapshot>;
  /** All tables, the search indexes too. */
  objectNames: Set<string>;
  schemaVersion: number;
}

export function snapshotSchema(db: Database): SchemaSnapshot {
  const objects = schemaObjects(db);
  // The type belongs in the key because SQLite lets a trigger share the name of a table.
  const byKey = indexBy(objects, ({ type, name }) => `${type}:${name}`);
  const createSql = (key: string) => byKey.get(key)?.sql ?? null;

  // A table whose name fails the identifier test gets no snapshot, yet its name still appears in
  // objectNames.
  const tables = getTables(db)
    .filter(isSafeIdentifier)
    .map((name) => snapshotTable(db, name, createSql));
  // Unlike tables and indexes, triggers are not filtered by name. TEMP triggers, such as those for
  // the settings revision, are not in sqlite_master and so never appear.
  const triggers = objects
    .filter(({ type }) => type === 'trigger')
    .map(({ name, tbl_name, sql }) => ({ name, table: tbl_name, createSql: sql }));
  return {
    tables: indexBy(tables, ({ name }) => name),
    triggers: indexBy(triggers, ({ name }) => name),
    objectNames: new Set(objects.filter(({ type }) => type === 'table').map(({ name }) => name)),
    schemaVersion: getCurrentSchemaVersion(db),
  };
}

function snapshotTable(db: Database, table: string, createSql: (key: string) => string | null): TableSnapshot {
  return {
    name: table,
    createSql: createSql(`table:${table}`),
    // A generated column is left out: a plain column of its name would not be a repair.
    columns: columnsOf(db, table)
      .filter(({ hidden }) => hidden === 0)
      .map(({ name, type, notnull, dflt_value }) => ({
        name,
        type: type.toUpperCase(),
        notnull: notnull === 1,
        dfltValue: dflt_value,
      })),
    indexes: indexesOf(db, table)
      .filter(({ name }) => !name.startsWith('sqlite_autoindex_') && isSafeIdentifier(name))
      .map(({ name, unique }) => ({
        name,
        unique: unique === 1,
        columns: indexColumns(db, name),
        createSql: createSql(`index:${name}`),
      })),
    foreignKeys: foreignKeysOf(db, table),
  };
}
