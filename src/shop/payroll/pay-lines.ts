/*
 * Calculates pay for a set of shifts, one line for each shift opened and one for each attendance
 * on another's. Attendance, bonus rules and earlier work are loaded once for the whole set, then
 * lines are built per member of staff. Both kinds of line gather hours, sales and terms in their
 * own way and meet in `payLine`, which turns them into amounts. Callers must supply the shifts
 * with their sales and hours already worked out.
 */
import type { PayrollAttendanceRow } from '../../db/rows/payroll.ts';
import { JSON_LIST, sql, sqlValue } from '../../db/sql.ts';
import { groupBy, indexBy } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import { bonusRuleInForce, loadBonusHistory } from './bonus-rule.ts';
import { earlierWorkTest } from './day-rate.ts';
import {
  averageCheckCents,
  checkBonusCents,
  hourlyPayCents,
  LONG_SHIFT_MINUTES,
  minutesBetween,
  type PayrollBonusRule,
  salesPayCents,
} from './formulas.ts';
import { inForceAt, isOnPayroll, loadStaff, type PayrollRate, type StaffMember } from './rates.ts';
import type { ShiftWork, WorkedHours } from './shift-work.ts';

export interface Pay {
  shift_pay_cents: Minor;
  hourly_pay_cents: Minor;
  sales_pay_cents: Minor;
  check_bonus_cents: Minor;
  total_cents: Minor;
}

interface Hours extends WorkedHours {
  /** Null on the line of the one who opened the shift. */
  attendance_id: number | null;
}

interface Sales {
  sales_cents: Minor;
  bill_count: number;
  avg_check_cents: Minor;
}

/** One line of pay: a shift that someone opened, or their attendance on another's. */
export type PayrollShift = Hours & PayrollRate & Sales & Pay;

/**
 * What `payLine` needs to know besides hours and sales.
 */
interface Terms {
  rate: PayrollRate;
  /** Whether the person's day rate has gone to earlier work. */
  workedEarlier: boolean;
  bonusRule: PayrollBonusRule | null;
}

export interface StaffPay {
  member: StaffMember;
  /** Sorted by start time. */
  lines: PayrollShift[];
}

/** Every member of staff with their pay on these shifts. Pay is never stored: it is always calculated here. */
export function payOnShifts(shifts: readonly ShiftWork[], asOf: string): StaffPay[] {
  const attendance = sql<PayrollAttendanceRow>(
    `SELECT * FROM payroll_attendance WHERE cash_session_id IN ${JSON_LIST} ORDER BY checked_in_at, id`,
  ).all(JSON.stringify(shifts.map((shift) => shift.session_id)));
  // Shifts with at least one attendance row, on which the opener is paid only for their own sales.
  const shared = new Set(attendance.map((row) => row.cash_session_id));
  const shiftsById = indexBy(shifts, (shift) => shift.session_id);
  const opened = groupBy(shifts, (shift) => shift.opened_by);
  const joined = groupBy(attendance, (row) => row.user_id);
  const bonusHistory = loadBonusHistory();
  // Both kinds of start go in, so that the look-up covers the earliest and the latest work on
  // these shifts.
  const earlierWorkSameDay = earlierWorkTest([
    ...shifts.map((shift) => shift.opened_at),
    ...attendance.map((row) => row.checked_in_at),
  ]);

  function computeShift(member: StaffMember, shift: ShiftWork): PayrollShift {
    const { session_id: id, opened_at: started_at } = shift;
    // The limit is passed as a function because it depends on when the first rate was entered.
    return payLine(openerHours(shift), openerSales(shift, shared.has(id)), {
      rate: inForceAt(member, started_at, (firstEntryAt) => backdateLimit(shift, firstEntryAt)),
      workedEarlier: earlierWorkSameDay({ kind: 'session', id, user_id: member.user_id, started_at }),
      bonusRule: isOnPayroll(member) ? bonusRuleInForce(bonusHistory, started_at) : null,
    });
  }

  // The rate is the one in force at the person's check-in, not at the shift's opening. The bonus
  // goes to the opener alone, so the bill figures stay at zero here.
  function computeAttendance(member: StaffMember, row: PayrollAttendanceRow, shift: ShiftWork): PayrollShift {
    const { id, user_id, checked_in_at: started_at } = row;
    const hours = joinedHours(row, shift, asOf);
    const sales = { sales_cents: shift.own_sales_cents.get(user_id) ?? 0, bill_count: 0, avg_check_cents: 0 };
    return payLine(hours, sales, {
      rate: inForceAt(member, started_at, () => hours.closed_at),
      workedEarlier: earlierWorkSameDay({ kind: 'attendance', id, user_id, started_at }),
      bonusRule: null,
    });
  }

  // Staff without work on these shifts are kept, with an empty list of lines.
  return loadStaff().map((member) => {
    const lines = (opened.get(member.user_id) ?? []).map((shift) => computeShift(member, shift));
    for (const row of joined.get(member.user_id) ?? []) {
      const shift = shiftsById.get(row.cash_session_id);
      if (shift) lines.push(computeAttendance(member, row, shift));
    }
    return {
      member,
      lines: lines.sort((a, b) => Number(a.opened_at > b.opened_at) - Number(a.opened_at < b.opened_at)),
    };
  });
}

