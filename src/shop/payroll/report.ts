/*
 * Answers a payroll query for a range of business days. The dates are settled first, then pay is
 * computed from the shifts in that window and set beside the payouts of the same dates. One `asOf`
 * moment serves both the pay of a running shift and the search for a forgotten one, so the two
 * agree. The totals add up the employees alone, so unrated staff show in their own list and not in
 * the sums.
 */
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { now } from '../../db/timestamps.ts';
import { daysBetween, isValidBusinessDate } from '../../rules/business-date.ts';
import type { Fields } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { refuse } from '../../rules/refusal.ts';
import { businessDayWindow, sessionBusinessDate } from '../drawer/business-days.ts';
import { listPayoutsWithin } from './payouts.ts';
import { computePayroll } from './payroll.ts';
import { findStaleOpenShift } from './shift-work.ts';

/** The most days between the start and end dates. Both are included, so the longest range is one day more. */
const MAX_RANGE_DAYS = 93;

/** Pay earned and paid over a range of business days; today's where a date is not given. */
export function payrollReport(query: Fields) {
  const today = currentBusinessDate();
  const { start_date, end_date } = readRange(query, today);
  const asOf = now();
  const { employees, unrated } = computePayroll(...businessDayWindow(start_date, end_date), asOf);
  const payouts = listPayoutsWithin(start_date, end_date);
  // Adds up a person's payouts in the range, giving 0 when there are none.
  const paidTo = (userId: string) => sumOf(payouts, (payout) => (payout.user_id === userId ? payout.amount_cents : 0));
  const stale = findStaleOpenShift(asOf);
  return {
    start_date,
    end_date,
    today,
    payouts,
    employees: employees.map((employee) => ({ ...employee, paid_cents: paidTo(employee.user_id) })),
    unrated,
    totals: {
      shift_count: sumOf(employees, (employee) => employee.shift_count),
      paid_minutes: sumOf(employees, (employee) => employee.paid_minutes),
      total_cents: sumOf(employees, (employee) => employee.total_cents),
    },
    stale_open_shift: stale && { ...stale, business_date: sessionBusinessDate(stale) },
  };
}

function readRange(query: Fields, today: string) {
  // The defaults replace missing dates only; null or an empty text goes on to the format check. A
  // past start_date alone runs up to today, while a past end_date alone is refused, since the
  // start is then today.
  const { start_date = today, end_date = today } = query;
  if (!isValidBusinessDate(start_date) || !isValidBusinessDate(end_date)) {
    refuse(400, 'start_date and end_date must be YYYY-MM-DD');
  }
  // Comparing the texts works because YYYY-MM-DD sorts in date order.
  if (start_date > end_date) refuse(400, 'start_date must be on or before end_date');
  if (daysBetween(start_date, end_date) > MAX_RANGE_DAYS) refuse(400, `Range must not exceed ${MAX_RANGE_DAYS} days`);
  return { start_date, end_date };
}
