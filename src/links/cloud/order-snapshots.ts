import type { BillRow } from '../../db/rows/billing.ts';
import type { DiningTableRow, OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { sanitizeOrderSnapshot } from '../../rules/cloud/order-privacy.ts';
import { groupBy, indexBy } from '../../rules/lists.ts';
import { attachEffectiveAddons, findOrder, parseItemJson } from '../../shop/orders/records.ts';

/** The order as the admin service may see it, or null when there is none. */
export function buildOrderSnapshot(orderId: number | string): unknown {
  const order = findOrder(orderId);
  return order ? decorateOrders([order])[0] : null;
}

/** Each order with its lines, table and bills, in a fixed number of statements. */
export function decorateOrders(orders: readonly OrderRow[]): unknown[] {
  const orderIds = JSON.stringify(orders.map(({ id }) => id));
  const tableIds = JSON.stringify(orders.map(({ table_id }) => table_id));
  const lines = sql<OrderItemRow>(`SELECT * FROM order_items WHERE order_id IN ${JSON_LIST} ORDER BY id`).all(orderIds);
  const allBills = sql<BillRow>(`SELECT * FROM bills WHERE order_id IN ${JSON_LIST} ORDER BY id`).all(orderIds);
  const tables = sql<DiningTableRow>(`SELECT *, number AS name FROM tables WHERE id IN ${JSON_LIST}`).all(tableIds);

  const linesByOrder = groupBy(attachEffectiveAddons(lines.map(parseItemJson)), ({ order_id }) => order_id);
  const billsByOrder = groupBy(allBills, ({ order_id }) => order_id);
  const tablesById = indexBy<DiningTableRow, unknown>(tables, ({ id }) => id);

  return orders.map((order) => {
    const bills = billsByOrder.get(order.id) ?? [];
    return sanitizeOrderSnapshot({
      ...order,
      items: linesByOrder.get(order.id) ?? [],
      table: tablesById.get(order.table_id) ?? null,
      bill: bills.find(({ payment_status }) => payment_status !== 'paid') ?? bills[0] ?? null,
      bills,
    });
  });
}
