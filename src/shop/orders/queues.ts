/** The two queues of orders that the kitchen has not been given yet: the scheduled ones and those to be paid first. */
import { containsPattern } from '../../db/like.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { one, sql } from '../../db/sql.ts';
import { fieldsOf, parseJson, trimmedText } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import { batchHydrateOrders } from './hydration.ts';
import { type ListQuery, readLeadingPageSize, splitPage } from './paging.ts';

const MAX_QUEUE_PAGE_SIZE = 200;
const DEFAULT_PAYMENT_PAGE_SIZE = 50;

// These repeat the conditions of the partial indexes word for word, without which SQLite would not use them.
const IS_OPEN = "orders.status NOT IN ('cancelled', 'completed')";
const IS_HELD_BACK = `orders.release_status IN ('scheduled', 'blocked') AND ${IS_OPEN}`;

const IS_AWAITING = "orders.checkout_stage = 'awaiting_payment'";
const IS_BLOCKED_AFTER_PAYMENT = "orders.release_status = 'blocked' AND orders.dispatch_policy = 'on_payment'";
const IS_IN_PAYMENT_QUEUE = `orders.id IN (
  SELECT id FROM orders WHERE ${IS_AWAITING} AND ${IS_OPEN}
  UNION ALL
  SELECT id FROM orders WHERE ${IS_HELD_BACK} AND ${IS_BLOCKED_AFTER_PAYMENT})`;

/** Blocked orders need someone's attention, so they come first. */
const RANK = "(orders.release_status != 'blocked')";

/** A queue is sorted by rank, then by a time, then by id. */
interface QueuePosition {
  rank: number;
  time: string;
  id: number;
}

const BEFORE_THE_FIRST: QueuePosition = { rank: -1, time: '', id: 0 };

type TimeColumn = 'scheduled_for' | 'created_at';
type QueuedOrder = Pick<OrderRow, 'id' | 'release_status' | TimeColumn>;

/** Also has the other columns of the query, which are only passed on. */
interface PaymentQueueRow extends QueuedOrder {
  balance: Major;
  bill_payment_status: BillRow['payment_status'];
}

export function listScheduledOrders(query: ListQuery) {
  const size = readLeadingPageSize(query.limit, MAX_QUEUE_PAGE_SIZE, MAX_QUEUE_PAGE_SIZE);
  const after = decodeScheduledOrdersCursor(trimmedText(query.cursor));
  const rows = sql<OrderRow>(
    `SELECT * FROM orders
     WHERE ${IS_HELD_BACK} AND (${RANK}, COALESCE(scheduled_for, ''), id) > (@rank, @time, @id)
     ORDER BY ${RANK}, scheduled_for, id LIMIT @limit`,
  ).all({ ...after, limit: size + 1 });
  const counts = sql<{ scheduled_count: number; blocked_count: number }>(
    `SELECT COUNT(*) FILTER (WHERE release_status = 'scheduled') AS scheduled_count,
            COUNT(*) FILTER (WHERE release_status = 'blocked') AS blocked_count
     FROM orders WHERE ${IS_HELD_BACK}`,
  ).get();

  const { page, boundary } = splitPage(rows, size);
  const next_cursor = boundary ? encodeCursor(boundary, 'scheduled_for', 'base64url') : null;
  return { orders: batchHydrateOrders(page), next_cursor, ...one(counts) };
}

export function listAwaitingPayment(query: ListQuery) {
  const size = readLeadingPageSize(query.limit, DEFAULT_PAYMENT_PAGE_SIZE, MAX_QUEUE_PAGE_SIZE);
  const after = decodePaymentQueueCursor(trimmedText(query.cursor));
  const pattern = containsPattern(trimmedText(query.search));
  const searched = ['orders.order_number', 'tables.number', 'customers.name', 'customers.phone'];
  const rows = sql<PaymentQueueRow>(
    `SELECT orders.id, orders.order_number, orders.type, orders.table_id, tables.number AS table_name,
            orders.customer_id, customers.name AS customer_name, customers.phone AS customer_phone,
            orders.scheduled_for, orders.total, orders.total AS total_amount, orders.checkout_stage,
            orders.dispatch_policy, orders.release_status, orders.release_blocked_reason, orders.created_at,
            orders.updated_at, bill.id AS bill_id, bill.bill_number, COALESCE(bill.paid_amount, 0) AS paid_amount,
            COALESCE(bill.balance, orders.total) AS balance,
            COALESCE(bill.payment_status, 'unpaid') AS bill_payment_status
     FROM orders
     LEFT JOIN tables ON tables.id = orders.table_id
     LEFT JOIN customers ON customers.id = orders.customer_id
     LEFT JOIN bills AS bill ON bill.id = (
       SELECT id FROM bills WHERE order_id = orders.id ORDER BY payment_status IN ('paid', 'refunded'), id LIMIT 1)
     WHERE ${IS_IN_PAYMENT_QUEUE}
       AND (${searched.map((column) => `${column} LIKE @pattern ESCAPE '!'`).join(' OR ')})
       AND (${RANK}, COALESCE(orders.created_at, ''), orders.id) > (@rank, @time, @id)
     ORDER BY ${RANK}, orders.created_at, orders.id LIMIT @limit`,
  ).all({ ...after, pattern, limit: size + 1 });
  const counted = one(
    sql<{ awaiting_count: number; blocked_count: number }>(
      `SELECT COUNT(*) FILTER (WHERE ${IS_AWAITING}) AS awaiting_count,
              COUNT(*) FILTER (WHERE ${IS_BLOCKED_AFTER_PAYMENT}) AS blocked_count
       FROM orders WHERE ${IS_IN_PAYMENT_QUEUE}`,
    ).get(),
  );

  const { page, boundary } = splitPage(rows, size);
  const counts = { ...counted, total_count: counted.awaiting_count + counted.blocked_count };
  const next_cursor = boundary ? encodeCursor(boundary, 'created_at', 'base64') : null;
  return { orders: page, tickets: page, next_cursor, has_more: boundary !== undefined, ...counts, counts };
}

function encodeCursor(order: QueuedOrder, column: TimeColumn, encoding: BufferEncoding): string {
  const position = { rank: order.release_status === 'blocked' ? 0 : 1, [column]: order[column] ?? '', id: order.id };
  return Buffer.from(JSON.stringify(position)).toString(encoding);
}

function decodeScheduledOrdersCursor(cursor: string): QueuePosition {
  if (!cursor) return BEFORE_THE_FIRST;
  const position = /^[\w-]+$/.test(cursor) && positionOf(contentOf(cursor), 'scheduled_for');
  if (!position) throw invalidCursor();
  return position;
}

/** Unlike the cursor of scheduled orders, JSON of the wrong shape is accepted and gives the first page. */
function decodePaymentQueueCursor(cursor: string): QueuePosition {
  if (!cursor) return BEFORE_THE_FIRST;
  const content = contentOf(cursor);
  if (content == null) throw invalidCursor();
  return positionOf(content, 'created_at') ?? BEFORE_THE_FIRST;
}

/** Node reads both base64 alphabets alike. */
function contentOf(cursor: string): unknown {
  return parseJson(Buffer.from(cursor, 'base64').toString());
}

function positionOf(content: unknown, column: TimeColumn): QueuePosition | null {
  const { rank, [column]: time, id } = fieldsOf(content);
  return typeof rank === 'number' && typeof time === 'string' && typeof id === 'number' ? { rank, time, id } : null;
}

function invalidCursor(): Refusal {
  return new Refusal(400, 'Invalid cursor', { code: 'INVALID_CURSOR' });
}
