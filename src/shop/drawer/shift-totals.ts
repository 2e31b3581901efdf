/** The money of one shift, by ownership and not by settlement. A bill paid across two shifts has a part in each. */
import type { CashSessionRow } from '../../db/rows/cash.ts';
import { one, sql, sqlValue } from '../../db/sql.ts';
import { sumOf } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import type { ExpectedCashBreakdown } from '../../rules/reconcile/facts.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import {
  expectedCashFromAggregates,
  MAX_STAFF_ROWS,
  mergeMethodTotals,
  type StaffSales,
  type Takings,
} from './aggregates.ts';
import { type ListedMovement, listCashDrawerMovementsForSession, sumCashMovements } from './movement-store.ts';
import { IS_CASH_REFUND, IS_DRAWER_CASH, LINE_CENTS } from './payment-lines.ts';
import { OWNS_REFUND, prepareShiftLines, type ShiftSpan, shiftBindings } from './shift-ownership.ts';

/**
 * The float matters only to the expected cash; the takings below need no more than the shift's id
 * and opening time.
 */
type Shift = ShiftSpan & Pick<CashSessionRow, 'opening_float_cents'>;

/** A close passes the movements that it stores, so that the stored list and the expected cash agree. */
export function sessionExpectedCashBreakdown(
  session: Shift,
  end: string,
  movements?: readonly ListedMovement[],
): ExpectedCashBreakdown {
  // A shift without an opening time gets a start equal to its end. That window is empty, so only
  // rows stamped with its id count.
  const shift = shiftBindings(session, end);
  const active = movements ?? listCashDrawerMovementsForSession(session.id, shift.start, end, { includeVoided: false });
  // The cash lines are summed unrounded and rounded once below. With a factor of 100, two lines of
  // 0.105 give 10.5 + 10.5 = 21, where rounding each line would give 22. TOTAL yields 0 and not
  // NULL for a shift without cash lines.
  const sales = sqlValue<number>(
    `WITH ${prepareShiftLines()} SELECT TOTAL(amount * @factor) FROM shift_lines WHERE ${IS_DRAWER_CASH}`,
  ).get({ ...shift, factor: getTenantMinorUnitFactor() });
  const refunds = sqlValue<Minor>(
    `SELECT TOTAL(amount_cents) FROM refunds WHERE ${OWNS_REFUND} AND ${IS_CASH_REFUND}`,
  ).get(shift);

  const flows = {
    ...sumCashMovements(active, true),
    openingFloatCents: session.opening_float_cents,
    cashSalesCents: Math.round(one(sales)),
    cashRefundsByCreatedAtCents: one(refunds),
  };
  return {
    opening_float_cents: flows.openingFloatCents,
    cash_sales_cents: flows.cashSalesCents,
    cash_refunds_cents: flows.cashRefundsByCreatedAtCents,
    pay_in_cents: flows.payInCents,
    pay_out_cents: flows.payOutCents,
    safe_drop_cents: flows.safeDropCents,
    expected_cash_cents: expectedCashFromAggregates(flows),
  };
}

/**
 * Runs the whole breakdown, so this figure cannot differ from the one shown beside its parts.
 */
export function sessionExpectedCash(session: Shift, end: string, movements?: readonly ListedMovement[]): Minor {
  return sessionExpectedCashBreakdown(session, end, movements).expected_cash_cents;
}

/**
 * Unlike a day's totals, these are rounded line by line and grouped by the method as stored. A refund does not add to a
 * method's count.
 */
export function sessionFinancialTotals(session: ShiftSpan, end: string): Takings {
  const shift = { ...shiftBindings(session, end), factor: getTenantMinorUnitFactor() };
  // Both statements below start from the same lines. Passing the id lets a reader process use the
  // bill list it was given instead of building the index.
  const withLines = `WITH ${prepareShiftLines(session.id)}`;
  // A line without an amount becomes 0 cents instead of NULL. It adds no money, but its bill and
  // its method still count it.
  const payments = sql<{ bill_id: number; method: string; cents: Minor }>(
    `${withLines} SELECT bill_id, method, COALESCE(${LINE_CENTS}, 0) AS cents FROM shift_lines`,
  ).all(shift);
  const refunds = sql<{ method: string; cents: Minor }>(
    `SELECT method, amount_cents AS cents FROM refunds WHERE ${OWNS_REFUND}`,
  ).all(shift);
  // Revenue goes to the user of the order, before refunds. The joins drop lines whose order or
  // user is not found, and the list is capped, so these rows can add up to less than the gross.
  const staffSales = sql<StaffSales>(
    `${withLines}
     SELECT u.id AS user_id, u.name, u.role, TOTAL(${LINE_CENTS}) AS revenue_cents, COUNT(DISTINCT bill_id) AS orderCount
     FROM shift_lines CROSS JOIN orders AS o ON o.id = shift_lines.order_id CROSS JOIN users AS u ON u.id = o.user_id
     GROUP BY u.id ORDER BY revenue_cents DESC, u.id LIMIT ${MAX_STAFF_ROWS}`,
  ).all(shift);

  const grossCollectedCents = sumOf(payments, ({ cents }) => cents);
  const refundedCents = sumOf(refunds, ({ cents }) => cents);
  // A bill split over two lines counts once here but adds one to the count of each line's method.
  // A card line of 1000 and a card refund of 300 enter the merge as 1000 with count 1 and -300
  // with count 0, which leaves 700 net.
  return {
    billCount: new Set(payments.map(({ bill_id }) => bill_id)).size,
    refundCount: refunds.length,
    grossCollectedCents,
    refundedCents,
    netCollectedCents: grossCollectedCents - refundedCents,
    paymentMethods: mergeMethodTotals([
      ...payments.map(({ method, cents }) => ({ method, count: 1, total_cents: cents })),
      ...refunds.map(({ method, cents }) => ({ method, count: 0, total_cents: -cents })),
    ]),
    staffSales,
  };
}
