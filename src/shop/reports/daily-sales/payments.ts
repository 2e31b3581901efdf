/*
 * Reads the payments of the sales export, one row for each payment line of a bill. The database
 * picks, names and sorts the lines, and the times are moved to the store's clock only afterwards,
 * so the order follows the stored times.
 */
import { sql } from '../../../db/sql.ts';
import { storeLocalTimestamp } from '../../../db/timestamps.ts';
import type { Major } from '../../../rules/money.ts';
import { paymentLines } from '../../drawer/payment-lines.ts';
import { PAID_IN_WINDOW } from '../../drawer/settled-bills.ts';
import type { Bounds } from '../report-dates.ts';

export interface DailySalesPaymentRow {
  bill_number: string;
  order_number: string;
  /** On the store's clock. */
  payment_time: string;
  /**
   * The configured method's name if the line points to one, otherwise the method text of the line
   * itself.
   */
  method: string;
  /**
   * An amount that is not a number is read as 0, so the row still appears.
   */
  amount: Major;
  /**
   * Empty unless the payment entry holds it as text.
   */
  transaction_id: string;
}

/** Every line of the bills paid in the window, also one taken on an earlier day, so that they add up to the takings. */
export function readPaymentRows(bounds: Bounds, timezone: string): DailySalesPaymentRow[] {
  // A line without a time of its own, or with an empty one, takes the time at which its bill was
  // paid. Lines with equal times are ordered by bill and then by position, which keeps the output
  // stable. The left joins keep a line whose order or configured method is not found.
  return sql<DailySalesPaymentRow>(`
    WITH ${paymentLines(PAID_IN_WINDOW)}
    SELECT COALESCE(bill.bill_number, '') AS bill_number, COALESCE(o.order_number, '') AS order_number,
      CAST(COALESCE(NULLIF(entry ->> '$.timestamp', ''), bill.paid_at) AS TEXT) AS payment_time,
      CAST(COALESCE(configured.name, line.method) AS TEXT) AS method,
      IIF(amount_is_number, amount, 0) AS amount,
      IIF(json_type(entry, '$.transaction_id') = 'text', entry ->> '$.transaction_id', '') AS transaction_id
    FROM payment_lines AS line CROSS JOIN bills AS bill ON bill.id = line.bill_id
    LEFT JOIN orders AS o ON o.id = line.order_id
    LEFT JOIN payment_methods AS configured ON configured.id = line.payment_method_id
    ORDER BY payment_time, line.bill_id, line.position`)
    .all(bounds)
    .map((row) => ({ ...row, payment_time: storeLocalTimestamp(row.payment_time, timezone) }));
}
