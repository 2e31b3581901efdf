/*
 * Declares the row shapes of the catalogue tables: categories, products with their variants, and
 * add-ons with their groups. Rows refer to one another by string ids, so a variant carries its
 * product's id and an add-on carries its group's. Prices use the `Major` type, while flags, counts
 * and rates are plain numbers. Interfaces vanish when compiled, so nothing here checks a query
 * result at run time.
 */
import type { Major } from '../../rules/money.ts';
import type { PurchasingFields } from '../../rules/stock/purchasing-fields.ts';

/** `categories` */
export interface CategoryRow {
  id: string;
  name: string;
  description: string | null;
  image_url: string | null;
  sort_order: number;
  /**
   * SQLite has no boolean type, so flags are numbers throughout these rows. A strict comparison
   * with `true` would never hold.
   */
  is_active: number;
  parent_id: string | null;
  slug: string | null;
  color: string | null;
  icon: string | null;
  deleted_at: string | null;
  created_at: string;
  updated_at: string;
}

/** `products` */
export interface ProductRow extends PurchasingFields {
  id: string;
  category_id: string | null;
  name: string;
  description: string | null;
  price: Major;
  cost: Major | null;
  sku: string | null;
  barcode: string | null;
  sale_unit: 'each' | 'kg' | 'g' | 'lb' | 'ml' | 'cl' | 'l' | 'fl oz' | 'oz';
  allow_fractional_quantity: number;
  weight_precision: number;
  image_url: string | null;
  is_active: number;
  sort_order: number;
  track_inventory: number;
  stock_quantity: number;
  low_stock_threshold: number;
  tax_type: string;
  tax_rate: number;
  tax_category_id: string | null;
  tax_behavior: string;
  /** Null follows the store-wide rate. */
  cb_percent: number | null;
  /** JSON text. */
  tags: string | null;
  inventory_product_id: string | null;
  inventory_deduction_quantity: number | null;
  deleted_at: string | null;
  created_at: string;
  updated_at: string;
  /** JSON text. */
  dietary_tags: string | null;
}

/** `product_variants` */
export interface ProductVariantRow extends PurchasingFields {
  id: string;
  product_id: string;
  name: string;
  sku: string | null;
  barcode: string | null;
  price: Major;
  online_price: Major | null;
  cost_price: Major | null;
  track_inventory: number;
  stock_quantity: number;
  /**
   * Nullable here, though the product's own threshold is not. Handle null before comparing,
   * because JavaScript turns it into 0: `0 <= null` is true and `3 <= null` is false.
   */
  low_stock_threshold: number | null;
  inventory_product_id: string | null;
  inventory_deduction_quantity: number | null;
  is_active: number;
  sort_order: number;
  created_at: string;
  updated_at: string;
  recipe_multiplier: number;
}

/** `addon_groups` */
export interface AddonGroupRow {
  id: string;
  name: string;
  description: string | null;
  is_required: number;
  /**
   * Always a number, while the maximum may be null, so a range check has to skip its upper bound
   * in that case.
   */
  min_selection: number;
  /** Null means no maximum. */
  max_selection: number | null;
  allow_multiple_quantities: number;
  is_active: number;
  sort_order: number;
  created_at: string;
  updated_at: string;
}

/** `addons` */
export interface AddonRow {
  id: string;
  addon_group_id: string;
  name: string;
  price: Major;
  tax_category_id: string | null;
  tax_behavior: string;
  inherit_parent_tax_category: number;
  is_active: number;
  sort_order: number;
  created_at: string;
  updated_at: string;
  track_inventory: number;
  stock_quantity: number;
  low_stock_threshold: number;
}
