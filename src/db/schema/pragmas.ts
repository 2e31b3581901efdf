import type { Database } from 'better-sqlite3';
import { sql, sqlValue } from '../sql.ts';

/** What SQLite knows of a database's own structure. Names are bound, so they may be anything. */

export interface SchemaObject {
  type: 'table' | 'index' | 'trigger' | 'view';
  name: string;
  tbl_name: string;
  sql: string | null;
}

export interface ColumnInfo {
  name: string;
  type: string;
  notnull: 0 | 1;
  dflt_value: string | null;
  /** The position in the primary key, from 1; 0 outside it. */
  pk: number;
  /** Not 0 for generated columns and the hidden ones of a virtual table. */
  hidden: number;
}

interface IndexInfo {
  name: string;
  unique: 0 | 1;
  /** Made by CREATE INDEX, by a UNIQUE constraint or by the primary key. */
  origin: 'c' | 'u' | 'pk';
}

export interface ForeignKeyInfo {
  id: number;
  table: string;
  from: string;
  /** Null when the key refers to the primary key without naming it. */
  to: string | null;
  on_update: string;
  on_delete: string;
}

export function schemaObjects(db: Database): SchemaObject[] {
  return sql<SchemaObject>('SELECT type, name, tbl_name, sql FROM sqlite_master', db).all();
}

export function columnsOf(db: Database, table: string): ColumnInfo[] {
  return sql<ColumnInfo>('SELECT * FROM pragma_table_xinfo(?)', db).all(table);
}

/** To SQLite, DEFAULT NULL and no default are the same. */
export function effectiveDefault(text: string | null): string | null {
  return text?.toUpperCase() === 'NULL' ? null : text;
}

export function indexesOf(db: Database, table: string): IndexInfo[] {
  return sql<IndexInfo>('SELECT * FROM pragma_index_list(?)', db).all(table);
}

/** In index order. An indexed expression has no name. */
export function indexColumns(db: Database, index: string): (string | null)[] {
  return sqlValue<string | null>('SELECT name FROM pragma_index_info(?) ORDER BY seqno', db).all(index);
}

export function foreignKeysOf(db: Database, table: string): ForeignKeyInfo[] {
  return sql<ForeignKeyInfo>('SELECT * FROM pragma_foreign_key_list(?)', db).all(table);
}

/** Sorted, so that two tables have the same keys exactly when they have the same list. */
export function foreignKeySignatures(keys: readonly ForeignKeyInfo[]): string[] {
  return keys.map((key) => `${key.from}->${key.table}.${key.to}:${key.on_delete}:${key.on_update}`).sort();
}
