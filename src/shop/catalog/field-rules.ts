/** The field rules that products, categories and add-ons have in common. */
import { isNone, isOneOf, toText } from '../../rules/fields.ts';
import { hasConfiguredTaxCategories } from '../../rules/tax/categories.ts';
import { TAX_BEHAVIORS } from '../../rules/tax/pack.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { getActiveCountryPack } from '../tax/active-pack.ts';
import { getBusinessType } from '../tax/tax-settings.ts';

/** Refuses the request with this message, recording it as the caller's route requires. */
export type Reject = (message: string) => never;

export const DEFAULT_TAX_BEHAVIOR = 'country_default';
export const TAX_BEHAVIOR_RULE = `must be one of: ${TAX_BEHAVIORS.join(', ')}`;

export function normalizeNullableString(value: unknown): string | null {
  if (isNone(value)) return null;
  return typeof value === 'string' ? value.trim() || null : toText(value);
}

export function slugForName(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}

/** Undefined when none was chosen. */
export function readTaxBehavior(value: unknown, reject: Reject): string | undefined {
  if (value === undefined || value === null) return undefined;
  return isOneOf(TAX_BEHAVIORS, value) ? value : reject(`tax_behavior ${TAX_BEHAVIOR_RULE}`);
}

/** What the store's active pack lets a product or add-on be classified as. */
export function loadTaxChoices() {
  const country = getStoredCountry();
  const businessType = getBusinessType();
  const pack = getActiveCountryPack(country);
  return {
    country,
    businessType,
    packId: pack.id,
    configured: hasConfiguredTaxCategories(pack, businessType),
    categoryIds: new Set(pack.categories.map(({ id }) => id)),
  };
}

export function validateTaxCategoryId(value: unknown, reject: Reject): void {
  if (isNone(value)) return;
  if (typeof value !== 'string') reject('tax_category_id must be a string or null');
  const { country, businessType, configured, categoryIds } = loadTaxChoices();
  if (!configured) {
    reject(`No configured tax categories are available for country ${country} and business type ${businessType}`);
  }
  if (!categoryIds.has(value)) reject(`Unknown tax_category_id "${value}" for country ${country}`);
}
