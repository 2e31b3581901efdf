/** How far an order has been paid, as the kitchen release, the edit lock and settlement need to know it. */
import { isList, isOneOf, parseJson } from '../../rules/fields.ts';
import { findOrder } from '../orders/records.ts';
import { type EvaluatedBill, evaluateOrderStatusPaymentBlock, listBillsWithRefunds } from './payment-evaluation.ts';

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

/**
 * Whether every bill was paid in full, the bills together cover the order, and some of it is not refunded. When one dish is
 * sold out and its money goes back, the guest still waits for the others.
 */
export function isOrderPaidFor(orderId: number): boolean {
  const order = findOrder(orderId);
  if (!order) return false;
  const { evaluatedBills: bills, uncoveredMinor } = evaluateOrderStatusPaymentBlock(order);
  const wasPaid = ({ paymentStatus, unpaidBalanceMinor }: EvaluatedBill) =>
    unpaidBalanceMinor === 0 && isOneOf(['paid', 'partially_refunded', 'refunded'], paymentStatus);
  return (
    uncoveredMinor === 0 && bills.every(wasPaid) && bills.some(({ paymentStatus }) => paymentStatus !== 'refunded')
  );
}

/** Text that cannot be read may hide a payment, and so counts as one. */
function holdsPayments(details: string | null): boolean {
  if (!details?.trim()) return false;
  const lines = parseJson(details);
  return lines === undefined || (isList(lines) && lines.length > 0);
}
