/** What passed through a shift's drawer, line by line, by the same ownership rule as its expected cash. */
import { sql, sqlValue } from '../../db/sql.ts';
import type { Minor } from '../../rules/money.ts';
import {
  centsOf,
  checkKind,
  type ExpectedCashBreakdown,
  ofKind,
  type ReconcileCheck,
  type ShiftReconcileFacts,
  tallyOf,
} from '../../rules/reconcile/facts.ts';
import { reconcileHints } from '../../rules/reconcile/shift-hints.ts';
import { OWNS_REFUND, ownedByShift, type ShiftSpan, shiftBindings } from '../drawer/shift-ownership.ts';
import type { ShiftClosureRow } from '../reports/closed-shifts.ts';
import { checksOfShift, checksOutsideShifts, unpaidBetween } from './checks.ts';
import { openingTimeOf } from './closure-views.ts';

/**
 * No record has this id, so a close whose shift is missing matches records by time only. With 0 it would match all
 * records made outside any shift.
 */
const MISSING_SESSION_ID = -1;

export function shiftReconcileFacts(
  session: ShiftSpan,
  end: string,
  expected: ExpectedCashBreakdown,
  { includeUnpaid = true } = {},
): ShiftReconcileFacts {
  return {
    expected,
    checks: checksOfShift(session, end),
    refunds: refundsOf(session, end),
    pay_outs: payOutsOf(session, end),
    unpaid: includeUnpaid ? unpaidBetween(session.opened_at, end) : tallyOf([]),
    outside_shift: tallyOf(salesSincePreviousClose(session, end)),
  };
}

/** Unpaid bills are not reported: those that are unpaid now may differ from those at the time of the close. */
export function reconcileClosedShift(closure: ShiftClosureRow) {
  const { opening_float_cents, pay_in_cents, pay_out_cents, safe_drop_cents, expected_cash_cents } = closure;
  const stored = {
    opening_float_cents,
    cash_sales_cents: 0,
    cash_refunds_cents: 0,
    pay_in_cents,
    pay_out_cents,
    safe_drop_cents,
    expected_cash_cents,
  };
  const session = { id: closure.session_id ?? MISSING_SESSION_ID, opened_at: openingTimeOf(closure) };
  const facts = shiftReconcileFacts(session, closure.period_end, stored, { includeUnpaid: false });
  // A close does not store these two parts.
  facts.expected.cash_sales_cents = centsOf(ofKind(facts.checks, 'cash'));
  facts.expected.cash_refunds_cents = centsOf(ofKind(facts.refunds, 'cash'));

  const { counted_cash_cents } = closure;
  return { ...facts, counted_cash_cents, hints: reconcileHints(facts, counted_cash_cents) };
}

function refundsOf(session: ShiftSpan, end: string): ShiftReconcileFacts['refunds'] {
  return sql<{ order_number: string | null; at: string; method: string; amount_cents: Minor }>(
    `SELECT (SELECT o.order_number FROM bills AS b JOIN orders AS o ON o.id = b.order_id WHERE b.id = refunds.bill_id)
       AS order_number, created_at AS at, method, amount_cents
     FROM refunds WHERE ${OWNS_REFUND} ORDER BY created_at, id`,
  )
    .all(shiftBindings(session, end))
    .map(({ order_number, at, method, amount_cents }) => ({ order_number, at, kind: checkKind(method), amount_cents }));
}

function payOutsOf(session: ShiftSpan, end: string) {
  return sql<ShiftReconcileFacts['pay_outs'][number]>(
    `SELECT created_at AS at, reason, amount_cents FROM cash_drawer_movements
     WHERE movement_type = 'pay_out' AND voided_at IS NULL AND ${ownedByShift('cash_session_id', 'created_at')}
     ORDER BY created_at, id`,
  ).all(shiftBindings(session, end));
}

function salesSincePreviousClose({ id, opened_at }: ShiftSpan, end: string): ReconcileCheck[] {
  const previousClose = sqlValue<string | null>(
    'SELECT MAX(closed_at) FROM cash_sessions WHERE id != ? AND closed_at <= ?',
  ).get(id, opened_at);
  return previousClose ? checksOutsideShifts(previousClose, end) : [];
}
