/** Takes a line off an order. One that the kitchen is working on is voided: that needs a PIN, and its stock is waste. */
import { withTxn } from '../../db/connection.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { now } from '../../db/timestamps.ts';
import type { Fields } from '../../rules/fields.ts';
import { hasEnded, isTerminalItemStatus } from '../../rules/orders/item-statuses.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { listOrderBills } from '../billing/records.ts';
import { syncUnpaidBillsForOrder } from '../billing/resync.ts';
import { emit } from '../events.ts';
import { freeTable } from '../floor/occupancy.ts';
import { findAccount } from '../identity/accounts.ts';
import {
  type ApprovalRule,
  confirmApprover,
  type PinOffer,
  type VerifiedApprover,
  verifyApprover,
} from '../identity/approvals.ts';
import { hasPermission } from '../identity/authorization.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { withoutCharges } from '../orders/charges.ts';
import { reverseLine } from '../orders/line-reversal.ts';
import { findOrder, findOrderItem } from '../orders/records.ts';
import { repriceOrder } from '../orders/repricing.ts';
import { reconcileActiveOrderStatusFromItems } from '../orders/status.ts';
import { calculateOrderTotals } from '../orders/totals.ts';
import { assertScheduledOrderUnpaidForEdit } from '../scheduling/schedule.ts';
import { type LinePath, offersTextPin, type Requester, readPinOffer, requireOrderAndLine } from './order-gates.ts';
import { storedOrderAnswer } from './placed-lines.ts';
import { cancelOrderItemAndRestoreStock } from './recorded-stock.ts';

const ITEM_VOID: ApprovalRule = { action: 'item-void', permissions: ['orders.item.void'] };
const NO_PAYMENT_DETAILS = ['', '[]', '{}', 'null'];

export async function cancelLine(path: LinePath, body: Fields, requester: Requester) {
  const actorUserId = requester.userId;
  const seen = requireOrderAndLine(path);
  const offer = readPinOffer(body, requester, ['manager_id', 'user_id', 'approver_id']);
  const verified = isInProgress(seen.line) && offersTextPin(offer) ? await verifyApprover(offer, ITEM_VOID) : undefined;

  return withTxn(() => {
    const order = findOrder(path.orderId);
    const line = findOrderItem(path.orderId, path.itemId);
    if (!order || !line) throw new Refusal(404, 'Item or order not found');
    if (findAccount(actorUserId)?.is_active !== 1) throw new Refusal(403, 'Authentication required');
    // A repeat succeeds even on an order that has been paid since, so that a till may retry.
    if (isTerminalItemStatus(line.status)) {
      assertMayRemove(actorUserId, line.status !== 'cancelled');
      return storedOrderAnswer(order.id);
    }
    assertLinesMayGo(order);
    const isVoid = isInProgress(line);
    assertMayRemove(actorUserId, isVoid);

    const details = isVoid ? { approved_by: approveVoid(offer, verified) } : {};
    if (isVoid) reverseLine(line, 'voided', now());
    else cancelOrderItemAndRestoreStock(order, line, actorUserId, body.reason);

    const wasLast = calculateOrderTotals(order.id).activeItems.length === 0;
    if (wasLast) cancelEmptiedOrder(order);
    else repriceOrder(order);
    syncUnpaidBillsForOrder(order.id);

    const action = isVoid ? 'item_voided' : 'item_cancelled';
    recordOrderAudit({ orderId: order.id, orderItemId: line.id, actorUserId, action, details });
    if (!wasLast) reconcileActiveOrderStatusFromItems(order.id, actorUserId);
    emit('orderChanged', { orderId: order.id, change: wasLast ? 'order.cancelled' : `order.${action}` });
    return storedOrderAnswer(order.id);
  });
}

function isInProgress({ status }: OrderItemRow): boolean {
  return status === 'preparing' || status === 'ready';
}

function assertMayRemove(userId: string, isVoid: boolean): void {
  if (hasPermission(userId, isVoid ? 'orders.item.void' : 'orders.item.cancel')) return;
  throw new Refusal(403, 'Only owner or manager can cancel this item');
}

function assertLinesMayGo(order: OrderRow): void {
  assertScheduledOrderUnpaidForEdit(order);
  if (listOrderBills(order.id).some(hasTakenPayment)) {
    throw new Refusal(409, 'Cannot cancel items on a paid or partially paid order');
  }
  if (hasEnded(order)) throw new Refusal(400, 'Cannot cancel items on completed or cancelled orders');
}

/** A check that was closed at a total of zero is marked paid, but has taken nothing. */
function hasTakenPayment({ payment_status, paid_amount, payment_details }: BillRow): boolean {
  if (paid_amount > 0) return true;
  if (payment_status === 'paid') return false;
  return (payment_status || 'unpaid') !== 'unpaid' || !NO_PAYMENT_DETAILS.includes(payment_details?.trim() ?? '');
}

function approveVoid(offer: PinOffer, verified: VerifiedApprover | undefined): string {
  if (!offer.pin) refuse(400, 'Manager PIN required to void an item already in progress');
  return confirmApprover(offer, ITEM_VOID, verified).id;
}

function cancelEmptiedOrder(order: OrderRow): void {
  repriceOrder(order, {
    changes: { status: 'cancelled', cancelled_at: now(), cancellation_reason: 'All items cancelled' },
    adjustCharges: withoutCharges,
  });
  freeTable(order.table_id, order.id);
}
