/** Gives back what a line drew, or takes it again. Both follow the line's own record and never today's catalog. */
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

/** Takes the line as it was before its status changed: its stamp tells one cancel or restore of it from the next. */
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

/** An order that is still held back from the kitchen has drawn nothing, and so returns nothing. */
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
