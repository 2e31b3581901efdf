/** What becomes of an order, its table and its customer's loyalty once a bill is paid. In the caller's transaction. */
import { afterCommit, withTxn } from '../../db/connection.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { sqlValue, updateRow } from '../../db/sql.ts';
import { now, parseDbTimestamp } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import type { Major } from '../../rules/money.ts';
import { isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import { awardStampsForOrder } from '../customers/stamps/earning.ts';
import { emit } from '../events.ts';
import { freeTable } from '../floor/occupancy.ts';
import { findOrder, requireOrder } from '../orders/records.ts';
import { isOrderPaidFor } from '../scheduling/order-payments.ts';
import { releaseScheduledOrder } from '../scheduling/release.ts';
import { creditBillCashback } from './cashback.ts';
import { checkKitchenDeliveryStatus, type KitchenOverride } from './kitchen-gate.ts';
import { requireBill, updateBill } from './records.ts';

export interface Settlement {
  readonly orderFullyPaid: boolean;
  readonly pointsEarned: Major;
}

/** For a bill that is stored as paid. `settledAt` differs from now only for an offline sale. */
export function settlePaidBill(
  bill: BillRow,
  order: OrderRow,
  actorUserId: string | null,
  settledAt: string,
): Settlement {
  const orderFullyPaid = reconcileOrderSettlement(order, settledAt, actorUserId);
  return { orderFullyPaid, pointsEarned: creditBillCashback(bill, order, now()) };
}

/** Closes a bill on which nothing more is due, without a new tender. */
export function markPaid(bill: BillRow, at: string): BillRow {
  return updateBill(bill, { payment_status: 'paid', paid_at: bill.paid_at ?? at, balance: 0, updated_at: at });
}

/**
 * Settles a bill whose total now equals what was collected. Does nothing, and does not fail, while the kitchen-delivery
 * gate blocks the bill.
 */
export function completeExactBalanceSettlement(billId: number, override?: KitchenOverride): void {
  const bill = requireBill(billId);
  if (!checkKitchenDeliveryStatus(bill.order_id, bill.id, override).allowed) return;
  const order = requireOrder(bill.order_id);
  const at = now();
  // The approver's id comes from the client, so it is recorded only when their PIN was verified.
  const actor = override?.approverId && override.verified ? override.verified.id : null;
  const { pointsEarned } = settlePaidBill(markPaid(bill, at), order, actor, at);
  const alreadySettled = bill.payment_status === 'paid' && order.status === 'completed';
  if (!alreadySettled) emit('billPaid', { billId, orderId: order.id, pointsEarned });
}

/** Sends a paid pay-first order to the kitchen, unless it is due later. Safe to repeat, and never rejects. */
export async function handlePostPaymentRelease(orderId: number, actorUserId: string | null): Promise<void> {
  try {
    const order = findOrder(orderId);
    if (order?.dispatch_policy !== 'on_payment' || order.checkout_stage !== 'paid') return;
    if (order.release_status !== 'scheduled' || parseDbTimestamp(order.scheduled_for).getTime() > Date.now()) return;
    await releaseScheduledOrder(orderId, { trigger: 'payment', actorUserId });
  } catch (error) {
    log.error(`[MultiCounter] Post-payment release failed for order ${orderId}:`, error);
  }
}

/** Tells whether the order is fully paid. A pay-first order is completed later, by its release or by the kitchen. */
function reconcileOrderSettlement(order: OrderRow, at: string, actorUserId: string | null): boolean {
  const paysFirst = order.dispatch_policy === 'on_payment';
  if (paysFirst ? !isOrderPaidFor(order.id) : hasOpenBill(order.id)) return false;

  if (order.checkout_stage === 'awaiting_payment') {
    updateRow<OrderRow>('orders', order.id, { checkout_stage: 'paid', updated_at: at });
  }
  // The microtask lets a caller that wants to wait for the release start it first.
  if (paysFirst) afterCommit(() => queueMicrotask(() => void handlePostPaymentRelease(order.id, actorUserId)));
  else completeOrder(order, at);
  awardStamps(order.id, at, actorUserId);
  return true;
}

function hasOpenBill(orderId: number): boolean {
  const open = sqlValue<1>(
    "SELECT 1 FROM bills WHERE order_id = ? AND +payment_status NOT IN ('paid', 'refunded', 'partially_refunded')",
  );
  return open.get(orderId) !== undefined;
}

function completeOrder(order: OrderRow, at: string): void {
  if (order.status === 'cancelled' || order.status === 'completed' || isUnreleasedOrderRow(order)) return;
  updateRow<OrderRow>('orders', order.id, { status: 'completed', completed_at: at, updated_at: at });
  freeTable(order.table_id, order.id);
}

/** Runs in its own savepoint, so that the payment is kept even when its stamps cannot be given. */
function awardStamps(orderId: number, at: string, actorUserId: string | null): void {
  try {
    withTxn(() => awardStampsForOrder(orderId, at, actorUserId));
  } catch (error) {
    log.error(`[Loyalty] Stamp credit failed for order ${orderId}:`, error);
  }
}
