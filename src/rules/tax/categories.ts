/** What the catalog screens ask of a pack's categories. */
import { servesBusinessType } from './line-rules.ts';
import type { TaxPack } from './pack.ts';

/** Whether the pack taxes anything for this kind of business; products may name a category only then. */
export function hasConfiguredTaxCategories(pack: TaxPack, businessType: string): boolean {
  const listed = new Set(pack.categories.flatMap((category) => category.ruleIds));
  return pack.rules.some((rule) => listed.has(rule.id) && servesBusinessType(rule, businessType));
}

/** A rate for display only: it ignores fixed rules and compounding. */
export function previewCategoryRate(
  pack: TaxPack,
  businessType: string,
  categoryId: string,
): { percent: number; label: string } | null {
  const ruleIds = pack.categories.find(({ id }) => id === categoryId)?.ruleIds ?? [];
  const rules = ruleIds
    .flatMap((ruleId) => pack.rules.find(({ id }) => id === ruleId) ?? [])
    .filter(
      (rule) =>
        rule.type === 'percent' &&
        rule.categoryIds.includes(categoryId) &&
        servesBusinessType(rule, businessType) &&
        rule.conditions?.customerStateRelation !== 'interstate',
    );
  if (rules.length === 0) return null;
  const sum = rules.reduce((total, rule) => total + Number(rule.rate ?? 0), 0);
  return {
    percent: Math.round(sum * 100) / 100,
    label: rules.map((rule) => `${rule.label} ${rule.rate}%`).join(' + '),
  };
}
