/** What is known about a shift's or a day's cash. The till's screens read the same records. */
import { sumOf } from '../lists.ts';
import type { Minor } from '../money.ts';

export type CheckKind = 'cash' | 'card' | 'wallet' | 'other';

export interface ExpectedCashBreakdown {
  opening_float_cents: Minor;
  cash_sales_cents: Minor;
  cash_refunds_cents: Minor;
  pay_in_cents: Minor;
  pay_out_cents: Minor;
  safe_drop_cents: Minor;
  expected_cash_cents: Minor;
}

/** One payment line. */
export interface ReconcileCheck {
  bill_id: number;
  order_number: string | null;
  at: string;
  kind: CheckKind;
  method: string;
  amount_cents: Minor;
  cashier_name: string | null;
}

export interface OrderTally {
  count: number;
  amount_cents: Minor;
  orders: string[];
}

export interface ShiftReconcileFacts {
  expected: ExpectedCashBreakdown;
  checks: ReconcileCheck[];
  refunds: { order_number: string | null; at: string; kind: CheckKind; amount_cents: Minor }[];
  pay_outs: { at: string; reason: string | null; amount_cents: Minor }[];
  unpaid: OrderTally;
  /** Sales recorded since the previous close while no shift was open. */
  outside_shift: OrderTally;
}

export type KindTotals = Record<CheckKind, { count: number; cents: Minor }> & { total_cents: Minor };

export interface DayShiftFacts {
  opening_cents: Minor;
  /** The float less what the previous shift left. Null unless both drawers were counted. */
  drawer_gap_cents: Minor | null;
  previous_cashier: string | null;
  session_id: number;
  closure_id: number | null;
  z_number: number | null;
  cashier_name: string;
  opened_at: string;
  closed_at: string | null;
  state: 'open' | 'missing_close' | 'not_counted' | 'counted';
  /** What the drawer should have taken in, and what was handed in. Neither includes the float. */
  should_cents: Minor;
  handed_cents: Minor | null;
  variance_cents: Minor | null;
}

export interface DayReconcileFacts {
  business_date: string;
  sold: KindTotals;
  refunds: KindTotals;
  pay_in_cents: Minor;
  pay_out_cents: Minor;
  shifts: DayShiftFacts[];
  /** `cash_cents` also holds the cash refunds, pay-ins and pay-outs made while no shift was open. */
  outside_shift: OrderTally & { cash_cents: Minor };
  unpaid: OrderTally;
  /** Payment lines without an amount. */
  unreadable: { count: number; orders: string[] };
  cash: {
    by_checks_cents: Minor;
    should_cents: Minor;
    handed_cents: Minor;
    difference_cents: Minor | null;
    open_shift_should_cents: Minor;
    /** Cash taken on this day by a shift that belongs to another day. */
    other_day_cash_cents: Minor;
  };
}

/** A custom method named "cash" counts as cash. Its name is ignored for the other kinds, card and wallet. */
export function checkKind(method: string, methodName: string | null = null): CheckKind {
  const text = method.toLowerCase();
  if (text === 'cash' || methodName?.toLowerCase() === 'cash') return 'cash';
  return text === 'card' || text === 'wallet' ? text : 'other';
}

export function orderLabel({ order_number, bill_id }: Pick<ReconcileCheck, 'order_number' | 'bill_id'>): string {
  return order_number || `#${bill_id}`;
}

export function centsOf(entries: readonly { readonly amount_cents: Minor }[]): Minor {
  return sumOf(entries, ({ amount_cents }) => amount_cents);
}

export function ofKind<Entry extends { readonly kind: CheckKind }>(entries: readonly Entry[], kind: CheckKind) {
  return entries.filter((entry) => entry.kind === kind);
}

/** A bill with two lines is named twice. */
export function tallyOf(checks: readonly ReconcileCheck[]): OrderTally {
  return { count: checks.length, amount_cents: centsOf(checks), orders: checks.map(orderLabel) };
}
