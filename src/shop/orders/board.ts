/** The orders that a pick-up board shows: the open ones, and those that were paid before their food was out. */
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { isKdsEnabled } from '../../db/settings/switches.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { isOneOf } from '../../rules/fields.ts';
import { groupBy } from '../../rules/lists.ts';
import { type BoardStatus, projectBoardStatusFromItems } from '../../rules/orders/item-statuses.ts';
import { completedKdsProjectionSpan } from './status.ts';

export const CUSTOMER_DISPLAY_STATUSES = ['pending', 'preparing', 'ready'] as const;

const COMPLETED_CANDIDATE_BATCH_SIZE = 200;

/**
 * True for a completed order that the kitchen has not finished. Its parameters are the `completedKdsProjectionSpan`.
 * Nearly every order is completed, so "+" makes the planner use the index of `created_at`, not the status indexes.
 */
export const COMPLETED_BUT_COOKING = `orders.created_at BETWEEN ? AND ? AND +orders.status = 'completed' AND EXISTS (
  SELECT 1 FROM order_items AS line
  WHERE line.order_id = orders.id AND +line.status IN ('pending', 'preparing', 'ready') AND line.quantity > 0)`;

/** The last order of a page; the next page holds those older than it. */
export type OrderCursor = Pick<OrderRow, 'created_at' | 'id'>;

type BoardRow = Pick<OrderRow, 'id' | 'order_number' | 'created_at'> & { status: BoardStatus };

interface BoardPageRequest {
  statuses: readonly BoardStatus[];
  cursor: OrderCursor | null;
  limit: number;
}

/** Sorts after every stored timestamp, so that a first page needs no statement of its own. */
const AFTER_EVERY_ORDER: OrderCursor = { created_at: '~', id: 0 };

/** Null unless the text is a comma-separated list of board statuses and nothing else. */
export function parseBoardStatuses(raw: unknown): BoardStatus[] | null {
  if (typeof raw !== 'string') return null;
  const named = raw.split(',');
  if (!named.every((status) => isOneOf(CUSTOMER_DISPLAY_STATUSES, status))) return null;
  return CUSTOMER_DISPLAY_STATUSES.filter((status) => named.includes(status));
}

/** Newest first. Each source gives one row more than the page holds, so the merged page is exact. */
export function selectBoardEligibleOrderPage({ statuses, cursor, limit }: BoardPageRequest) {
  const { created_at, id } = cursor ?? AFTER_EVERY_ORDER;
  const live = sql<BoardRow>(
    `SELECT id, order_number, status, created_at FROM orders
     WHERE status IN ${JSON_LIST} AND +release_status = 'released' AND (+created_at, +id) < (?, ?)
     ORDER BY +created_at DESC, id DESC LIMIT ?`,
  ).all(JSON.stringify(statuses), created_at, id, limit + 1);

  const rows = [...live, ...collectProjectedCompletedRows(statuses, cursor, limit + 1)].sort(newestFirst);
  const pageRows = rows.slice(0, limit);
  const hasMore = rows.length > limit;
  const last = pageRows.at(-1);
  return { pageRows, hasMore, nextCursor: hasMore && last ? { created_at: last.created_at, id: last.id } : null };
}

export function collectProjectedCompletedOrderIds(
  statuses: readonly BoardStatus[],
  cursor: OrderCursor | null,
): number[] {
  return collectProjectedCompletedRows(statuses, cursor, Number.POSITIVE_INFINITY).map(({ id }) => id);
}

function newestFirst(a: OrderCursor, b: OrderCursor): number {
  if (a.created_at === b.created_at) return b.id - a.id;
  return a.created_at < b.created_at ? 1 : -1;
}

/** Completed orders that the kitchen has not finished, each with the status of its open lines, newest first. */
function collectProjectedCompletedRows(
  statuses: readonly BoardStatus[],
  cursor: OrderCursor | null,
  maxRows: number,
): BoardRow[] {
  if (!isKdsEnabled()) return [];
  const span = completedKdsProjectionSpan();
  const rows: BoardRow[] = [];
  let before: OrderCursor | undefined = cursor ?? AFTER_EVERY_ORDER;

  while (before && rows.length < maxRows) {
    const batch: Omit<BoardRow, 'status'>[] = sql<Omit<BoardRow, 'status'>>(
      `SELECT id, order_number, created_at FROM orders WHERE ${COMPLETED_BUT_COOKING} AND (created_at, id) < (?, ?)
       ORDER BY created_at DESC, id DESC LIMIT ${COMPLETED_CANDIDATE_BATCH_SIZE}`,
    ).all(...span, before.created_at, before.id);
    const lines = sql<Pick<OrderItemRow, 'order_id' | 'status' | 'quantity'>>(
      `SELECT order_id, status, quantity FROM order_items WHERE order_id IN ${JSON_LIST}`,
    ).all(JSON.stringify(batch.map(({ id }) => id)));
    const linesByOrder = groupBy(lines, ({ order_id }) => order_id);

    for (const order of batch) {
      const status = projectBoardStatusFromItems(linesByOrder.get(order.id));
      if (isOneOf(statuses, status)) rows.push({ ...order, status });
    }
    before = batch[COMPLETED_CANDIDATE_BATCH_SIZE - 1];
  }
  return rows.slice(0, maxRows);
}
