/**
 * What the printer needs of a close. `shapeZReportSnapshot` must fit this type, so the compiler reports a field that only
 * one side knows. The lists come from stored JSON, so the layout still checks each value that it reads.
 */
import type { Minor } from '../../rules/money.ts';

export interface ZReportSnapshot {
  z_number: number;
  business_date: string;
  period_start: string;
  period_end: string;
  opening_float_cents: Minor;
  pay_in_cents: Minor;
  pay_out_cents: Minor;
  safe_drop_cents: Minor;
  /** `total` is another name for `total_cents`. */
  payment_methods: readonly { method: string; count: number; total_cents: Minor; total?: Minor }[];
  refund_count: number;
  refunded_cents: Minor;
  /** Older versions stored these in several shapes. */
  tax_components: readonly unknown[];
  staff_sales: readonly SnapshotStaffSales[];
  items_sold: readonly { name: string; quantity: number; total_cents: Minor }[];
  stock_left: readonly { name: string; quantity: number }[];
  staff_pay: SnapshotStaffPay | null;
  expected_cash_cents: Minor;
  counted_cash_cents: Minor;
  variance_cents: Minor;
  day_profit: SnapshotDayProfit | null;
  closed_by: string;
  closed_by_name: string;
  __isReprint: boolean;
  __language?: string;
  __additionalLanguage?: string;
}

interface SnapshotStaffSales {
  user_id: string;
  name: string;
  orderCount: number;
  revenue_cents: Minor;
  /** Other names for the two fields above. */
  orders?: number;
  revenue?: Minor;
}

export interface SnapshotStaffPay {
  name: string;
  paid_minutes: number;
  shift_pay_cents: Minor;
  hourly_rate_cents: Minor;
  hourly_pay_cents: Minor;
  sales_bps: number;
  sales_pay_cents: Minor;
  check_bonus_cents: Minor;
  total_cents: Minor;
}

export interface SnapshotDayProfit {
  cash_total_cents: Minor;
  tax_cents: Minor;
  bonus_cents: Minor;
  ingredient_cost_cents: Minor;
  unknown_cost_quantity: number;
  expenses_cents: Minor;
  payroll_cents: Minor;
  salary_expenses_cents?: Minor;
  net_profit_cents: Minor;
  payroll_unavailable?: boolean;
  adjusted_after_close?: boolean;
}
