/** Taxes a sale under the store's pack and the merchant's overrides. Amounts are in major units. */
import type { TaxOverrideRow } from '../../db/rows/tax.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { unlessUnreadable } from '../../rules/errors.ts';
import { fieldsOf, isOneOf, parseJson } from '../../rules/fields.ts';
import {
  type ChargeTaxContext,
  type DocumentItem,
  type DocumentTaxes,
  type ItemTaxResult,
  type MerchantOverride,
  type TaxableDocument,
  type TaxableProduct,
  type TaxCustomer,
  type TenantTaxContext,
  taxDocument,
  untaxedDocument,
  untaxedItem,
} from '../../rules/tax/document.ts';
import { CHARGE_KINDS, type ChargeKind, type TaxPack } from '../../rules/tax/pack.ts';
import type { ChargeTaxes } from '../../rules/tax/records.ts';
import { getActiveCountryPack } from './active-pack.ts';
import { areTaxesEnabled } from './tax-settings.ts';

type OverrideValueRow = Pick<TaxOverrideRow, 'id' | 'entity_type' | 'entity_id' | 'value_json'>;
/**
 * A kind that is missing here has no usable override.
 */
type ConfiguredCharges = Partial<Record<ChargeKind, { categoryId: string; overrideId: string }>>;

/**
 * Overrides hang on a pack version, and activation moves them to the new one. The pack id is the
 * first parameter; callers append further conditions and the order.
 */
const ACTIVE_OVERRIDES = `SELECT id, entity_type, entity_id, value_json FROM tax_overrides
  WHERE pack_version_id = (SELECT active_version_id FROM country_packs WHERE id = ?) AND field_name = 'tax_category_id'`;

/** An override's value is `{ categoryId }`, or in older rows the bare id. */
function readOverride({ id, value_json }: OverrideValueRow): MerchantOverride | null {
  const value = parseJson(value_json);
  const categoryId = typeof value === 'string' ? value : fieldsOf(value).categoryId;
  return typeof categoryId === 'string' && categoryId ? { id, categoryId } : null;
}

/** Only a product's newest override counts, even when its value is unusable. */
function productOverrides(packId: string, items: readonly DocumentItem[]): Map<string, MerchantOverride> {
  const overrides = new Map<string, MerchantOverride>();
  const productIds = items.flatMap(({ product }) => (product.id == null ? [] : String(product.id)));
  if (productIds.length === 0) return overrides;
  // If the table cannot be read, the sale goes on without product overrides.
  const oldestFirst = unlessUnreadable(() =>
    sql<OverrideValueRow>(
      `${ACTIVE_OVERRIDES} AND entity_type = 'product' AND entity_id IN ${JSON_LIST} ORDER BY updated_at, rowid`,
    ).all(packId, JSON.stringify(productIds)),
  );
  // Rows run from oldest to newest, so a later one replaces an earlier one. The delete matters: if
  // the newest row is unusable, it must also remove the older override already in the map.
  // Reversing the order would let the oldest row win.
  for (const row of oldestFirst ?? []) {
    const override = readOverride(row);
    if (override) overrides.set(String(row.entity_id), override);
    else overrides.delete(String(row.entity_id));
  }
  return overrides;
}

/** A standard charge is taxed only once an override names its category. */
function getConfiguredChargeTaxCategories(country: string): ConfiguredCharges {
  const configured: ConfiguredCharges = {};
  // Newest first, the opposite of the product query, because the loop below keeps the first usable
  // row of a kind. An unusable newest row is skipped here, so an older usable one still counts.
  // With taxes off there are no rows, and every charge column ends up null.
  const newestFirst = unlessUnreadable(() =>
    areTaxesEnabled()
      ? sql<OverrideValueRow>(`${ACTIVE_OVERRIDES} AND entity_id IS NULL ORDER BY updated_at DESC, rowid DESC`).all(
          getActiveCountryPack(country).id,
        )
      : [],
  );
  for (const row of newestFirst ?? []) {
    const override = readOverride(row);
    if (override && isOneOf(CHARGE_KINDS, row.entity_type)) {
      configured[row.entity_type] ??= { categoryId: override.categoryId, overrideId: override.id };
    }
  }
  return configured;
}

/** The configured categories as the columns in which an order freezes them. */
export function chargeTaxCategoryColumns(country: string): Record<`${ChargeKind}_tax_category_id`, string | null> {
  const { packaging, delivery, service_charge } = getConfiguredChargeTaxCategories(country);
  return {
    packaging_tax_category_id: packaging?.categoryId ?? null,
    delivery_tax_category_id: delivery?.categoryId ?? null,
    service_charge_tax_category_id: service_charge?.categoryId ?? null,
  };
}

/** Pass all items and charges of a document together, so that document-scope rounding spans them. */
export function calculateDocumentTaxes(
  tenant: TenantTaxContext,
  document: TaxableDocument & { packOverride?: TaxPack },
): DocumentTaxes {
  // Returns before any pack or override is read, so a shop with taxes off does not depend on the
  // tax tables.
  if (!tenant.taxes_enabled) return untaxedDocument(document.items);
  // A given pack replaces the active one, for instance to tax under the pack of an earlier sale.
  // Product overrides are still looked up by its id, and so come from that pack's currently active
  // version, not from the version passed in.
  const pack = document.packOverride ?? getActiveCountryPack(tenant.country);
  // The date is the present moment in UTC, also when an older document is calculated again.
  return taxDocument(document, {
    tenant,
    pack,
    productOverrides: productOverrides(pack.id, document.items),
    transactionDate: new Date().toISOString(),
  });
}

/** Taxes one line that is added or changed alone. */
export function calculateItemTax(
  tenant: TenantTaxContext,
  product: TaxableProduct,
  taxableAmount: number,
  customer: TaxCustomer | null = null,
  packOverride?: TaxPack,
): ItemTaxResult {
  // The line forms a document of its own, so document-scope rounding sees nothing else. Lines
  // taxed one by one can therefore add up to a slightly different tax than the same lines taxed
  // together.
  const items = [{ product, taxableAmount }];
  return calculateDocumentTaxes(tenant, { items, customer, packOverride }).itemResults[0] ?? untaxedItem();
}

export function calculateConfiguredChargeTaxes(
  tenant: TenantTaxContext,
  chargeContext: ChargeTaxContext,
  customer: TaxCustomer | null = null,
  packOverride?: TaxPack,
): ChargeTaxes {
  // With no items, the result covers the charges alone. Where rounding spans the document, use
  // calculateDocumentTaxes with items and charges together instead of adding this to separate item
  // taxes.
  return calculateDocumentTaxes(tenant, { items: [], chargeContext, customer, packOverride }).chargeTaxes;
}
