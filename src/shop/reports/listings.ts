/** What was sold and how. These date a sale by its order's or bill's creation, paid or not. */
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { type Fields, toNumber } from '../../rules/fields.ts';
import { groupBy, sumOf } from '../../rules/lists.ts';
import type { Major } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { aggregateTaxComponents } from '../../rules/tax/components.ts';
import { published, TaxDecimal, taxSum } from '../../rules/tax/decimals.ts';
import { paymentMethodBreakdown } from '../drawer/payment-methods.ts';
import { getShiftWindow, listPriceExceptions, listShiftsOverlapping } from '../orders/price-overrides.ts';
import { getTenantFractionDigits } from '../settings/regional.ts';
import { mapBillsWithOrders } from './bill-batches.ts';
import { LIVE_LINES, PLACED_IN_WINDOW } from './live-lines.ts';
import {
  COST_SUMS,
  type CostSums,
  computePeriodProfitabilitySummary,
  deriveProfitabilityMetrics,
} from './profitability.ts';
import {
  type Bounds,
  boundsOf,
  businessDateReader,
  DateRangeRefusal,
  dayBounds,
  END_OF_TIME,
  lenientRange,
  strictDate,
  strictRange,
  strictRangeDates,
} from './report-dates.ts';

/**
 * Caps what readLimit lets through, so a large limit in the query cannot load that many rows.
 */
const MAX_LISTED = 100;

/**
 * One row per product. The query in topProductReport spells out no total_quantity of its own: the
 * column comes with COST_SUMS, and the ORDER BY there relies on it.
 */
interface ProductSums extends CostSums {
  product_id: string;
  product_name: string;
  total_quantity: number;
  total_revenue: Major;
  order_count: number;
}

export function taxComponentReport(query: Fields) {
  const range = lenientRange(query);
  // CROSS JOIN keeps SQLite from reordering the join, so it walks the bills and looks up the order
  // of each. The bills of a cancelled order drop out.
  const bills = sql<BillRow>(`
    SELECT b.* FROM bills AS b CROSS JOIN orders AS o ON o.id = b.order_id
    WHERE b.created_at >= @start AND b.created_at < @end AND o.status <> 'cancelled'
    ORDER BY b.created_at, b.id`).iterate(boundsOf(range));
  // Filled by the mapping callback, one entry per bill, with a null tax as 0. It is read only
  // after aggregateTaxComponents has had the documents, so it is complete even if the mapping runs
  // on demand, and billCount needs no second query.
  const amounts: Major[] = [];
  const documents = mapBillsWithOrders(bills, (bill, order) => {
    amounts.push(bill.tax_amount ?? 0);
    return { ...bill, items: order?.items };
  });
  const components = aggregateTaxComponents(documents);
  return { ...range, billCount: amounts.length, taxAmount: published(taxSum(amounts)), components };
}

/** With a shift, the rows come from that shift. The dates then only decide which shifts are listed for selection. */
export function priceExceptionReport(query: Fields) {
  const range = lenientRange(query);
  const { start, end } = boundsOf(range);
  // A missing or empty shift_id means that no shift was chosen. Any other value must lead to an
  // existing shift, or the request is refused.
  const shift = (query.shift_id ?? '') === '' ? undefined : requireShift(toNumber(query.shift_id));
  // A shift that is still open has no closing time, so END_OF_TIME stands in as the end of its
  // window.
  const rows = shift
    ? listPriceExceptions(shift.opened_at, shift.closed_at ?? END_OF_TIME)
    : listPriceExceptions(start, end);
  // The difference of a row is per unit, so it is multiplied by the quantity: 1.50 on a quantity
  // of 2 adds 3.00 to totalDifference.
  return {
    ...range,
    shiftId: shift?.id ?? null,
    shifts: listShiftsOverlapping(start, end),
    count: rows.length,
    complimentaryCount: rows.filter((row) => row.billed_unit_price === 0).length,
    totalDifference: published(taxSum(rows.map((row) => new TaxDecimal(row.difference).times(row.quantity)))),
    rows,
  };
}

function requireShift(id: number) {
  // A number that is not an integer skips the lookup and ends in the same 404 as a shift that is
  // not found.
  return (Number.isInteger(id) && getShiftWindow(id)) || refuse(404, 'Shift not found');
}

