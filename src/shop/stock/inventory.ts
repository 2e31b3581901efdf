/*
 * Moves stock in one pool and records it in the ledger. adjustProductStock checks the move, finds
 * the pool, computes the new quantity with movePool, refuses a shortage, and then updates the pool
 * and inserts the movement. The checks come before the first write. The quantity is read and later
 * overwritten as a whole, so nothing else may write the pool in between.
 */
import type { InventoryMovementRow } from '../../db/rows/stock.ts';
import { insertRow, sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { roundToPlaces } from '../../rules/rounding.ts';
import { INVENTORY_QUANTITY_PRECISION, INVENTORY_QUANTITY_TOLERANCE, movePool } from '../../rules/stock/pools.ts';
import { InventoryServiceError } from './errors.ts';

const MAX_REASON_LENGTH = 500;
const MAX_QUOTED_NAME_LENGTH = 60;

export type InventoryReferenceType =
  'order_item' | 'opening_balance' | 'manual_adjustment' | 'purchase_receipt' | 'stock_count' | 'consignment_return';

export interface StockMove {
  /** The product whose pool changes. With `variantId`, the product that the variant belongs to. */
  readonly productId?: string | null;
  /**
   * Needs `productId` as well.
   */
  readonly variantId?: string | null;
  /**
   * Set alone; together with a product or variant id the move is refused.
   */
  readonly addonId?: string | null;
  /** Positive adds stock. */
  readonly quantityDelta: number;
  readonly movementType: InventoryMovementRow['movement_type'];
  readonly referenceType?: InventoryReferenceType | null;
  readonly referenceId?: string | number | bigint | null;
  /** May come straight from a request; it is checked here. */
  readonly reason?: unknown;
  readonly actorUserId: string;
  readonly createdAt?: string;
  /** Allows the quantity to go below zero. */
  readonly allowNegative?: boolean;
}

export interface StockChange {
  readonly stockBefore: number;
  readonly stockAfter: number;
}

interface Pool {
  readonly label: 'Product' | 'Variant' | 'Add-on';
  readonly table: 'products' | 'product_variants' | 'addons';
  readonly id: string;
  /**
   * Undefined when no row matched; the label then goes into the 404 message.
   */
  readonly row: PoolRow | undefined;
}

interface PoolRow {
  name: string | null;
  stock_quantity: number | null;
}

/**
 * The only writer of a product's, variant's or add-on's quantity: it moves one pool and appends one ledger row. Must
 * run inside the caller's transaction. A sale and an increase are never refused for lack of stock.
 */
export function adjustProductStock(move: StockMove): StockChange {
  const delta = readDelta(move.quantityDelta);
  if (!move.actorUserId) throw invalid('actor_user_id is required');
  const reason = readReason(move.reason);
  const pool = findPool(move);
  if (!pool.row) throw new InventoryServiceError(404, `${pool.label} not found`);

  // A null quantity counts as zero.
  const stockBefore = pool.row.stock_quantity ?? 0;
  const { stockAfter, recordedDelta } = movePool(stockBefore, delta);
  // Two finite numbers can still overflow: 1e308 plus 1e308 is Infinity.
  if (!Number.isFinite(stockAfter)) throw invalid('quantity_delta must be a non-zero finite number');
  // The floor holds for a decrease that is neither a sale nor allowed to go negative. An
  // adjustment ending at -2 is refused, while a sale ending there is written. The tolerance lets a
  // result just below zero pass, as rounding can leave one.
  const floored = delta < 0 && move.movementType !== 'sale' && !move.allowNegative;
  if (stockAfter === stockBefore || (floored && stockAfter < -INVENTORY_QUANTITY_TOLERANCE)) throw shortage(pool, move);

  const createdAt = move.createdAt ?? now();
  // A table name cannot be bound as a parameter, so it is put into the text; findPool sets it to
  // one of three literals. The pool and the ledger row get the same time.
  sql(`UPDATE ${pool.table} SET stock_quantity = ?, updated_at = ? WHERE id = ?`).run(stockAfter, createdAt, pool.id);
  insertRow<InventoryMovementRow>('inventory_movements', {
    product_id: move.productId || null,
    variant_id: move.variantId || null,
    addon_id: move.addonId || null,
    quantity_delta: recordedDelta,
    movement_type: move.movementType,
    reference_type: move.referenceType ?? null,
    reference_id: move.referenceId?.toString() ?? null,
    reason,
    actor_user_id: move.actorUserId,
    stock_after: stockAfter,
    created_at: createdAt,
  });
  return { stockBefore, stockAfter };
}

interface SoldLine {
  readonly product_id: string;
  readonly inventory_product_id?: string | null;
  readonly inventory_variant_id?: string | null;
}

/** The pool that a line drew when it was sold, whatever the catalog says today; null when that product is gone. */
export function orderItemInventoryTarget(item: SoldLine): { productId: string; variantId: string | null } | null {
  // A line without a recorded pool, whether null or empty, falls back to the product sold.
  const productId = item.inventory_product_id || item.product_id;
  if (!sqlValue<1>('SELECT 1 FROM products WHERE id = ?').get(productId)) return null;
  // The variant is not looked up here; if it is gone, adjustProductStock answers with 404.
  return { productId, variantId: item.inventory_variant_id || null };
}

function readDelta(quantityDelta: number): number {
  if (!Number.isFinite(quantityDelta) || quantityDelta === 0) {
    throw invalid('quantity_delta must be a non-zero finite number');
  }
  const delta = roundToPlaces(quantityDelta, INVENTORY_QUANTITY_PRECISION);
  // A delta can be non-zero and still round to zero, which would leave a ledger row without a
  // move.
  if (delta === 0) throw invalid('quantity_delta is too small to change stock');
  return delta;
}

function readReason(reason: unknown): string | null {
  if (reason === undefined || reason === null) return null;
  if (typeof reason !== 'string') throw invalid('reason must be a string');
  if (reason.length > MAX_REASON_LENGTH) throw invalid('reason is too long');
  return reason;
}

function findPool({ productId, variantId, addonId }: StockMove): Pool {
  // Tested first, so an add-on id combined with another id is refused instead of one of them being
  // ignored.
  if (addonId) {
    if (variantId) throw invalid('A movement moves either a variant pool or an add-on pool, not both');
    if (productId) throw invalid('A movement moves either a product pool or an add-on pool, not both');
    const row = sql<PoolRow>('SELECT name, stock_quantity FROM addons WHERE id = ?').get(addonId);
    return { label: 'Add-on', table: 'addons', id: addonId, row };
  }
  if (!productId) throw invalid('product_id or addon_id is required');
  if (variantId) {
    // Matching the product too means that a variant paired with the wrong product finds no row and
    // ends in a 404.
    const variant = sql<PoolRow>('SELECT name, stock_quantity FROM product_variants WHERE id = ? AND product_id = ?');
    return { label: 'Variant', table: 'product_variants', id: variantId, row: variant.get(variantId, productId) };
  }
  const row = sql<PoolRow>('SELECT name, stock_quantity FROM products WHERE id = ?').get(productId);
  return { label: 'Product', table: 'products', id: productId, row };
}

function shortage(pool: Pool, move: StockMove): InventoryServiceError {
  const name = pool.row?.name;
  return invalid(name ? `Insufficient stock for ${describePool(pool, shortened(name), move)}` : 'Insufficient stock');
}

function describePool(pool: Pool, name: string, { productId = null }: StockMove): string {
  if (pool.label === 'Product') return `"${name}"`;
  if (pool.label === 'Add-on') return `add-on "${name}"`;
  // A variant is named after its product, as in `"Coffee" (Large)`, or as `variant "Large"` when
  // no product name is found.
  const productName = sqlValue<string | null>('SELECT name FROM products WHERE id = ?').get(productId);
  return productName ? `"${shortened(productName)}" (${name})` : `variant "${name}"`;
}

function shortened(name: string): string {
  // A name of 60 characters is kept; one of 61 becomes its first 57 and three dots, 60 in all.
  return name.length > MAX_QUOTED_NAME_LENGTH ? `${name.slice(0, MAX_QUOTED_NAME_LENGTH - 3)}...` : name;
}

function invalid(message: string): InventoryServiceError {
  return new InventoryServiceError(400, message);
}
