/** One business day's cash, payment by payment and shift by shift. */
import { sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { sumOf } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import { dayReconcileHints } from '../../rules/reconcile/day-hints.ts';
import {
  type CheckKind,
  centsOf,
  checkKind,
  type DayReconcileFacts,
  type DayShiftFacts,
  type KindTotals,
  ofKind,
  orderLabel,
  tallyOf,
} from '../../rules/reconcile/facts.ts';
import { settledTakings } from '../drawer/aggregates.ts';
import { businessDayWindow, sessionBusinessDate } from '../drawer/business-days.ts';
import { prepareRefundsInWindow } from '../drawer/cash-indexes.ts';
import { listCashDrawerMovements, sumCashMovements } from '../drawer/movement-store.ts';
import { NO_CASH_SESSION_ID } from '../drawer/records.ts';
import { liveDayProfit } from '../reports/day-profit.ts';
import { type PaymentLineRow, paymentLinesBetween, toCheck, unpaidBetween } from './checks.ts';
import { dayShift, shiftsAround } from './day-shifts.ts';
import { optionalSection } from './optional-section.ts';

type OwnerAndTime = Pick<PaymentLineRow, 'line_session' | 'line_time'>;

export function reconcileDay(businessDate: string, withProfit: boolean) {
  const facts = dayReconcileFacts(businessDate);
  const day_profit = withProfit ? dayProfitOrNull(businessDate) : null;
  return { ...facts, hints: dayReconcileHints(facts), day_profit, day_profit_failed: withProfit && !day_profit };
}

function dayReconcileFacts(businessDate: string): DayReconcileFacts {
  const [start, end] = businessDayWindow(businessDate);
  const nearbyShifts = shiftsAround(start, end);
  const shifts = nearbyShifts.filter((shift) => sessionBusinessDate(shift) === businessDate).map(dayShift);

  const allLines = paymentLinesBetween(start, end);
  const unreadable = allLines.filter(({ amount_cents }) => amount_cents === null);
  const lines = allLines.filter(({ amount_cents }) => amount_cents !== null);
  const sold = totalsByKind(lines.map(toCheck));
  const refundLines = refundsBetween(start, end);
  const refunds = totalsByKind(refundLines);
  const outside = lines.filter(isOutside(nearbyShifts)).map(toCheck);
  const ofOtherDays = lines.filter(isOwnedElsewhere(shifts)).map(toCheck);

  const movements = listCashDrawerMovements(businessDate, { includeVoided: false });
  const { payInCents, payOutCents } = sumCashMovements(movements, true);
  const looseMovements = movements.filter(({ cash_session_id }) => cash_session_id === NO_CASH_SESSION_ID);
  const loose = sumCashMovements(looseMovements, true);
  const refundedOutside = centsOf(ofKind(refundLines.filter(isOutside(nearbyShifts)), 'cash'));
  const outsideCash = centsOf(ofKind(outside, 'cash')) - refundedOutside + loose.payInCents - loose.payOutCents;

  return {
    business_date: businessDate,
    sold,
    refunds,
    pay_in_cents: payInCents,
    pay_out_cents: payOutCents,
    shifts,
    outside_shift: { ...tallyOf(outside), cash_cents: outsideCash },
    unpaid: unpaidBetween(start, end),
    unreadable: { count: unreadable.length, orders: unreadable.map(orderLabel) },
    cash: {
      by_checks_cents: sold.cash.cents - refunds.cash.cents + payInCents - payOutCents,
      ...handedAgainstOwed(shifts, outsideCash),
      other_day_cash_cents: centsOf(ofKind(ofOtherDays, 'cash')),
    },
  };
}

/** An old payment or refund without a shift id is outside the shifts only when none was open at its time. */
function isOutside(shifts: readonly { opened_at: string; closed_at: string | null }[]) {
  const present = now();
  return ({ line_session, line_time }: OwnerAndTime) =>
    line_session === null
      ? !shifts.some(({ opened_at, closed_at }) => opened_at <= line_time && line_time < (closed_at ?? present))
      : line_session === NO_CASH_SESSION_ID;
}

function isOwnedElsewhere(shifts: readonly DayShiftFacts[]) {
  const ownersOfDay = new Set([null, NO_CASH_SESSION_ID, ...shifts.map(({ session_id }) => session_id)]);
  return ({ line_session }: PaymentLineRow) => !ownersOfDay.has(line_session);
}

function refundsBetween(start: string, end: string) {
  return sql<OwnerAndTime & { method: string; amount_cents: Minor }>(
    `SELECT method, amount_cents, cash_session_id AS line_session, created_at AS line_time
     FROM refunds AS r WHERE ${prepareRefundsInWindow()}`,
  )
    .all({ start, end })
    .map((refund) => ({ ...refund, kind: checkKind(refund.method) }));
}

function totalsByKind(entries: readonly { kind: CheckKind; amount_cents: Minor }[]): KindTotals {
  const total = (kind: CheckKind) => {
    const matching = ofKind(entries, kind);
    return { count: matching.length, cents: centsOf(matching) };
  };
  return {
    cash: total('cash'),
    card: total('card'),
    wallet: total('wallet'),
    other: total('other'),
    total_cents: centsOf(entries),
  };
}

function handedAgainstOwed(shifts: readonly DayShiftFacts[], outsideCash: Minor) {
  const inState = (wanted: DayShiftFacts['state']) => shifts.filter(({ state }) => state === wanted);
  const counted = inState('counted');
  const should_cents = sumOf(counted, (shift) => shift.should_cents) + outsideCash;
  const handed_cents = sumOf(counted, (shift) => shift.handed_cents ?? 0);
  const canTell = counted.length > 0 && inState('missing_close').length === 0;
  return {
    should_cents,
    handed_cents,
    difference_cents: canTell ? handed_cents - should_cents : null,
    open_shift_should_cents: sumOf(inState('open'), (shift) => shift.should_cents),
  };
}

function dayProfitOrNull(businessDate: string) {
  return optionalSection(`[API] Day reconcile: day profit failed ${businessDate}`, null, () =>
    liveDayProfit(businessDate, settledTakings(...businessDayWindow(businessDate)).netCollectedCents),
  );
}
