import type { Client, Json } from './client.ts';

type ChargeKind = 'packaging' | 'delivery' | 'service_charge';

interface SimpleTax {
  /** Percent; 10 unless given. */
  rate?: number;
  /** Whether prices contain the tax; it is added on top unless true. */
  inclusive?: boolean;
  /** The charges that are taxed as well; none unless given. */
  charges?: ChargeKind[];
}

/** The category that `enableTax` creates. */
export const TAXED = 'standard';

/** The manual configuration form for percentages by category label. The first category is used for all defaults. */
export function manualTaxForm(rates: Record<string, number>, inclusive = false) {
  const [first] = Object.keys(rates);
  return {
    inclusive,
    categories: Object.entries(rates).map(([label, value]) => ({
      label,
      tempId: label,
      components: [{ label: 'VAT', type: 'percent', value }],
    })),
    defaultProductCategoryTempId: first,
    packagingCategoryTempId: first,
    deliveryCategoryTempId: first,
    serviceChargeCategoryTempId: first,
  };
}

/**
 * Switches on one tax titled "VAT". It applies to the products that exist now; give later ones `tax_category_id: TAXED`.
 * Calling it again saves a new version of the pack, as a change of rate does.
 */
export async function enableTax(owner: Client, { rate = 10, inclusive, charges = [] }: SimpleTax = {}): Promise<Json> {
  const saved = await owner.post('/api/tax-packs/manual-config', manualTaxForm({ Standard: rate }, inclusive)).ok();
  for (const entity_type of charges) {
    await owner.post('/api/tax-packs/overrides', { entity_type, category_id: TAXED }).ok();
  }
  return saved;
}
