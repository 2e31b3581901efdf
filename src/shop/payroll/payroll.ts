import { sumOf } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import { type Pay, type PayrollShift, payOnShifts, type StaffPay } from './pay-lines.ts';
import { isOnPayroll, isZeroRate, type PayrollRate, type StaffMember } from './rates.ts';
import { shiftWorkOf, shiftWorkOpenedIn } from './shift-work.ts';

/** The rates are the current ones; each line shows those that it was paid by. */
export interface PayrollEmployee extends Omit<StaffMember, 'current' | 'history'>, PayrollRate, Pay {
  shift_count: number;
  paid_minutes: number;
  sales_cents: Minor;
  shifts: PayrollShift[];
}

export interface Payroll {
  /** Highest pay first. Active staff with a rate are listed even without work, so the owner sees who was expected. */
  employees: PayrollEmployee[];
  /** Those who worked without ever having had a rate. */
  unrated: Pick<PayrollEmployee, 'user_id' | 'name' | 'shift_count'>[];
}

/** The pay on the shifts opened in [from, to). Work that goes on counts up to `asOf`. */
export function computePayroll(from: string, to: string, asOf: string): Payroll {
  const staff = payOnShifts(shiftWorkOpenedIn(from, to, asOf), asOf)
    .filter(({ member, lines }) => lines.length > 0 || (member.is_active && !isZeroRate(member.current)))
    .sort((a, b) => a.member.name.localeCompare(b.member.name));
  return {
    employees: staff
      .filter(({ member }) => isOnPayroll(member))
      .map(employeeOf)
      .sort((a, b) => b.total_cents - a.total_cents),
    unrated: staff
      .filter(({ member }) => !isOnPayroll(member))
      .map(({ member, lines }) => ({ user_id: member.user_id, name: member.name, shift_count: lines.length })),
  };
}

/** The opener's pay for one shift; null when there is no such shift or they are not on the payroll. */
export function shiftPayForSession(sessionId: number, asOf: string): { name: string; shift: PayrollShift } | null {
  const work = shiftWorkOf(sessionId, asOf);
  const opener = work && payOnShifts([work], asOf).find(({ member }) => member.user_id === work.opened_by);
  const shift = opener?.lines.find((line) => line.attendance_id === null);
  return opener && shift && isOnPayroll(opener.member) ? { name: opener.member.name, shift } : null;
}

function employeeOf({ member: { current, history, ...person }, lines }: StaffPay): PayrollEmployee {
  const total = (field: keyof Pay | 'paid_minutes' | 'sales_cents') => sumOf(lines, (line) => line[field]);
  return {
    ...person,
    ...current,
    shift_count: lines.length,
    paid_minutes: total('paid_minutes'),
    sales_cents: total('sales_cents'),
    shift_pay_cents: total('shift_pay_cents'),
    hourly_pay_cents: total('hourly_pay_cents'),
    sales_pay_cents: total('sales_pay_cents'),
    check_bonus_cents: total('check_bonus_cents'),
    total_cents: total('total_cents'),
    shifts: lines,
  };
}
