/*
 * Collects the figures of a day that do not add up. The caller passes in the shifts and the
 * profit, which are only inspected here, while unpaid orders and negative stock are queried. Each
 * source returns an empty list when it has nothing to report, so moneyChecks can simply join them,
 * and an empty result means that no check was raised.
 */
import { one, sql, sqlValue } from '../../db/sql.ts';
import { type Major, type Minor, toMinor } from '../../rules/money.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import type { DayProfit } from './day-profit.ts';
import type { ShiftLine } from './money-drawer.ts';

const MAX_NAMES = 10;

/** A figure of the day that does not reconcile. */
export type MoneyCheck =
  | {
      kind: 'float_only_count' | 'cash_short' | 'cash_over';
      session_id: number;
      cashier_name: string;
      amount_cents: Minor;
    }
  | { kind: 'unpaid_orders'; count: number; amount_cents: Minor }
  | { kind: 'unknown_cost'; count: number; names: string[] }
  | { kind: 'cost_over_price' | 'negative_stock'; names: string[] };

export function moneyChecks(start: string, end: string, shifts: ShiftLine[], profit: DayProfit | null): MoneyCheck[] {
  return [
    ...shifts.flatMap(countCheck),
    ...unpaidOrders(start, end),
    ...(profit ? costChecks(profit) : []),
    ...negativeStock(),
  ];
}

function countCheck(shift: ShiftLine): MoneyCheck[] {
  const { session_id, cashier_name, expected_cents, counted_cents, variance_cents } = shift;
  // Comes before the variance, so that such a shift yields this one check and not a cash_short as
  // well. With 50000 expected and 10000 counted, the amount is 40000.
  if (shift.float_only_count) {
    const amount_cents = (expected_cents ?? 0) - (counted_cents ?? 0);
    return [{ kind: 'float_only_count', session_id, cashier_name, amount_cents }];
  }
  // Covers both a variance of 0 and the null of a shift that has no closure yet.
  if (!variance_cents) return [];
  const kind = variance_cents < 0 ? 'cash_short' : 'cash_over';
  return [{ kind, session_id, cashier_name, amount_cents: Math.abs(variance_cents) }];
}

function unpaidOrders(start: string, end: string): MoneyCheck[] {
  // "+" makes SQLite use the order's own bills instead of the index of all paid bills.
  const { count, total } = one(
    sql<{ count: number; total: Major }>(`
      SELECT COUNT(*) AS count, TOTAL(o.total) AS total FROM orders o
      WHERE o.created_at >= ? AND o.created_at < ? AND o.status NOT IN ('completed', 'cancelled')
        AND NOT EXISTS (SELECT 1 FROM bills b WHERE b.order_id = o.id AND +b.payment_status = 'paid')`).get(start, end),
  );
  return count > 0 ? [{ kind: 'unpaid_orders', count, amount_cents: toMinor(total, getTenantMinorUnitFactor()) }] : [];
}

function costChecks({
  unknown_cost_quantity,
  unknown_cost_items = [],
  cost_over_price_items = [],
}: DayProfit): MoneyCheck[] {
  const namesOf = (items: { name: string }[]) => items.slice(0, MAX_NAMES).map(({ name }) => name);
  const checks: MoneyCheck[] = [];
  if (unknown_cost_quantity > 0) {
    // The count is the quantity sold without a known cost, not the number of names, of which at
    // most MAX_NAMES are given.
    checks.push({ kind: 'unknown_cost', count: unknown_cost_quantity, names: namesOf(unknown_cost_items) });
  }
  if (cost_over_price_items.length > 0) checks.push({ kind: 'cost_over_price', names: namesOf(cost_over_price_items) });
  return checks;
}

/** The current stock, whichever day is shown. */
function negativeStock(): MoneyCheck[] {
  // Products that are deleted, inactive or without inventory tracking are passed over, since their
  // quantity is not maintained as stock on sale.
  const names = sqlValue<string>(`
    SELECT name FROM products WHERE track_inventory = 1 AND deleted_at IS NULL AND is_active = 1 AND stock_quantity < 0
    ORDER BY name COLLATE NOCASE LIMIT ${MAX_NAMES}`).all();
  return names.length > 0 ? [{ kind: 'negative_stock', names }] : [];
}
