/** What may leave the till is named here, so that a new setting or column stays behind until someone decides otherwise. */

// biome-ignore format: one group of settings after another
export const SNAPSHOT_SETTING_KEYS = [
  'business_name', 'business_type', 'service_model', 'country', 'currency', 'currency_symbol', 'currency_display',
  'timezone', 'business_day_start_time', 'language',
  'billing_type', 'tables_required', 'tax_registered', 'tax_scheme', 'taxes_enabled', 'custom_charges',
  'require_open_shift', 'stale_session_days', 'cash_handover_at_close', 'cash_drawer_pulse_enabled', 'cashier_pos_only',
  'loyalty_enabled', 'loyalty_stamps_enabled', 'loyalty_stamps_reward_every', 'global_cashback_percent',
  'discount_mode', 'discount_max_percentage', 'discount_max_amount', 'discount_requires_approval',
  'kds_enabled', 'kot_printing_enabled', 'server_app_enabled', 'multi_counter_enabled', 'split_checks_enabled',
  'card_transaction_id_required', 'require_kitchen_delivered_before_settlement', 'printer_method', 'paper_size',
  'pos_order_types', 'pos_default_order_type', 'order_number_prefix', 'order_number_reset_daily', 'invoice_number_prefix',
  'offline_mode',
] as const;

// biome-ignore format: a plain list of names
export const SHIFT_FIELDS = [
  'session_id', 'attendance_id', 'opened_at', 'closed_at', 'is_open', 'actual_minutes', 'paid_minutes', 'adjusted',
  'long_shift', 'shift_rate_cents', 'hourly_rate_cents', 'sales_bps', 'sales_cents', 'bill_count', 'avg_check_cents',
  'shift_pay_cents', 'hourly_pay_cents', 'sales_pay_cents', 'check_bonus_cents', 'total_cents',
] as const;

// biome-ignore format: a plain list of names
export const CLOSURE_FIELDS = [
  'id', 'scope', 'business_date', 'period_start', 'period_end', 'opening_float_cents', 'expected_cash_cents',
  'counted_cash_cents', 'variance_cents', 'gross_collected_cents', 'refunded_cents', 'net_collected_cents',
  'bill_count', 'refund_count', 'z_number', 'closed_by', 'created_at', 'pay_in_cents', 'pay_out_cents', 'safe_drop_cents',
] as const;

export function onlyFields<T>(record: T, fields: readonly (keyof T & string)[]): Record<string, unknown> {
  return Object.fromEntries(fields.map((field) => [field, record[field]]));
}
