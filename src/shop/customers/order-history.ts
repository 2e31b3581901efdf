import type { OrderRow } from '../../db/rows/sales.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { indexBy } from '../../rules/lists.ts';
import type { Major } from '../../rules/money.ts';
import { parseCustomer, requireCustomer } from './records.ts';
import { LINE_IS_LIVE, ORDER_IS_REFUNDED } from './stamps/standing.ts';
import { getWalletBalance, listLedgerEntries } from './wallet.ts';

const CUSTOMER_TOP_ITEMS_LIMIT = 5;
const RECENT_ORDERS = 10;
const RECENT_LEDGER_ENTRIES = 50;

/** Every order but a cancelled one is a visit, so that the figures agree with the customer's ledger. */
export const VISITS = "orders WHERE status IS NOT 'cancelled'";

export interface OrderStatistics {
  visits_count: number;
  total_spent: Major;
  last_visit_at: string | null;
}

const NO_VISITS: OrderStatistics = { visits_count: 0, total_spent: 0, last_visit_at: null };

/** Reads the orders of these customers in one query, and gives the look-up of one customer's figures. */
export function loadOrderStatistics(customerIds: readonly string[]): (customerId: string) => OrderStatistics {
  const rows = sql<OrderStatistics & { id: string }>(
    `SELECT customer_id AS id, COUNT(*) AS visits_count, TOTAL(total) AS total_spent, MAX(created_at) AS last_visit_at
     FROM ${VISITS} AND customer_id IN ${JSON_LIST} GROUP BY customer_id`,
  ).all(JSON.stringify(customerIds));
  const byCustomer = indexBy(rows, (row) => row.id);
  return (customerId) => byCustomer.get(customerId) ?? NO_VISITS;
}

export function describeCustomer(id: string) {
  return {
    ...parseCustomer(requireCustomer(id)),
    walletBalance: getWalletBalance(id),
    loyaltyHistory: listLedgerEntries(id, RECENT_LEDGER_ENTRIES),
    recentOrders: sql<OrderRow>(
      'SELECT * FROM orders WHERE customer_id = ? ORDER BY created_at DESC, id DESC LIMIT ?',
    ).all(id, RECENT_ORDERS),
  };
}

interface TopItem {
  product_id: string;
  product_name: string;
  total_quantity: number;
  order_count: number;
  available: 0 | 1;
}

/** The customer's most bought products in completed, unrefunded sales. `available` means on the till's menu now. */
export function getCustomerTopItems(customerId: string) {
  requireCustomer(customerId);
  const items = sql<TopItem>(
    `SELECT bought.product_id, COALESCE(p.name, newest.product_name) AS product_name, total_quantity, order_count,
       (p.deleted_at IS NULL AND p.is_active = 1 AND (category.id IS NULL OR category.is_active = 1)) IS 1 AS available
     FROM (
       SELECT oi.product_id, SUM(oi.quantity) AS total_quantity, COUNT(DISTINCT o.id) AS order_count,
         MAX(oi.id) AS newest_id
       FROM orders o JOIN order_items oi ON oi.order_id = o.id
       WHERE o.customer_id = ? AND +o.status = 'completed' AND NOT ${ORDER_IS_REFUNDED}
         AND ${LINE_IS_LIVE} AND oi.quantity > 0
       GROUP BY +oi.product_id
     ) bought
     JOIN order_items newest ON newest.id = bought.newest_id
     LEFT JOIN products p ON p.id = bought.product_id
     LEFT JOIN categories category ON category.id = p.category_id
     ORDER BY total_quantity DESC, order_count DESC, COALESCE(p.name, newest.product_name) COLLATE NOCASE,
       bought.product_id
     LIMIT ?`,
  ).all(customerId, CUSTOMER_TOP_ITEMS_LIMIT);
  return items.map((item) => ({ ...item, available: item.available === 1 }));
}
