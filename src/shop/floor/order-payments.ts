/** How far an order has been paid, as the kitchen release, the edit lock and settlement need to know it. */
import type { BillRow } from '../../db/rows/billing.ts';
import { sql } from '../../db/sql.ts';
import { fieldsOf, isList, isOneOf, parseJson, toNumber } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { type Minor, toMinor } from '../../rules/money.ts';
import { findOrder } from '../orders/records.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';

const STATUSES_AFTER_PAYMENT = ['paid', 'partial', 'partially_paid', 'partially_refunded', 'refunded'];

/** A part payment counts, and so does one that has been refunded since. */
export function hasRecordedOrderPayment(orderId: number): boolean {
  return listBillsWithRefunds(orderId).some(
    (bill) =>
      isOneOf(STATUSES_AFTER_PAYMENT, bill.payment_status) ||
      bill.paid_amount > 0 ||
      holdsPayments(bill.payment_details),
  );
}

/** Whether every bill is paid in full with no refund, and the bills together cover the order. */
export function isOrderSettledAndNonRefunded(orderId: number): boolean {
  const order = findOrder(orderId);
  const bills = listBillsWithRefunds(orderId);
  if (!order || bills.length === 0) return false;
  if (bills.some((bill) => bill.payment_status !== 'paid' || bill.refunded_cents > 0)) return false;

  const factor = getTenantMinorUnitFactor();
  const signed = (amount: unknown): Minor => toMinor(toNumber(amount) || 0, factor);
  const minor = (amount: unknown): Minor => Math.max(0, signed(amount));
  const isCovered = (bill: BillRow) => {
    const lines = parseJson(bill.payment_details);
    const tendered = isList(lines) ? sumOf(lines, (line) => minor(fieldsOf(line).amount)) : 0;
    const balance = minor(bill.balance ?? bill.total - bill.paid_amount);
    return balance === 0 && Math.max(minor(bill.paid_amount), tendered) >= minor(bill.total);
  };

  // Cash rounding must not leave an order unsettled, whichever way it went on the bills or on the order.
  const covered = sumOf(bills, (bill) => minor(bill.total) + Math.max(0, -signed(bill.round_off)));
  return bills.every(isCovered) && covered >= minor(order.total) - minor(order.round_off);
}

export function listBillsWithRefunds(orderId: number) {
  return sql<BillRow & { refunded_cents: Minor }>(
    `SELECT *, (SELECT TOTAL(amount_cents) FROM refunds WHERE bill_id = bills.id) AS refunded_cents
     FROM bills WHERE order_id = ? ORDER BY id`,
  ).all(orderId);
}

/** Text that cannot be read may hide a payment, and so counts as one. */
function holdsPayments(details: string | null): boolean {
  if (!details?.trim()) return false;
  const lines = parseJson(details);
  return lines === undefined || (isList(lines) && lines.length > 0);
}
