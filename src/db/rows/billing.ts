import type { Major, Minor } from '../../rules/money.ts';

/** `bills` */
export interface BillRow {
  id: number;
  bill_number: string;
  order_id: number;
  customer_id: string | null;
  subtotal: Major;
  tax_amount: Major;
  /** JSON text. */
  tax_breakdown: string | null;
  /** JSON text. */
  tax_snapshot: string | null;
  discount_amount: Major;
  discount_type: 'percentage' | 'amount' | null;
  /** A percentage, or an amount in major units, as `discount_type` says. */
  discount_value: number | null;
  discount_reason: string | null;
  delivery_charge: Major;
  packaging_charge: Major;
  service_charge: Major;
  /** JSON list; null on old rows, whose charges are in the three charge columns. */
  charges_breakdown: string | null;
  round_off: Major;
  total: Major;
  paid_amount: Major;
  balance: Major;
  payment_status: 'unpaid' | 'partial' | 'paid' | 'refunded' | 'partially_refunded';
  /** JSON list of payment lines; an old bill may hold a single object. */
  payment_details: string | null;
  paid_at: string | null;
  printed_at: string | null;
  created_at: string;
  updated_at: string;
  split_group_id: string | null;
  split_label: string | null;
}

/** `bill_items`. How many units of a line one check of a split carries. Unsplit bills have no rows. */
export interface BillItemRow {
  bill_id: number;
  order_item_id: number;
  quantity: number;
}

/** `payment_methods`. A method that the store added beside the built-in tenders. */
export interface PaymentMethodRow {
  id: number;
  name: string;
  is_active: number;
  sort_order: number;
  created_at: string;
  updated_at: string;
}

/** `payment_method_merges` */
export interface PaymentMethodMergeRow {
  id: number;
  source_name: string;
  target_name: string;
  affected_payments: number;
  merged_at: string;
}

/** `payment_idempotency`. The first answer to a keyed payment. `user_id` is "legacy" where the sender is unknown. */
export interface PaymentIdempotencyRow {
  user_id: string;
  idempotency_key: string;
  bill_id: string;
  request_hash: string;
  response_json: string;
  created_at: string;
}

/** `payment_transaction_refs`. Ties a card or transfer reference to the one bill that it settled. */
export interface PaymentTransactionRefRow {
  /** The payment line's method, or "custom:" and the id of a configured one. */
  method: string;
  transaction_id: string;
  bill_id: string;
  created_at: string;
}

/** `refunds` */
export interface RefundRow {
  id: number;
  bill_id: number;
  order_item_id: number | null;
  amount_cents: Minor;
  method: string;
  reason: string | null;
  shift_id: string | null;
  approved_by: string;
  created_by: string;
  created_at: string;
  /** 0 when no shift was open; null on rows older than shifts. */
  cash_session_id: number | null;
}

/** `refund_idempotency` */
export interface RefundIdempotencyRow {
  user_id: string;
  idempotency_key: string;
  bill_id: string;
  request_hash: string;
  response_json: string;
  created_at: string;
}

/** `print_logs` */
export interface PrintLogRow {
  id: number;
  bill_id: number;
  user_id: string;
  printed_at: string;
  print_type: string;
}
