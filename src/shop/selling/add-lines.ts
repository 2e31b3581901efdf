/** Adds lines to an order that is still open. */
import { withTxn } from '../../db/connection.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import type { Fields } from '../../rules/fields.ts';
import { hasEnded, isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import { Refusal } from '../../rules/refusal.ts';
import { isRefundedBill, listOrderBills } from '../billing/records.ts';
import { emit } from '../events.ts';
import { hasPermission } from '../identity/authorization.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { getStoredOrderReplay, keyedRequest, storeOrderReplay } from '../orders/idempotency.ts';
import { insertOrderItems } from '../orders/line-insertion.ts';
import { readCartLine, readItemList } from '../orders/line-requests.ts';
import { ITEM_PRICE_OVERRIDE_PERMISSION } from '../orders/price-overrides.ts';
import { loadOrderWithItems, requireOrder } from '../orders/records.ts';
import { repriceOrder } from '../orders/repricing.ts';
import { reconcileActiveOrderStatusFromItems } from '../orders/status.ts';
import { readOptionalText } from '../orders/validation.ts';
import { assertScheduledOrderUnpaidForEdit } from '../scheduling/schedule.ts';
import { validateOrderNotes } from '../settings/text-limits.ts';
import { findUnpaidBill, followOrderFigures } from './open-bill.ts';
import { isSplitCheck } from './order-gates.ts';

export function addOrderItems(orderId: string, body: Fields, actorUserId: string, idempotencyKey: string | null) {
  const { items, special_instructions } = body;
  const keyed = keyedRequest(actorUserId, idempotencyKey, { order_id: orderId, items, special_instructions });

  return withTxn(() => {
    const order = requireOrder(orderId);
    const replay = getStoredOrderReplay(keyed);
    if (replay) return replay;
    const sent = readItemList(items);
    const bills = listOrderBills(order.id);
    assertTakesNewLines(order, bills);
    const isUnreleased = isUnreleasedOrderRow(order);
    const lines = sent.map((item) => readCartLine(item, { deferStockDeduction: isUnreleased }));
    const changes = readNotesChange(special_instructions);

    const canOverridePrice = hasPermission(actorUserId, ITEM_PRICE_OVERRIDE_PERMISSION);
    const itemIds = insertOrderItems(order, lines, { actorUserId, canOverridePrice });
    const repriced = repriceOrder(order, { changes });
    const openBill = findUnpaidBill(order);
    if (openBill) followOrderFigures(openBill, repriced);
    recordOrderAudit({ orderId: order.id, actorUserId, action: 'items_added', details: { item_ids: itemIds } });
    reconcileActiveOrderStatusFromItems(order.id, actorUserId);

    const answer = { order: loadOrderWithItems(order.id), inserted_item_ids: itemIds };
    storeOrderReplay(keyed, answer);
    emit('orderChanged', { orderId: order.id, change: 'order.updated' });
    return answer;
  });
}

function assertTakesNewLines(order: OrderRow, bills: readonly BillRow[]): void {
  assertScheduledOrderUnpaidForEdit(order);
  if (bills.some(isSplitCheck)) {
    throw new Refusal(409, 'Items cannot be changed after a check has been split');
  }
  if (hasEnded(order)) {
    throw new Refusal(400, 'Cannot add items to a completed or cancelled order');
  }
  if (bills.some(isRefundedBill)) {
    throw new Refusal(409, 'Cannot add items to a refunded order');
  }
}

/** Notes that are not sent stay; null or empty text clears them. */
function readNotesChange(sent: unknown): Partial<OrderRow> {
  if (sent === undefined) return {};
  const special_instructions = readOptionalText(sent, 'special_instructions');
  validateOrderNotes(special_instructions);
  return { special_instructions };
}
