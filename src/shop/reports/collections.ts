import { one, sql, sqlValue } from '../../db/sql.ts';
import type { Major, Minor } from '../../rules/money.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import type { Bounds } from './report-dates.ts';

/** The bills `b` that were settled in [`@start`, `@end`), whatever became of them later. */
export const PAID_IN_WINDOW = 'b.paid_at >= @start AND b.paid_at < @end';

/** The refunds `r` that were issued in the window. No index serves it, so a report asks once. */
export const REFUNDED_IN_WINDOW = 'r.created_at >= @start AND r.created_at < @end';

/** `billCondition` is on `b`, and comes from code only. */
export function paidBills(bounds: Bounds, billCondition = 'TRUE'): { billCount: number; paid: Major } {
  return one(
    sql<{ billCount: number; paid: Major }>(
      `SELECT COUNT(*) AS billCount, TOTAL(paid_amount) AS paid FROM bills AS b WHERE ${PAID_IN_WINDOW} AND ${billCondition}`,
    ).get(bounds),
  );
}

/** What came in less what went back in the window, whenever the refunded bills were paid. */
export function netCollections(bounds: Bounds, billCondition = 'TRUE'): { billCount: number; net: Major } {
  const { billCount, paid } = paidBills(bounds, billCondition);
  const refunded = sqlValue<Minor>(`
    SELECT TOTAL(r.amount_cents) FROM refunds AS r LEFT JOIN bills AS b ON b.id = r.bill_id
    WHERE ${REFUNDED_IN_WINDOW} AND ${billCondition}`).get(bounds);
  return { billCount, net: paid - one(refunded) / getTenantMinorUnitFactor() };
}
