/** The owner's staff page: who worked, what they took, and what is worth a look. */

import { sql, sqlValue } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import type { Fields } from '../../../rules/fields.ts';
import { compareTexts, groupBy, indexBy, sumOf } from '../../../rules/lists.ts';
import { type Major, roundMajor } from '../../../rules/money.ts';
import { averageCheckCents } from '../../payroll/formulas.ts';
import { PLACED_IN_WINDOW } from '../live-lines.ts';
import { readDays } from './days.ts';
import { readHandovers } from './handovers.ts';
import { type Issue, orderDiscounts, saleIssues } from './issues.ts';
import { readShifts, type StaffShift } from './shifts.ts';
import { type Person, readStaffView, type StaffView } from './view.ts';

const MAX_ISSUES = 300;
const MAX_DISCOUNTS = 100;

export function staffAnalytics(query: Fields) {
  const view = readStaffView(query);
  const handovers = readHandovers(view);
  const { shifts, issues: drawerIssues } = readShifts(view, handovers, now());
  const issues = [...drawerIssues, ...handovers.issues, ...saleIssues(view)].sort(newestFirst);
  const discounts = orderDiscounts(view);
  const staff = staffEntries(view, shifts, issues);
  const days = readDays(view);
  const sales_cents = sumOf(days, (day) => day.sales_cents);
  const bill_count = sumOf(days, (day) => day.bills);
  const discounted = sumOf(discounts, ({ amount }) => amount);

  return {
    from: view.range.startDate,
    to: view.range.endDate,
    team: team(view),
    totals: {
      sales_cents,
      bill_count,
      avg_check_cents: averageCheckCents(sales_cents, bill_count),
      shifts: shifts.length,
      paid_minutes: sumOf(shifts, (shift) => shift.paid_minutes),
      cash_short_cents: sumOf(staff, (member) => member.cash_short_cents),
      cash_over_cents: sumOf(staff, (member) => member.cash_over_cents),
      issues: issues.length,
      discount_count: discounts.length,
      discount_total: roundMajor(discounted, 100),
      missing_days: days.filter((day) => !day.has_data && !day.partial).length,
      range_start: view.bounds.start,
      first_shift_at: sqlValue<string | null>('SELECT MIN(opened_at) FROM cash_sessions').get() ?? null,
    },
    shifts: shifts.toReversed(),
    staff,
    days,
    issues: issues.slice(0, MAX_ISSUES),
    issues_truncated: issues.length > MAX_ISSUES,
    discounts: discounts.slice(0, MAX_DISCOUNTS),
    discounts_truncated: discounts.length > MAX_DISCOUNTS,
  };
}

const newestFirst = (a: Issue, b: Issue) => compareTexts(b.at, a.at);
const byName = (a: Person, b: Person) => (a.name ?? '').localeCompare(b.name ?? '');

/** Everyone who worked, whatever the filter: the person to look at is chosen from this list. */
function team({ bounds, person }: StaffView): Person[] {
  const ids = sqlValue<string | null>(`
    SELECT opened_by FROM cash_sessions WHERE opened_at >= @start AND opened_at < @end
    UNION SELECT +user_id FROM orders WHERE created_at >= @start AND created_at < @end`).all(bounds);
  return ids.filter(Boolean).map(person).sort(byName);
}

function staffEntries(view: StaffView, shifts: readonly StaffShift[], issues: readonly Issue[]) {
  const rungUp = sql<{ user_id: string | null; orders: number; total: Major }>(`
    SELECT user_id, COUNT(*) AS orders, TOTAL(total) AS total FROM orders AS o
    WHERE ${PLACED_IN_WINDOW} GROUP BY +user_id`).all(view.bounds);
  const rungUpBy = indexBy(rungUp, ({ user_id }) => user_id);
  const shiftsBy = groupBy(shifts, ({ user_id }) => user_id);
  const involved = issues.flatMap(({ user_id, taker_id }) => [...new Set([user_id, taker_id ?? null])]);
  const issuesBy = groupBy(involved, (id) => id);

  return [...new Set([...shiftsBy.keys(), ...rungUpBy.keys(), ...issuesBy.keys()])]
    .filter((id) => id && view.includes(id))
    .map((id) => {
      const own = shiftsBy.get(id) ?? [];
      const sales_cents = sumOf(own, (shift) => shift.sales_cents);
      const bill_count = sumOf(own, (shift) => shift.bill_count);
      return {
        ...view.person(id),
        shifts: own.length,
        paid_minutes: sumOf(own, (shift) => shift.paid_minutes),
        sales_cents,
        bill_count,
        avg_check_cents: averageCheckCents(sales_cents, bill_count),
        cash_short_cents: sumOf(own, (shift) => Math.max(-(shift.variance_cents ?? 0), 0)),
        cash_over_cents: sumOf(own, (shift) => Math.max(shift.variance_cents ?? 0, 0)),
        rang_orders: rungUpBy.get(id)?.orders ?? 0,
        rang_total: rungUpBy.get(id)?.total ?? 0,
        issues: issuesBy.get(id)?.length ?? 0,
      };
    })
    .sort((a, b) => b.sales_cents - a.sales_cents || byName(a, b));
}
