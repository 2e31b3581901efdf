import type { Major } from '../../rules/money.ts';

/** `tables` */
export interface DiningTableRow {
  id: string;
  number: string;
  capacity: number;
  status: 'available' | 'occupied' | 'reserved' | 'cleaning' | 'held';
  floor: string | null;
  section: string | null;
  position_x: number | null;
  position_y: number | null;
  kitchen_station_id: string | null;
  is_active: number;
  created_at: string;
  updated_at: string;
  reservation_customer_id: string | null;
}

/** `counters`. A service counter of multi-counter checkout. */
export interface CounterRow {
  id: string;
  name: string;
  role: 'ordering' | 'payment' | 'combined';
  is_active: number;
  sort_order: number;
  created_at: string;
  updated_at: string;
}

/** `orders` */
export interface OrderRow {
  id: number;
  order_number: string;
  table_id: string | null;
  customer_id: string | null;
  user_id: string | null;
  type: 'dine_in' | 'takeaway' | 'delivery' | 'online';
  delivery_address: string | null;
  expected_payment_method: string | null;
  delivery_note: string | null;
  guest_count: number | null;
  special_instructions: string | null;
  packaging_charge: Major;
  delivery_charge: Major;
  service_charge: Major;
  /** JSON list; null on old rows, whose charges are in the three charge columns. */
  charges_breakdown: string | null;
  status: 'pending' | 'preparing' | 'ready' | 'served' | 'completed' | 'cancelled';
  subtotal: Major;
  tax_amount: Major;
  /** JSON text. */
  tax_breakdown: string | null;
  /** JSON text. */
  tax_snapshot: string | null;
  packaging_tax_category_id: string | null;
  delivery_tax_category_id: string | null;
  service_charge_tax_category_id: string | null;
  discount_amount: Major;
  discount_type: 'percentage' | 'amount' | null;
  /** A percentage, or an amount in major units, as `discount_type` says. */
  discount_value: number | null;
  discount_reason: string | null;
  round_off: Major;
  total: Major;
  cooking_started_at: string | null;
  ready_at: string | null;
  served_at: string | null;
  completed_at: string | null;
  cancelled_at: string | null;
  cancellation_reason: string | null;
  created_at: string;
  updated_at: string;
  online_platform: string | null;
  external_order_id: string | null;
  expected_payment_method_id: number | null;
  /** ISO 8601. */
  scheduled_for: string | null;
  release_status: 'scheduled' | 'released' | 'blocked';
  /** ISO 8601. */
  released_at: string | null;
  release_blocked_reason: string | null;
  checkout_stage: 'building' | 'awaiting_payment' | 'paid';
  dispatch_policy: 'immediate' | 'on_payment';
  offline_sale_id: string | null;
  offline_sold_at: string | null;
  offline_cash_session_id: number | null;
  offline_synced_at: string | null;
}

/**
 * `order_items`.
 * A line of an order. A voided or refunded line also has a negative mirror line with status "void_adjustment".
 */
export interface OrderItemRow {
  id: number;
  order_id: number;
  product_id: string;
  product_name: string;
  product_sku: string | null;
  unit_price: Major;
  /** Fractional for a product sold by measure. */
  quantity: number;
  /** What the sale took from stock, and so exactly what a cancellation returns. */
  inventory_deducted_quantity: number;
  inventory_product_id: string | null;
  subtotal: Major;
  tax_amount: Major;
  /** JSON text. */
  tax_breakdown: string | null;
  /** JSON text. */
  tax_snapshot: string | null;
  tax_type: string | null;
  discount_amount: Major;
  total: Major;
  /** JSON text. */
  variant_selection: string | null;
  /** JSON text. */
  modifier_selection: string | null;
  special_instructions: string | null;
  status:
    | 'pending'
    | 'preparing'
    | 'ready'
    | 'served'
    | 'completed'
    | 'cancelled'
    | 'voided'
    | 'void_adjustment'
    | 'refunded';
  created_at: string;
  updated_at: string;
  voided_at: string | null;
  /** JSON text. */
  recipe_snapshot: string | null;
  variant_id: string | null;
  inventory_variant_id: string | null;
  price_overridden: number;
  original_unit_price: Major | null;
  price_override_reason: string | null;
  price_overridden_by: string | null;
  price_overridden_at: string | null;
  ingredient_cost: Major | null;
  ingredient_cost_known: number;
}

/** `order_item_addons`. An add-on as it was when its line was sold. */
export interface OrderItemAddonRow {
  id: number;
  order_item_id: number;
  addon_id: string | null;
  addon_name: string;
  price: Major;
  quantity: number;
  created_at: string;
  /** What the sale took from stock, and so exactly what a cancellation returns. */
  inventory_deducted_quantity: number;
}

/** `order_audit_log` */
export interface OrderAuditRow {
  id: number;
  order_id: number;
  order_item_id: number | null;
  actor_user_id: string;
  action: string;
  details_json: string | null;
  created_at: string;
}

/** `held_orders`. A cart parked on a table. The code, not the schema, allows only one per table. */
export interface HeldOrderRow {
  id: string;
  table_id: string;
  /** JSON text. */
  items: string;
  customer_id: string | null;
  guest_count: number;
  order_notes: string | null;
  created_at: string;
  updated_at: string;
  /** JSON text. */
  waived_charge_ids: string;
  /** JSON text. */
  opted_in_charge_ids: string;
}

/** `order_idempotency`. The first answer to a keyed order write. `user_id` is "legacy" where the sender is unknown. */
export interface OrderIdempotencyRow {
  user_id: string;
  idempotency_key: string;
  request_hash: string;
  response_json: string;
  created_at: string;
}
