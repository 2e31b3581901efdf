import type { Database } from 'better-sqlite3';
import { readIfPossible } from '../../db/replacement/unreadable.ts';
import { sql } from '../../db/sql.ts';
import { getColumns, hasTable } from '../../db/tables.ts';
import type { Fields } from '../../rules/fields.ts';
import { columnList } from '../rows.ts';
import { MOVEMENT_COLUMNS, readNumber, type StockRows, validateInventoryLedgerRows } from './checks.ts';

export const LEDGER_TABLE = 'inventory_movements';

/** The result of checking a database's ledger, with the rows that were read, so that they are read only once. */
export interface InspectedLedger extends StockRows {
  readonly problem: string | null;
}

/** Reads a database of any schema version. */
export function inspectInventoryLedger(db: Database): InspectedLedger {
  if (!hasTable(db, 'products')) return { problem: null, products: [], movements: [] };
  if (!hasStock(db, 'products')) {
    return { problem: 'Backup products table is missing stock_quantity', products: [], movements: [] };
  }
  const stock = {
    products: readProductStock(db),
    variants: readPools(db, 'product_variants', 'id, product_id'),
    addons: readPools(db, 'addons', 'id'),
    movements: getInventoryMovementRows(db),
  };
  if (hasTable(db, LEDGER_TABLE)) return { ...stock, problem: validateInventoryLedgerRows(stock) };

  const pools = Object.entries({ variant: stock.variants, 'add-on': stock.addons, product: stock.products });
  const stocked = pools.find(([, rows]) => rows.some((row) => readNumber(row.stock_quantity) !== 0));
  return { ...stock, problem: stocked ? `Backup is missing inventory movement history for ${stocked[0]} stock` : null };
}

export function validateInventoryLedgerDatabase(db: Database): string | null {
  return inspectInventoryLedger(db).problem;
}

/** The live stock to compare a replacement with. The ledger is left out when the replacement does not touch it. */
export function readStockToReplace(db: Database, replacesLedger: boolean): StockRows {
  const movements = replacesLedger ? readIfPossible(db, LEDGER_TABLE, () => getInventoryMovementRows(db)) : [];
  // When the ledger cannot be read, the quantities are not compared either.
  const products = movements && readIfPossible(db, 'products', () => readProductStock(db));
  return { products: products ?? [], movements: movements ?? [] };
}

function getInventoryMovementRows(db: Database): Fields[] {
  const existing = getColumns(db, LEDGER_TABLE);
  const columns = MOVEMENT_COLUMNS.filter((column) => existing.includes(column));
  if (columns.length === 0) return [];
  const order = columns.includes('id') ? 'ORDER BY id' : '';
  return sql<Fields>(`SELECT ${columnList(columns)} FROM ${LEDGER_TABLE} ${order}`, db).all();
}

function readProductStock(db: Database): Fields[] {
  return readPools(db, 'products', 'id');
}

function readPools(db: Database, table: string, idColumns: string): Fields[] {
  return hasStock(db, table) ? sql<Fields>(`SELECT ${idColumns}, stock_quantity FROM ${table}`, db).all() : [];
}

function hasStock(db: Database, table: string): boolean {
  return getColumns(db, table).includes('stock_quantity');
}
