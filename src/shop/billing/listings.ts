/** Bills and refunds as the till reads them. */
import type { BillRow, RefundRow } from '../../db/rows/billing.ts';
import { one, sql, sqlValue } from '../../db/sql.ts';
import { utcTodayDate } from '../../db/timestamps.ts';
import { utcDayBounds } from '../../rules/business-date.ts';
import type { Fields } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { findCustomer } from '../customers/records.ts';
import { getWalletBalance, ledgerTotal } from '../customers/wallet.ts';
import { parseRowJson, rowParser } from '../orders/records.ts';
import { isLoyaltyEnabled } from '../settings/loyalty.ts';
import { getOrderWithItems } from './bill-lines.ts';
import { type Bill, requireBill } from './records.ts';

/**
 * Query fields become pages of bills or refunds, and a single bill becomes a full view with its
 * order, customer and loyalty points. Both lists pass through `readPage`, which checks and caps
 * the page, and then `selectPage`, which builds the SQL from conditions fixed in the code and
 * binds the values. A filter can carry a second form of its condition for reading the page, while
 * the count uses the plain form. Both single-bill reads end in `describe`.
 */
const DEFAULT_PAGE_SIZE = 50;
const MAX_PAGE_SIZE = 500;

/** A condition with one parameter, and the query's value for it. Without a value it does not apply. */
type Filter = readonly [condition: string, value: unknown, conditionForPage?: string];

interface PageRequest {
  readonly limit: number;
  readonly offset: number;
}

export function listBills(query: Fields) {
  const size = query.per_page ?? query.limit;
  // An empty `per_page` gives the default size and hides `limit`, since `??` passes over only null
  // and undefined.
  const page = readPage('per_page', size === '' ? undefined : size, query.offset);
  // Without `today=true` both bounds are undefined, so their two filters drop out.
  const [dayStart, dayEnd] = query.today === 'true' ? utcDayBounds(utcTodayDate()) : [];
  // An order, a customer or a day has few bills, but nearly all bills are "paid". So "+" stops SQLite from using the
  // status index.
  const isNarrowed = query.order_id || query.customer_id || dayStart;
  const hasStatus = isNarrowed ? '+payment_status = ?' : 'payment_status = ?';
  // Sorting all paid bills would read them all. Instead their ids come from the index, and only one page is read.
  const isAmongPaid =
    !isNarrowed && query.status === 'paid' ? `+id IN (SELECT id FROM bills WHERE ${hasStatus})` : undefined;
  const { rows, pagination } = selectPage<BillRow>('bills', page, [
    [hasStatus, query.status, isAmongPaid],
    ['order_id = ?', query.order_id],
    ['customer_id = ?', query.customer_id],
    ['created_at >= ?', dayStart],
    ['created_at < ?', dayEnd],
  ]);
  return { bills: rows.map(rowParser()), pagination };
}

export function listRefunds(query: Fields) {
  const page = readPage('limit', query.limit, query.offset);
  const { rows, pagination } = selectPage<RefundRow>('refunds', page, [['bill_id = ?', query.bill_id]]);
  return { refunds: rows, pagination };
}

export function describeBill(billId: string) {
  return describe(requireBill(billId));
}

export function describeLatestBill(orderId: string) {
  // The "+" keeps SQLite from using an index on `created_at` for the sort. Of bills created at the
  // same time, the lowest id wins.
  const latest = sql<BillRow>('SELECT * FROM bills WHERE order_id = ? ORDER BY +created_at DESC, id LIMIT 1');
  return describe(latest.get(orderId) ?? refuse(404, 'Bill not found for this order'));
}

function describe(bill: BillRow) {
  const { customer_id: customerId } = bill;
  return {
    ...addBillLoyaltyFields(parseRowJson(bill)),
    order: getOrderWithItems(bill.order_id, bill.id),
    customer: (customerId && findCustomer(customerId)) || null,
  };
}

function addBillLoyaltyFields(bill: Bill) {
  if (!bill.customer_id) return bill;
  // Points earned and redeemed are given even while loyalty is off; only the balance becomes null.
  return {
    ...bill,
    points_earned: ledgerTotal(bill.id, 'credit'),
    points_redeemed: ledgerTotal(bill.id, 'debit'),
    points_balance: isLoyaltyEnabled() ? getWalletBalance(bill.customer_id) : null,
  };
}

function readPage(sizeName: string, size: unknown, skipped: unknown): PageRequest {
  const limit = size === undefined ? DEFAULT_PAGE_SIZE : parsePaginationInteger(size);
  // Written as a negation because every comparison with NaN is false: `limit < 1` would let an
  // unreadable size through.
  if (!(limit >= 1)) refuse(400, `${sizeName} must be a positive integer`);
  const offset = skipped === undefined ? 0 : parsePaginationInteger(skipped);
  if (!(offset >= 0)) refuse(400, 'offset must be a non-negative integer');
  // A size above the maximum is lowered, not refused: 1000 gives 500.
  return { limit: Math.min(limit, MAX_PAGE_SIZE), offset };
}

/** NaN for a repeated parameter and for anything but a whole number. */
function parsePaginationInteger(value: unknown): number {
  // An empty string reads as 0, which passes as an offset but is refused as a page size.
  return typeof value === 'string' && Number.isSafeInteger(Number(value)) ? Number(value) : Number.NaN;
}

/** Newest first. */
function selectPage<Row>(table: 'bills' | 'refunds', { limit, offset }: PageRequest, filters: readonly Filter[]) {
  const given = filters.filter(([, value]) => value);
  const from = (conditions: string[]) => [`FROM ${table} WHERE TRUE`, ...conditions].join(' AND ');
  const counted = from(given.map(([condition]) => condition));
  // An undefined third element falls back to the plain condition. Both forms must take exactly one
  // parameter, because `values` is bound in the same order to both queries.
  const listed = from(given.map(([condition, , conditionForPage = condition]) => conditionForPage));
  const values = given.map(([, value]) => String(value));
  const rows = sql<Row>(`SELECT * ${listed} ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?`).all(
    ...values,
    limit,
    offset,
  );
  const total = one(sqlValue<number>(`SELECT COUNT(*) ${counted}`).get(...values));
  // With 120 rows in total, offset 50 and 50 rows read, the next offset is 100. From there 20 rows
  // bring it to 120, which is not below the total, so the page is the last.
  const next = offset + rows.length;
  const has_more = next < total;
  return { rows, pagination: { limit, per_page: limit, offset, total, next_offset: has_more ? next : null, has_more } };
}
