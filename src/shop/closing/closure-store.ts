/** The frozen Z of a shift or a day: writing one, finding one, and reading its stored lists. */

import type { CashClosureRow } from '../../db/rows/cash.ts';
import { nextZNumber } from '../../db/sequences.ts';
import { insertRow, sql, sqlValue } from '../../db/sql.ts';
import { log } from '../../platform/log.ts';
import { errorMessage } from '../../rules/errors.ts';
import { fieldsOf, isList, isPositiveInteger, toNumber } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import type { DayAggregates, MethodTotal, StaffSales } from '../drawer/aggregates.ts';
import type { ListedMovement } from '../drawer/movement-store.ts';

export const MAX_NOTES_LENGTH = 500;

export interface LateOfflineSales {
  count: number;
  total_cents: Minor;
}

type ClosureFacts = Pick<
  CashClosureRow,
  | 'scope'
  | 'business_date'
  | 'period_start'
  | 'period_end'
  | 'expected_cash_cents'
  | 'counted_cash_cents'
  | 'closed_by'
  | 'notes'
  | 'created_at'
> &
  Partial<Pick<CashClosureRow, 'day_profit_json' | 'late_offline_json'>>;

interface StoredLists {
  payment_methods: MethodTotal[];
  staff_sales: StaffSales[];
  /** Older versions stored these in looser shapes. */
  tax_components: unknown[];
  cash_movements: ListedMovement[];
}

/** Freezes the figures under the next Z number and gives the new row's id. The caller owns the transaction. */
export function insertClosure(facts: ClosureFacts, figures: DayAggregates): number {
  return insertRow<CashClosureRow>('cash_closures', {
    ...facts,
    opening_float_cents: figures.openingFloatCents,
    variance_cents: facts.counted_cash_cents - facts.expected_cash_cents,
    gross_collected_cents: figures.grossCollectedCents,
    refunded_cents: figures.refundedCents,
    net_collected_cents: figures.netCollectedCents,
    bill_count: figures.billCount,
    refund_count: figures.refundCount,
    payment_methods_json: JSON.stringify(figures.paymentMethods),
    staff_sales_json: JSON.stringify(figures.staffSales),
    tax_components_json: JSON.stringify(figures.taxComponents),
    pay_in_cents: figures.payInCents,
    pay_out_cents: figures.payOutCents,
    safe_drop_cents: figures.safeDropCents,
    cash_movements_json: JSON.stringify(figures.cashMovements),
    z_number: drawZNumber(),
  });
}

function drawZNumber(): number {
  try {
    return nextZNumber();
  } catch (cause) {
    throw new Error(`Could not allocate Z number: ${errorMessage(cause) || 'sequence failure'}`, { cause });
  }
}

/** Reads the id in a URL path. Anything but a positive integer is refused with the given message. */
export function readClosureId(raw: string, message: string): number {
  const id = Number(raw);
  return isPositiveInteger(id) ? id : refuse(400, message);
}

export function findClosure(id: number): CashClosureRow | undefined {
  return sql<CashClosureRow>('SELECT * FROM cash_closures WHERE id = ?').get(id);
}

export function findDayClosure(businessDate: string): CashClosureRow | undefined {
  return sql<CashClosureRow>("SELECT * FROM cash_closures WHERE scope = 'day' AND business_date = ?").get(businessDate);
}

export function closerName({ closed_by }: Pick<CashClosureRow, 'closed_by'>): string {
  return sqlValue<string | null>('SELECT name FROM users WHERE id = ?').get(closed_by) ?? closed_by;
}

/** Throws on a column that is missing or damaged: a Z is never shown with a list left out. */
export function storedList<Name extends keyof StoredLists>(closure: CashClosureRow, name: Name): StoredLists[Name] {
  const column = `${name}_json` as const;
  const text = closure[column];
  if (typeof text !== 'string') throw new Error(`Stored cash closure ${column} is missing`);
  try {
    const list: StoredLists[Name] = JSON.parse(text);
    if (!isList(list)) throw new Error('expected an array');
    return list;
  } catch (error) {
    log.error(`[CashClosures] Invalid stored ${column}:`, errorMessage(error));
    throw new Error(`Stored cash closure ${column} is invalid`);
  }
}

/** For the views and exports: an empty column counts as an empty list. */
export function storedListOrEmpty<Name extends keyof StoredLists>(closure: CashClosureRow, name: Name) {
  return closure[`${name}_json`] ? storedList(closure, name) : [];
}

export function storedLateOffline({ id, late_offline_json }: CashClosureRow): LateOfflineSales | null {
  if (!late_offline_json) return null;
  try {
    const { count, total_cents } = fieldsOf(JSON.parse(late_offline_json));
    return { count: toNumber(count) || 0, total_cents: toNumber(total_cents) || 0 };
  } catch (error) {
    log.error(`[Reports] Closure ${id} late_offline_json is unreadable:`, error);
    return null;
  }
}
