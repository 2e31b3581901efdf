import { sql } from '../../db/sql.ts';
import type { PurchasingFields } from '../../rules/stock/purchasing-fields.ts';
import { PURCHASING_COLUMNS } from './purchasing-fields.ts';

/** The own pool of a product, or of one of its variants. */
export interface PoolKey {
  readonly productId: string;
  readonly variantId: string | null;
}

export interface PurchasableStockItem extends PurchasingFields {
  kind: 'product' | 'variant';
  id: string;
  product_id: string;
  name: string;
  product_name: string;
  variant_name: string | null;
  unit: string;
  stock_quantity: number;
  low_stock_threshold: number | null;
}

/** An item with what decides whether its pool can be used. */
export interface FoundStockItem {
  readonly item: PurchasableStockItem;
  readonly keepsOwnStock: boolean;
  readonly productDeleted: boolean;
}

// `i` is the row that holds the pool and `p` its product.
const POOL_COLUMNS = `
  COALESCE(NULLIF(p.sale_unit, ''), 'each') AS unit, COALESCE(i.stock_quantity, 0) AS stock_quantity,
  i.low_stock_threshold, ${PURCHASING_COLUMNS.map((column) => `i.${column}`).join(', ')}`;
const PRODUCTS = `
  'product' AS kind, i.id, p.id AS product_id, p.name, p.name AS product_name, NULL AS variant_name, ${POOL_COLUMNS}
  FROM products i JOIN products p ON p.id = i.id`;
const VARIANTS = `
  'variant' AS kind, i.id, p.id AS product_id, p.name || ' (' || i.name || ')' AS name, p.name AS product_name,
    i.name AS variant_name, ${POOL_COLUMNS}
  FROM product_variants i JOIN products p ON p.id = i.product_id`;

const KEEPS_OWN_STOCK = "i.track_inventory = 1 AND COALESCE(i.inventory_product_id, '') = ''";
const ON_SALE = `p.deleted_at IS NULL AND p.is_active = 1 AND COALESCE(i.is_active, 1) = 1 AND ${KEEPS_OWN_STOCK}`;
const ACTIVE_VARIANTS = 'SELECT 1 FROM product_variants v WHERE v.product_id = p.id AND COALESCE(v.is_active, 1) = 1';

/** Nothing is ever sold from a product's own pool when each of its active variants draws on another. */
const OWN_POOL_IN_USE = `(
  NOT EXISTS (${ACTIVE_VARIANTS})
  OR EXISTS (${ACTIVE_VARIANTS} AND COALESCE(v.track_inventory, 0) = 0 AND COALESCE(v.inventory_product_id, '') = ''))`;

/** Finds inactive and deleted items too. */
export function findStockItem({ productId, variantId }: PoolKey): FoundStockItem | undefined {
  const row = sql<PurchasableStockItem & { own: number | null; deleted_at: string | null }>(
    `SELECT ${KEEPS_OWN_STOCK} AS own, p.deleted_at, ${variantId ? VARIANTS : PRODUCTS} WHERE p.id = ? AND i.id = ?`,
  ).get(productId, variantId || productId);
  if (!row) return undefined;
  const { own, deleted_at, ...item } = row;
  return { item, keepsOwnStock: own === 1, productDeleted: deleted_at !== null };
}

/** The pools that sales draw from, products first; with `lowOnly`, those at or below their threshold or zero. */
export function listPurchasableStockItems({ lowOnly = false } = {}): PurchasableStockItem[] {
  const wanted = lowOnly
    ? `${ON_SALE} AND COALESCE(i.stock_quantity, 0) <= COALESCE(i.low_stock_threshold, 0)`
    : ON_SALE;
  const products = sql<PurchasableStockItem>(
    `SELECT ${PRODUCTS} WHERE ${wanted} AND ${OWN_POOL_IN_USE} ORDER BY p.name COLLATE NOCASE, p.id`,
  );
  const variants = sql<PurchasableStockItem>(
    `SELECT ${VARIANTS} WHERE ${wanted} ORDER BY p.name COLLATE NOCASE, i.sort_order, i.name COLLATE NOCASE, i.id`,
  );
  return [...products.all(), ...variants.all()];
}
