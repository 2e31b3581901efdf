/** The tax columns of one line, and taxing it again under the rules that it was sold with. */
import type { ProductRow } from '../../db/rows/catalog.ts';
import type { OrderItemRow } from '../../db/rows/sales.ts';
import { sql } from '../../db/sql.ts';
import { fieldsOf, isList, trimmedText } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import type { ItemTaxResult, TaxCustomer, TenantTaxContext } from '../../rules/tax/document.ts';
import { readSnapshot, type SnapshotSource } from '../../rules/tax/records.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { getActiveCountryPack, getCountryPackByVersion } from '../tax/active-pack.ts';
import { calculateItemTax } from '../tax/document-taxes.ts';

type LineTaxColumns = Pick<OrderItemRow, 'tax_amount' | 'tax_breakdown' | 'tax_snapshot' | 'tax_type' | 'total'>;

/** The total is left unrounded, like the subtotal. */
export function lineTaxColumns(subtotal: Major, tax: ItemTaxResult): LineTaxColumns {
  return {
    tax_amount: tax.tax_amount,
    tax_breakdown: JSON.stringify(tax.tax_breakdown),
    tax_snapshot: tax.tax_snapshot && JSON.stringify(tax.tax_snapshot),
    tax_type: tax.tax_type,
    total: subtotal + (tax.tax_type === 'inclusive' ? 0 : tax.tax_amount),
  };
}

/** Deleted or not: a line that was sold can always be taxed again. */
export function findSoldProduct(productId: string): ProductRow | undefined {
  const product = sql<ProductRow>('SELECT * FROM products WHERE id = ?').get(productId);
  return product?.deleted_at ? withKnownTaxCategory(product) : product;
}

/** A deleted product keeps its tax category when the taxes change, though that may have gone. */
function withKnownTaxCategory(product: ProductRow): ProductRow {
  const { categories, defaultCategories } = getActiveCountryPack(getStoredCountry());
  if (!product.tax_category_id || categories.some(({ id }) => id === product.tax_category_id)) return product;
  return { ...product, tax_category_id: defaultCategories.product ?? null };
}

export function loadProductForTax(productId: string): ProductRow {
  return findSoldProduct(productId) ?? refuse(404, 'Product not found');
}

/**
 * Null when the snapshot cannot be used. If the pack version is no longer installed, the active version of the same
 * pack is used, but never another pack.
 */
export function recalcItemTaxFromSavedSnapshot(
  tenantInfo: TenantTaxContext,
  savedSnapshot: SnapshotSource,
  subtotal: Major,
  customer: TaxCustomer | null,
): ItemTaxResult | null {
  const saved = readSnapshot(savedSnapshot);
  const { categoryId, taxBehavior, categorySource } = fieldsOf(saved?.lines[0]);
  if (!saved || typeof categoryId !== 'string') return null;
  const pack = getCountryPackByVersion(saved.packId, saved.packVersion, tenantInfo.country);
  if ((saved.packId && saved.packId !== pack.id) || !pack.categories.some(({ id }) => id === categoryId)) return null;

  // Without a product id no merchant override is looked up: the saved category already is its result.
  const item = { tax_category_id: categoryId, tax_behavior: trimmedText(taxBehavior) || 'country_default' };
  const result = calculateItemTax(tenantInfo, item, subtotal, customer, pack);
  const snapshot = result.tax_snapshot;
  if (snapshot?.lines[0]) {
    const { merchantOverridesApplied } = saved;
    if (categorySource) Object.assign(snapshot.lines[0], { categorySource });
    if (isList(merchantOverridesApplied)) Object.assign(snapshot, { merchantOverridesApplied });
  }
  return result;
}
