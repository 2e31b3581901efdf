/** What a refund does to the order's lines and to the stock. Every quantity returned is the one that the sale recorded. */
import type { BillItemRow } from '../../../db/rows/billing.ts';
import type { OrderItemRow } from '../../../db/rows/sales.ts';
import { insertRow, updateRow } from '../../../db/sql.ts';
import { isFiniteNumber } from '../../../rules/fields.ts';
import { isLiveLine } from '../../../rules/orders/item-statuses.ts';
import { parseRecipeSnapshot } from '../../../rules/stock/recipe-snapshot.ts';
import { moveOrderItemAddonStock, orderItemAddonStockLines } from '../../orders/addons.ts';
import { reverseLine } from '../../orders/line-reversal.ts';
import { listOrderItems } from '../../orders/records.ts';
import { adjustProductStock, orderItemInventoryTarget } from '../../stock/inventory.ts';
import { applyRecipeSnapshot } from '../../stock/recipe-snapshots.ts';
import type { RefundPlan } from './preconditions.ts';
import type { RefundRequest } from './request.ts';

const STATUSES_IN_KITCHEN = ['pending', 'preparing', 'ready'];

interface Return {
  readonly actorUserId: string;
  readonly createdAt: string;
  readonly reason: string;
}

/** A refunded line gives its add-ons back in any case, and its product and recipe only with `restock`. */
export function takeGoodsBack(
  { bill, item }: RefundPlan,
  request: RefundRequest,
  actorUserId: string,
  at: string,
): void {
  const by: Return = { actorUserId, createdAt: at, reason: request.reason ?? 'Item refunded' };
  if (item) {
    const mirrorId = refundLine(item, at);
    if (bill.split_group_id) {
      insertRow<BillItemRow>('bill_items', { bill_id: bill.id, order_item_id: mirrorId, quantity: item.quantity });
    }
    restoreLineAddonStock(item, by);
  }
  if (!request.restock) return;

  for (const line of item ? [item] : listOrderItems(bill.order_id).filter(isLiveLine)) {
    restockRefundedLine(line, by, { withAddons: !item });
    // The line becomes "served", so that a later cancellation cannot return its stock a second time.
    if (!item && STATUSES_IN_KITCHEN.includes(line.status)) {
      updateRow<OrderItemRow>('order_items', line.id, { status: 'served', updated_at: at });
    }
  }
}

/** Returns the id of the adjustment line that reverses this line, including its cost. */
function refundLine(line: OrderItemRow, at: string): number {
  const cost =
    line.ingredient_cost_known === 1 && isFiniteNumber(line.ingredient_cost) ? 0 - line.ingredient_cost : null;
  return reverseLine(line, 'refunded', at, { ingredient_cost: cost, ingredient_cost_known: cost === null ? 0 : 1 });
}

function restockRefundedLine(line: OrderItemRow, by: Return, { withAddons }: { withAddons: boolean }): void {
  returnProduct(line, by);
  if (withAddons) restoreLineAddonStock(line, by);
  returnSupplies(line, by);
}

function originOf(line: OrderItemRow, by: Return) {
  return { ...by, referenceId: `${line.id}:${by.createdAt}` };
}

function restoreLineAddonStock(line: OrderItemRow, by: Return): void {
  moveOrderItemAddonStock(orderItemAddonStockLines(line.id), { ...originOf(line, by), direction: 'restore' });
}

function returnProduct(line: OrderItemRow, by: Return): void {
  const pool = line.inventory_deducted_quantity > 0 ? orderItemInventoryTarget(line) : null;
  if (!pool) return;
  adjustProductStock({
    ...pool,
    ...originOf(line, by),
    quantityDelta: line.inventory_deducted_quantity,
    movementType: 'cancel_restore',
    referenceType: 'order_item',
  });
}

function returnSupplies(line: OrderItemRow, by: Return): void {
  const recipe = parseRecipeSnapshot(line.recipe_snapshot);
  if (recipe) applyRecipeSnapshot(recipe, { ...originOf(line, by), direction: 'restore' });
}
