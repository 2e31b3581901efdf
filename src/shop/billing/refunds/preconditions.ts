/** Whether a refund may be given now, and for how much. Only reads. */

import type { BillRow } from '../../../db/rows/billing.ts';
import type { OrderItemRow, OrderRow } from '../../../db/rows/sales.ts';
import { requireTenantTimezone, tenantBusinessDayStartTime } from '../../../db/settings/business-day.ts';
import { one, sql, sqlValue } from '../../../db/sql.ts';
import { parseDbTimestamp } from '../../../db/timestamps.ts';
import { dayBoundsInTimezone, localDateInTimezone } from '../../../rules/business-date.ts';
import { HOUR_MS } from '../../../rules/durations.ts';
import { type Minor, toMinor } from '../../../rules/money.ts';
import { isUnreleasedOrderRow } from '../../../rules/orders/item-statuses.ts';
import { requireOpenSessionForCashTender } from '../../drawer/gate.ts';
import { findOrder, listOrderItems } from '../../orders/records.ts';
import { isLoyaltyEnabled } from '../../settings/loyalty.ts';
import { getTenantMinorUnitFactor } from '../../settings/regional.ts';
import { listBillItems } from '../bill-lines.ts';
import { MAX_METHOD_LENGTH } from '../payment-methods.ts';
import { findBill } from '../records.ts';
import { type RefundRequest, rejectRefund } from './request.ts';

/**
 * Turns a request into a RefundPlan or rejects it. The order's age decides between a prompt and a
 * late refund, then the amount is taken from the request or computed from the line, and finally it
 * is held against what was paid less earlier refunds. The result depends on the clock and on rows
 * that other requests can change, so a plan holds only for the moment it was made. Callers that
 * await anything in between must validate again.
 */
const REFUND_WINDOW_MS = HOUR_MS;
/**
 * A "pending" line is missing here because it is accepted only under the extra condition in
 * requireRefundableLine.
 */
const REFUND_ITEM_ELIGIBLE_STATUSES = ['preparing', 'ready', 'served', 'completed'];

/**
 * amountCents is already capped at refundableCents, so it can be written as it stands.
 */
export interface RefundPlan {
  readonly bill: BillRow;
  readonly item: OrderItemRow | null;
  readonly amountCents: Minor;
  readonly method: string;
  /** Past the first hour, when only an owner may approve. */
  readonly lateRefund: boolean;
  /** What the bill can give back before this refund. */
  readonly refundableCents: Minor;
}

export function validateRefundPreconditions(request: RefundRequest): RefundPlan {
  // The drawer's figures count "cash" in any letter case, so the gate must too.
  const isCash = typeof request.method === 'string' && request.method.toLowerCase() === 'cash';
  // The method may still be of any type here; readMethod checks it further down. Any spelling such
  // as "Cash" is passed to the gate as "cash".
  requireOpenSessionForCashTender([{ method: isCash ? 'cash' : request.method }]);
  const bill = findBill(request.billId) ?? rejectRefund(404, 'bill_unavailable', 'Bill not found');
  const order = findOrder(bill.order_id) ?? rejectRefund(404, 'order_unavailable', 'Order not found');
  const lateRefund = checkIsLateRefund(order);

  const factor = getTenantMinorUnitFactor();
  const item = request.orderItemId === null ? null : requireRefundableLine(request.orderItemId, bill, order);
  // For a line the amount is computed, and a sent amount serves only as a cross-check. For a whole
  // bill the sent amount is what counts.
  const asked = item ? lineAmount(item, bill, request.amountCents, factor) : request.amountCents;
  // Catches a missing amount and also zero, since both are falsy.
  if (!asked) rejectRefund(400, 'amount_required', 'Refund amount is required');
  const method = readMethod(request.method, bill);

  const { refundedCents, refundableCents } = getRefundableBalance(bill, factor);
  if (refundableCents <= 0) rejectRefund(400, 'nothing_to_refund', 'Bill has nothing left to refund');
  // Three lines of 100 with a bill discount of 100 are worth 67 each, 201 in all, while 200 was
  // paid. The third refund asks for 67 with 66 left; the excess of 1 is within the allowance of 3,
  // and Math.min below pays out 66. A whole-bill refund gets no allowance.
  if (asked - refundableCents > (item ? roundingAllowance(order) : 0)) {
    rejectRefund(400, 'amount_exceeds_refundable', 'Refund amount exceeds the refundable balance');
  }
  if (request.restock && !item) assertWholeBillReturn(bill, asked >= refundableCents, refundedCents);
  return { bill, item, amountCents: Math.min(asked, refundableCents), method, lateRefund, refundableCents };
}

function getRefundableBalance(bill: BillRow, factor: number) {
  // TOTAL gives 0 when the bill has no refunds, where SUM would give null and upset the
  // subtraction.
  const refundedCents = one(sqlValue<Minor>('SELECT TOTAL(amount_cents) FROM refunds WHERE bill_id = ?').get(bill.id));
  return { refundedCents, refundableCents: toMinor(bill.paid_amount, factor) - refundedCents };
}

