import { withTxn } from '../../db/connection.ts';
import type { PayrollRateHistoryRow } from '../../db/rows/payroll.ts';
import type { UserRow } from '../../db/rows/staff.ts';
import { insertRow, sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Fields } from '../../rules/fields.ts';
import { groupBy } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { findAccount } from '../identity/accounts.ts';
import { MAX_SALES_BPS } from './formulas.ts';
import { MAX_HOURLY_RATE_CENTS, requireWholeNumber } from './input.ts';

export interface PayrollRate {
  /** The day rate, due at most once a business day. */
  shift_rate_cents: Minor;
  hourly_rate_cents: Minor;
  /** The share of net takings, in basis points. */
  sales_bps: number;
}

export interface StaffMember {
  user_id: string;
  name: string;
  role: string;
  is_active: boolean;
  current: PayrollRate;
  /** Oldest first. */
  history: PayrollRateHistoryRow[];
}

type RateChange = Omit<PayrollRate, 'shift_rate_cents'> & Partial<PayrollRate>;

const RATE_COLUMNS = `id AS user_id, name, role, payroll_shift_rate_cents AS shift_rate_cents,
  payroll_hourly_rate_cents AS hourly_rate_cents, payroll_sales_bps AS sales_bps`;

type RateRow = Pick<StaffMember, 'user_id' | 'name' | 'role'> & PayrollRate;

export function listStaffRates(): RateRow[] {
  return sql<RateRow>(`SELECT ${RATE_COLUMNS} FROM users WHERE is_active = 1 ORDER BY name COLLATE NOCASE`).all();
}

/** Everyone who has ever worked here, with their rates and the history of those. */
export function loadStaff(): StaffMember[] {
  const entries = sql<PayrollRateHistoryRow>('SELECT * FROM payroll_rate_history ORDER BY effective_from, id').all();
  const histories = groupBy(entries, (entry) => entry.user_id);
  return sql<RateRow & { is_active: number }>(`SELECT ${RATE_COLUMNS}, is_active FROM users`)
    .all()
    .map(({ user_id, name, role, is_active, ...current }) => ({
      user_id,
      name,
      role,
      is_active: is_active === 1,
      current,
      history: histories.get(user_id) ?? [],
    }));
}

export function isZeroRate(rate: PayrollRate): boolean {
  return rate.shift_rate_cents === 0 && rate.hourly_rate_cents === 0 && rate.sales_bps === 0;
}

/** Whoever has ever had a rate is on the payroll. */
export function isOnPayroll(member: StaffMember): boolean {
  return member.history.length > 0 || !isZeroRate(member.current);
}

/**
 * The rate for work that began at `start`. Later changes do not affect it, with one exception: work from before the
 * first entry uses the last entry saved before the limit (null for no limit), so that a rate entered late still
 * applies.
 */
export function inForceAt(
  { history, current }: StaffMember,
  start: string,
  backdateLimit: (firstEntryAt: string) => string | null,
): PayrollRate {
  const [first] = history;
  if (!first) return current;
  const inForce = history.findLast((entry) => entry.effective_from <= start);
  if (inForce) return inForce;
  const limit = backdateLimit(first.effective_from);
  return history.findLast((entry) => limit === null || entry.effective_from < limit) ?? first;
}

export function readRates({ shift_rate_cents, hourly_rate_cents, sales_bps }: Fields): RateChange {
  const amount = (value: unknown, field: string) =>
    requireWholeNumber(value, 0, MAX_HOURLY_RATE_CENTS, `${field} must be a whole number >= 0`);
  return {
    shift_rate_cents: shift_rate_cents === undefined ? undefined : amount(shift_rate_cents, 'shift_rate_cents'),
    hourly_rate_cents: amount(hourly_rate_cents, 'hourly_rate_cents'),
    sales_bps: requireWholeNumber(
      sales_bps,
      0,
      MAX_SALES_BPS,
      `sales_bps must be a whole number from 0 to ${MAX_SALES_BPS}`,
    ),
  };
}

/** Sets the current rates and appends them to the history, also when nothing changed. */
export function saveRates(userId: string, change: RateChange, actorUserId: string): { user_id: string } & PayrollRate {
  return withTxn(() => {
    const user = findAccount(userId) ?? refuse(404, 'Staff member not found');
    const rate = { ...change, shift_rate_cents: change.shift_rate_cents ?? user.payroll_shift_rate_cents };
    const at = now();
    updateRow<UserRow>('users', userId, {
      payroll_shift_rate_cents: rate.shift_rate_cents,
      payroll_hourly_rate_cents: rate.hourly_rate_cents,
      payroll_sales_bps: rate.sales_bps,
      updated_at: at,
    });
    insertRow<PayrollRateHistoryRow>('payroll_rate_history', {
      user_id: userId,
      ...rate,
      effective_from: at,
      set_by: actorUserId,
    });
    return { user_id: userId, ...rate };
  });
}
