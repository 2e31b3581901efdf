import { sql } from '../../db/sql.ts';
import type { StockMovementRow } from '../../rules/stock/stock-hints.ts';
import { MADE_SINCE_START, ORIGINAL_MOVEMENTS } from '../stock/original-movements.ts';

export interface ShiftStockMovement {
  products: StockMovementRow[];
  supplies: StockMovementRow[];
}

type WindowSums = Omit<StockMovementRow, 'opening'>;

const IS_DELIVERY = "m.reference_type IS 'purchase_receipt'";
const within = (condition: string) => `TOTAL(m.quantity_delta) FILTER (WHERE m.created_at < @end AND ${condition})`;
const AFTER_END = 'TOTAL(m.quantity_delta) FILTER (WHERE m.created_at >= @end)';

// Both queries group by rowid, the order in which the items are read. Grouping by `id` would sort every movement first.
// The movements of a variant's pool also have the product's id, but they never change the product's own stock.
const PRODUCTS = `
  SELECT p.id, COALESCE(p.name, '') AS name, COALESCE(NULLIF(p.sale_unit, ''), 'each') AS unit,
    ${within(IS_DELIVERY)} AS received,
    -${within("m.movement_type IN ('sale', 'cancel_restore')")} AS used,
    ${within(`m.movement_type = 'adjustment' AND NOT ${IS_DELIVERY}`)} AS adjusted,
    COALESCE(p.stock_quantity, 0) - ${AFTER_END} AS closing
  FROM products p
  LEFT JOIN ${ORIGINAL_MOVEMENTS} m ON m.product_id = p.id AND ${MADE_SINCE_START} AND m.variant_id IS NULL
  WHERE p.deleted_at IS NULL AND p.is_active = 1 AND p.track_inventory = 1 AND COALESCE(p.inventory_product_id, '') = ''
  GROUP BY p.rowid ORDER BY p.name COLLATE NOCASE, p.id`;

const SUPPLIES = `
  SELECT s.id, s.name, s.base_unit AS unit,
    ${within(`(m.movement_type = 'receive' OR ${IS_DELIVERY})`)} AS received,
    -${within(`m.movement_type IN ('recipe_depletion', 'recipe_restore') AND NOT ${IS_DELIVERY}`)} AS used,
    ${within(`m.movement_type IN ('count', 'adjustment', 'waste') AND NOT ${IS_DELIVERY}`)} AS adjusted,
    s.stock_quantity - ${AFTER_END} AS closing
  FROM supplies s JOIN supply_movements m ON m.supply_id = s.id AND m.created_at >= @start
  WHERE s.deleted_at IS NULL AND s.is_active = 1
  GROUP BY s.rowid HAVING MIN(m.created_at) < @end ORDER BY s.name COLLATE NOCASE, s.id`;

/**
 * Every tracked product, and every supply that moved, from `start` up to but not including `end`. It works back from
 * today's stock, so the ledger before `start` is never read.
 */
export function shiftStockMovement(start: string, end: string): ShiftStockMovement {
  const read = (query: string) => sql<WindowSums>(query).all({ start, end }).map(toRow);
  return { products: read(PRODUCTS), supplies: read(SUPPLIES) };
}

/** Quantities as the stock views show them: three places, halves upward. */
export function shownQuantity(quantity: number): number {
  return Math.round(quantity * 1000) / 1000 + 0;
}

function toRow({ received, used, adjusted, closing, ...item }: WindowSums): StockMovementRow {
  return {
    ...item,
    opening: shownQuantity(closing - received + used - adjusted),
    received: shownQuantity(received),
    used: shownQuantity(used),
    adjusted: shownQuantity(adjusted),
    closing: shownQuantity(closing),
  };
}
