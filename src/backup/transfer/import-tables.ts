import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import { throwIfDatabaseMaintenanceAborted } from '../../db/maintenance/admission.ts';
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { getColumns, getTables, isSafeIdentifier, quoteIdentifier } from '../../db/tables.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { parsePhoneE164 } from '../../rules/customers/phones.ts';
import { type Fields, fieldsOf, isList, isOneOf, isRecord, toText } from '../../rules/fields.ts';
import { hasUsableIds, readNumber, sourceOf } from '../ledger/checks.ts';
import { LEDGER_TABLE } from '../ledger/stored-ledger.ts';
import { insertRows, insertSnapshotRows } from '../rows.ts';
import { type ImportRequest, isPresent, rowsOf } from './import-request.ts';
import { moveSettlementMarks } from './settlement-marks.ts';
import { EXPORT_EXCLUDE_TABLES, EXPORT_SETTINGS_REDACT, REDACTED } from './withheld.ts';

/** These have gained required columns over time, which a row from an older export leaves to their defaults. */
const SPARSE_ROW_TABLES = ['product_variants', 'addons', 'order_item_addons', 'orders'];
const DEFAULTED_ORDER_COLUMNS = ['release_status', 'checkout_stage', 'dispatch_policy'];

/** The document's tables that may be written. A name reaches SQL only when the live database has that very table. */
export function importableTables(db: Database, tables: Fields): string[] {
  const live = getTables(db).filter((table) => !EXPORT_EXCLUDE_TABLES.includes(table));
  return Object.keys(tables).filter((table) => live.includes(table) && isList(tables[table]));
}

/** Writes the document's rows in the caller's transaction. A row whose key exists already fails the import. */
export function writeTables(db: Database, request: ImportRequest, importerId: string, signal: AbortSignal): void {
  for (const table of importableTables(db, request.tables)) {
    throwIfDatabaseMaintenanceAborted(signal);
    if (isSafeIdentifier(table)) writeTable(db, table, request, importerId);
    else log.warn(`[DB Import] Skipping unsafe table name: ${table}`);
  }
  moveSettlementMarks(db, request);
}

function writeTable(db: Database, table: string, { tables, isReplacing }: ImportRequest, importerId: string): void {
  const rows = rowsOf(tables, table);
  if (rows.length === 0) {
    if (isReplacing) emptyTable(db, table);
    return;
  }
  const isSparse = SPARSE_ROW_TABLES.includes(table);
  const offered = keysOf(isSparse ? rows : rows.slice(0, 1));
  // An export has no password hashes, and live accounts must not be replaced by ones that cannot sign in.
  if (table === 'users' && !offered.includes('password')) return;
  if (!rows.every(isRecord)) throw new TypeError(`A row of ${table} is not an object`);
  const live = getColumns(db, table);
  const columns = offered.filter((column) => live.includes(column));
  if (columns.length === 0) return;

  if (isReplacing) emptyTable(db, table);
  if (table === LEDGER_TABLE) insertSnapshotRows(db, table, asImportedMovements(rows, importerId));
  else if (isSparse) for (const row of rows) insertRows(db, table, columnsHeldBy(row, table, columns), [row]);
  else insertRows(db, table, columns, rowsToStore(db, table, rows, isReplacing));
  log.info(`[DB Import] ${table}: ${rows.length} rows (${columns.length} columns)`);
}

function rowsToStore(db: Database, table: string, rows: readonly Fields[], isReplacing: boolean): readonly Fields[] {
  if (table === 'settings') return rows.filter((row) => isTakenOver(row, isReplacing));
  return table === 'customers' ? withStoredPhones(db, rows) : rows;
}

function keysOf(rows: readonly unknown[]): string[] {
  const keys = new Set<string>();
  for (const row of rows) for (const key of Object.keys(fieldsOf(row))) keys.add(key);
  return [...keys].filter(isSafeIdentifier);
}

/** The settings that an export withholds stay, because the document cannot bring them back. */
function emptyTable(db: Database, table: string): void {
  if (table !== 'settings') db.exec(`DELETE FROM ${quoteIdentifier(table)}`);
  else {
    sql(`DELETE FROM settings WHERE key NOT IN ${JSON_LIST} AND key NOT LIKE 'wallet!_card!_%' ESCAPE '!'`, db).run(
      JSON.stringify(EXPORT_SETTINGS_REDACT),
    );
  }
}

/** The link to the wallet-card service is this installation's own, and never comes from a file. */
function isTakenOver({ key, value }: Fields, isReplacing: boolean): boolean {
  if (value === REDACTED && isOneOf(EXPORT_SETTINGS_REDACT, key)) return false;
  return !toText(key).startsWith('wallet_card_') && (isReplacing || key !== 'offline_mode');
}

function columnsHeldBy(row: Fields, table: string, columns: readonly string[]): string[] {
  const needsValue = (column: string) => table === 'orders' && DEFAULTED_ORDER_COLUMNS.includes(column);
  return columns.filter((column) => (needsValue(column) ? isPresent(row[column]) : row[column] !== undefined));
}

/** National numbers are read in the store's country, which is the imported one if the settings came first. */
function withStoredPhones(db: Database, customers: readonly Fields[]): Fields[] {
  const country = getSettingValue('country', db);
  return customers.map((customer) => {
    const phone = parsePhoneE164(customer.phone, country);
    return phone ? { ...customer, phone: phone.e164, country_code: phone.countryCode } : customer;
  });
}

/** Marks the movements as imported, and keeps each one's original details in the "source_" columns. */
function asImportedMovements(movements: readonly Fields[], importerId: string): Fields[] {
  const batchId = randomUUID();
  const importedAt = now();
  const textOrNull = (value: unknown) => (isPresent(value) ? toText(value) : null);
  const ordered = hasUsableIds(movements)
    ? movements.toSorted((one, other) => readNumber(one.id) - readNumber(other.id))
    : movements;
  return ordered.map((movement) => ({
    product_id: movement.product_id,
    variant_id: textOrNull(movement.variant_id),
    addon_id: textOrNull(movement.addon_id),
    quantity_delta: movement.quantity_delta,
    movement_type: movement.movement_type,
    stock_after: movement.stock_after,
    reference_type: 'import',
    reference_id: batchId,
    reason: 'Imported inventory movement',
    actor_user_id: importerId,
    imported_by_user_id: importerId,
    created_at: importedAt,
    import_batch_id: batchId,
    source_actor_user_id: textOrNull(sourceOf(movement, 'actor_user_id')),
    source_reference_type: textOrNull(sourceOf(movement, 'reference_type')),
    source_reference_id: textOrNull(sourceOf(movement, 'reference_id')),
    source_reason: textOrNull(sourceOf(movement, 'reason')),
    source_created_at: textOrNull(sourceOf(movement, 'created_at')),
  }));
}
