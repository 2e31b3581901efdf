/** What an order has collected and what is still due. Where a bill's columns disagree, the larger amount counts. */
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { sql } from '../../db/sql.ts';
import { fieldsOf, isList, isOneOf, parseJson, toNumber } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { type Minor, toMinor } from '../../rules/money.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';

export interface EvaluatedBill {
  id: number;
  paymentStatus: BillRow['payment_status'];
  refundedMinor: Minor;
  /** The larger of its total and its total before cash rounding. */
  coverageMinor: Minor;
  /** Net of refunds. */
  effectiveCollectedMinor: Minor;
  hasCollectedFunds: boolean;
  isPayable: boolean;
  unpaidBalanceMinor: Minor;
  isSettled: boolean;
}

export interface PaymentEvaluation {
  minorFactor: number;
  /** Oldest first. */
  evaluatedBills: EvaluatedBill[];
  /** The part of the order's total that no bill accounts for. Cash rounding, either way, leaves none. */
  uncoveredMinor: Minor;
  totalOutstandingMinor: Minor;
  totalCollectedMinor: Minor;
  hasCollectedFunds: boolean;
  paymentBlocksCompletion: boolean;
}

export function evaluateOrderStatusPaymentBlock(order: OrderRow): PaymentEvaluation {
  const minorFactor = getTenantMinorUnitFactor();
  const bills = listBillsWithRefunds(order.id).map((bill) => evaluateBill(bill, minorFactor));
  const orderTotalMinor = atLeastZero(order.total, minorFactor);
  const target = Math.min(orderTotalMinor, Math.max(0, orderTotalMinor - toMinor(order.round_off ?? 0, minorFactor)));
  const uncoveredMinor = Math.max(0, target - sumOf(bills, (bill) => bill.coverageMinor));
  const unbilled = bills.some(({ isPayable }) => isPayable) ? uncoveredMinor : orderTotalMinor;
  const totalOutstandingMinor = sumOf(bills, (bill) => bill.unpaidBalanceMinor) + unbilled;
  return {
    minorFactor,
    evaluatedBills: bills,
    uncoveredMinor,
    totalOutstandingMinor,
    totalCollectedMinor: sumOf(bills, (bill) => bill.effectiveCollectedMinor),
    hasCollectedFunds: bills.some((bill) => bill.hasCollectedFunds),
    paymentBlocksCompletion: totalOutstandingMinor > 0 || bills.some(({ isSettled }) => !isSettled),
  };
}

export function listBillsWithRefunds(orderId: number) {
  return sql<BillRow & { refunded_cents: Minor }>(
    `SELECT *, (SELECT TOTAL(amount_cents) FROM refunds WHERE bill_id = bills.id) AS refunded_cents
     FROM bills WHERE order_id = ? ORDER BY id`,
  ).all(orderId);
}

function evaluateBill(bill: BillRow & { refunded_cents: Minor }, factor: number): EvaluatedBill {
  const minor = (amount: unknown) => atLeastZero(amount, factor);
  const status = bill.payment_status;
  const details = parseJson(bill.payment_details);
  const tenders = isList(details) ? details : [];

  const total = minor(bill.total);
  const balance = minor(bill.balance ?? bill.total - bill.paid_amount);
  const tendered = sumOf(tenders, (tender) => minor(fieldsOf(tender).amount));
  const paid = Math.max(minor(bill.paid_amount), tendered);
  const taken = status === 'paid' ? Math.max(paid, total) : paid;
  const refunded = Math.max(0, Math.round(bill.refunded_cents));
  const collected = Math.max(0, taken - refunded);
  const isPayable = total > 0 || balance > 0;
  const unpaid = Math.max(balance, total - paid);

  return {
    id: bill.id,
    paymentStatus: status,
    refundedMinor: refunded,
    coverageMinor: Math.max(total, total - toMinor(bill.round_off ?? 0, factor)),
    effectiveCollectedMinor: collected,
    hasCollectedFunds:
      collected > 0 ||
      (paid > 0 && status !== 'refunded') ||
      isOneOf(['partial', 'partially_refunded'], status) ||
      (status === 'paid' && (total > 0 || tenders.length > 0)),
    isPayable,
    unpaidBalanceMinor: unpaid,
    isSettled: !isPayable || (status === 'paid' && unpaid === 0),
  };
}

function atLeastZero(amount: unknown, factor: number): Minor {
  return Math.max(0, toMinor(toNumber(amount) || 0, factor));
}
