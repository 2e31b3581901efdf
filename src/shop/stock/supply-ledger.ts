import type { SupplyMovementRow, SupplyRow } from '../../db/rows/stock.ts';
import { insertRow, sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Major } from '../../rules/money.ts';
import { assertSupplyUnit, convertQuantity, roundQuantity } from '../../rules/stock/units.ts';
import { SupplyServiceError } from './errors.ts';
import type { StockChange } from './inventory.ts';

/** Who made a movement, when, and for what. */
export interface MovementOrigin {
  readonly actorUserId: string;
  readonly referenceType?: 'opening_balance' | 'stock_count' | 'order_item' | 'purchase_receipt';
  readonly referenceId?: string | number | bigint | null;
  readonly createdAt?: string;
}

export interface SupplyStockChange extends MovementOrigin {
  readonly supplyId: string;
  /** Signed, in `unit`. */
  readonly quantityDelta: number;
  readonly movementType: SupplyMovementRow['movement_type'];
  /** The base unit unless given. */
  readonly unit?: string;
  readonly unitCost?: Major | null;
  readonly totalCost?: Major | null;
  /** Replaces the supply's cost when given, also with null. */
  readonly unitCostAfter?: Major | null;
  readonly reason?: string | null;
}

export function supplyNotFound(): SupplyServiceError {
  return new SupplyServiceError(404, 'Supply not found', undefined, 'supply_not_found');
}

/**
 * The only writer of a supply's quantity and of its ledger. Must run inside the caller's transaction. The quantity may
 * go below zero, and stock from an old sale can be returned even to a deleted supply.
 */
export function applySupplyStockChange(change: SupplyStockChange): StockChange & { movementId: number } {
  const supply = sql<Pick<SupplyRow, 'base_unit' | 'stock_quantity' | 'unit_cost'>>(
    'SELECT base_unit, stock_quantity, unit_cost FROM supplies WHERE id = ?',
  ).get(change.supplyId);
  if (!supply) throw supplyNotFound();
  if (!change.actorUserId) throw new SupplyServiceError(400, 'actor_user_id is required');

  const unit = change.unit === undefined ? supply.base_unit : assertSupplyUnit(change.unit);
  const delta = convertQuantity(change.quantityDelta, unit, supply.base_unit);
  if (delta === 0 && change.movementType !== 'count') {
    throw new SupplyServiceError(400, 'quantity_delta is too small to change stock', 'movement_zero');
  }
  // A price that is finite may still overflow when it is multiplied out, or divided by a small quantity.
  if ([change.totalCost, change.unitCost].includes(Number.POSITIVE_INFINITY)) {
    throw new SupplyServiceError(400, 'total_cost must be a non-negative finite number', 'cost_invalid');
  }
  const stockAfter = roundQuantity(supply.stock_quantity + delta);
  const { unitCostAfter = supply.unit_cost, createdAt = now() } = change;

  sql('UPDATE supplies SET stock_quantity = ?, unit_cost = ?, updated_at = ? WHERE id = ?').run(
    stockAfter,
    unitCostAfter,
    createdAt,
    change.supplyId,
  );
  const movementId = insertRow<SupplyMovementRow>('supply_movements', {
    supply_id: change.supplyId,
    quantity_delta: delta,
    movement_type: change.movementType,
    unit: supply.base_unit,
    stock_after: stockAfter,
    unit_cost: change.unitCost ?? null,
    total_cost: change.totalCost ?? null,
    unit_cost_after: unitCostAfter,
    reason: change.reason ?? null,
    actor_user_id: change.actorUserId,
    reference_type: change.referenceType ?? null,
    reference_id: change.referenceId?.toString() ?? null,
    created_at: createdAt,
  });
  return { stockBefore: supply.stock_quantity, stockAfter, movementId };
}
