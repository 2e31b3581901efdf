/** Payment lines as the reconciliation lists them, each with its order and its kind of tender. */
import { sql } from '../../db/sql.ts';
import type { Minor } from '../../rules/money.ts';
import { checkKind, type OrderTally, type ReconcileCheck } from '../../rules/reconcile/facts.ts';
import { prepareLinesAroundWindow } from '../drawer/cash-indexes.ts';
import { shiftUnpaidBillsInWindow } from '../drawer/close-guards.ts';
import { LINE_CENTS } from '../drawer/payment-lines.ts';
import { NO_CASH_SESSION_ID } from '../drawer/records.ts';
import { prepareShiftLines, type ShiftSpan, shiftBindings } from '../drawer/shift-ownership.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';

export interface PaymentLineRow {
  bill_id: number;
  order_number: string | null;
  cashier_name: string | null;
  amount_cents: Minor | null;
  method: string;
  method_name: string | null;
  line_session: number | null;
  line_time: string;
}

function selectLines(source: string, condition = 'TRUE'): string {
  return `
    SELECT l.bill_id, o.order_number, u.name AS cashier_name, ${LINE_CENTS} AS amount_cents,
      CAST(l.method AS TEXT) AS method, m.name AS method_name, l.cash_session_id AS line_session, l.line_time
    FROM ${source} AS l CROSS JOIN orders AS o ON o.id = l.order_id
    LEFT JOIN users AS u ON u.id = o.user_id
    LEFT JOIN payment_methods AS m ON m.id = l.payment_method_id
    WHERE ${condition} ORDER BY l.line_time, l.bill_id, l.position`;
}

/** Chosen from the same bills as the shift's expected cash, so that the two add up. */
export function checksOfShift(session: ShiftSpan, end: string): ReconcileCheck[] {
  return sql<PaymentLineRow>(`WITH ${prepareShiftLines()} ${selectLines('shift_lines')}`)
    .all({ ...shiftBindings(session, end), factor: getTenantMinorUnitFactor() })
    .map(toCheck);
}

/** The lines taken in [start, end), whoever owns them. */
export function paymentLinesBetween(start: string, end: string): PaymentLineRow[] {
  const lines = selectLines('payment_lines', 'l.line_time >= @start AND l.line_time < @end');
  return sql<PaymentLineRow>(`WITH ${prepareLinesAroundWindow()} ${lines}`).all({
    start,
    end,
    factor: getTenantMinorUnitFactor(),
  });
}

/** The lines taken in [start, end) while no shift was open. */
export function checksOutsideShifts(start: string, end: string): ReconcileCheck[] {
  return paymentLinesBetween(start, end)
    .filter(({ line_session }) => line_session === NO_CASH_SESSION_ID)
    .map(toCheck);
}

export function toCheck(line: PaymentLineRow): ReconcileCheck {
  return {
    bill_id: line.bill_id,
    order_number: line.order_number,
    at: line.line_time,
    kind: checkKind(line.method, line.method_name),
    method: line.method_name ?? line.method,
    amount_cents: line.amount_cents ?? 0,
    cashier_name: line.cashier_name,
  };
}

/** Counts and sums all the unpaid bills, and names the newest few. */
export function unpaidBetween(start: string, end: string): OrderTally {
  const { count, pending_cents, sample } = shiftUnpaidBillsInWindow(start, end);
  return { count, amount_cents: pending_cents, orders: sample.map((bill) => bill.order_number || bill.bill_number) };
}
