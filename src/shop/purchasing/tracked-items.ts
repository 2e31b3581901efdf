/*
 * Reads and changes the purchasing details of products and variants that keep their own stock, and
 * lists the purchase categories in use. An update checks the item, writes the resolved fields to
 * the table of its kind and reads it again, all in one transaction.
 */
import { withTxn } from '../../db/connection.ts';
import type { ProductRow } from '../../db/rows/catalog.ts';
import { sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Fields } from '../../rules/fields.ts';
import { groupBy } from '../../rules/lists.ts';
import { PurchasingServiceError } from '../stock/errors.ts';
import { resolvePurchasingFields } from '../stock/purchasing-fields.ts';
import { findStockItem, type PoolKey, type PurchasableStockItem } from '../stock/stock-items.ts';

/**
 * Keyed by the `kind` of a stock item, so the table name in an update comes from this fixed list.
 */
export const ITEM_TABLES = { supply: 'supplies', product: 'products', variant: 'product_variants' } as const;

/** The product or variant, active or not, provided that it has a pool of its own. */
export function getTrackedItem(pool: PoolKey): PurchasableStockItem {
  const [label, notFoundCode] = pool.variantId ? ['Variant', 'variant_not_found'] : ['Product', 'product_not_found'];
  const found = findStockItem(pool);
  // A variant of a deleted product counts as not found, even if its own row exists.
  if (!found || found.productDeleted) throw new PurchasingServiceError(404, `${label} not found`, notFoundCode);
  if (!found.keepsOwnStock) {
    throw new PurchasingServiceError(409, `${label} does not track its own stock`, 'inventory_not_tracked');
  }
  return found.item;
}

export function updateStockItemPurchasing(pool: PoolKey, input: Fields): PurchasableStockItem {
  return withTxn(() => {
    const item = getTrackedItem(pool);
    updateRow<ProductRow>(ITEM_TABLES[item.kind], item.id, {
      ...resolvePurchasingFields(item, input),
      updated_at: now(),
    });
    // Read again so that the caller gets the stored values, not the input.
    return getTrackedItem(pool);
  });
}

/** The categories in use. Names that differ only in case appear once. */
export function listPurchaseCategories(): string[] {
  // `UNION` drops only exact duplicates, and `NOCASE` folds only ASCII letters, so the grouping
  // below has to merge the remaining spellings.
  const names = sqlValue<string>(
    `SELECT purchase_category FROM (
       SELECT purchase_category FROM supplies WHERE deleted_at IS NULL
       UNION SELECT purchase_category FROM products WHERE deleted_at IS NULL
       UNION SELECT v.purchase_category FROM product_variants v JOIN products p ON p.id = v.product_id
         WHERE p.deleted_at IS NULL
     ) WHERE purchase_category IS NOT NULL ORDER BY purchase_category COLLATE NOCASE, purchase_category`,
  ).all();
  // Keeps the first spelling of each name in query order: "Bakery", "Dairy", "dairy" become
  // "Bakery", "Dairy".
  return [...groupBy(names, (name) => name.toLowerCase()).values()].flatMap((spellings) => spellings.slice(0, 1));
}
