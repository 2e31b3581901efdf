/*
 * Reports the cash drawer of a day, both per shift and as a list of movements. The two parts
 * select differently: the list takes movements by their time, while a shift gets all of its own,
 * even those made after the window ends. The shifts are loaded first, then their cash sales and
 * movements with one query each, and shiftLine combines the three. Amounts are in minor units.
 */
import type { CashDrawerMovementRow } from '../../db/rows/cash.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { groupBy, indexBy, sumOf } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import { sumCashMovements } from '../drawer/movement-store.ts';
import { LINE_CENTS } from '../drawer/payment-lines.ts';
import { CHANGE_USED_REASON } from '../drawer/records.ts';
import { prepareLinesOfShifts } from '../drawer/shift-ownership.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';

/** The count is null until the shift has been closed. */
interface Shift {
  session_id: number;
  cashier_name: string;
  opened_at: string;
  closed_at: string | null;
  opening_float_cents: Minor;
  expected_cents: Minor | null;
  counted_cents: Minor | null;
  variance_cents: Minor | null;
}

export interface ShiftLine extends Shift {
  cash_sales_cents: Minor;
  pay_out_cents: Minor;
  pay_in_cents: Minor;
  /**
   * Pay-ins booked with CHANGE_USED_REASON, kept apart from pay_in_cents.
   */
  change_used_cents: Minor;
  handed_over_cents: Minor;
  /** Only the float was counted, as if the takings had been taken out beforehand. */
  float_only_count: boolean;
}

interface MovementLine extends Pick<CashDrawerMovementRow, 'id' | 'amount_cents' | 'reason' | 'created_at'> {
  type: CashDrawerMovementRow['movement_type'];
  created_by_name: string | null;
}

/** The shifts opened in [start, end), however late they close, and the movements made in it, whoever owns them. */
export function drawerOfDay(start: string, end: string): { shifts: ShiftLine[]; movements: MovementLine[] } {
  // The opening float is left out here because the shift already reports it. The name is null when
  // no user matches.
  const movements = sql<MovementLine>(`
    SELECT m.id, m.movement_type AS type, m.amount_cents, m.reason, m.created_at, u.name AS created_by_name
    FROM cash_drawer_movements m LEFT JOIN users u ON u.id = m.created_by
    WHERE m.voided_at IS NULL AND m.movement_type <> 'opening_float' AND m.created_at >= ? AND m.created_at < ?
    ORDER BY m.created_at, m.id`).all(start, end);
  return { shifts: shiftLinesOf(start, end), movements };
}

function shiftLinesOf(start: string, end: string): ShiftLine[] {
  // The LEFT JOIN keeps shifts without a closure, whose expected, counted and variance amounts are
  // then null.
  const shifts = sql<Shift>(`
    SELECT s.id AS session_id, COALESCE(s.opened_by_name, '') AS cashier_name, s.opened_at, s.closed_at,
      COALESCE(s.opening_float_cents, 0) AS opening_float_cents,
      c.expected_cash_cents AS expected_cents, c.counted_cash_cents AS counted_cents, c.variance_cents
    FROM cash_sessions s LEFT JOIN cash_closures c ON c.id = s.closure_id
    WHERE s.opened_at >= ? AND s.opened_at < ? ORDER BY s.opened_at, s.id`).all(start, end);
  // The same JSON list of ids feeds both queries below, so they cover exactly the shifts just
  // read.
  const sessionIds = JSON.stringify(shifts.map((shift) => shift.session_id));

  const cashSales = sql<{ cash_session_id: number; cents: Minor }>(`
    WITH ${prepareLinesOfShifts()}
    SELECT cash_session_id, TOTAL(${LINE_CENTS}) AS cents FROM payment_lines WHERE method = 'cash'
    GROUP BY cash_session_id`).all({ sessionIds, factor: getTenantMinorUnitFactor() });
  // There is no time limit here, so a shift that runs past the end of the window keeps its later
  // movements.
  const movements = sql<CashDrawerMovementRow>(
    `SELECT * FROM cash_drawer_movements WHERE cash_session_id IN ${JSON_LIST} AND voided_at IS NULL`,
  ).all(sessionIds);

  const salesOf = indexBy(cashSales, (row) => row.cash_session_id);
  const movementsOf = groupBy(movements, (row) => row.cash_session_id);
  // A shift without cash sales or movements is missing from the maps and gets 0 and an empty list.
  return shifts.map((shift) =>
    shiftLine(shift, salesOf.get(shift.session_id)?.cents ?? 0, movementsOf.get(shift.session_id) ?? []),
  );
}

function shiftLine(shift: Shift, cashSales: Minor, movements: CashDrawerMovementRow[]): ShiftLine {
  const { payInCents, payOutCents, safeDropCents } = sumCashMovements(movements, true);
  // This money is also a pay-in, so it is subtracted below to keep it from showing twice: pay-ins
  // of 5000, of which 2000 are change used, give 3000 and 2000.
  const changeUsed = sumOf(movements, (row) =>
    row.movement_type === 'pay_in' && row.reason === CHANGE_USED_REASON ? row.amount_cents : 0,
  );
  const float = shift.opening_float_cents;
  // The flag needs a count equal to the float, more than the float expected, and no safe drop.
  // With a float of 10000, 50000 expected and 10000 counted it is true, but any safe drop makes it
  // false, since that explains where takings went. An open shift has a null count and never
  // matches.
  return {
    ...shift,
    cash_sales_cents: cashSales,
    pay_out_cents: payOutCents,
    pay_in_cents: payInCents - changeUsed,
    change_used_cents: changeUsed,
    handed_over_cents: safeDropCents,
    float_only_count: shift.counted_cents === float && (shift.expected_cents ?? 0) > float && safeDropCents === 0,
  };
}
