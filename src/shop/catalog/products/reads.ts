import type { ProductRow } from '../../../db/rows/catalog.ts';
import { JSON_LIST, sql } from '../../../db/sql.ts';
import { ago } from '../../../db/timestamps.ts';
import { DAY_MS } from '../../../rules/durations.ts';
import { TERMINAL_ITEM_STATUSES } from '../../../rules/orders/item-statuses.ts';
import type { PurchasingFields } from '../../../rules/stock/purchasing-fields.ts';
import { requireLiveProduct } from '../lookups.ts';
import { loadProductRelationsBatch } from '../relations.ts';
import { serializeProduct } from '../serialization.ts';

export const POPULARITY_WINDOW_DAYS = 30;

type ListedColumn = Exclude<keyof ProductRow, 'image_url' | keyof PurchasingFields>;

/** Written as a record, so that the compiler reports a column of `ProductRow` that is missing here. */
const LIST_COLUMNS = Object.keys({
  id: true,
  category_id: true,
  name: true,
  description: true,
  price: true,
  cost: true,
  sku: true,
  barcode: true,
  sale_unit: true,
  allow_fractional_quantity: true,
  weight_precision: true,
  inventory_product_id: true,
  inventory_deduction_quantity: true,
  is_active: true,
  sort_order: true,
  track_inventory: true,
  stock_quantity: true,
  low_stock_threshold: true,
  tax_type: true,
  tax_rate: true,
  tax_category_id: true,
  tax_behavior: true,
  cb_percent: true,
  tags: true,
  dietary_tags: true,
  deleted_at: true,
  created_at: true,
  updated_at: true,
} satisfies Record<ListedColumn, true>);

type ListedProduct = Pick<ProductRow, ListedColumn> & { has_image: number };

const SELECT_LIST = `
  SELECT ${LIST_COLUMNS.map((column) => `p.${column}`).join(', ')},
    COALESCE(octet_length(p.image_url), 0) > 0 AS has_image
  FROM products p LEFT JOIN categories c ON c.id = p.category_id`;

export interface ProductFilter {
  readonly categoryId?: string;
  /** On sale: active, and not in an inactive category. */
  readonly activeOnly?: boolean;
  readonly search?: string;
  readonly barcode?: string;
  readonly lowStockOnly?: boolean;
}

export function listProducts(filter: ProductFilter, includeInactiveVariants: boolean) {
  const { categoryId, activeOnly, search, lowStockOnly } = filter;
  const barcode = filter.barcode?.trim();
  if (filter.barcode && !barcode) return [];

  const conditions = [
    'p.deleted_at IS NULL',
    categoryId && 'p.category_id = @categoryId',
    activeOnly && 'p.is_active = 1 AND (c.id IS NULL OR c.is_active = 1)',
    search && '(p.name LIKE @pattern OR p.sku LIKE @pattern)',
    barcode && 'p.barcode = @barcode',
    lowStockOnly && 'p.track_inventory = 1 AND p.stock_quantity <= p.low_stock_threshold',
  ].filter(Boolean);
  const products = sql<ListedProduct>(
    `${SELECT_LIST} WHERE ${conditions.join(' AND ')} ORDER BY p.sort_order, p.name`,
  ).all({ categoryId, pattern: `%${search}%`, barcode });

  const relations = loadProductRelationsBatch(products, { includeInactiveVariants });
  return products.map((product) => serializeProduct(product, relations.get(product.id)));
}

export function getProduct(id: string, includeInactiveVariants: boolean) {
  const product = requireLiveProduct(id);
  return serializeProduct(product, loadProductRelationsBatch([product], { includeInactiveVariants }).get(id));
}

/** Units sold of each product in the window. `CROSS JOIN` makes SQLite start from recent orders, not all lines. */
export function getProductPopularity(): Record<string, number> {
  const sold = sql<{ product_id: string; units: number }>(
    `SELECT i.product_id, SUM(i.quantity) AS units
     FROM orders o CROSS JOIN order_items i ON i.order_id = o.id
     WHERE o.created_at >= ? AND o.status <> 'cancelled' AND COALESCE(i.status, '') NOT IN ${JSON_LIST}
       AND i.quantity > 0 AND i.product_id IS NOT NULL
     GROUP BY i.product_id`,
  ).all(ago(POPULARITY_WINDOW_DAYS * DAY_MS), JSON.stringify(TERMINAL_ITEM_STATUSES));
  return Object.fromEntries(sold.map(({ product_id, units }) => [product_id, units]));
}
