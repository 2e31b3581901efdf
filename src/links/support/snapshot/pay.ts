import type { PayrollRateHistoryRow } from '../../../db/rows/payroll.ts';
import { addCalendarDays } from '../../../rules/business-date.ts';
import { compareTexts } from '../../../rules/lists.ts';
import { businessDayWindow } from '../../../shop/drawer/business-days.ts';
import { type BonusHistoryEntry, bonusRuleInForce } from '../../../shop/payroll/bonus-rule.ts';
import type { PayrollShift } from '../../../shop/payroll/pay-lines.ts';
import { computePayroll } from '../../../shop/payroll/payroll.ts';
import { loadStaff } from '../../../shop/payroll/rates.ts';
import { onlyFields, SHIFT_FIELDS } from './allow-lists.ts';

const PAYROLL_DAYS = 31;

type Shift = Pick<
  PayrollShift,
  'opened_at' | 'is_open' | 'attendance_id' | 'bill_count' | 'avg_check_cents' | 'check_bonus_cents'
>;

export function staffSection() {
  const rateChange = (entry: PayrollRateHistoryRow) =>
    onlyFields(entry, ['effective_from', 'shift_rate_cents', 'hourly_rate_cents', 'sales_bps']);
  return loadStaff()
    .sort((a, b) => Number(b.is_active) - Number(a.is_active) || compareTexts(a.name, b.name))
    .map(({ user_id, name, role, is_active, current, history }) => ({
      id: user_id,
      name,
      role,
      is_active,
      ...current,
      rate_history: history.map(rateChange),
    }));
}

export function payrollSection(today: string, asOf: string, rules: readonly BonusHistoryEntry[]) {
  const start_date = addCalendarDays(today, 1 - PAYROLL_DAYS);
  const { employees, unrated } = computePayroll(...businessDayWindow(start_date, today), asOf);
  const explained = (shift: PayrollShift) => ({
    ...onlyFields(shift, SHIFT_FIELDS),
    bonus_note: bonusNoteFor(shift, rules),
    rule_changed_after_open: rules.find((entry) => entry.effective_from > shift.opened_at)?.effective_from ?? null,
  });
  return {
    start_date,
    end_date: today,
    employees: employees.map((employee) => ({
      ...onlyFields(employee, ['user_id', 'name', 'role', 'total_cents', 'check_bonus_cents', 'shift_count']),
      shifts: employee.shifts.map(explained),
    })),
    unrated,
  };
}

/** Why a shift did or did not earn the check bonus. Exported for tests. */
export function bonusNoteFor(shift: Shift, rules: readonly BonusHistoryEntry[]) {
  const { bill_count: bills, avg_check_cents } = shift;
  if (shift.check_bonus_cents > 0) return { code: 'paid' };
  if (shift.attendance_id !== null) return { code: 'joined_shift' };
  const rule = bonusRuleInForce(rules, shift.opened_at);
  if (!rule) return { code: 'no_rule' };
  if (rule.tiers.length === 0) return { code: 'rule_off' };
  if (bills < rule.min_bills) return { code: 'too_few_bills', bills, min_bills: rule.min_bills };
  const needed_cents = Math.min(...rule.tiers.map((tier) => tier.min_avg_cents));
  if (avg_check_cents < needed_cents) return { code: 'avg_below', avg_check_cents, needed_cents };
  return { code: shift.is_open ? 'open' : 'unexplained' };
}
