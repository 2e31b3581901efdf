/** One shift as the day's reconciliation sees it: what it should have handed in, and how its drawer was taken over. */
import type { CashClosureRow, CashSessionRow } from '../../db/rows/cash.ts';
import { one, sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Minor } from '../../rules/money.ts';
import { centsOf, type DayShiftFacts, ofKind } from '../../rules/reconcile/facts.ts';
import { IS_CASH_REFUND } from '../drawer/payment-lines.ts';
import { NO_CASH_SESSION_ID } from '../drawer/records.ts';
import { sessionExpectedCashBreakdown } from '../drawer/shift-totals.ts';
import { checksOutsideShifts } from './checks.ts';
import { findClosure } from './closure-store.ts';
import {
  CLOSED_SHIFTS,
  type ClosedShift,
  DRAWER_COUNTED_SQL,
  drawerLeftAtClose,
  isClosedBySystem,
} from './handover.ts';

type Shift = CashSessionRow & { drawer_counted: number };
type Outcome = Pick<DayShiftFacts, 'state' | 'should_cents' | 'handed_cents' | 'variance_cents'>;

/** The shifts that can have taken a payment of the window, by opening time. */
export function shiftsAround(start: string, end: string): Shift[] {
  return sql<Shift>(
    `SELECT s.*, ${DRAWER_COUNTED_SQL} AS drawer_counted FROM cash_sessions AS s
     WHERE s.opened_at < ? AND (s.closed_at IS NULL OR s.closed_at >= datetime(?, '-1 day'))
     ORDER BY s.opened_at, s.id`,
  ).all(end, start);
}

export function dayShift(shift: Shift): DayShiftFacts {
  const closure = shift.closure_id === null ? undefined : findClosure(shift.closure_id);
  const previous = sql<ClosedShift>(
    `${CLOSED_SHIFTS} AND s.id != ? AND s.opened_at < ? ORDER BY s.opened_at DESC, s.id DESC LIMIT 1`,
  ).get(shift.id, shift.opened_at);
  return {
    opening_cents: shift.opening_float_cents,
    drawer_gap_cents: previous ? drawerGap(previous, shift) : null,
    previous_cashier: previous?.cashier_name || null,
    session_id: shift.id,
    closure_id: closure?.id ?? null,
    z_number: closure?.z_number ?? null,
    cashier_name: shift.opened_by_name,
    opened_at: shift.opened_at,
    closed_at: shift.closed_at,
    ...outcomeOf(shift, closure),
  };
}

function drawerGap(previous: ClosedShift, shift: Shift): Minor | null {
  const left = drawerLeftAtClose(previous);
  if (left === null || !previous.closed_at || !shift.drawer_counted) return null;
  return shift.opening_float_cents - left - looseCashBetween(previous.closed_at, shift.opened_at);
}

/** How the drawer changed in [from, to) through cash that no shift owned. */
function looseCashBetween(from: string, to: string): Minor {
  const loose = `cash_session_id = ${NO_CASH_SESSION_ID} AND created_at >= ? AND created_at < ?`;
  const moved = sqlValue<Minor>(
    `SELECT TOTAL(IIF(movement_type = 'pay_in', amount_cents, -amount_cents)) FROM cash_drawer_movements
     WHERE ${loose} AND voided_at IS NULL AND movement_type IN ('pay_in', 'pay_out', 'safe_drop')`,
  ).get(from, to);
  const refunded = sqlValue<Minor>(`SELECT TOTAL(amount_cents) FROM refunds WHERE ${loose} AND ${IS_CASH_REFUND}`).get(
    from,
    to,
  );
  return one(moved) + centsOf(ofKind(checksOutsideShifts(from, to), 'cash')) - one(refunded);
}

function outcomeOf(shift: Shift, closure: CashClosureRow | undefined): Outcome {
  const uncounted = { handed_cents: null, variance_cents: null };
  if (shift.status !== 'closed') {
    const live = sessionExpectedCashBreakdown(shift, now());
    return { state: 'open', should_cents: takenIn(live.expected_cash_cents, live), ...uncounted };
  }
  if (!closure) return { state: 'missing_close', should_cents: 0, ...uncounted };

  const should_cents = takenIn(closure.expected_cash_cents, closure);
  if (isClosedBySystem(closure)) return { state: 'not_counted', should_cents, ...uncounted };
  const handed_cents = takenIn(closure.counted_cash_cents, closure);
  return { state: 'counted', should_cents, handed_cents, variance_cents: handed_cents - should_cents };
}

/** The cash that a shift took in: what is in the drawer plus the safe drops, minus the float. */
function takenIn(inDrawer: Minor, shift: { safe_drop_cents: Minor; opening_float_cents: Minor }): Minor {
  return inDrawer + shift.safe_drop_cents - shift.opening_float_cents;
}