/**
 * For a shift that closed before the first rate was entered, rate changes still apply until its opener opens the next
 * shift after that entry.
 */
function backdateLimit({ opened_by, closed_at }: ShiftWork, firstEntryAt: string): string | null {
  // A shift closed on 1 May, with the first rate entered on 3 May and the opener's next shift on 6
  // May, gives 6 May. Without a next shift the result is null, as it is for a shift still open.
  if (closed_at === null || closed_at >= firstEntryAt) return closed_at;
  const nextOpening = sqlValue<string | null>(
    'SELECT MIN(opened_at) FROM cash_sessions WHERE opened_by = ? AND opened_at >= ?',
  );
  return nextOpening.get(opened_by, firstEntryAt) ?? null;
}

/**
 * The sales fields are taken out because `openerSales` decides which of them count.
 */
function openerHours({ session_id, opened_by, sales_cents, bill_count, own_sales_cents, ...hours }: ShiftWork): Hours {
  return { session_id, attendance_id: null, ...hours };
}

/** An opener who worked alone gets a share of all takings, otherwise of their own. The bonus always uses all. */
function openerSales(shift: ShiftWork, shared: boolean): Sales {
  // On takings of 100000 from 40 bills, 60000 of them the opener's own, a shared shift pays the
  // sales share on 60000. The average is still 100000 ÷ 40 = 2500.
  return {
    sales_cents: shared ? (shift.own_sales_cents.get(shift.opened_by) ?? 0) : shift.sales_cents,
    bill_count: shift.bill_count,
    avg_check_cents: averageCheckCents(shift.sales_cents, shift.bill_count),
  };
}

function joinedHours(row: PayrollAttendanceRow, shift: ShiftWork, asOf: string): Hours {
  // A check-out ends the work even while the shift goes on. Otherwise an open shift leaves the end
  // null and the minutes run up to `asOf`.
  const end = row.checked_out_at ?? (shift.is_open ? null : (shift.closed_at ?? asOf));
  const minutes = row.banked_minutes + minutesBetween(row.resumed_at ?? row.checked_in_at, end ?? asOf);
  // The line's `opened_at` is the check-in time. Working 1000 minutes pays 960 and sets
  // `long_shift`; exactly 960 does not set it.
  return {
    session_id: shift.session_id,
    attendance_id: row.id,
    opened_at: row.checked_in_at,
    closed_at: end,
    is_open: end === null,
    actual_minutes: minutes,
    paid_minutes: Math.min(minutes, LONG_SHIFT_MINUTES),
    adjusted: false,
    adjustment_note: null,
    long_shift: minutes > LONG_SHIFT_MINUTES,
  };
}

function payLine(hours: Hours, sales: Sales, { rate, workedEarlier, bonusRule }: Terms): PayrollShift {
  const { shift_rate_cents, hourly_rate_cents, sales_bps } = rate;
  // A shift rate of 5000, 480 minutes at 1500 an hour and 150 basis points on 100000 give 5000 +
  // 12000 + 1500 = 18500 before any bonus. For a second piece of work that day the 5000 falls
  // away.
  const pay = {
    shift_pay_cents: workedEarlier ? 0 : shift_rate_cents,
    hourly_pay_cents: hourlyPayCents(hourly_rate_cents, hours.paid_minutes),
    sales_pay_cents: salesPayCents(sales.sales_cents, sales_bps),
    check_bonus_cents: checkBonusCents(bonusRule, sales.bill_count, sales.avg_check_cents),
  };
  // Each part is already rounded to whole cents, so the total always equals the parts shown.
  const total_cents = pay.shift_pay_cents + pay.hourly_pay_cents + pay.sales_pay_cents + pay.check_bonus_cents;
  return { ...hours, shift_rate_cents, hourly_rate_cents, sales_bps, ...sales, ...pay, total_cents };
}
