/** The dashboard's headline figures, in major units and unrounded. */
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { one, sql, sqlValue } from '../../db/sql.ts';
import type { Fields } from '../../rules/fields.ts';
import { type Major, toMajor } from '../../rules/money.ts';
import { paymentMethodBreakdown } from '../drawer/payment-methods.ts';
import { PAID_IN_WINDOW, REFUNDS_OF_BILLS, sumPaidBills, sumRefundsOfPaidBills } from '../drawer/settled-bills.ts';
import { getTenantFractionDigits, getTenantMinorUnitFactor } from '../settings/regional.ts';
import { netCollections } from './collections.ts';
import { PLACED_IN_WINDOW } from './live-lines.ts';
import { computeSettledProfitabilitySummary } from './profitability.ts';
import { type Bounds, boundsOf, dayBounds, orderedRange, reportDate, strictRangeDates } from './report-dates.ts';
import { averageCurrentOccupancyMinutes, averageTableTurnMinutes } from './table-use.ts';

/**
 * Limits the list only. The refund count and sum come from a separate query and cover the whole
 * period.
 */
const MAX_LISTED_REFUNDS = 50;

/**
 * Needs the bills table under the alias `b`. A bill without an order finds no row here and is left
 * out, just like the bill of a cancelled order.
 */
const ORDER_STANDS = "EXISTS (SELECT 1 FROM orders WHERE orders.id = b.order_id AND orders.status <> 'cancelled')";

/**
 * The result of one count-and-sum query. An empty window gives 0 for both, because `TOTAL` does
 * not return null as `SUM` does.
 */
interface Tally {
  count: number;
  total: Major;
}

interface ListedRefund {
  id: number;
  amount: Major;
  method: string;
  reason: string | null;
  created_at: string;
  bill_number: string;
  paid_at: string;
  order_number: string | null;
  approved_by_name: string;
}

/**
 * Today's figures for the live view. Sales and table turns are read for the bounds of the current
 * business day, while running orders and occupied tables are the state at this moment, whichever
 * day they began.
 */
export function dailyStats() {
  const today = currentBusinessDate();
  const bounds = dayBounds(today);
  // "+" stops SQLite from using the index on `release_status`, which is the same for nearly every order.
  const running = sqlValue<string>(
    "SELECT status FROM orders WHERE status IN ('pending', 'preparing') AND +release_status = 'released'",
  ).all();
  // The statuses are fetched once and counted here, so `pendingOrders` is part of `runningOrders`:
  // with two pending and three preparing, the figures are 2 and 5.
  return {
    sales: netCollections(bounds).net,
    runningOrders: running.length,
    pendingOrders: running.filter((status) => status === 'pending').length,
    tablesOccupied: one(sqlValue<number>("SELECT COUNT(*) FROM tables WHERE status = 'occupied'").get()),
    avgTableTurnMinutes: averageTableTurnMinutes(bounds),
    avgCurrentOccupancyMinutes: averageCurrentOccupancyMinutes(),
    paymentMethods: paymentMethodBreakdown({ startDate: today }),
  };
}

/** Cancelled orders and their bills are left out of all but `ordersByStatus`. */
export function daySummary(query: Fields) {
  const date = reportDate(query.date, currentBusinessDate());
  const bounds = dayBounds(date);
  const tally = (rows: string) =>
    one(sql<Tally>(`SELECT COUNT(*) AS count, TOTAL(total) AS total FROM ${rows}`).get(bounds));
  // The end is excluded, so a row created exactly when the next day starts belongs to that day
  // alone. The column has no table alias, so the same text serves bills, customers and orders.
  const created = 'created_at >= @start AND created_at < @end';
  // The same condition on the order is applied to the billed and the collected sums, which keeps
  // the two comparable. The count by status uses the creation time alone and therefore still shows
  // cancelled orders.
  return {
    date,
    orders: tally(`orders AS o WHERE ${PLACED_IN_WINDOW}`),
    bills: {
      ...tally(`bills AS b WHERE ${created} AND ${ORDER_STANDS}`),
      collected: netCollections(bounds, ORDER_STANDS).net,
    },
    customers: { new: one(sqlValue<number>(`SELECT COUNT(*) FROM customers WHERE ${created}`).get(bounds)) },
    ordersByStatus: sql<{ status: string; count: number }>(
      `SELECT status, COUNT(*) AS count FROM orders WHERE ${created} GROUP BY +status`,
    ).all(bounds),
    paymentMethods: paymentMethodBreakdown({ startDate: date, excludeCancelledOrders: true }),
  };
}

/** Here a refund follows its bill: it lowers the period in which the bill was paid. */
export function financialSummary(query: Fields) {
  const today = currentBusinessDate();
  // The defaults are taken from left to right: without dates both ends are today, and a start
  // alone makes a period of that one day.
  const [start = today, end = start] = strictRangeDates(query);
  const range = orderedRange(start, end);
  const bounds = boundsOf(range);
  const factor = getTenantMinorUnitFactor();

  const { billCount, paid } = sumPaidBills(bounds);
  const { refundCount, refundedCents } = sumRefundsOfPaidBills(bounds);
  // Refunds are summed in minor units and takings in major units, so they are converted before
  // being subtracted.
  const refunded = toMajor(refundedCents, factor);
  // The average is taken after refunds: 1000 paid and 100 refunded over 4 bills gives 225. Without
  // bills it is 0, which avoids a division by zero.
  return {
    ...range,
    grossCollected: paid,
    refunded,
    netCollected: paid - refunded,
    billCount,
    refundCount,
    averageOrderValue: billCount > 0 ? (paid - refunded) / billCount : 0,
    paymentMethods: paymentMethodBreakdown({ ...range, paidOnly: true, attributeRefundsToBillDate: true }),
    refunds: latestRefunds(bounds, factor),
    profitability: computeSettledProfitabilitySummary(bounds, getTenantFractionDigits()),
  };
}

/**
 * Newest refunds first, with the id deciding between equal times. The window applies to the bill's
 * payment, so a refund made later is listed with the period of its bill. The cast to REAL keeps
 * the fraction: 1250 with a factor of 100 becomes 12.5. If no approver is found, the name of the
 * user who entered the refund is shown.
 */
function latestRefunds(bounds: Bounds, factor: number): ListedRefund[] {
  return sql<ListedRefund>(`
    SELECT r.id, CAST(r.amount_cents AS REAL) / @factor AS amount, r.method, r.reason, r.created_at, b.bill_number,
      b.paid_at, o.order_number, COALESCE(approver.name, creator.name, 'Unknown') AS approved_by_name
    FROM ${REFUNDS_OF_BILLS}
    LEFT JOIN orders AS o ON o.id = b.order_id
    LEFT JOIN users AS approver ON approver.id = r.approved_by
    LEFT JOIN users AS creator ON creator.id = r.created_by
    WHERE ${PAID_IN_WINDOW} ORDER BY r.created_at DESC, r.id DESC LIMIT ${MAX_LISTED_REFUNDS}`).all({
    ...bounds,
    factor,
  });
}