export function salesReport(query: Fields) {
  const range = lenientRange(query);
  const orders = sql<Pick<OrderRow, 'created_at' | 'type' | 'total'>>(
    `SELECT created_at, type, COALESCE(total, 0) AS total FROM orders AS o WHERE ${PLACED_IN_WINDOW} ORDER BY created_at`,
  ).all(boundsOf(range));
  const dateOf = businessDateReader();
  const byDate = groupBy(orders, ({ created_at }) => dateOf(created_at));
  const totalOf = (group: typeof orders) => sumOf(group, ({ total }) => total);
  // Days and order types count unpaid orders too, while the payment methods are limited to paid
  // ones, so the sums need not agree.
  return {
    ...range,
    dailySales: [...byDate]
      .map(([date, group]) => ({ date, orders: group.length, sales: totalOf(group) }))
      .sort((a, b) => a.date.localeCompare(b.date)),
    byPaymentMethod: paymentMethodBreakdown({ ...range, paidOnly: true, excludeCancelledOrders: true }),
    byOrderType: [...groupBy(orders, ({ type }) => type)].map(([type, group]) => ({
      type,
      count: group.length,
      total: totalOf(group),
    })),
  };
}

export function topProductReport(query: Fields, withProfit: boolean) {
  const bounds = boundsOf(lenientRange(query));
  const digits = getTenantFractionDigits();
  // MAX(product_name) settles on one name when the lines of a product carry several.
  // COUNT(DISTINCT order_id) counts an order once, even if two of its lines hold the product.
  const topProducts = sql<ProductSums>(`
    WITH ${LIVE_LINES}
    SELECT product_id, MAX(product_name) AS product_name, TOTAL(subtotal) AS total_revenue,
      COUNT(DISTINCT order_id) AS order_count, ${COST_SUMS}
    FROM live_lines GROUP BY product_id ORDER BY total_quantity DESC, product_name LIMIT @limit`)
    .all({ ...bounds, limit: readLimit(query.limit, 10) })
    .map((sums) => {
      // Picked field by field because the row also carries the cost sums, which would otherwise be
      // in the reply without withProfit.
      const { product_id, product_name, total_quantity, total_revenue, order_count } = sums;
      const profit = withProfit ? deriveProfitabilityMetrics(sums, digits) : {};
      return { product_id, product_name, total_quantity, total_revenue, order_count, ...profit };
    });
  // The summary is given the window and not the listed products, so the limit does not affect it.
  return withProfit
    ? { topProducts, profitability: computePeriodProfitabilitySummary(bounds, digits) }
    : { topProducts };
}

function readLimit(value: unknown, fallback: number): number {
  const limit = toNumber(value);
  // With a fallback of 10, a limit of 250 becomes 100, 0 becomes 1 and 2.5 gives 10.
  return Number.isInteger(limit) ? Math.min(Math.max(limit, 1), MAX_LISTED) : fallback;
}

/** Orders of any status with their lines as stored. */
export function recentOrders(query: Fields) {
  // Null means no window: the WHERE clause is left out, spreading null adds no parameters, and the
  // newest orders of any date are listed.
  const bounds = readOrderWindow(query);
  const orders = sql<OrderRow & { table_name: string | null; customer_name: string | null }>(`
    SELECT o.*, t.number AS table_name, c.name AS customer_name FROM orders AS o
    LEFT JOIN tables AS t ON t.id = o.table_id LEFT JOIN customers AS c ON c.id = o.customer_id
    ${bounds ? 'WHERE o.created_at >= @start AND o.created_at < @end' : ''}
    ORDER BY o.created_at DESC, o.id DESC LIMIT @limit`).all({ ...bounds, limit: readLimit(query.limit, 20) });
  // One query fetches the lines of all listed orders. Its sort by id within an order carries over
  // to the items.
  const lines = sql<OrderItemRow>(`SELECT * FROM order_items WHERE order_id IN ${JSON_LIST} ORDER BY order_id, id`).all(
    JSON.stringify(orders.map(({ id }) => id)),
  );
  const linesByOrder = groupBy(lines, ({ order_id }) => order_id);
  return orders.map((order) => ({ ...order, items: linesByOrder.get(order.id) ?? [] }));
}

function readOrderWindow(query: Fields): Bounds | null {
  const date = strictDate(query.date, 'date');
  if (date) {
    // A single day excludes a range: even one of the two range dates next to it is refused, so
    // neither silently wins.
    if (!strictRangeDates(query).some(Boolean)) return dayBounds(date);
    throw new DateRangeRefusal('date_and_range_conflict', 'date cannot be combined with start_date or end_date');
  }
  const range = strictRange(query);
  return range && boundsOf(range);
}
