/**
 * Which payment lines, refunds and movements a shift owns. A row with the shift's id counts, whatever its time. An old
 * row without a shift id counts by its time. A row with 0 or with another shift's id never counts.
 */
import type { CashSessionRow } from '../../db/rows/cash.ts';
import { sqlValue } from '../../db/sql.ts';
import { ensureTempIndex } from '../../db/temp-index.ts';
import { now } from '../../db/timestamps.ts';
import { LINE_OWNERS } from './cash-indexes.ts';
import { paymentLines } from './payment-lines.ts';

export type ShiftSpan = Pick<CashSessionRow, 'id' | 'opened_at'>;

/** The rule as a condition on `@sessionId`, `@start` and `@end`. */
export function ownedByShift(stamp: string, time: string): string {
  return `(${stamp} = @sessionId OR (${stamp} IS NULL AND ${time} >= @start AND ${time} < @end))`;
}

/** The values that the conditions here take. `end` is the close instant, or the present for a live figure. */
export function shiftBindings(session: ShiftSpan, end: string) {
  return { sessionId: session.id, start: session.opened_at || end, end };
}

const OWNS_LINE = ownedByShift('cash_session_id', 'line_time');

export const OWNS_REFUND = ownedByShift('cash_session_id', 'created_at');

/** The bills that hold a line of a shift. Lines are never taken off a bill, so the list also serves an earlier snapshot. */
export interface ShiftBills {
  readonly sessionId: number;
  readonly billIds: readonly number[];
}

let knownBills: ShiftBills | undefined;

export function listShiftBills(session: ShiftSpan): ShiftBills {
  const billIds = sqlValue<number>(prepareBillsOfShift()).all(shiftBindings(session, now()));
  return { sessionId: session.id, billIds };
}

/**
 * Gives a reader process the shift's bills, so that it need not build its own index. For other shifts, its reports read
 * the stored closures.
 */
export function useShiftBills(bills: ShiftBills | undefined): void {
  knownBills = bills;
}

function prepareBillsOfShift(): string {
  ensureTempIndex(LINE_OWNERS);
  return `SELECT bill_id FROM temp.payment_line_owners WHERE ${OWNS_LINE}`;
}

/** Defines `shift_lines` in a WITH clause: the shift's rows of `payment_lines`, found without reading other bills. */
export function prepareShiftLines(sessionId?: number): string {
  const bills = knownBills && knownBills.sessionId === sessionId ? knownBills.billIds.join() : prepareBillsOfShift();
  return `${paymentLines(`b.id IN (${bills})`)}, shift_lines AS (SELECT * FROM payment_lines WHERE ${OWNS_LINE})`;
}

/** Defines `payment_lines` for the bills that hold a line stamped with one of the shifts in the JSON list `@sessionIds`. */
export function prepareLinesOfShifts(): string {
  ensureTempIndex(LINE_OWNERS);
  return paymentLines(`b.id IN (
    SELECT bill_id FROM temp.payment_line_owners WHERE cash_session_id IN (SELECT value FROM json_each(@sessionIds)))`);
}
