/** Who sits at which table. Every operation that seats or frees a table does it here. */
import type { DiningTableRow, HeldOrderRow, OrderRow } from '../../db/rows/sales.ts';
import { sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { indexBy } from '../../rules/lists.ts';
import { OPEN_ORDER_STATUSES } from '../../rules/orders/item-statuses.ts';

/**
 * Add a condition on the table as `AND +table_id …`. The "+" keeps SQLite on the few open orders and off the index of
 * `table_id`, which holds a table's whole history.
 */
export const ACTIVE_ORDERS = `SELECT * FROM orders WHERE status IN ('${OPEN_ORDER_STATUSES.join("', '")}')`;

export function findTable(id: string): DiningTableRow | undefined {
  return sql<DiningTableRow>('SELECT * FROM tables WHERE id = ?').get(id);
}

/** Newest first: the first is the one that counts as the table's order. */
export function activeOrdersOn(tableId: string): OrderRow[] {
  return sql<OrderRow>(`${ACTIVE_ORDERS} AND +table_id = ? ORDER BY created_at DESC, id DESC`).all(tableId);
}

/** The newest active order of each table that has one. */
export function activeOrdersByTable(): Map<string | null, OrderRow> {
  return indexBy(
    sql<OrderRow>(`${ACTIVE_ORDERS} AND +table_id IS NOT NULL ORDER BY +created_at, id`).all(),
    (order) => order.table_id,
  );
}

export function findHeldCart(tableId: string): HeldOrderRow | undefined {
  return sql<HeldOrderRow>('SELECT * FROM held_orders WHERE table_id = ?').get(tableId);
}

/** A trigger drops the reservation's customer whenever the status leaves "reserved". */
export function setTableStatus(tableId: string, status: DiningTableRow['status']): void {
  updateRow<DiningTableRow>('tables', tableId, { status, updated_at: now() });
}

export function occupyTable(tableId: string): void {
  setTableStatus(tableId, 'occupied');
}

/** An order is done with its table, if it had one. While another order is active there, the status stays. */
export function freeTable(tableId: string | null, leavingOrderId: number): void {
  if (!tableId || activeOrdersOn(tableId).some(({ id }) => id !== leavingOrderId)) return;
  setTableStatus(tableId, findHeldCart(tableId) ? 'held' : 'available');
}
