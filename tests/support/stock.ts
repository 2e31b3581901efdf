import { expect } from 'vitest';
import { withTxn } from '../../src/db/connection.ts';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { adjustProductStock, type StockMove } from '../../src/shop/stock/inventory.ts';
import type { Client, Json } from './client.ts';
import { addProduct } from './menu.ts';
import { MASTER_PIN, type Staff } from './shop.ts';

type Changes = Record<string, unknown>;

/** Creates a supply kept in grams unless told otherwise, and gives its record. */
export async function addSupply(by: Client, changes: Changes = {}): Promise<Json> {
  return (await by.post('/api/supplies', { name: 'Beans', base_unit: 'g', ...changes }).ok()).supply;
}

export async function addSupplier(by: Client, changes: Changes = {}): Promise<Json> {
  return (await by.post('/api/suppliers', { name: 'Bakery', ...changes }).ok()).supplier;
}

/** A product that keeps its own stock. */
export function addStockedProduct(by: Client, name: string, stock = 0, changes: Changes = {}): Promise<Json> {
  return addProduct(by, { name, track_inventory: true, stock_quantity: stock, ...changes });
}

/** Gives a product a recipe of so many base units of each supply. */
export async function setRecipe(by: Client, product: Json, uses: [supply: Json, quantity: number][], changes = {}) {
  const items = uses.map(([supply, quantity]) => ({ supply_id: supply.id, quantity, unit: supply.base_unit }));
  return (await by.put(`/api/recipes/product/${product.id}`, { items, ...changes }).ok()).recipe;
}

/** Moves a pool as an order would, without the order: a negative quantity sells and a positive one restores. */
export function movePool(by: Staff, productId: string | null, quantityDelta: number, rest: Partial<StockMove> = {}) {
  const movementType = quantityDelta < 0 ? 'sale' : 'cancel_restore';
  return withTxn(() => adjustProductStock({ productId, quantityDelta, movementType, actorUserId: by.id, ...rest }));
}

/** Exports the shop and imports it again, into a ledger that is empty but whose ids go on from where they were. */
export async function reimportStock(owner: Client): Promise<void> {
  const data = await owner.get('/api/db/export').ok();
  sql('DELETE FROM inventory_movements').run();
  await owner.post('/api/db/import', { data, overwrite: true, master_pin: MASTER_PIN }).ok();
}

export function stockOf(table: 'products' | 'product_variants' | 'addons' | 'supplies', id: string) {
  return sqlValue<number>(`SELECT stock_quantity FROM ${table} WHERE id = ?`).get(id);
}

const LEDGERS = {
  inventory_movements: {
    poolOf: 'COALESCE(addon_id, variant_id, product_id)',
    tables: ['products', 'product_variants', 'addons'],
  },
  supply_movements: { poolOf: 'supply_id', tables: ['supplies'] },
};

/** In every pool, each row's stock follows from the row before, starting at zero, and the last is the current stock. */
export function expectSoundLedger(ledger: keyof typeof LEDGERS): void {
  const { poolOf, tables } = LEDGERS[ledger];
  const levels = new Map<string, number>();
  for (const { pool, quantity_delta, stock_after } of sql<Json>(
    `SELECT ${poolOf} AS pool, * FROM ${ledger} ORDER BY id`,
  ).all()) {
    expect((levels.get(pool) ?? 0) + quantity_delta).toBeCloseTo(stock_after, 8);
    levels.set(pool, stock_after);
  }
  for (const { id, stock_quantity } of tables.flatMap((table) => sql<Json>(`SELECT * FROM ${table}`).all())) {
    expect(stock_quantity).toBe(levels.get(id) ?? 0);
  }
}

export async function denyPermission(owner: Client, userId: string, permission_id: string): Promise<void> {
  const { revision } = await owner.get(`/api/authorization/users/${userId}`).ok();
  await owner
    .put(`/api/authorization/users/${userId}`, { revision, overrides: [{ permission_id, effect: 'deny' }] })
    .ok();
}
