/** Why a business day's cash may not add up. The till runs the same rules and must get the same list. */
import { sumOf } from '../lists.ts';
import type { Minor } from '../money.ts';
import type { DayReconcileFacts, DayShiftFacts } from './facts.ts';
import { type TallyHint, tallyHint } from './shift-hints.ts';

/**
 * Hints that carry nothing but an amount; `unlessZero` builds them.
 */
type AmountCode = 'shortage_covered_later' | 'no_shift_opened' | 'checks_other_day';

type DayHint =
  | TallyHint
  | { code: 'shift_open' | 'shift_not_counted'; cashier: string; should_cents: Minor }
  | { code: 'shift_close_missing'; cashier: string }
  | { code: 'shift_short' | 'shift_over'; cashier: string; amount_cents: Minor; z_number: number | null }
  | { code: 'drawer_changed_between_shifts'; from: string; to: string; amount_cents: Minor }
  | { code: 'unreadable_payments'; count: number; orders: string[] }
  | { code: AmountCode; amount_cents: Minor };

/**
 * The order of the list is fixed: shift states, then drawer gaps, then findings about the whole
 * day. Each helper returns an empty list when it has nothing to report, so one shift can add a
 * hint to both of the first two groups.
 */
export function dayReconcileHints(facts: DayReconcileFacts): DayHint[] {
  return [
    ...facts.shifts.flatMap(shiftHint),
    ...facts.shifts.flatMap(drawerGap),
    ...coveredShortage(facts),
    ...tallyHint('sales_outside_shift', facts.outside_shift),
    ...tallyHint('unpaid_orders', facts.unpaid),
    ...unreadablePayments(facts),
    ...unownedCash(facts),
  ];
}

function shiftHint({ state, cashier_name: cashier, should_cents, variance_cents, z_number }: DayShiftFacts): DayHint[] {
  if (state === 'open') return [{ code: 'shift_open', cashier, should_cents }];
  if (state === 'not_counted') return [{ code: 'shift_not_counted', cashier, should_cents }];
  if (state === 'missing_close') return [{ code: 'shift_close_missing', cashier }];
  // Only a counted shift gets this far; a variance of null or zero gives no hint.
  if (!variance_cents) return [];
  // The code carries the sign and the amount is absolute: a variance of -250 becomes `shift_short`
  // with 250.
  const code = variance_cents < 0 ? 'shift_short' : 'shift_over';
  return [{ code, cashier, amount_cents: Math.abs(variance_cents), z_number }];
}

function drawerGap({ drawer_gap_cents: amount_cents, previous_cashier, cashier_name: to }: DayShiftFacts): DayHint[] {
  // Null and zero both mean no hint. The amount keeps its sign: it is positive when the float
  // exceeds what the previous shift left.
  return amount_cents
    ? [{ code: 'drawer_changed_between_shifts', from: previous_cashier ?? '', to, amount_cents }]
    : [];
}

/** If another shift's overage covers a shortage, the cash was probably left in the drawer and not lost. */
function coveredShortage({ shifts, cash }: DayReconcileFacts): DayHint[] {
  // Overages count as zero here, so variances of -500, 500 and null add up to -500, reported as
  // 500. A difference of null is not zero and yields no hint.
  const shortages = sumOf(shifts, ({ variance_cents }) => Math.min(0, variance_cents ?? 0));
  return cash.difference_cents === 0 ? unlessZero('shortage_covered_later', -shortages) : [];
}

function unreadablePayments({ unreadable: { count, orders } }: DayReconcileFacts): DayHint[] {
  return count > 0 ? [{ code: 'unreadable_payments', count, orders }] : [];
}

/**
 * Without shifts, the cash is split by the day it belongs to: 900 by checks with 200 from another
 * day gives hints of 700 and 200.
 */
function unownedCash({ shifts, cash, outside_shift }: DayReconcileFacts): DayHint[] {
  if (shifts.length === 0) {
    return [
      ...unlessZero('no_shift_opened', cash.by_checks_cents - cash.other_day_cash_cents),
      ...unlessZero('checks_other_day', cash.other_day_cash_cents),
    ];
  }
  // A missing close already explains any gap.
  if (shifts.some(({ state }) => state === 'missing_close')) return [];
  // With shifts, only the remainder is reported: 1000 by checks, less 800 due from shifts and 150
  // taken outside them, leaves 50. It can be negative and keeps its sign.
  const accountedFor = sumOf(shifts, ({ should_cents }) => should_cents) + outside_shift.cash_cents;
  return unlessZero('checks_other_day', cash.by_checks_cents - accountedFor);
}

function unlessZero(code: AmountCode, amount_cents: Minor): DayHint[] {
  return amount_cents === 0 ? [] : [{ code, amount_cents }];
}
