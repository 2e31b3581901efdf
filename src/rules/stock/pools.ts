import { roundToPlaces } from '../rounding.ts';

export const INVENTORY_QUANTITY_PRECISION = 8;
export const INVENTORY_QUANTITY_TOLERANCE = 1e-8;

/** The columns by which a product or a variant says where its sales come from. */
export interface StockSource {
  readonly id: string;
  readonly track_inventory?: number | boolean | null;
  readonly inventory_product_id?: string | null;
  readonly inventory_deduction_quantity?: number | null;
}

/** The pool that a sold quantity draws, and how much in that pool's units. */
export interface InventoryDeduction {
  readonly productId: string;
  readonly deductedQuantity: number;
  /** Only when a variant's own pool is drawn. */
  readonly variantId?: string;
}

/** A linked product takes priority over own stock tracking, and the variant over its product. */
export function resolveInventoryDeduction(
  product: StockSource,
  quantity: number,
  variant?: StockSource | null,
): InventoryDeduction | null {
  if (variant?.inventory_product_id) return drawLinked(variant.inventory_product_id, variant, quantity);
  if (variant && isTracked(variant)) return draw({ productId: product.id, variantId: variant.id }, quantity);
  if (product.inventory_product_id) return drawLinked(product.inventory_product_id, product, quantity);
  return isTracked(product) ? draw({ productId: product.id }, quantity) : null;
}

function drawLinked(productId: string, source: StockSource, quantity: number): InventoryDeduction | null {
  const factor = source.inventory_deduction_quantity ?? 1;
  return isPositive(factor) ? draw({ productId }, quantity * factor) : null;
}

function draw(pool: Omit<InventoryDeduction, 'deductedQuantity'>, quantity: number): InventoryDeduction | null {
  return isPositive(quantity) ? { ...pool, deductedQuantity: quantity } : null;
}

const isTracked = (source: StockSource) => source.track_inventory === 1 || source.track_inventory === true;

export function isPositive(value: number): boolean {
  return Number.isFinite(value) && value > 0;
}

/**
 * A pool's quantity after a move, and the change to record so that before + change = after in the ledger. A quantity
 * stored with more decimals than today's precision is not rounded, or it would no longer match the earlier rows.
 */
export function movePool(stockBefore: number, delta: number): { stockAfter: number; recordedDelta: number } {
  const round = (value: number) => roundToPlaces(value, INVENTORY_QUANTITY_PRECISION);
  const settle = round(stockBefore) === stockBefore ? round : (value: number) => value;
  const sum = settle(stockBefore + delta);
  const stockAfter = Math.abs(sum) <= INVENTORY_QUANTITY_TOLERANCE ? 0 : sum;
  return { stockAfter, recordedDelta: settle(stockAfter - stockBefore) };
}
