/**
 * Which payment lines, refunds and movements a shift owns. A row with the shift's id counts, whatever its time. An old
 * row without a shift id counts by its time. A row with 0 or with another shift's id never counts.
 */
import type { BillRow } from '../../db/rows/billing.ts';
import type { CashSessionRow } from '../../db/rows/cash.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { ensureTempIndex } from '../../db/temp-index.ts';
import { now } from '../../db/timestamps.ts';
import { LINE_OWNERS } from './cash-indexes.ts';
import { paymentLines } from './payment-lines.ts';
import { PAID_IN_WINDOW } from './settled-bills.ts';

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

/**
 * Selects the ids of the bills that were settled in the shift: it took the payment that settled them. So a bill paid in
 * the second in which one shift closes and the next one opens has its taxes where it has its takings. A bill that was
 * settled without a payment, as by a discount, counts by its time.
 */
export function prepareBillsSettledByShift(): string {
  const candidates = `b.paid_at IS NOT NULL AND (b.id IN (${prepareBillsOfShift()}) OR (${PAID_IN_WINDOW}))`;
  const settlingShift = `(
    SELECT cash_session_id FROM payment_lines WHERE bill_id = b.id AND line_time = bill_time
    ORDER BY position DESC LIMIT 1)`;
  return `
    WITH ${paymentLines(candidates)}
    SELECT b.id FROM bills AS b WHERE ${candidates} AND ${ownedByShift(settlingShift, 'b.paid_at')}`;
}

export function listBillsSettledByShift(session: ShiftSpan, end: string): BillRow[] {
  return sql<BillRow>(`SELECT * FROM bills WHERE id IN (${prepareBillsSettledByShift()}) ORDER BY paid_at, id`).all(
    shiftBindings(session, end),
  );
}

/** Defines `payment_lines` for the bills that hold a line stamped with one of the shifts in the JSON list `@sessionIds`. */
export function prepareLinesOfShifts(): string {
  ensureTempIndex(LINE_OWNERS);
  return paymentLines(`b.id IN (
    SELECT bill_id FROM temp.payment_line_owners WHERE cash_session_id IN (SELECT value FROM json_each(@sessionIds)))`);
}
