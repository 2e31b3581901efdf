/** What an order has collected and still lacks, judged warily: where a bill's columns disagree, money is presumed. */
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { fieldsOf, isList, isOneOf, parseJson, toNumber } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { type Minor, toMinor } from '../../rules/money.ts';
import { listBillsWithRefunds } from '../floor/order-payments.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';

interface EvaluatedBill {
  id: number;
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
  const unbilled = bills.some(({ isPayable }) => isPayable)
    ? Math.max(0, target - sumOf(bills, (bill) => bill.coverageMinor))
    : orderTotalMinor;
  const totalOutstandingMinor = sumOf(bills, (bill) => bill.unpaidBalanceMinor) + unbilled;
  return {
    minorFactor,
    evaluatedBills: bills,
    totalOutstandingMinor,
    totalCollectedMinor: sumOf(bills, (bill) => bill.effectiveCollectedMinor),
    hasCollectedFunds: bills.some((bill) => bill.hasCollectedFunds),
    paymentBlocksCompletion: totalOutstandingMinor > 0 || bills.some(({ isSettled }) => !isSettled),
  };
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
  const collected = Math.max(0, taken - Math.max(0, Math.round(bill.refunded_cents)));
  const isPayable = total > 0 || balance > 0;
  const unpaid = Math.max(balance, total - paid);

  return {
    id: bill.id,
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
