import { getCurrentSchemaVersion } from '../../db/connection.ts';
import { type Fields, fieldsOf, isList, ownValue, toText } from '../../rules/fields.ts';
import { USER_REDACT_COLS } from './withheld.ts';

const AUTHORIZATION_IMPORT_TABLES = ['role_permission_overrides', 'user_permission_overrides'];

export interface ImportRequest {
  /** Whether the body has the outline of an export at all. */
  readonly isWellFormed: boolean;
  /** By table name. Neither the names nor the values have been checked. */
  readonly tables: Fields;
  /** 0 when it is missing and -1 when it is malformed, neither of which any database has. */
  readonly schemaVersion: number;
  readonly isVersionMismatch: boolean;
  /** Empties the tables that it carries, where a merge only adds rows. */
  readonly isReplacing: boolean;
}

export function readImportRequest({ data: document, overwrite }: Fields): ImportRequest {
  const { data, schema_version, schemaVersion: camelCased } = fieldsOf(document);
  const schemaVersion = parseImportSchemaVersion(schema_version ?? camelCased);
  const isVersionMismatch = isObject(document) && schemaVersion !== getCurrentSchemaVersion();
  return {
    isWellFormed: isObject(data),
    tables: fieldsOf(data),
    schemaVersion,
    isVersionMismatch,
    isReplacing: Boolean(overwrite) || isVersionMismatch,
  };
}

/** A merge of ordinary data needs only the permission. One that could destroy data or let someone in needs more. */
export function importNeedsMasterPin({ isReplacing, tables }: ImportRequest): boolean {
  const carriesCredentials = rowsOf(tables, 'users').some((user) =>
    USER_REDACT_COLS.some((column) => isPresent(fieldsOf(user)[column])),
  );
  const carriesGrants = AUTHORIZATION_IMPORT_TABLES.some((table) => rowsOf(tables, table).length > 0);
  return isReplacing || carriesCredentials || carriesGrants;
}

/** None when the document has no list under this name. */
export function rowsOf(tables: Fields, table: string): unknown[] {
  const rows = ownValue(tables, table);
  return isList(rows) ? rows : [];
}

export function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null;
}

function parseImportSchemaVersion(value: unknown): number {
  const text = toText(value ?? '0');
  return /^(0|[1-9]\d*)$/.test(text) ? Number(text) : -1;
}

function isObject(value: unknown): boolean {
  return typeof value === 'object' && value !== null;
}
