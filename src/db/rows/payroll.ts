import type { Minor } from '../../rules/money.ts';

/** `payroll_rate_history`. Rates in force from their time until the next change. */
export interface PayrollRateHistoryRow {
  id: number;
  user_id: string;
  hourly_rate_cents: Minor;
  /** Basis points: 200 is 2 %. */
  sales_bps: number;
  effective_from: string;
  set_by: string | null;
  shift_rate_cents: Minor;
}

/** `payroll_bonus_rules` */
export interface PayrollBonusRuleRow {
  id: number;
  rule_json: string;
  effective_from: string;
  set_by: string | null;
}

/** `payroll_shift_adjustments` */
export interface PayrollShiftAdjustmentRow {
  cash_session_id: number;
  paid_minutes: number;
  note: string | null;
  updated_by: string;
  updated_at: string;
}

/** `payroll_attendance`. A staff member's presence on a shift that somebody else opened. */
export interface PayrollAttendanceRow {
  id: number;
  cash_session_id: number;
  user_id: string;
  checked_in_at: string;
  checked_out_at: string | null;
  created_by: string | null;
  created_at: string;
  banked_minutes: number;
  resumed_at: string | null;
}

/** `payroll_payouts` */
export interface PayrollPayoutRow {
  id: number;
  user_id: string;
  start_date: string;
  end_date: string;
  amount_cents: Minor;
  note: string | null;
  paid_at: string;
  paid_by: string | null;
}
