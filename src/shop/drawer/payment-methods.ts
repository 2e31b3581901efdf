import { sql } from '../../db/sql.ts';
import type { DayWindow } from '../../rules/business-date.ts';
import type { Major } from '../../rules/money.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { businessDayWindow } from './business-days.ts';
import { holdsLineInWindow } from './cash-indexes.ts';
import { paymentLines } from './payment-lines.ts';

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

/** With a day of slack, for a time that is stored in another form than the window's. */
const PAID_AROUND_WINDOW = "b.paid_at >= datetime(@start, '-1 day') AND b.paid_at < datetime(@end, '+1 day')";

/** Payments less refunds for each method, under its current name, largest first. */
export function paymentMethodBreakdown(options: BreakdownOptions): MethodTakings[] {
  const [start, end] = windowOf(options);
  const orderCondition = options.excludeCancelledOrders ? NOT_CANCELLED : 'TRUE';
  const settlement = options.paidOnly ? 'b.paid_at >= @start' : '(b.paid_at IS NULL OR b.paid_at >= @start)';
  const lineTime = options.keyByPaidAt ? 'bill_time' : 'line_time';
  const refundTime = options.attributeRefundsToBillDate ? 'b.paid_at' : 'r.created_at';
  // Refunds that follow their bills are reached through the bills, so that those of other days are never read.
  const refunds = options.attributeRefundsToBillDate
    ? `bills AS b CROSS JOIN refunds AS r ON r.bill_id = b.id AND ${PAID_AROUND_WINDOW}`
    : 'refunds AS r CROSS JOIN bills AS b ON b.id = r.bill_id';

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

/** Spares a past period the bills that were settled since. The day of slack is for a time stored in another form. */
function candidateBills({ keyByPaidAt, paidOnly }: BreakdownOptions): string {
  if (!keyByPaidAt) return holdsLineInWindow();
  return paidOnly ? "b.paid_at < datetime(@end, '+1 day')" : 'TRUE';
}

function windowOf({ explicitWindow, startDate, endDate }: BreakdownOptions): DayWindow {
  if (explicitWindow) return explicitWindow;
  if (!startDate) throw new Error('paymentMethodBreakdown requires startDate or explicitWindow');
  return businessDayWindow(startDate, endDate || startDate);
}
