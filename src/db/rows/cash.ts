import type { Minor } from '../../rules/money.ts';

/** `cash_closures`. The frozen Z snapshot of a business day or of one shift. */
export interface CashClosureRow {
  id: number;
  scope: 'day' | 'session';
  business_date: string;
  period_start: string;
  period_end: string;
  opening_float_cents: Minor;
  expected_cash_cents: Minor;
  counted_cash_cents: Minor;
  variance_cents: Minor;
  gross_collected_cents: Minor;
  refunded_cents: Minor;
  net_collected_cents: Minor;
  bill_count: number;
  refund_count: number;
  payment_methods_json: string;
  staff_sales_json: string;
  tax_components_json: string;
  z_number: number;
  closed_by: string;
  notes: string | null;
  created_at: string;
  pay_in_cents: Minor;
  pay_out_cents: Minor;
  safe_drop_cents: Minor;
  cash_movements_json: string;
  day_profit_json: string | null;
  late_offline_json: string | null;
}

/** `cash_sessions`. A shift. At most one is open. */
export interface CashSessionRow {
  id: number;
  opened_by: string;
  opened_by_name: string;
  opened_at: string;
  opening_float_cents: Minor;
  status: 'open' | 'closed';
  closed_at: string | null;
  closed_by: string | null;
  closure_id: number | null;
  handover_json: string | null;
}

/** `cash_drawer_movements`. Cash in or out that is neither a sale nor a refund. The type gives the direction. */
export interface CashDrawerMovementRow {
  id: number;
  business_date: string;
  movement_type: 'opening_float' | 'pay_in' | 'pay_out' | 'safe_drop';
  amount_cents: Minor;
  reason: string | null;
  created_by: string;
  created_at: string;
  voided_at: string | null;
  voided_by: string | null;
  void_reason: string | null;
  /** 0 when no shift was open; null on rows older than shifts. */
  cash_session_id: number | null;
}

/** `expense_categories` */
export interface ExpenseCategoryRow {
  id: string;
  name: string;
  name_key: string;
  is_active: number;
  created_by: string;
  updated_by: string;
  created_at: string;
  updated_at: string;
}

/** `expenses`. The only change to a row is to void it; a correction is a new row that replaces it. */
export interface ExpenseRow {
  id: string;
  category_id: string;
  category_name: string;
  description: string;
  payee: string | null;
  notes: string | null;
  amount_minor: Minor;
  currency_code: string;
  incurred_on: string;
  created_by: string;
  created_at: string;
  replaces_expense_id: string | null;
  voided_at: string | null;
  voided_by: string | null;
  void_reason: string | null;
}

/** `expense_payments`. A payment, or the reversal of one; both amounts are positive. */
export interface ExpensePaymentRow {
  id: string;
  expense_id: string;
  amount_minor: Minor;
  method: 'cash' | 'card' | 'bank_transfer' | 'other';
  business_date: string;
  reversal_of: string | null;
  reason: string | null;
  cash_movement_id: number | null;
  created_by: string;
  created_at: string;
  reference: string | null;
}

/** `expense_mutations`. The stored answer of a keyed expense write. */
export interface ExpenseMutationRow {
  actor_user_id: string;
  idempotency_key: string;
  operation: string;
  resource_id: string;
  request_hash: string;
  response_json: string;
  created_at: string;
}
