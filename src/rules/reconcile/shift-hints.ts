/** Why a drawer count may differ from the expected cash. The till runs the same rules and must get the same list. */
import type { Minor } from '../money.ts';
import { type CheckKind, centsOf, type OrderTally, ofKind, orderLabel, type ShiftReconcileFacts } from './facts.ts';

/** When more payments than this have exactly the amount of the difference, the match is probably a coincidence. */
const MAX_SUSPECT_CHECKS = 3;

export type TallyHint = { code: 'unpaid_orders' | 'sales_outside_shift' } & OrderTally;

type ReconcileHint =
  | TallyHint
  | { code: 'expected_negative'; paid_out_cents: Minor; available_cents: Minor; gap_cents: Minor }
  | { code: 'counted_only_float'; float_cents: Minor; expected_cents: Minor }
  | { code: 'cash_checks_match_shortage' | 'card_checks_match_overage'; amount_cents: Minor; orders: string[] }
  | { code: 'cash_refunds'; count: number; amount_cents: Minor }
  | { code: 'cash_takings_missing' | 'unexplained_shortage' | 'unexplained_overage'; amount_cents: Minor };

/** Most specific first. `counted` is null while the drawer has not been counted. */
export function reconcileHints(facts: ShiftReconcileFacts, counted: Minor | null): ReconcileHint[] {
  // A close records negative expected cash as taken from the change money, so the drawer should hold at least 0.
  const inDrawer = Math.max(0, facts.expected.expected_cash_cents);
  const variance = counted === null ? 0 : counted - inDrawer;
  const explanations = [
    ...overdrawn(facts),
    ...(variance < 0 ? explainShortage(facts, -variance, inDrawer) : []),
    ...(variance > 0 ? lookAlikes('card_checks_match_overage', facts, 'card', variance) : []),
  ];
  return [
    ...explanations,
    ...tallyHint('unpaid_orders', facts.unpaid),
    ...(variance === 0 ? [] : cashRefunds(facts)),
    ...tallyHint('sales_outside_shift', facts.outside_shift),
    ...(variance === 0 || explanations.length > 0 ? [] : [unexplained(variance)]),
  ];
}

export function tallyHint(code: TallyHint['code'], { count, amount_cents, orders }: OrderTally): TallyHint[] {
  return count > 0 ? [{ code, count, amount_cents, orders }] : [];
}

function overdrawn({ expected }: ShiftReconcileFacts): ReconcileHint[] {
  const available_cents = expected.opening_float_cents + expected.cash_sales_cents + expected.pay_in_cents;
  const paid_out_cents = expected.pay_out_cents + expected.safe_drop_cents + expected.cash_refunds_cents;
  const gap_cents = paid_out_cents - available_cents;
  return gap_cents > 0 ? [{ code: 'expected_negative', paid_out_cents, available_cents, gap_cents }] : [];
}

function explainShortage(facts: ShiftReconcileFacts, shortage: Minor, inDrawer: Minor): ReconcileHint[] {
  const { opening_float_cents: float_cents, expected_cash_cents: expected_cents } = facts.expected;
  const takings = inDrawer - float_cents;
  if (shortage !== takings) return lookAlikes('cash_checks_match_shortage', facts, 'cash', shortage);
  return float_cents > 0
    ? [{ code: 'counted_only_float', float_cents, expected_cents }]
    : [{ code: 'cash_takings_missing', amount_cents: shortage }];
}

function lookAlikes(
  code: 'cash_checks_match_shortage' | 'card_checks_match_overage',
  { checks }: ShiftReconcileFacts,
  kind: CheckKind,
  amount_cents: Minor,
): ReconcileHint[] {
  const orders = ofKind(checks, kind)
    .filter((check) => check.amount_cents === amount_cents)
    .map(orderLabel);
  return orders.length > 0 && orders.length <= MAX_SUSPECT_CHECKS ? [{ code, amount_cents, orders }] : [];
}

function cashRefunds({ refunds }: ShiftReconcileFacts): ReconcileHint[] {
  const cash = ofKind(refunds, 'cash');
  return cash.length > 0 ? [{ code: 'cash_refunds', count: cash.length, amount_cents: centsOf(cash) }] : [];
}

function unexplained(variance: Minor): ReconcileHint {
  return { code: variance < 0 ? 'unexplained_shortage' : 'unexplained_overage', amount_cents: Math.abs(variance) };
}
