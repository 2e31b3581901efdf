/** The sums behind the remote reports, in major units. Days and hours are UTC ones, not the store's business days. */

import { one, sql } from '../../../db/sql.ts';
import { boundsOfRange, type ReportRange } from '../../../rules/cloud/report-range.ts';
import type { Major } from '../../../rules/money.ts';
import { BILLS_AROUND_WINDOW, paymentLines } from '../../../shop/drawer/payment-lines.ts';
import { PAID_IN_WINDOW } from '../../../shop/drawer/settled-bills.ts';
import { settledLinesOf } from '../../../shop/reports/settled-lines.ts';
import { getTenantMinorUnitFactor } from '../../../shop/settings/regional.ts';

const REFUNDS_IN_RANGE = `SELECT method, created_at AS time, -CAST(amount_cents AS REAL) / @factor AS amount
  FROM refunds WHERE created_at >= @start AND created_at < @end`;

/** The bills whose lines count as sold. */
const SOLD_ON = {
  paid: PAID_IN_WINDOW,
  paidOrOpen: `(${PAID_IN_WINDOW}) OR (b.paid_at IS NULL AND b.created_at >= @start AND b.created_at < @end)`,
};

interface BillTotals {
  bill_count: number;
  gross_sales: Major;
  subtotal: Major;
  tax_amount: Major;
  discount_amount: Major;
  /** Less the refunds made in the range, whenever their bills were paid. */
  paid_amount: Major;
}

interface SoldItem {
  product_id: string;
  product_name: string;
  quantity: number;
  total: Major;
  price: Major;
}

const bindings = (range: ReportRange) => ({ ...boundsOfRange(range), factor: getTenantMinorUnitFactor() });

export function billTotals(range: ReportRange): BillTotals {
  const totals = sql<BillTotals>(
    `SELECT COUNT(*) AS bill_count, TOTAL(total) AS gross_sales, TOTAL(subtotal) AS subtotal,
       TOTAL(tax_amount) AS tax_amount, TOTAL(discount_amount) AS discount_amount,
       TOTAL(paid_amount) + (SELECT TOTAL(amount) FROM (${REFUNDS_IN_RANGE})) AS paid_amount
     FROM bills AS b WHERE ${PAID_IN_WINDOW}`,
  );
  return one(totals.get(bindings(range)));
}

/** Payments less refunds, for each date or each hour of the day in which there were any. */
export function takingsBy(period: 'date' | 'hour', range: ReportRange) {
  return sql<{ period: string; total: Major; bill_count: number }>(
    `SELECT strftime(@format, time) AS period, TOTAL(amount) AS total, SUM(bills) AS bill_count
     FROM (SELECT b.paid_at AS time, b.paid_amount AS amount, 1 AS bills FROM bills AS b WHERE ${PAID_IN_WINDOW}
           UNION ALL SELECT time, amount, 0 FROM (${REFUNDS_IN_RANGE}))
     GROUP BY period ORDER BY period`,
  ).all({ ...bindings(range), format: period === 'date' ? '%Y-%m-%d' : '%H:00' });
}

/** The best-selling products by revenue. A guest check counts only its share of a line. */
export function soldItems(range: ReportRange, limit: number, bills: keyof typeof SOLD_ON = 'paid'): SoldItem[] {
  return sql<SoldItem>(
    `WITH ${settledLinesOf(SOLD_ON[bills])}
     SELECT s.product_id, s.product_name, TOTAL(s.quantity) AS quantity, AVG(i.unit_price) AS price,
       TOTAL(IIF(s.share = 1, i.total, 1.0 * i.total * s.quantity / i.quantity)) AS total
     FROM settled_lines AS s CROSS JOIN order_items AS i ON i.id = s.order_item_id
     GROUP BY s.product_id, s.product_name ORDER BY total DESC, s.product_name LIMIT @limit`,
  ).all({ ...boundsOfRange(range), limit });
}

/** Payments and refunds by method, the largest amount first. A custom method goes by its present name. */
export function paymentBreakdown(range: ReportRange) {
  return sql<{ method: string | null; count: number; amount: Major }>(
    `WITH ${paymentLines(BILLS_AROUND_WINDOW)}
     SELECT CAST(NULLIF(method, '') AS TEXT) AS method, COUNT(*) AS count, TOTAL(amount) AS amount
     FROM (SELECT COALESCE(m.name, json_extract(l.entry, '$.method')) AS method, l.amount
           FROM payment_lines AS l LEFT JOIN payment_methods AS m ON m.id = l.payment_method_id
           WHERE l.line_time >= @start AND l.line_time < @end
           UNION ALL SELECT method, amount FROM (${REFUNDS_IN_RANGE}))
     GROUP BY 1 ORDER BY 3 DESC, 1`,
  ).all(bindings(range));
}
