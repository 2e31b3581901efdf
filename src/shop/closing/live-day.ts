/** The current figures of a business day, calculated in the same way as its close will calculate them. */
import type { CashClosureRow } from '../../db/rows/cash.ts';
import { sql } from '../../db/sql.ts';
import { toMajor } from '../../rules/money.ts';
import { computeDayAggregates, expectedCashFromAggregates, type Takings } from '../drawer/aggregates.ts';
import { businessDayWindow } from '../drawer/business-days.ts';
import { openSessionBlockingDayClose } from '../drawer/close-guards.ts';
import { activeOpeningFloatCents } from '../drawer/movement-store.ts';
import { liveDayProfit } from '../reports/day-profit.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { findDayClosure } from './closure-store.ts';

/** Fields ending in `Cents` are minor units, the other amounts major ones. */
export function xReport(businessDate: string, withProfit: boolean) {
  const factor = getTenantMinorUnitFactor();
  const [periodStart, periodEnd] = businessDayWindow(businessDate);
  const day = computeDayAggregates(businessDate);
  // Serves for alreadyClosed and zNumber below; the figures stay live even when the day has been
  // closed.
  const closure = findDayClosure(businessDate);
  // The nearest earlier day close, which need not be yesterday's: with the 3rd and 5th closed, a
  // report for the 6th finds the 5th, and one for the 5th finds the 3rd. The strict comparison
  // leaves out the day's own close, and the scope leaves out shift closes.
  const prior = sql<Pick<CashClosureRow, 'business_date' | 'counted_cash_cents'>>(
    `SELECT business_date, counted_cash_cents FROM cash_closures
     WHERE scope = 'day' AND business_date < ? ORDER BY business_date DESC LIMIT 1`,
  ).get(businessDate);

  // openingFloatCents is looked up separately and is not taken from day. A counted cash of 0
  // survives the ?? fallback, so null stands for no earlier close. zNumber is undefined until the
  // day is closed.
  return {
    businessDate,
    periodStart,
    periodEnd,
    grossCollected: toMajor(day.grossCollectedCents, factor),
    refunded: toMajor(day.refundedCents, factor),
    netCollected: toMajor(day.netCollectedCents, factor),
    billCount: day.billCount,
    refundCount: day.refundCount,
    ...listsInMajorUnits(day, factor),
    taxComponents: day.taxComponents,
    openingFloatCents: activeOpeningFloatCents(businessDate),
    payInCents: day.payInCents,
    payOutCents: day.payOutCents,
    safeDropCents: day.safeDropCents,
    cashMovements: day.cashMovements,
    dayProfit: withProfit ? liveDayProfit(businessDate, day.netCollectedCents) : null,
    // Unlike the Z report, this leaves the float out: the till adds the one that is typed into the close form.
    expectedCashCents: expectedCashFromAggregates({ ...day, openingFloatCents: 0 }),
    priorClosedCashCents: prior?.counted_cash_cents ?? null,
    priorBusinessDate: prior?.business_date ?? null,
    alreadyClosed: closure !== undefined,
    zNumber: closure?.z_number,
    blockingOpenShift: blockingOpenShift(businessDate),
  };
}

/**
 * Shared with the exports, where the lists may come from a stored closure, so an entry needs the
 * same fields there. Counts are copied as they are, and user_id is kept although the export tables
 * don't show it.
 */
export function listsInMajorUnits(lists: Pick<Takings, 'paymentMethods' | 'staffSales'>, factor: number) {
  return {
    paymentMethods: lists.paymentMethods.map(({ method, count, total_cents }) => ({
      method,
      count,
      total: toMajor(total_cents, factor),
    })),
    staffSales: lists.staffSales.map(({ user_id, name, role, revenue_cents, orderCount }) => ({
      user_id,
      name,
      role,
      revenue: toMajor(revenue_cents, factor),
      orderCount,
    })),
  };
}

export function blockingOpenShift(businessDate: string) {
  const shift = openSessionBlockingDayClose(businessDate);
  // Passes on three fields of the session row, and null rather than undefined, so the key remains
  // when the report is turned into JSON.
  return shift ? { id: shift.id, opened_by_name: shift.opened_by_name, opened_at: shift.opened_at } : null;
}
