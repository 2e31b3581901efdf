/** What a guests' order board shows. Anyone in the shop can read it, so it holds numbers and statuses only. */
import type { BillRow } from '../../../db/rows/billing.ts';
import { settingOr } from '../../../db/settings/settings-store.ts';
import { JSON_LIST, sql } from '../../../db/sql.ts';
import { fieldsOf, isPositiveInteger, parseJson } from '../../../rules/fields.ts';
import { Refusal } from '../../../rules/refusal.ts';
import { type OrderCursor, selectBoardEligibleOrderPage } from '../../orders/board.ts';
import { readStoredCustomerDisplayConfig } from './config.ts';

const FEED_ORDER_LIMIT = 100;

class DisplayFeedPaginationError extends Refusal {
  constructor() {
    super(400, 'Invalid cursor');
    this.name = 'DisplayFeedPaginationError';
  }
}

/** The newest orders, oldest first; each cursor leads further back. */
export function buildDisplayFeed(options: { cursor?: unknown }) {
  const cursor = options.cursor === undefined ? null : decodeDisplayFeedCursor(options.cursor);
  const config = readStoredCustomerDisplayConfig();
  const page = selectBoardEligibleOrderPage({ statuses: config.statuses, cursor, limit: FEED_ORDER_LIMIT });
  const billNumbers = newestBillNumbers(page.pageRows.map(({ id }) => id));
  return {
    business_name: settingOr('business_name', ''),
    config,
    orders: page.pageRows
      .map(({ id, order_number, status }) => ({ id, number: billNumbers.get(id) ?? order_number, status }))
      .reverse(),
    next_cursor: page.nextCursor && encodeDisplayFeedCursor(page.nextCursor),
    has_more: page.hasMore,
  };
}

function newestBillNumbers(orderIds: readonly number[]): Map<number, string> {
  const bills = sql<Pick<BillRow, 'order_id' | 'bill_number'>>(
    `SELECT order_id, bill_number FROM bills WHERE order_id IN ${JSON_LIST} AND +bill_number <> '' ORDER BY +id`,
  ).all(JSON.stringify(orderIds));
  return new Map(bills.map(({ order_id, bill_number }) => [order_id, bill_number]));
}

function encodeDisplayFeedCursor({ created_at, id }: OrderCursor): string {
  return Buffer.from(JSON.stringify({ created_at, id })).toString('base64url');
}

function decodeDisplayFeedCursor(raw: unknown): OrderCursor {
  if (typeof raw === 'string' && /^[\w-]+$/.test(raw)) {
    const { created_at, id } = fieldsOf(parseJson(Buffer.from(raw, 'base64url').toString()));
    if (typeof created_at === 'string' && created_at.trim() && isPositiveInteger(id)) return { created_at, id };
  }
  throw new DisplayFeedPaginationError();
}
