/** Takings by settlement: a bill counts in the window of its `paid_at`, whatever became of it later. */
import type { BillRow } from '../../db/rows/billing.ts';
import { one, sql } from '../../db/sql.ts';
import type { Major, Minor } from '../../rules/money.ts';

interface Window {
  readonly start: string;
  readonly end: string;
}

/** The bills `b` that were settled in [`@start`, `@end`). */
export const PAID_IN_WINDOW = 'b.paid_at >= @start AND b.paid_at < @end';

/** Refunds `r` reached through their bills `b`, so that those of other bills are never read. */
export const REFUNDS_OF_BILLS = 'bills AS b CROSS JOIN refunds AS r ON r.bill_id = b.id';

export function listPaidBills(window: Window): BillRow[] {
  return sql<BillRow>(`SELECT * FROM bills AS b WHERE ${PAID_IN_WINDOW} ORDER BY paid_at, id`).all(window);
}

/** `billCondition` is on `b`, and comes from code only. */
export function sumPaidBills(window: Window, billCondition = 'TRUE') {
  return one(
    sql<{ billCount: number; paid: Major }>(`
      SELECT COUNT(*) AS billCount, TOTAL(paid_amount) AS paid FROM bills AS b
      WHERE ${PAID_IN_WINDOW} AND ${billCondition}`).get(window),
  );
}

/** Includes every refund of those bills, whenever it was issued. */
export function sumRefundsOfPaidBills(window: Window) {
  return one(
    sql<{ refundCount: number; refundedCents: Minor }>(`
      SELECT COUNT(*) AS refundCount, TOTAL(r.amount_cents) AS refundedCents FROM ${REFUNDS_OF_BILLS}
      WHERE ${PAID_IN_WINDOW}`).get(window),
  );
}
