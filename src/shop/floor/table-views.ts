/** Tables as the floor screens see them: with the order that is running there and the customer they are reserved for. */
import type { DiningTableRow, OrderRow } from '../../db/rows/sales.ts';
import { sql } from '../../db/sql.ts';
import { refuse } from '../../rules/refusal.ts';
import { findOrderCustomer, parseRowJson } from '../orders/records.ts';
import { activeOrdersByTable, activeOrdersOn, findTable } from './occupancy.ts';

/**
 * Handed down to the shapes below, which blank out customer ids and details when the flag is
 * false.
 */
export interface Viewer {
  readonly seesCustomers: boolean;
}

/** An empty text leaves its column unfiltered. */
interface TableFilter {
  readonly status: string;
  readonly floor: string;
  readonly section: string;
  readonly stationId: string;
  readonly activeOnly: boolean;
}

export function requireTable(id: string): DiningTableRow {
  return findTable(id) ?? refuse(404, 'Table not found');
}

export function listTables(filter: TableFilter, viewer: Viewer) {
  // Each text test holds if the parameter is empty or equals the column. With floor "Patio", a
  // table whose floor is NULL drops out, because the comparison gives NULL; with an empty floor it
  // stays. activeOnly is bound as 0 or 1.
  const tables = sql<DiningTableRow>(
    `SELECT * FROM tables
     WHERE @status IN ('', status) AND @floor IN ('', floor) AND @section IN ('', section)
       AND @stationId IN ('', kitchen_station_id) AND (is_active = 1 OR NOT @activeOnly)
     ORDER BY number`,
  ).all({ ...filter, activeOnly: Number(filter.activeOnly) });
  // Loaded once for the whole list, which spares a query for each table.
  const orders = activeOrdersByTable();
  return tables.map((table) => tableShape(table, orders.get(table.id), viewer));
}

export function viewTable(id: string, viewer: Viewer) {
  // The newest order, the same choice activeOrdersByTable makes, so a single table and the list
  // agree.
  return tableShape(requireTable(id), activeOrdersOn(id)[0], viewer);
}

export function tableShape(table: DiningTableRow, order: OrderRow | undefined, viewer: Viewer) {
  const activeOrder = order ? orderShape(order, viewer) : null;
  // The order of the spreads matters. The reservation fields must come after the table's own
  // columns, or the stored reservation_customer_id would reach viewers who may not see customers.
  // The running order appears under two names, both the same object.
  return {
    ...table,
    name: table.number,
    ...reservationCustomerShape(table, viewer),
    activeOrder,
    current_order: activeOrder,
    seated_at: order?.created_at ?? null,
  };
}

export function reservationCustomerShape(table: DiningTableRow, { seesCustomers }: Viewer) {
  // Outside the reserved status the id is hidden from everybody, even if the row still holds one.
  const customer_id = seesCustomers && table.status === 'reserved' ? table.reservation_customer_id : null;
  const customer = findOrderCustomer({ customer_id });
  return {
    reservation_customer_id: customer_id,
    reservation_customer_name: customer?.name ?? null,
    reservation_customer_phone: customer?.phone ?? null,
  };
}

function orderShape(order: OrderRow, { seesCustomers }: Viewer) {
  const decoded = parseRowJson(order);
  // The id is cleared along with the customer, so the order does not reveal who it belongs to.
  if (!seesCustomers) return { ...decoded, customer_id: null, customer: null };
  return order.customer_id ? { ...decoded, customer: findOrderCustomer(order) } : decoded;
}
