/*
 * Declares the row shapes for stock: two movement ledgers, the supplies and recipes that use them,
 * and the suppliers, deliveries and consignment settlements. Movements store both the change and
 * the stock it left, so a row can be read without adding up those before it. Money comes in two
 * units, `Major` for supply costs and `Minor` for receipts and settlements, and must be converted
 * when it passes between them.
 */
import type { Major, Minor } from '../../rules/money.ts';
import type { PurchasingFields } from '../../rules/stock/purchasing-fields.ts';

/** `inventory_movements`. An entry of the append-only ledger of one pool: a product, a variant of it, or an add-on. */
export interface InventoryMovementRow {
  id: number;
  product_id: string | null;
  /**
   * Signed. With 10 in stock, a delta of -3 goes with a `stock_after` of 7.
   */
  quantity_delta: number;
  movement_type: 'sale' | 'cancel_restore' | 'adjustment';
  reference_type: string | null;
  reference_id: string | null;
  reason: string | null;
  actor_user_id: string;
  stock_after: number;
  created_at: string;
  imported_by_user_id: string | null;
  import_batch_id: string | null;
  source_actor_user_id: string | null;
  source_reference_type: string | null;
  source_reference_id: string | null;
  source_reason: string | null;
  source_created_at: string | null;
  variant_id: string | null;
  addon_id: string | null;
}

/** `supplies`. An ingredient or consumable, counted in its base unit. */
export interface SupplyRow extends PurchasingFields {
  id: string;
  name: string;
  base_unit: 'each' | 'g' | 'kg' | 'ml' | 'l';
  stock_quantity: number;
  /**
   * Null is possible here, so a low-stock check needs a case for it before it compares.
   */
  low_stock_threshold: number | null;
  is_active: number;
  deleted_at: string | null;
  created_at: string;
  updated_at: string;
  /** Weighted average for one base unit. */
  unit_cost: Major | null;
  takeaway_only: number;
}

/** `supply_movements` */
export interface SupplyMovementRow {
  id: number;
  supply_id: string;
  quantity_delta: number;
  movement_type: 'receive' | 'count' | 'adjustment' | 'waste' | 'recipe_depletion' | 'recipe_restore';
  unit: 'each' | 'g' | 'kg' | 'ml' | 'l';
  stock_after: number;
  reason: string | null;
  actor_user_id: string;
  reference_type: string | null;
  reference_id: string | null;
  created_at: string;
  /**
   * Null means that the cost is unknown, which is not the same as a cost of 0. A sum that treats
   * null as 0 would understate the total.
   */
  unit_cost: Major | null;
  total_cost: Major | null;
  unit_cost_after: Major | null;
}

/** `recipes` */
export interface RecipeRow {
  id: string;
  product_id: string;
  yield_quantity: number;
  is_active: number;
  created_at: string;
  updated_at: string;
}

/** `recipe_items` */
export interface RecipeItemRow {
  id: string;
  recipe_id: string;
  supply_id: string;
  quantity: number;
  /**
   * Nothing in the type ties this to the supply's `base_unit`. A recipe may say 500 g of a supply
   * that is counted in kg, and the quantity must become 0.5 before it is taken from stock.
   */
  unit: 'each' | 'g' | 'kg' | 'ml' | 'l';
  created_at: string;
}

/** `suppliers` */
export interface SupplierRow {
  id: string;
  name: string;
  phone: string | null;
  note: string | null;
  deleted_at: string | null;
  created_at: string;
  updated_at: string;
}

/** `purchase_receipts`. A delivery counted in packs; also the idempotency record of the request that made it. */
export interface PurchaseReceiptRow {
  id: string;
  item_kind: 'supply' | 'product' | 'variant';
  /**
   * `item_kind` tells which kind of item was delivered. All three ids are nullable, so the type
   * does not enforce that the matching one is filled.
   */
  supply_id: string | null;
  product_id: string | null;
  variant_id: string | null;
  supplier_id: string | null;
  packs: number;
  pack_size: number;
  quantity: number;
  /**
   * Minor units, unlike `unit_cost` of a supply, which is in major units.
   */
  pack_cost_cents: Minor | null;
  total_cost_cents: Minor | null;
  currency_code: string;
  paid_from_cash: number;
  expense_id: string | null;
  note: string | null;
  idempotency_key: string | null;
  request_hash: string | null;
  response_json: string | null;
  created_by: string;
  created_at: string;
  /**
   * Null and 'none' are two different values; a check for one does not catch the other.
   */
  payment_mode: 'cash' | 'later' | 'consignment' | 'none' | null;
}

/** `consignment_settlements` */
export interface ConsignmentSettlementRow {
  id: string;
  kind: 'settlement' | 'return';
  supplier_id: string | null;
  product_id: string;
  variant_id: string | null;
  quantity: number;
  amount_minor: Minor | null;
  currency_code: string | null;
  through_movement_id: number | null;
  expense_id: string | null;
  created_by: string;
  created_at: string;
}
