/** Reads and updates stored bills. An order has one bill, or one for each guest check of a split. */
import type { BillRow } from '../../db/rows/billing.ts';
import { sql, updateRow } from '../../db/sql.ts';
import { type Fields, isList, isOneOf, isRecord, parseJson } from '../../rules/fields.ts';
import { type Major, toMajor, toMinor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { type ParsedRow, parseRowJson } from '../orders/records.ts';

/** A bill as the API returns it. */
export type Bill = ParsedRow<BillRow>;

/** No code writes "partially_paid", but older data may contain it. */
const OPEN_STATUSES = ['unpaid', 'partial', 'partially_paid'];

/** An id may come straight from a request. */
export function findBill(id: unknown): BillRow | undefined {
  if (typeof id !== 'number' && typeof id !== 'string') return undefined;
  return sql<BillRow>('SELECT * FROM bills WHERE id = ?').get(id);
}

export function requireBill(id: unknown): BillRow {
  return findBill(id) ?? refuse(404, 'Bill not found');
}

export function loadBill(id: number): Bill {
  return parseRowJson(requireBill(id));
}

/** Oldest first. */
export function listOrderBills(orderId: number): BillRow[] {
  return sql<BillRow>('SELECT * FROM bills WHERE order_id = ? ORDER BY id').all(orderId);
}

/** The order's original bill. After a split, this is the first check. */
export function findFirstBill(orderId: number): BillRow | undefined {
  return sql<BillRow>('SELECT * FROM bills WHERE order_id = ? ORDER BY id LIMIT 1').get(orderId);
}

/** Gives the row as now stored. */
export function updateBill(bill: BillRow, changes: Partial<BillRow>): BillRow {
  updateRow<BillRow>('bills', bill.id, changes);
  return { ...bill, ...changes };
}

export function isOpenBill({ payment_status }: Pick<BillRow, 'payment_status'>): boolean {
  return isOneOf(OPEN_STATUSES, payment_status);
}

export function isRefundedBill({ payment_status }: Pick<BillRow, 'payment_status'>): boolean {
  return payment_status === 'refunded' || payment_status === 'partially_refunded';
}

export function balanceOf(total: Major, paid: Major, factor: number): Major {
  return toMajor(Math.max(0, toMinor(total, factor) - toMinor(paid, factor)), factor);
}

/** Something was collected and it is all that is due, so no further tender will come. */
export function isExactlyCovered({ total, paid_amount }: Pick<BillRow, 'total' | 'paid_amount'>, factor: number) {
  return paid_amount > 0 && toMinor(total, factor) === toMinor(paid_amount, factor);
}

/** The tenders recorded on a bill. An old bill may hold a single one; unreadable text holds none. */
export function paymentEntriesOf({ payment_details }: Pick<BillRow, 'payment_details'>): unknown[] {
  const stored = parseJson(payment_details);
  if (isList(stored)) return stored;
  return isRecord(stored) ? [stored] : [];
}

export function readablePaymentEntries(bill: Pick<BillRow, 'payment_details'>): Fields[] {
  return paymentEntriesOf(bill).filter(isRecord);
}
