import type { ProductRow } from '../../../db/rows/catalog.ts';
import { JSON_LIST, sql } from '../../../db/sql.ts';
import { ago } from '../../../db/timestamps.ts';
import { DAY_MS } from '../../../rules/durations.ts';
import { TERMINAL_ITEM_STATUSES } from '../../../rules/orders/item-statuses.ts';
import { requireLiveProduct } from '../lookups.ts';
import { loadProductRelationsBatch } from '../relations.ts';
import { serializeProduct } from '../serialization.ts';

export const POPULARITY_WINDOW_DAYS = 30;

/** Everything but the image and the purchasing columns. */
const LIST_COLUMNS = [
  'id',
  'category_id',
  'name',
  'description',
  'price',
  'cost',
  'sku',
  'barcode',
  'sale_unit',
  'allow_fractional_quantity',
  'weight_precision',
  'inventory_product_id',
  'inventory_deduction_quantity',
  'is_active',
  'sort_order',
  'track_inventory',
  'stock_quantity',
  'low_stock_threshold',
  'tax_type',
  'tax_rate',
  'tax_category_id',
  'tax_behavior',
  'cb_percent',
  'tags',
  'dietary_tags',
  'deleted_at',
  'created_at',
  'updated_at',
] as const;

type ListedProduct = Pick<ProductRow, (typeof LIST_COLUMNS)[number]> & { has_image: number };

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

/** Units sold of each product in the window. `CROSS JOIN` makes the recent orders drive, not all lines ever sold. */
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
