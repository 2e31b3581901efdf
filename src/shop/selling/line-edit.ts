/**
 * Changes a line's quantity or swaps its product. A pending line is cancelled and a new one takes its place. A line
 * that the kitchen has started is never swapped: it is reduced in place, or joined by a line for the extra units.
 */
import { withTxn } from '../../db/connection.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import { one } from '../../db/sql.ts';
import type { Fields } from '../../rules/fields.ts';
import { hasEnded, isTerminalItemStatus, isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import { Refusal } from '../../rules/refusal.ts';
import { listOrderBills } from '../billing/records.ts';
import { syncUnpaidBillsForOrder } from '../billing/resync.ts';
import { emit } from '../events.ts';
import { getOrderItemEditVersion, recordOrderAudit } from '../orders/audit.ts';
import { getStoredOrderReplay, storeOrderReplay } from '../orders/idempotency.ts';
import { insertOrderItems } from '../orders/line-insertion.ts';
import { readCartLine } from '../orders/line-requests.ts';
import { repriceOrder } from '../orders/repricing.ts';
import { reconcileActiveOrderStatusFromItems } from '../orders/status.ts';
import { assertScheduledOrderUnpaidForEdit } from '../scheduling/schedule.ts';
import { buildOrderItemEditRequestHash, type LineEdit, readLineEdit } from './line-edit-request.ts';
import { continueLine, reduceInPlace } from './line-quantity.ts';
import {
  isBelowCollected,
  isPaidOrRefunded,
  isSplitCheck,
  type LinePath,
  type OrderAndLine,
  requireOrderAndLine,
} from './order-gates.ts';
import { storedOrderAnswer } from './placed-lines.ts';
import { cancelOrderItemAndRestoreStock } from './recorded-stock.ts';

/**
 * The body is read and hashed before the transaction opens, so a malformed request fails without
 * touching the order. Inside, the edit, the repricing, the audit entry and the stored answer
 * succeed or fail together.
 */
export function editLine(path: LinePath, body: Fields, actorUserId: string, idempotencyKey: string | null) {
  if (idempotencyKey === null) throw new Refusal(400, 'Idempotency-Key header is required');
  const edit = readLineEdit(body);
  const keyed = { userId: actorUserId, key: idempotencyKey, hash: buildOrderItemEditRequestHash(path, edit) };

  return withTxn(() => {
    // Must come before the checks. After a successful edit of a pending line, that line is
    // cancelled, so a genuine retry would be refused by assertEditable instead of receiving its
    // first answer.
    const replay = getStoredOrderReplay(keyed);
    if (replay) return replay;
    const target = requireOrderAndLine(path);
    const { order, line } = target;
    const bills = listOrderBills(order.id);
    assertEditable(target, bills, edit);

    const { newItemId, wasted } = applyEdit(target, edit, actorUserId);
    // The new total is known only after repricing, so this check cannot be part of assertEditable.
    // Throwing inside the transaction abandons the edit that has already been applied.
    if (isBelowCollected(repriceOrder(order), bills)) {
      throw new Refusal(409, 'The new total is below the amount already collected; refund the difference first');
    }
    syncUnpaidBillsForOrder(order.id);

    // The from values come from the line as it was read before the edit. superseded tells whether
    // the old line gave way to a new one or stayed in place.
    const details = {
      kind: edit.kind,
      from_quantity: line.quantity,
      from_product_id: line.product_id,
      superseded: line.status === 'pending',
      new_item_id: newItemId,
      to_quantity: edit.kind === 'quantity' ? edit.quantity : undefined,
      wasted_quantity: wasted,
      reason: edit.reason || undefined,
    };
    recordOrderAudit({ orderId: order.id, orderItemId: line.id, actorUserId, action: 'item_edited', details });
    reconcileActiveOrderStatusFromItems(order.id, actorUserId);

    // The answer is read once the order's status has been reconciled, then stored under the same
    // key and hash, so that a retry gets the final state.
    const answer = storedOrderAnswer(order.id);
    storeOrderReplay(keyed, answer);
    emit('orderChanged', { orderId: order.id, change: 'order.item_edited' });
    return answer;
  });
}

/**
 * The version is compared first, so a till with an outdated view is told to refresh rather than
 * given a refusal about a state it has not seen. The remaining checks run from line to order to
 * bills, and then to the edit itself.
 */
function assertEditable({ order, line }: OrderAndLine, bills: readonly BillRow[], edit: LineEdit): void {
  if (getOrderItemEditVersion(order.id, line.id) !== edit.expectedVersion) {
    throw new Refusal(409, 'Order item was modified by another request; refresh and try again');
  }
  if (isTerminalItemStatus(line.status)) throw new Refusal(400, 'This item can no longer be edited');
  if (hasEnded(order)) throw new Refusal(400, 'Cannot edit items on completed or cancelled orders');
  assertScheduledOrderUnpaidForEdit(order);
  if (bills.some(isSplitCheck)) throw new Refusal(409, 'Items cannot be changed after a check has been split');
  if (bills.some(isPaidOrRefunded)) throw new Refusal(409, 'Cannot edit items on a paid or refunded order');
  if (edit.kind === 'quantity' && edit.quantity === line.quantity) throw new Refusal(400, 'Quantity is unchanged');
  // Quantity edits of a started line go on to applyEdit. Only a swap needs the line to be pending.
  if (edit.kind === 'replacement' && line.status !== 'pending') {
    throw new Refusal(
      400,
      'Cannot replace an item once kitchen preparation has started; reduce quantity or void instead',
    );
  }
}

/**
 * Chooses between three outcomes. A pending line going from 3 to 5 is cancelled and a new line of
 * 5 is written. A started line going from 3 to 1 is reduced in place and reports 2 wasted. A
 * started line going from 3 to 5 stays, and a new line holds the extra 2.
 */
function applyEdit(target: OrderAndLine, edit: LineEdit, actorUserId: string): { newItemId?: number; wasted?: number } {
  const { order, line } = target;
  if (line.status === 'pending') {
    // The old line's stock goes back before the new line is inserted, so the replacement can use
    // the units just returned.
    cancelOrderItemAndRestoreStock(order, line, actorUserId, edit.reason);
  } else if (edit.kind === 'quantity' && edit.quantity < line.quantity) {
    return { wasted: reduceInPlace(target, edit.quantity) };
  }
  if (edit.kind === 'quantity') return { newItemId: continueLine(target, edit.quantity, actorUserId) };

  // Stock deduction is deferred while the order is unreleased, the same condition that
  // continueLine applies to reordered add-ons.
  const request = readCartLine(edit.replacement, { deferStockDeduction: isUnreleasedOrderRow(order) });
  // An edit never overrides a price, whatever the user's permissions. That has its own route.
  return { newItemId: one(insertOrderItems(order, [request], { actorUserId, canOverridePrice: false })[0]) };
}
