/*
 * Turns stored cash sessions into the minutes and takings that pay is worked out from. Lookups by
 * date or by id share one query, which joins a session with its closure and its correction, and
 * one mapper that derives the hours, the net and the sellers' shares. Takings come from the
 * closure when it holds a net figure, and are otherwise totalled live up to the end of the shift.
 * A separate check looks at the open session and reports it once it has run too long.
 */
import type { CashSessionRow } from '../../db/rows/cash.ts';
import type { PayrollShiftAdjustmentRow } from '../../db/rows/payroll.ts';
import { type SqlValue, sql } from '../../db/sql.ts';
import { fieldsOf, isFiniteNumber, isList, parseJson, toText } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { getOpenSession } from '../drawer/gate.ts';
import { sessionFinancialTotals } from '../drawer/shift-totals.ts';
import { LONG_SHIFT_MINUTES, minutesBetween, scaled } from './formulas.ts';

/** The time that someone worked on a shift, and how much of it is paid. */
export interface WorkedHours {
  session_id: number;
  opened_at: string;
  closed_at: string | null;
  is_open: boolean;
  /**
   * From opening to close, or to `asOf` while the shift is open.
   */
  actual_minutes: number;
  /**
   * The corrected minutes where there are some, otherwise the actual ones up to
   * LONG_SHIFT_MINUTES.
   */
  paid_minutes: number;
  adjusted: boolean;
  adjustment_note: string | null;
  /**
   * Set when the cap cut the paid time. A correction clears it, however long the shift ran.
   */
  long_shift: boolean;
}

/** One shift as payroll counts it. */
export interface ShiftWork extends WorkedHours {
  opened_by: string;
  /** Net takings. */
  sales_cents: Minor;
  bill_count: number;
  /** Each seller's share of the net takings, by user id. */
  own_sales_cents: ReadonlyMap<string, Minor>;
}

/** A shift with its correction and the figures of its close, where it has those. */
interface ShiftRecord extends CashSessionRow {
  /**
   * Null means that there is no correction; 0 is a real one and pays no minutes.
   */
  corrected_minutes: PayrollShiftAdjustmentRow['paid_minutes'] | null;
  adjustment_note: PayrollShiftAdjustmentRow['note'];
  /**
   * Null without a closure, which makes `takingsOf` total the session live.
   */
  net_collected_cents: Minor | null;
  gross_collected_cents: Minor | null;
  bill_count: number | null;
  staff_sales_json: string | null;
}

/** Open shifts count up to `asOf`. */
export function shiftWorkOpenedIn(from: string, to: string, asOf: string): ShiftWork[] {
  // The end is exclusive, so a shift opened on the border of two adjoining ranges falls into the
  // later one alone.
  return selectShifts('s.opened_at >= ? AND s.opened_at < ?', from, to).map((shift) => shiftWork(shift, asOf));
}

export function shiftWorkOf(sessionId: number, asOf: string): ShiftWork | undefined {
  const [shift] = selectShifts('s.id = ?', sessionId);
  return shift && shiftWork(shift, asOf);
}

export function requireShift(sessionId: number): CashSessionRow {
  return selectShifts('s.id = ?', sessionId)[0] ?? refuse(404, 'Shift not found');
}

/** The open shift, when it has run so long that somebody must have forgotten to close it. */
export function findStaleOpenShift(asOf: string) {
  const shift = getOpenSession();
  // A shift of exactly LONG_SHIFT_MINUTES is not stale yet, in step with `long_shift` below.
  if (!shift || minutesBetween(shift.opened_at, asOf) <= LONG_SHIFT_MINUTES) return null;
  return { session_id: shift.id, opened_by_name: shift.opened_by_name, opened_at: shift.opened_at };
}

/**
 * `condition` becomes part of the SQL text, so callers pass fixed text and bind the values. The
 * left joins keep shifts that have no closure or correction. A session must have at most one
 * adjustment row, or its shift would come back twice and be paid twice.
 */
function selectShifts(condition: string, ...values: SqlValue[]): ShiftRecord[] {
  return sql<ShiftRecord>(`
    SELECT s.*, a.paid_minutes AS corrected_minutes, a.note AS adjustment_note,
      c.net_collected_cents, c.gross_collected_cents, c.bill_count, c.staff_sales_json
    FROM cash_sessions s
    LEFT JOIN cash_closures c ON c.id = s.closure_id
    LEFT JOIN payroll_shift_adjustments a ON a.cash_session_id = s.id
    WHERE ${condition} ORDER BY s.opened_at, s.id`).all(...values);
}

function shiftWork(shift: ShiftRecord, asOf: string): ShiftWork {
  const is_open = shift.status === 'open';
  const closed_at = is_open ? null : shift.closed_at;
  const actual_minutes = minutesBetween(shift.opened_at, closed_at ?? asOf);
  // Compared with null, because a correction to 0 minutes is still a correction.
  const adjusted = shift.corrected_minutes !== null;
  const { net, gross, bills, sellers } = takingsOf(shift, closed_at ?? asOf);
  return {
    session_id: shift.id,
    opened_by: shift.opened_by,
    opened_at: shift.opened_at,
    closed_at,
    is_open,
    actual_minutes,
    paid_minutes: shift.corrected_minutes ?? Math.min(actual_minutes, LONG_SHIFT_MINUTES),
    adjusted,
    adjustment_note: shift.adjustment_note,
    long_shift: !adjusted && actual_minutes > LONG_SHIFT_MINUTES,
    sales_cents: net,
    bill_count: bills,
    own_sales_cents: ownSalesShares(sellers, net, gross),
  };
}

function takingsOf(shift: ShiftRecord, end: string): { net: Minor; gross: Minor; bills: number; sellers: unknown } {
  // The stored net decides: without it the other closure figures are ignored too, so that net,
  // gross and sellers come from one source.
  if (shift.status === 'open' || shift.net_collected_cents === null) {
    const live = sessionFinancialTotals(shift, end);
    return {
      net: live.netCollectedCents,
      gross: live.grossCollectedCents,
      bills: live.billCount,
      sellers: live.staffSales,
    };
  }
  return {
    net: shift.net_collected_cents,
    gross: shift.gross_collected_cents ?? 0,
    bills: shift.bill_count ?? 0,
    sellers: parseJson(shift.staff_sales_json),
  };
}

/** Scales what each seller collected to the shift's net, which takes refunds off pro rata. */
function ownSalesShares(sellers: unknown, net: Minor, gross: Minor): Map<string, Minor> {
  // The sellers may come from stored JSON, so anything but a list gives no shares. With a gross of
  // 10000 and a net of 9000, a seller who collected 4000 gets 3600. A gross of 0 or an unusable
  // amount gives 0 instead of a division by zero.
  const rows = isList(sellers) ? sellers.map(fieldsOf) : [];
  return new Map(
    rows.map(({ user_id, revenue_cents }) => [
      toText(user_id),
      gross > 0 && isFiniteNumber(revenue_cents) ? scaled(revenue_cents, net, gross) : 0,
    ]),
  );
}
