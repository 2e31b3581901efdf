/** What the closes stored, for the report screens. No stored figure is worked out again. */
import type { CashClosureRow } from '../../db/rows/cash.ts';
import { sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { isList, parseJson } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { getOpenSession } from '../drawer/gate.ts';
import { parseHandover } from '../drawer/handover-record.ts';
import {
  nextHandoverFor,
  SHIFT_CLOSURE_SELECT,
  SHIFT_LIST_LIMIT,
  type ShiftClosureRow,
} from '../reports/closed-shifts.ts';
import { dayProfitForClosure } from '../reports/closure-profit.ts';
import type { DayProfit } from '../reports/day-profit.ts';
import { type DateRange, END_OF_TIME } from '../reports/report-dates.ts';
import { closerName, findDayClosure, storedLateOffline, storedListOrEmpty } from './closure-store.ts';
import { closureItemsSold, itemsSoldInOpenShift } from './items-sold.ts';
import { shiftStockMovement } from './stock-movement.ts';

export function storedZReport(businessDate: string, withProfit: boolean) {
  const closure = findDayClosure(businessDate) ?? refuse(404, 'Day not closed', { alreadyClosed: false, businessDate });
  return zReportView(closure, withProfit ? dayProfitForClosure(closure) : null);
}

export function zReportView(closure: CashClosureRow, dayProfit: DayProfit | null) {
  return {
    id: closure.id,
    scope: closure.scope,
    business_date: closure.business_date,
    period_start: closure.period_start,
    period_end: closure.period_end,
    opening_float_cents: closure.opening_float_cents,
    expected_cash_cents: closure.expected_cash_cents,
    counted_cash_cents: closure.counted_cash_cents,
    variance_cents: closure.variance_cents,
    pay_in_cents: closure.pay_in_cents,
    pay_out_cents: closure.pay_out_cents,
    safe_drop_cents: closure.safe_drop_cents,
    gross_collected_cents: closure.gross_collected_cents,
    refunded_cents: closure.refunded_cents,
    net_collected_cents: closure.net_collected_cents,
    bill_count: closure.bill_count,
    refund_count: closure.refund_count,
    payment_methods: storedListOrEmpty(closure, 'payment_methods'),
    staff_sales: storedListOrEmpty(closure, 'staff_sales'),
    tax_components: storedListOrEmpty(closure, 'tax_components'),
    cash_movements: storedListOrEmpty(closure, 'cash_movements'),
    day_profit: dayProfit,
    z_number: closure.z_number,
    closed_by: closure.closed_by,
    closed_by_name: closerName(closure),
    notes: closure.notes,
    created_at: closure.created_at,
  };
}

export function requireShiftClosure(id: number): ShiftClosureRow {
  return sql<ShiftClosureRow>(`${SHIFT_CLOSURE_SELECT} AND cc.id = ?`).get(id) ?? refuse(404, 'Shift close not found');
}

/** A closure still shows when its shift's own row is missing. */
export function openingTimeOf(closure: ShiftClosureRow): string {
  return closure.shift_opened_at ?? closure.period_start;
}

export function listShiftClosures({ startDate: from, endDate: to }: DateRange) {
  const closures = sql<ShiftClosureRow>(
    `${SHIFT_CLOSURE_SELECT} AND cc.business_date BETWEEN ? AND ?
     ORDER BY cc.period_start DESC, cc.id DESC LIMIT ${SHIFT_LIST_LIMIT + 1}`,
  ).all(from, to);
  return {
    from,
    to,
    truncated: closures.length > SHIFT_LIST_LIMIT,
    shifts: closures.slice(0, SHIFT_LIST_LIMIT).map(listedShift),
  };
}

export function closedShiftStock(closure: ShiftClosureRow) {
  return {
    items_sold: closureItemsSold(closure),
    stock: shiftStockMovement(openingTimeOf(closure), closure.period_end),
  };
}

export function openShiftStock() {
  const session = getOpenSession();
  if (!session) return { shift: null };
  const { id: session_id, opened_at, opened_by_name: cashier_name } = session;
  const until = now();
  return {
    shift: { session_id, opened_at, cashier_name, until, handover: parseHandover(session.handover_json) },
    items_sold: itemsSoldInOpenShift(session, until),
    // Without an end, so that the closing quantities are the current stock.
    stock: shiftStockMovement(opened_at, END_OF_TIME),
  };
}

function listedShift(closure: ShiftClosureRow) {
  return {
    id: closure.id,
    z_number: closure.z_number,
    business_date: closure.business_date,
    opened_at: openingTimeOf(closure),
    closed_at: closure.period_end,
    cashier_name: closure.cashier_name,
    closed_by_name: closure.closed_by_name ?? closure.closed_by,
    bill_count: closure.bill_count,
    gross_collected_cents: closure.gross_collected_cents,
    refunded_cents: closure.refunded_cents,
    payment_methods: tendersOrNull(closure),
    late_offline: storedLateOffline(closure),
    handover: parseHandover(closure.handover_json),
    handover_next: nextHandoverFor(closure),
    opening_float_cents: closure.opening_float_cents,
    pay_in_cents: closure.pay_in_cents,
    pay_out_cents: closure.pay_out_cents,
    safe_drop_cents: closure.safe_drop_cents,
    expected_cash_cents: closure.expected_cash_cents,
    counted_cash_cents: closure.counted_cash_cents,
    variance_cents: closure.variance_cents,
    notes: closure.notes,
  };
}

/** Null means that the breakdown is unreadable. An empty list would mean that nothing was sold. */
function tendersOrNull({ id, payment_methods_json }: CashClosureRow): unknown[] | null {
  const tenders = parseJson(payment_methods_json);
  if (isList(tenders)) return tenders;
  log.error(`[API] Shift closure ${id} has an unreadable payment breakdown`);
  return null;
}
