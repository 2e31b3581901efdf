/** The store's tax settings, and the categories that the catalog screens offer. */

import { isSettingTrue, settingOr } from '../../db/settings/settings-store.ts';
import { hasConfiguredTaxCategories, previewCategoryRate } from '../../rules/tax/categories.ts';
import type { TenantTaxContext } from '../../rules/tax/document.ts';
import { getStoredCountry, getTenantCurrency } from '../settings/regional.ts';
import { getActiveCountryPack } from './active-pack.ts';

export function areTaxesEnabled(): boolean {
  return isSettingTrue('taxes_enabled');
}

export function getBusinessType(): string {
  return settingOr('business_type', 'restaurant');
}

/** Refuses with 409 until setup has stored a country. */
export function getTenantTaxContext(): TenantTaxContext {
  return {
    country: getStoredCountry(),
    currency: getTenantCurrency(),
    business_type: getBusinessType(),
    state_code: settingOr('state_code', ''),
    taxes_enabled: areTaxesEnabled(),
  };
}

/** The categories that a product may be given, with display rates; none until the pack taxes something. */
export function listTaxCategories() {
  const pack = getActiveCountryPack(getStoredCountry());
  const businessType = getBusinessType();
  const ready = hasConfiguredTaxCategories(pack, businessType);
  return {
    pack_id: pack.id,
    country: pack.country,
    categories: (ready ? pack.categories : []).map(({ id, label }) => {
      const rate = previewCategoryRate(pack, businessType, id);
      return { id, label, rate_percent: rate?.percent ?? null, rate_label: rate?.label ?? null };
    }),
    default_category_id: (ready && pack.defaultCategories.product) || null,
    configuration_ready: ready,
    unclassified_category_id: pack.unclassifiedCategoryId,
  };
}
