/** Loads an order with its lines as one of its bills shows them, for answers, receipts and reports. */
import type { BillItemRow, BillRow } from '../../db/rows/billing.ts';
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { JSON_LIST, sql, sqlValue } from '../../db/sql.ts';
import { groupBy, indexBy } from '../../rules/lists.ts';
import { applyPersistedChildTaxBreakdowns, projectOrderItems } from '../../rules/splitting/projection.ts';
import {
  attachEffectiveAddons,
  findOrder,
  listOrderItems,
  type OrderWithItems,
  type ParsedItem,
  parseItemJson,
  parseRowJson,
} from '../orders/records.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';

type ProjectedBill = Pick<BillRow, 'id' | 'order_id' | 'split_group_id' | 'tax_breakdown'>;

export type BilledOrder = OrderWithItems & { table?: { name: string } };
/** For the tax figures of reports, which need neither the add-ons nor the order's own JSON decoded. */
export type ReportedOrder = OrderRow & { items: ParsedItem<OrderItemRow>[] };

/** Which lines each bill holds, for some bills and the other checks of their splits. */
interface Allocations {
  /** By group, the ids of its checks in ascending order. */
  readonly groups: ReadonlyMap<string | null, readonly { id: number }[]>;
  readonly rowsByBill: ReadonlyMap<number, readonly BillItemRow[]>;
}

/** Without a bill, or for a bill that was never split, the order comes with all its lines, whatever their status. */
export function getOrderWithItems(orderId: number, billId?: number): BilledOrder | undefined {
  const order = findOrder(orderId);
  if (!order) return undefined;
  const bill = sql<ProjectedBill>('SELECT id, order_id, split_group_id, tax_breakdown FROM bills WHERE id = ?').get(
    billId ?? null,
  );
  const items = attachEffectiveAddons(linesOnBill(order, listOrderItems(orderId), bill).map(parseItemJson));
  const name = order.table_id && sqlValue<string>('SELECT number FROM tables WHERE id = ?').get(order.table_id);
  return { ...parseRowJson(order), items, ...(name ? { table: { name } } : {}) };
}

/** By bill id, in a fixed number of statements. A bill whose order is missing has no entry. */
export function getOrdersWithItemsForBills(bills: readonly ProjectedBill[]): Map<number, ReportedOrder> {
  const result = new Map<number, ReportedOrder>();
  if (bills.length === 0) return result;
  const orderIds = JSON.stringify([...new Set(bills.map(({ order_id }) => order_id))]);
  const orders = indexBy(sql<OrderRow>(`SELECT * FROM orders WHERE id IN ${JSON_LIST}`).all(orderIds), ({ id }) => id);
  const lines = sql<OrderItemRow>(`SELECT * FROM order_items WHERE order_id IN ${JSON_LIST} ORDER BY +id`).all(
    orderIds,
  );
  const linesByOrder = groupBy(lines, ({ order_id }) => order_id);
  const allocations = readAllocations(bills);
  const factor = getTenantMinorUnitFactor();

  for (const bill of bills) {
    const order = orders.get(bill.order_id);
    if (!order) continue;
    const items = project(order, linesByOrder.get(order.id) ?? [], bill, allocations, factor).map(parseItemJson);
    result.set(bill.id, { ...order, items });
  }
  return result;
}

/** The order's stored lines as this bill holds them, their JSON columns still text. */
export function linesOnBill(order: OrderRow, lines: readonly OrderItemRow[], bill?: ProjectedBill): OrderItemRow[] {
  return project(order, lines, bill, readAllocations(bill ? [bill] : []), getTenantMinorUnitFactor());
}

export function listBillItems(billIds: readonly number[]): BillItemRow[] {
  return sql<BillItemRow>(`SELECT * FROM bill_items WHERE bill_id IN ${JSON_LIST}`).all(JSON.stringify(billIds));
}

/** By line id, the units that each of these checks holds. */
export function readHoldings(checkIds: readonly number[]): Map<number, number[]> {
  return holdingsOf(checkIds, listBillItems(checkIds));
}

function holdingsOf(checkIds: readonly number[], rows: readonly BillItemRow[]): Map<number, number[]> {
  const holdings = new Map<number, number[]>();
  for (const [lineId, held] of groupBy(rows, ({ order_item_id }) => order_item_id)) {
    const units = checkIds.map((id) => held.find(({ bill_id }) => bill_id === id)?.quantity ?? 0);
    holdings.set(lineId, units);
  }
  return holdings;
}

/** By line id: the units on each check of the group, and this bill's index. Empty for a bill outside the group. */
function childAllocationsForBills(checkIds: readonly number[], rows: readonly BillItemRow[], billId: number) {
  const index = checkIds.indexOf(billId);
  const holdings = index < 0 ? [] : [...holdingsOf(checkIds, rows)];
  return new Map(holdings.map(([lineId, weights]) => [lineId, { weights, index }]));
}

function readAllocations(bills: readonly ProjectedBill[]): Allocations {
  const groupIds = bills.flatMap(({ split_group_id }) => split_group_id || []);
  const checks =
    groupIds.length === 0
      ? []
      : sql<Pick<BillRow, 'id' | 'split_group_id'>>(
          `SELECT id, split_group_id FROM bills WHERE split_group_id IN ${JSON_LIST} ORDER BY +id`,
        ).all(JSON.stringify(groupIds));
  return {
    groups: groupBy(checks, ({ split_group_id }) => split_group_id),
    rowsByBill: groupBy(listBillItems([...bills, ...checks].map(({ id }) => id)), ({ bill_id }) => bill_id),
  };
}

function project(
  order: OrderRow,
  lines: readonly OrderItemRow[],
  bill: ProjectedBill | undefined,
  { groups, rowsByBill }: Allocations,
  factor: number,
): OrderItemRow[] {
  if (!bill) return projectOrderItems(order, lines, { units: new Map(), siblings: new Map() }, factor);
  const rowsOf = (billId: number) => rowsByBill.get(billId) ?? [];
  const checkIds = (groups.get(bill.split_group_id) ?? []).map(({ id }) => id);
  const share = {
    units: new Map(rowsOf(bill.id).map(({ order_item_id, quantity }) => [order_item_id, quantity])),
    siblings: childAllocationsForBills(checkIds, checkIds.flatMap(rowsOf), bill.id),
  };
  const projected = projectOrderItems(order, lines, share, factor);
  return applyPersistedChildTaxBreakdowns(projected, lines, bill.tax_breakdown, factor);
}
