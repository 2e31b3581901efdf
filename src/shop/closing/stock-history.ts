import { one, sqlValue } from '../../db/sql.ts';
import { parseDbTimestamp, toDbTimestamp } from '../../db/timestamps.ts';
import { DAY_MS } from '../../rules/durations.ts';
import type { Minor } from '../../rules/money.ts';
import type { StockCountLine } from '../../rules/stock/stock-hints.ts';
import { MADE_SINCE_START, ORIGINAL_MOVEMENTS } from '../stock/original-movements.ts';

// What the ledgers say about a counted item before its count. Of a product, only its own pool is looked at.

const LOOKBACK_DAYS = 30;

const OWN_POOL_BEFORE = `FROM ${ORIGINAL_MOVEMENTS} m WHERE product_id = @id AND variant_id IS NULL AND created_at < @at`;

const HANDOVERS_LISTING_PRODUCT = `
  FROM cash_sessions s WHERE s.opened_at < @at AND EXISTS (
    SELECT 1 FROM json_each(IIF(json_valid(s.handover_json), s.handover_json, '{}'), '$.rows') line
    WHERE IIF(line.type = 'object', CAST(line.value ->> 'product_id' AS TEXT), NULL) = @id)`;

export function daysBefore(time: string, days: number): string {
  return toDbTimestamp(Number(parseDbTimestamp(time)) - days * DAY_MS);
}

/** Nobody had entered, received or counted this product's stock before. */
export function isFirstProductCount(id: string, at: string): boolean {
  return (
    !sqlValue<1>(`SELECT 1 ${OWN_POOL_BEFORE} AND movement_type = 'adjustment'`).get({ id, at }) &&
    !sqlValue<1>(`SELECT 1 ${HANDOVERS_LISTING_PRODUCT}`).get({ id, at })
  );
}

/** Only recipes had moved this supply before, so it had no balance of its own yet. */
export function isFirstSupplyCount(id: string, movementId: number): boolean {
  return !sqlValue<1>(
    `SELECT 1 FROM supply_movements WHERE supply_id = ? AND id < ? AND movement_type IN ('count', 'receive', 'adjustment')`,
  ).get(id, movementId);
}

/** The units that cancellations and refunds put back on the books between the item's previous count and this one. */
export function restoredSincePreviousCount({ item_kind, id, at }: StockCountLine, start: string): number {
  const query =
    item_kind === 'product'
      ? `SELECT TOTAL(quantity_delta) ${OWN_POOL_BEFORE} AND ${MADE_SINCE_START}
         AND movement_type = 'cancel_restore' AND created_at >= MAX(
           COALESCE((SELECT MAX(created_at) ${OWN_POOL_BEFORE} AND ${MADE_SINCE_START}
             AND movement_type = 'adjustment' AND reference_type IS NOT 'purchase_receipt'), @start),
           COALESCE((SELECT MAX(s.opened_at) ${HANDOVERS_LISTING_PRODUCT} AND s.opened_at >= @start), @start))`
      : `SELECT TOTAL(quantity_delta) FROM supply_movements
         WHERE supply_id = @id AND movement_type = 'recipe_restore' AND created_at < @at AND created_at >= COALESCE(
           (SELECT MAX(created_at) FROM supply_movements
            WHERE supply_id = @id AND movement_type = 'count' AND created_at < @at), @start)`;
  return one(sqlValue<number>(query).get({ id, at, start }));
}

export function earlierSupplyShortages({ id, at }: StockCountLine): number {
  return one(
    sqlValue<number>(
      `SELECT COUNT(*) FROM supply_movements
       WHERE supply_id = ? AND movement_type = 'count' AND quantity_delta < 0 AND created_at >= ? AND created_at < ?`,
    ).get(id, daysBefore(at, LOOKBACK_DAYS), at),
  );
}

/** One unit at the last priced delivery; a count made before the first delivery was booked is priced at that one. */
export function deliveredUnitCost(id: string, at: string): Minor | undefined {
  const priced = `
    SELECT pack_cost_cents / IIF(pack_size > 0, pack_size, 1.0) FROM purchase_receipts
    WHERE product_id = ? AND variant_id IS NULL AND pack_cost_cents IS NOT NULL`;
  return (
    sqlValue<Minor>(`${priced} AND created_at <= ? ORDER BY created_at DESC, rowid DESC LIMIT 1`).get(id, at) ??
    sqlValue<Minor>(`${priced} AND created_at > ? ORDER BY created_at, rowid DESC LIMIT 1`).get(id, at)
  );
}
