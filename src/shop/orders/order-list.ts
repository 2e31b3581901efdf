/** The till's order list: its views, filters and pages, newest first. */
import type { OrderRow } from '../../db/rows/sales.ts';
import { isKdsEnabled } from '../../db/settings/switches.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { utcTodayDate } from '../../db/timestamps.ts';
import { hasDateForm, utcDayBounds } from '../../rules/business-date.ts';
import { isOneOf, trimmedText } from '../../rules/fields.ts';
import { type BoardStatus, OPEN_ORDER_STATUSES } from '../../rules/orders/item-statuses.ts';
import { Refusal } from '../../rules/refusal.ts';
import {
  COMPLETED_BUT_COOKING,
  collectProjectedCompletedOrderIds,
  type OrderCursor,
  parseBoardStatuses,
  selectBoardEligibleOrderPage,
} from './board.ts';
import { batchHydrateOrders, type HydratedOrder } from './hydration.ts';
import { type ListQuery, readLeadingPageSize, splitPage } from './paging.ts';
import { type Condition, searchConditions } from './search.ts';
import { completedKdsProjectionSpan } from './status.ts';
import { prepareUnpaidOrders } from './unpaid.ts';

const DEFAULT_PAGE_SIZE = 50;
const MAX_PAGE_SIZE = 500;
/** A taxed order is some 14 kB of JSON. Up to this many are built without a wait that a till would notice. */
const MAX_QUICK_PAGE_SIZE = 150;

const WITH_STATUS = `SELECT id FROM orders WHERE status IN ${JSON_LIST}`;

interface OrderPage {
  orders: HydratedOrder[];
  /** To be sent back as `before_id`; present only when more orders follow. */
  nextCursor?: number;
}

/** `boardFilter` is the `board_status` parameter as it came, because a repeated one is refused. */
export function listOrders(query: ListQuery, boardFilter: unknown): OrderPage {
  const view = query.view ?? 'all';
  if (!isOneOf(['all', 'active', 'unpaid'], view)) throw new Refusal(400, 'Invalid view parameter.');
  const boardStatuses = parseBoardStatuses(boardFilter);
  if (boardFilter !== undefined && !boardStatuses) throw new Refusal(400, 'Invalid board_status parameter.');
  const cursor = readCursor(query.before_id);
  const size = pageSizeOf(query);

  const conditions = filterConditions(query);
  if (boardStatuses && conditions.length === 0) return boardPage(boardStatuses, cursor, size);
  if (boardStatuses) conditions.push(onBoard(boardStatuses, cursor));
  else if (view === 'active' || query.status === 'active') conditions.push(activeSet());
  if (cursor) conditions.push(['(orders.created_at, orders.id) < (?, ?)', cursor.created_at, cursor.id]);

  const rows = sql<OrderRow>(
    `SELECT * FROM orders WHERE ${conditions.map(([text]) => text).join(' AND ') || 'TRUE'}
     ORDER BY created_at DESC, id DESC LIMIT ?`,
  ).all(...conditions.flatMap(([, ...values]) => values), size + 1);
  const { page, boundary } = splitPage(rows, size);
  return { orders: batchHydrateOrders(page), nextCursor: boundary?.id };
}

/** A large page that may be full of past orders. Open orders, today's and a search are what tills work with. */
export function isLargeHistoryPage(query: ListQuery): boolean {
  const { view = 'all', status, board_status, today, search } = query;
  const isTillsList = view !== 'all' || board_status !== undefined || today || search;
  const hasPastOrders = !status || status.split(',').some((name) => name === 'completed' || name === 'cancelled');
  return !isTillsList && hasPastOrders && pageSizeOf(query) > MAX_QUICK_PAGE_SIZE;
}

function pageSizeOf(query: ListQuery): number {
  return readLeadingPageSize(query.per_page, DEFAULT_PAGE_SIZE, MAX_PAGE_SIZE);
}

/** An id that names no order gives the first page. */
function readCursor(beforeId = ''): OrderCursor | null {
  if (!/^\d+$/.test(beforeId)) return null;
  return sql<OrderCursor>('SELECT created_at, id FROM orders WHERE id = ?').get(Number(beforeId)) ?? null;
}

/**
 * A type, a waiter or "completed" each match a large share of all orders, so the list scans back from the newest order
 * and stops when the page is full. A rare value makes that scan long, and `inIndex` keeps it cheap.
 */
function filterConditions(query: ListQuery): Condition[] {
  const conditions: Condition[] = [];
  if (query.view === 'unpaid') conditions.push([prepareUnpaidOrders()]);
  if (query.status && query.status !== 'active') {
    const statuses = query.status.split(',');
    const text = statuses.includes('completed')
      ? inIndex('status', `IN ${JSON_LIST}`)
      : `orders.id IN (${WITH_STATUS})`;
    conditions.push([text, JSON.stringify(statuses)]);
  }
  for (const column of ['type', 'table_id', 'user_id']) {
    const value = query[column];
    if (value) conditions.push([inIndex(column, '= ?'), value]);
  }
  const search = trimmedText(query.search);
  return [...conditions, ...(search ? searchConditions(search) : []), ...dateConditions(query)];
}

/** Tests an order in the column's index, without reading its wide row. With "=" for the id the planner would read it. */
function inIndex(column: string, test: string): string {
  return `(SELECT 1 FROM orders AS probe WHERE probe.${column} ${test} AND probe.id BETWEEN orders.id AND orders.id)`;
}

/** These are UTC calendar days, not the store's business days. */
function dateConditions({ today, start_date = '', end_date = '' }: ListQuery): Condition[] {
  const isToday = Boolean(today) && today !== '0' && today !== 'false';
  const [first, last] = isToday ? [utcTodayDate(), utcTodayDate()] : [start_date, end_date];
  const conditions: Condition[] = [];
  if (hasDateForm(first)) conditions.push(['orders.created_at >= ?', utcDayBounds(first)[0]]);
  if (hasDateForm(last)) conditions.push(['orders.created_at < ?', utcDayBounds(last)[1]]);
  return conditions;
}

function activeSet(): Condition {
  const open = JSON.stringify(OPEN_ORDER_STATUSES);
  if (!isKdsEnabled()) return [`orders.id IN (${WITH_STATUS})`, open];
  const text = `orders.id IN (${WITH_STATUS} UNION ALL SELECT id FROM orders WHERE ${COMPLETED_BUT_COOKING})`;
  return [text, open, ...completedKdsProjectionSpan()];
}

function onBoard(statuses: readonly BoardStatus[], cursor: OrderCursor | null): Condition {
  return [
    `orders.id IN (${WITH_STATUS} UNION ALL SELECT value FROM json_each(?))`,
    JSON.stringify(statuses),
    JSON.stringify(collectProjectedCompletedOrderIds(statuses, cursor)),
  ];
}

/** The orders keep their stored status, also those that are on the board although completed. */
function boardPage(statuses: readonly BoardStatus[], cursor: OrderCursor | null, limit: number): OrderPage {
  const { pageRows, nextCursor } = selectBoardEligibleOrderPage({ statuses, cursor, limit });
  const rows = sql<OrderRow>(`SELECT * FROM orders WHERE id IN ${JSON_LIST} ORDER BY +created_at DESC, id DESC`).all(
    JSON.stringify(pageRows.map(({ id }) => id)),
  );
  return { orders: batchHydrateOrders(rows), nextCursor: nextCursor?.id };
}
