import { sql } from '../../db/sql.ts';
import type { DayWindow } from '../../rules/business-date.ts';
import type { Major } from '../../rules/money.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { businessDayWindow } from './business-days.ts';
import { prepareBillsInWindow, prepareRefundsInWindow } from './cash-indexes.ts';
import { paymentLines } from './payment-lines.ts';
import { REFUNDS_OF_BILLS } from './settled-bills.ts';

export interface BreakdownOptions {
  /** The first and the last business date, unless `explicitWindow` is given. */
  readonly startDate?: string;
  readonly endDate?: string;
  readonly explicitWindow?: DayWindow;
  /** Only the lines of settled bills. */
  readonly paidOnly?: boolean;
  readonly excludeCancelledOrders?: boolean;
  /** Dates a refund by its bill's settlement and not by its own time. */
  readonly attributeRefundsToBillDate?: boolean;
  /** Dates a payment line by its bill's settlement and not by its own time. */
  readonly keyByPaidAt?: boolean;
}

export interface MethodTakings {
  method: string;
  /** Payment lines and refunds together. */
  count: number;
  total: Major;
}

const NOT_CANCELLED = "NOT EXISTS (SELECT 1 FROM orders WHERE orders.id = b.order_id AND orders.status = 'cancelled')";

// One extra day allows for a time that is stored in a different format from the window's bounds.
const DAY_BEFORE = "datetime(@start, '-1 day')";
const DAY_AFTER = "datetime(@end, '+1 day')";

/** Payments less refunds for each method, under its current name, largest first. */
export function paymentMethodBreakdown(options: BreakdownOptions): MethodTakings[] {
  const [start, end] = windowOf(options);
  const orderCondition = options.excludeCancelledOrders ? NOT_CANCELLED : 'TRUE';
  const settlement = options.paidOnly ? 'b.paid_at >= @start' : '(b.paid_at IS NULL OR b.paid_at >= @start)';
  const lineTime = options.keyByPaidAt ? 'bill_time' : 'line_time';
  const refundTime = options.attributeRefundsToBillDate ? 'b.paid_at' : 'r.created_at';
  const refunds = options.attributeRefundsToBillDate
    ? `${REFUNDS_OF_BILLS} AND b.paid_at >= ${DAY_BEFORE} AND b.paid_at < ${DAY_AFTER}`
    : `refunds AS r CROSS JOIN bills AS b ON b.id = r.bill_id AND ${prepareRefundsInWindow(DAY_BEFORE, DAY_AFTER)}`;

  return sql<MethodTakings>(
    `WITH ${paymentLines(`+b.created_at < @end AND ${settlement} AND ${candidateBills(options)} AND ${orderCondition}`)},
     takings (method, payment_method_id, amount, time) AS (
       SELECT method, payment_method_id, IIF(amount_is_number, amount, 0), ${lineTime} FROM payment_lines
       UNION ALL
       SELECT r.method, NULL, -CAST(r.amount_cents AS REAL) / @factor, datetime(${refundTime})
       FROM ${refunds} WHERE ${orderCondition})
     SELECT COALESCE(configured.name, takings.method) AS method, COUNT(*) AS count, TOTAL(takings.amount) AS total
     FROM takings LEFT JOIN payment_methods AS configured ON configured.id = takings.payment_method_id
     WHERE takings.time >= @start AND takings.time < @end
     GROUP BY 1 ORDER BY total DESC, 1`,
  ).all({ start, end, factor: getTenantMinorUnitFactor() });
}

/** Narrows the bills to read, so that a report on a past period skips later bills. */
function candidateBills({ keyByPaidAt, paidOnly }: BreakdownOptions): string {
  if (!keyByPaidAt) return prepareBillsInWindow();
  return paidOnly ? `b.paid_at < ${DAY_AFTER}` : 'TRUE';
}

function windowOf({ explicitWindow, startDate, endDate }: BreakdownOptions): DayWindow {
  if (explicitWindow) return explicitWindow;
  if (!startDate) throw new Error('paymentMethodBreakdown requires startDate or explicitWindow');
  return businessDayWindow(startDate, endDate || startDate);
}
