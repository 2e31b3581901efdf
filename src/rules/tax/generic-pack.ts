/*
 * Supplies the tax packs that ship with the program and finds one by country. The only pack has
 * categories for each line kind but no rules, so a line can be classified without being given a
 * tax. The lookup falls back to this pack, so callers get a usable pack for any country.
 */
import { LOCAL_PUBLISHER, type TaxPack } from './pack.ts';

/** Serves every store whose country has no active pack, and taxes nothing. Its stored digest covers the key order. */
const GENERIC_PACK: TaxPack = {
  schemaVersion: 1,
  id: 'local-generic',
  publisher: LOCAL_PUBLISHER,
  version: '1.0.0',
  country: '*',
  jurisdiction: '*',
  currency: 'XXX',
  effectiveFrom: '2026-01-01',
  publishedAt: '2026-01-01',
  minMirelVersion: '2.4.0',
  taxPoint: 'finalized_at',
  inclusivePricingDefault: false,
  registrationNumberLabel: 'Tax registration',
  categories: [
    { id: 'standard', label: 'Standard', ruleIds: [] },
    { id: 'packaging', label: 'Packaging', ruleIds: [] },
    { id: 'delivery', label: 'Delivery', ruleIds: [] },
    { id: 'service_charge', label: 'Service charge', ruleIds: [] },
    { id: 'addon', label: 'Add-on', ruleIds: [] },
    { id: 'unclassified', label: 'Unclassified', ruleIds: [] },
  ],
  defaultCategories: {
    product: 'standard',
    packaging: 'packaging',
    delivery: 'delivery',
    service_charge: 'service_charge',
    addon: 'addon',
  },
  unclassifiedCategoryId: 'unclassified',
  rules: [],
  taxRounding: { scope: 'line', method: 'half_up', decimalPlaces: 2, remainderAllocation: 'largest_remainder' },
  payableRounding: { increment: '0.01', method: 'half_up' },
};

/**
 * Searched in order by `getBundledCountryPack`, so the first of two packs for one country would
 * win.
 */
export const BUNDLED_COUNTRY_PACKS: readonly TaxPack[] = [GENERIC_PACK];

/** The id under which a pack's version is stored. */
export function bundledPackVersionId(pack: Pick<TaxPack, 'id' | 'version'>): string {
  return `${pack.id}@${pack.version}`;
}

export function getBundledCountryPack(country: string): TaxPack {
  // Matches the code exactly. `US` equals no listed country, so the generic pack is returned.
  return BUNDLED_COUNTRY_PACKS.find((pack) => pack.country === country) ?? GENERIC_PACK;
}