/** The hour runs from when the kitchen got the order. After the end of that business day nothing is refunded. */
function checkIsLateRefund(order: OrderRow): boolean {
  // An order not yet released has no starting point for the hour, so its refund is never late and
  // never expires here.
  if (isUnreleasedOrderRow(order)) return false;
  const anchor = parseDbTimestamp(order.released_at || order.created_at).getTime();
  if (Number.isNaN(anchor)) throw new Error('Order creation time is invalid');
  // Exactly one hour still counts as prompt. Because this returns before the business day is
  // looked at, an order released just before the day's end keeps its full hour.
  if (Date.now() - anchor <= REFUND_WINDOW_MS) return false;

  // The day is the one that the anchor falls in, by the tenant's timezone and day start, not the
  // day of the refund.
  const [timezone, startTime] = [requireTenantTimezone(), tenantBusinessDayStartTime()];
  const [, dayEnd] = dayBoundsInTimezone(localDateInTimezone(anchor, timezone, startTime), timezone, startTime);
  if (Date.now() < parseDbTimestamp(dayEnd).getTime()) return true;
  return rejectRefund(
    409,
    'refund_window_expired',
    'Refund window has expired. Completed orders can only be refunded within the same business day.',
  );
}

function requireRefundableLine(itemId: number, bill: BillRow, order: OrderRow): OrderItemRow {
  const item = sql<OrderItemRow>('SELECT * FROM order_items WHERE id = ?').get(itemId);
  if (!item) rejectRefund(404, 'item_unavailable', 'Order item not found');
  if (item.order_id !== order.id) rejectRefund(400, 'item_bill_mismatch', "Item does not belong to this bill's order");
  // On a split order a line may be shared between checks. The refund reverses the whole line, so
  // this check must hold its full quantity: holding 1 of 2 is rejected.
  if (bill.split_group_id) {
    const held = listBillItems([bill.id]).find(({ order_item_id }) => order_item_id === item.id);
    if (!held) rejectRefund(400, 'split_item_unallocated', 'Item is not allocated to this split bill');
    if (held.quantity !== item.quantity) {
      rejectRefund(409, 'split_item_partial', 'Partially allocated split items cannot be refunded as a whole item');
    }
  }
  // An order can be completed by payment while its lines still wait for the kitchen. Such a line
  // is refundable, but a pending line of an order that is still open is not.
  const paidBeforeCooking = item.status === 'pending' && order.status === 'completed';
  if (!REFUND_ITEM_ELIGIBLE_STATUSES.includes(item.status) && !paidBeforeCooking) {
    rejectRefund(409, 'item_status_ineligible', 'Item is not eligible for refund');
  }
  return item;
}

function lineAmount(item: OrderItemRow, bill: BillRow, sent: Minor | undefined, factor: number): Minor {
  const amount = itemRefundAmountMinor(item, bill, factor);
  // The match must be exact in minor units, so a till that computed the discount differently is
  // refused rather than corrected.
  if (sent !== undefined && sent !== amount) {
    rejectRefund(400, 'item_amount_mismatch', "Refund amount does not match the item's refundable total");
  }
  return amount > 0 ? amount : rejectRefund(400, 'nothing_to_refund', 'Item has nothing left to refund');
}

/** What the customer paid for the line after the bill's discount. Charges and round-off are no part of it. */
function itemRefundAmountMinor(item: OrderItemRow, bill: BillRow, factor: number): Minor {
  const line = toMinor(item.total, factor);
  const subtotal = toMinor(bill.subtotal, factor);
  // The cap keeps the share from going below zero when the discount exceeds the subtotal.
  const discount = Math.min(subtotal, toMinor(bill.discount_amount, factor));
  // The line bears its share of the discount: 1000 of a subtotal of 3000 with 300 off gives 1000 *
  // 2700 / 3000 = 900. A discount above zero implies a subtotal above zero, because of the cap, so
  // the division is never by zero.
  return line > 0 && discount > 0 ? Math.round((line * (subtotal - discount)) / subtotal) : line;
}

/** Lines are rounded one by one, so the last refund of a discounted bill may be too high by one minor unit per line. */
function roundingAllowance(order: OrderRow): Minor {
  return listOrderItems(order.id).filter(({ status }) => status !== 'void_adjustment').length;
}

function readMethod(method: unknown, bill: BillRow): string {
  if (typeof method !== 'string' || !method || method.length > MAX_METHOD_LENGTH) {
    rejectRefund(400, 'method_required', 'Refund method is required');
  }
  if (method !== 'wallet') return method;
  if (!isLoyaltyEnabled()) rejectRefund(400, 'wallet_disabled', 'Store credit is not enabled');
  // giveStoreCredit returns quietly when the bill has no customer, so without this check a wallet
  // refund would be recorded with no credit given.
  if (!bill.customer_id) {
    rejectRefund(400, 'wallet_customer_required', 'Customer association is required for a store-credit refund');
  }
  return method;
}

function assertWholeBillReturn(bill: BillRow, refundsAll: boolean, refundedCents: Minor): void {
  // refundsAll means that the request covers all that is left. A smaller amount does not say which
  // goods came back.
  if (!refundsAll) {
    rejectRefund(
      400,
      'restock_partial_amount',
      'Stock can be returned only for a single item or the full remaining bill',
    );
  }
  if (bill.split_group_id) rejectRefund(400, 'restock_split_bill', 'Return stock for a split bill one item at a time');
  // After an earlier refund some stock may already have been returned, and returning every line
  // would count it twice.
  if (refundedCents > 0 || bill.payment_status !== 'paid') {
    rejectRefund(
      400,
      'restock_bill_not_whole',
      'Stock can be returned for the whole bill only on a fully paid bill with no earlier refund; return items one at a time instead',
    );
  }
}
