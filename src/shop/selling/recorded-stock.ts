/** Returns the stock that a line used, or deducts it again. Both use the line's own record, never today's catalog. */
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import { parseRecipeSnapshot } from '../../rules/stock/recipe-snapshot.ts';
import { moveOrderItemAddonStock, orderItemAddonStockLines } from '../orders/addons.ts';
import { adjustProductStock, orderItemInventoryTarget } from '../stock/inventory.ts';
import { applyRecipeSnapshot } from '../stock/recipe-snapshots.ts';

interface RecordedMove {
  direction: 'restore' | 'deplete';
  /** May come straight from a request: the stock ledger checks it, if a pool moves. */
  reason: unknown;
  actorUserId: string;
}

/** Pass the line as it was before its status changed: its `updated_at` identifies this cancel or restore. */
export function moveRecordedStock(line: OrderItemRow, { direction, reason, actorUserId }: RecordedMove): void {
  const origin = { referenceId: `${line.id}:${line.updated_at}`, actorUserId };
  const drawn = line.inventory_deducted_quantity;
  const pool = drawn > 0 && orderItemInventoryTarget(line);
  if (pool) {
    adjustProductStock({
      ...pool,
      ...origin,
      reason,
      quantityDelta: direction === 'restore' ? drawn : -drawn,
      movementType: 'cancel_restore',
      referenceType: 'order_item',
    });
  }
  moveOrderItemAddonStock(orderItemAddonStockLines(line.id), { ...origin, direction, reason });
  const recipe = parseRecipeSnapshot(line.recipe_snapshot);
  if (recipe) applyRecipeSnapshot(recipe, { ...origin, direction });
}

/** An order that has not been released to the kitchen has used no stock, so none is returned. */
export function cancelOrderItemAndRestoreStock(
  order: OrderRow,
  line: OrderItemRow,
  actorUserId: string,
  reason: unknown,
): void {
  updateRow<OrderItemRow>('order_items', line.id, { status: 'cancelled', updated_at: now() });
  if (isUnreleasedOrderRow(order)) return;
  moveRecordedStock(line, { direction: 'restore', reason: reason || 'Item cancelled', actorUserId });
}
