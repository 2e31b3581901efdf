/** The shifts of the staff page. Their hours and takings are payroll's own figures. */

import { sql } from '../../../db/sql.ts';
import { groupBy, indexBy, sumOf } from '../../../rules/lists.ts';
import type { Major, Minor } from '../../../rules/money.ts';
import { AUTO_CLOSE_NOTE_PREFIX } from '../../drawer/records.ts';
import { averageCheckCents } from '../../payroll/formulas.ts';
import { type ShiftWork, shiftWorkOpenedIn } from '../../payroll/shift-work.ts';
import { PLACED_IN_WINDOW } from '../live-lines.ts';
import { firstIndexWhere } from '../report-dates.ts';
import type { Handovers } from './handovers.ts';
import type { Issue } from './issues.ts';
import type { StaffView } from './view.ts';

interface Close {
  session_id: number;
  id: number;
  z_number: number;
  variance_cents: Minor;
  period_end: string | null;
  automatic: number | null;
}

export type StaffShift = ReturnType<typeof readShifts>['shifts'][number];

/** Oldest first. Open shifts count up to `asOf`. */
export function readShifts(view: StaffView, handovers: Handovers, asOf: string) {
  const worked = shiftWorkOpenedIn(view.bounds.start, view.bounds.end, asOf).filter((work) =>
    view.includes(work.opened_by),
  );
  const closes = readCloses(view);
  const sellersOf = sellerReader(view, worked, asOf);
  const shifts = worked.map((work) => {
    const { session_id, opened_at, closed_at, is_open, paid_minutes, long_shift, sales_cents, bill_count } = work;
    const close = closes.get(session_id);
    return {
      session_id,
      closure_id: close?.id ?? null,
      z_number: close?.z_number ?? null,
      ...view.person(work.opened_by),
      opened_at,
      closed_at,
      is_open,
      auto_closed: Boolean(close?.automatic),
      paid_minutes,
      long_shift,
      sales_cents,
      bill_count,
      avg_check_cents: averageCheckCents(sales_cents, bill_count),
      // Nobody counted the drawer of a shift that the system closed.
      variance_cents: close && !close.automatic && !is_open ? close.variance_cents : null,
      sellers: sellersOf(work),
      handover_in: handovers.taken.get(session_id) ?? null,
      handover_out: handovers.given.get(session_id) ?? null,
    };
  });
  const issues = shifts.flatMap(({ session_id, z_number, user_id, name, variance_cents, ...shift }): Issue[] => {
    const about = { at: closes.get(session_id)?.period_end ?? shift.opened_at, user_id, name, session_id, z_number };
    if (shift.auto_closed) return [{ kind: 'auto_closed', ...about }];
    const shortage = { ...about, variance_cents };
    return (variance_cents ?? 0) < 0 ? [{ kind: 'cash_short', ...shortage }] : [];
  });
  return { shifts, issues };
}

function readCloses({ bounds }: StaffView): Map<number, Close> {
  const closes = sql<Close>(`
    SELECT s.id AS session_id, c.id, c.z_number, c.variance_cents, c.period_end, c.notes LIKE @automatic AS automatic
    FROM cash_sessions AS s CROSS JOIN cash_closures AS c ON c.id = s.closure_id
    WHERE s.opened_at >= @start AND s.opened_at < @end`).all({ ...bounds, automatic: `${AUTO_CLOSE_NOTE_PREFIX}%` });
  return indexBy(closes, ({ session_id }) => session_id);
}

/** Reads the orders of all the shifts at once, and tells for each shift who rang up what. */
function sellerReader(view: StaffView, worked: readonly ShiftWork[], asOf: string) {
  const endOf = (work: ShiftWork) => work.closed_at ?? asOf;
  const span = { start: worked[0]?.opened_at ?? '', end: worked.map(endOf).sort().at(-1) ?? '' };
  const orders = sql<{ created_at: string; user_id: string | null; total: Major }>(
    `SELECT created_at, user_id, total FROM orders AS o WHERE ${PLACED_IN_WINDOW} ORDER BY created_at, id`,
  ).all(span);
  const firstFrom = (time: string) => firstIndexWhere(orders, ({ created_at }) => created_at >= time);

  return (work: ShiftWork) =>
    [...groupBy(orders.slice(firstFrom(work.opened_at), firstFrom(endOf(work))), ({ user_id }) => user_id)]
      .map(([id, own]) => ({ ...view.person(id), orders: own.length, total: sumOf(own, ({ total }) => total) }))
      .sort((a, b) => b.total - a.total);
}
