/** Moves an order forward by hand, completes it or cancels it. Its bills are read and never written. */
import { withTxn } from '../../db/connection.ts';
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, isOneOf, ownValue } from '../../rules/fields.ts';
import { isTerminalItemStatus, isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import { Refusal } from '../../rules/refusal.ts';
import { assertLapsedGiftsCovered } from '../customers/stamps/gifts.ts';
import { emit } from '../events.ts';
import { findTable, freeTable } from '../floor/occupancy.ts';
import { verifyApprover } from '../identity/approvals.ts';
import { hasPermission } from '../identity/authorization.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { listOrderItems, loadOrderWithItems, requireOrder } from '../orders/records.ts';
import { readOptionalId } from '../orders/validation.ts';
import { evaluateOrderStatusPaymentBlock } from '../scheduling/payment-evaluation.ts';
import { isScheduledOrderRow } from '../scheduling/schedule.ts';
import { offersTextPin, type Requester, readPinOffer } from './order-gates.ts';
import { moveRecordedStock } from './recorded-stock.ts';
import { type ClosingStatus, closingRule, passSafeguards } from './status-safeguards.ts';

/** The timestamp column that is set for each target status. */
const STAMPS = {
  preparing: 'cooking_started_at',
  ready: 'ready_at',
  served: 'served_at',
  completed: 'completed_at',
  cancelled: 'cancelled_at',
} as const;

type Target = keyof typeof STAMPS;

const TARGETS: readonly Target[] = ['preparing', 'ready', 'served', 'completed', 'cancelled'];

const TRANSITIONS: Record<string, readonly Target[]> = {
  pending: TARGETS,
  preparing: ['ready', 'served', 'completed', 'cancelled'],
  ready: ['served', 'completed', 'cancelled'],
  served: ['completed', 'cancelled'],
};

export async function changeOrderStatus(orderId: string, body: Fields, requester: Requester) {
  const actorUserId = requester.userId;
  const target = readTarget(body.status);
  const reason = target === 'cancelled' ? readReason(body.reason) : null;
  const offer = readPinOffer(body, requester);
  const seen = requireOrder(orderId);
  assertScheduleAllows(seen, target);
  const verified =
    isClosing(target) && offersTextPin(offer)
      ? await verifyApprover(offer, closingRule(target, evaluateOrderStatusPaymentBlock(seen)))
      : undefined;

  return withTxn(() => {
    const order = requireOrder(orderId);
    if (!hasPermission(actorUserId, 'orders.status.update')) throw new Refusal(403, 'Insufficient permissions');
    if (order.status === target) return answerWith(order);
    if (!ownValue(TRANSITIONS, order.status)?.includes(target)) {
      throw new Refusal(400, `Cannot transition order status from '${order.status}' to '${target}'`);
    }
    assertScheduleAllows(order, target);
    if (target === 'completed') assertLapsedGiftsCovered(order.id);
    const override = isClosing(target) ? passSafeguards(order, target, { offer, verified, actorUserId }) : {};

    const at = now();
    updateRow<OrderRow>('orders', order.id, { status: target, [STAMPS[target]]: at, updated_at: at });
    if (target === 'completed') handOverLines(order, at);
    if (target === 'cancelled') cancelLines(order, { reason, actorUserId, at });
    if (target === 'completed' || (target === 'cancelled' && body.free_table !== false))
      freeTable(order.table_id, order.id);

    const details = { from: order.status, to: target, ...override, ...(reason && { reason }) };
    recordOrderAudit({ orderId: order.id, actorUserId, action: 'status_changed', details });
    emit('orderChanged', { orderId: order.id, change: `order.${target}` });
    return answerWith(order);
  });
}

function readTarget(status: unknown): Target {
  if (!status) throw new Refusal(400, 'Status is required');
  if (!isOneOf(TARGETS, status)) throw new Refusal(400, `Invalid status. Use: ${TARGETS.join(', ')}`);
  return status;
}

/** Text is kept as it was sent, also when it is empty. */
function readReason(reason: unknown): string | null {
  return typeof reason === 'string' ? reason : readOptionalId(reason, 'reason');
}

function isClosing(target: Target): target is ClosingStatus {
  return target === 'completed' || target === 'cancelled';
}

function assertScheduleAllows(order: OrderRow, target: Target): void {
  if (target !== 'cancelled' && isUnreleasedOrderRow(order)) {
    const message = 'Scheduled order must be released to the kitchen before updating kitchen status.';
    throw new Refusal(409, message, { code: 'ORDER_NOT_RELEASED' });
  }
  if (
    target === 'cancelled' &&
    isScheduledOrderRow(order) &&
    evaluateOrderStatusPaymentBlock(order).hasCollectedFunds
  ) {
    const message = 'Collected payment must be fully refunded before cancelling a scheduled order.';
    throw new Refusal(409, message, { code: 'REFUND_REQUIRED_BEFORE_CANCEL' });
  }
}

function handOverLines(order: OrderRow, at: string): void {
  for (const { id, status } of listOrderItems(order.id)) {
    if (isOneOf(['pending', 'preparing', 'ready'], status)) {
      updateRow<OrderItemRow>('order_items', id, { status: 'served', updated_at: at });
    }
  }
}

/** Only what the kitchen never started goes back to stock. */
function cancelLines(
  order: OrderRow,
  { reason, actorUserId, at }: { reason: string | null; actorUserId: string; at: string },
): void {
  updateRow<OrderRow>('orders', order.id, { cancellation_reason: reason });
  for (const line of listOrderItems(order.id).filter(({ status }) => !isTerminalItemStatus(status))) {
    if (line.status === 'pending' && !isUnreleasedOrderRow(order)) {
      moveRecordedStock(line, { direction: 'restore', reason: reason || 'Order cancelled', actorUserId });
    }
    updateRow<OrderItemRow>('order_items', line.id, { status: 'cancelled', updated_at: at });
  }
}

function answerWith({ id, table_id }: OrderRow) {
  const table = table_id ? findTable(table_id) : undefined;
  return { order: { ...loadOrderWithItems(id), table: table ? { ...table, name: table.number } : null } };
}
