/*
 * Checks which hints the shift and day rules give for a set of cash figures. Small builders fill
 * the facts with neutral values, so a test states just the figures that matter to it. Most
 * expectations compare whole lists, which pins the order of the hints as well as their content.
 */
import { describe, expect, it } from 'vitest';
import { dayReconcileHints } from './day-hints.ts';
import type { CheckKind, DayReconcileFacts, DayShiftFacts, ShiftReconcileFacts } from './facts.ts';
import { reconcileHints } from './shift-hints.ts';

const NONE = { count: 0, amount_cents: 0, orders: [] };
const ONE = { count: 1, amount_cents: 40, orders: ['A-1'] };

/**
 * Makes `length` payments alike in kind and amount. Without an order number they show up in the
 * hints by bill id, as '#1', '#2' and so on.
 */
function checks(kind: CheckKind, amount_cents: number, length: number) {
  const check = { order_number: null, at: '', kind, method: kind, amount_cents, cashier_name: null };
  return { checks: Array.from({ length }, (_, index) => ({ ...check, bill_id: index + 1 })) };
}

/**
 * Derives the expected cash from the other figures so that they agree: `shift(0, 100, 300)`
 * expects -200. A field in `changes` replaces the default whole.
 */
function shift(
  float: number,
  sales: number,
  paidOut = 0,
  changes: Partial<ShiftReconcileFacts> = {},
): ShiftReconcileFacts {
  const expected = {
    opening_float_cents: float,
    cash_sales_cents: sales,
    cash_refunds_cents: 0,
    pay_in_cents: 0,
    pay_out_cents: paidOut,
    safe_drop_cents: 0,
    expected_cash_cents: float + sales - paidOut,
  };
  return { expected, checks: [], refunds: [], pay_outs: [], unpaid: NONE, outside_shift: NONE, ...changes };
}

describe('the hints of a shift', () => {
  const negative = { code: 'expected_negative', paid_out_cents: 300, available_cents: 100, gap_cents: 200 };

  // The second value is the counted cash. Against an expected 150, a count of 140 is 10 short:
  // three cash payments of 10 are named, but four exceed the limit and leave it unexplained. In
  // the last row the expected -200 is raised to 0, so 5 is an overage, yet the overdraft hint
  // already counts as an explanation.
  it.each([
    [shift(100, 50), 150, []],
    [shift(100, 50), 100, [{ code: 'counted_only_float', float_cents: 100, expected_cents: 150 }]],
    [shift(0, 50, 0, checks('cash', 50, 1)), 0, [{ code: 'cash_takings_missing', amount_cents: 50 }]],
    [
      shift(100, 50, 0, checks('cash', 10, 3)),
      140,
      [{ code: 'cash_checks_match_shortage', amount_cents: 10, orders: ['#1', '#2', '#3'] }],
    ],
    [shift(100, 50, 0, checks('cash', 10, 4)), 140, [{ code: 'unexplained_shortage', amount_cents: 10 }]],
    [
      shift(0, 50, 0, checks('card', 25, 1)),
      75,
      [{ code: 'card_checks_match_overage', amount_cents: 25, orders: ['#1'] }],
    ],
    [shift(0, 50, 0, checks('cash', 25, 1)), 75, [{ code: 'unexplained_overage', amount_cents: 25 }]],
    [shift(0, 100, 300), null, [negative]],
    [shift(0, 100, 300), 5, [negative]],
  ])('case %#', (facts, counted, hints) => {
    expect(reconcileHints(facts, counted)).toEqual(hints);
  });

  it('mentions refunds only beside a difference, and takes no mention for an explanation', () => {
    const refunds = [{ order_number: null, at: '', kind: 'cash', amount_cents: 5 } as const];
    const facts = shift(100, 50, 0, { refunds, unpaid: ONE, outside_shift: ONE });
    const codes = (counted: number | null) => reconcileHints(facts, counted).map(({ code }) => code);
    // The count is 1 short. Neither the tallies nor the refund explain that, so the unexplained
    // hint still closes the list.
    expect(codes(149)).toEqual(['unpaid_orders', 'cash_refunds', 'sales_outside_shift', 'unexplained_shortage']);
    // An exact count and an uncounted drawer both give a variance of 0, which drops the refund
    // hint.
    for (const counted of [150, null]) expect(codes(counted)).toEqual(['unpaid_orders', 'sales_outside_shift']);
  });
});

describe('the hints of a day', () => {
  const counted = (variance_cents: number): DayShiftFacts => ({
    opening_cents: 0,
    drawer_gap_cents: null,
    previous_cashier: null,
    session_id: 1,
    closure_id: 1,
    z_number: 7,
    cashier_name: 'Ann',
    opened_at: '',
    closed_at: '',
    state: 'counted',
    should_cents: 100,
    handed_cents: 100 + variance_cents,
    variance_cents,
  });

  function hintsOf(shifts: DayShiftFacts[], cash: Partial<DayReconcileFacts['cash']>) {
    const nothing = { count: 0, cents: 0 };
    const totals = { cash: nothing, card: nothing, wallet: nothing, other: nothing, total_cents: 0 };
    const zeros = {
      by_checks_cents: 0,
      should_cents: 0,
      handed_cents: 0,
      open_shift_should_cents: 0,
      other_day_cash_cents: 0,
    };
    return dayReconcileHints({
      business_date: '',
      sold: totals,
      refunds: totals,
      pay_in_cents: 0,
      pay_out_cents: 0,
      shifts,
      outside_shift: { ...NONE, cash_cents: 0 },
      unpaid: NONE,
      unreadable: NONE,
      cash: { ...zeros, difference_cents: null, ...cash },
    });
  }

  it('calls a shortage covered only when the day comes out even', () => {
    // Each shift should hold 100, matching the 200 by checks, and the variances cancel out.
    const shifts = [counted(-50), counted(50)];
    expect(hintsOf(shifts, { by_checks_cents: 200, difference_cents: 0 })).toEqual([
      { code: 'shift_short', cashier: 'Ann', amount_cents: 50, z_number: 7 },
      { code: 'shift_over', cashier: 'Ann', amount_cents: 50, z_number: 7 },
      { code: 'shortage_covered_later', amount_cents: 50 },
    ]);
    // The day's difference stays null here, so the shortage is not called covered.
    expect(hintsOf(shifts, { by_checks_cents: 200 })).toHaveLength(2);
  });

  it('accounts for the cash that no shift of the day owns', () => {
    // Of the 90 by checks, 30 belongs to another day, which leaves 60 without a shift.
    expect(hintsOf([], { by_checks_cents: 90, other_day_cash_cents: 30 })).toEqual([
      { code: 'no_shift_opened', amount_cents: 60 },
      { code: 'checks_other_day', amount_cents: 30 },
    ]);
    // The absent previous cashier comes out as an empty name, and -10 is the 90 by checks less the
    // shift's 100.
    expect(hintsOf([{ ...counted(0), drawer_gap_cents: -3 }], { by_checks_cents: 90, difference_cents: 0 })).toEqual([
      { code: 'drawer_changed_between_shifts', from: '', to: 'Ann', amount_cents: -3 },
      { code: 'checks_other_day', amount_cents: -10 },
    ]);
  });
});
