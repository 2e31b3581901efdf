/*
 * Builds tax rules, and a whole pack around them, as plain objects without asking a register. By
 * default a rule belongs to the category `standard`, which is also the one where the pack lists
 * its rules, so the two halves fit together without further arguments.
 */
import type { TaxPack, TaxRule } from '../../src/rules/tax/pack.ts';

/**
 * `rest` is spread last, so it can replace the defaults, `categoryIds` among them.
 */
export function percentRule(id: string, rate: string, rest: Partial<TaxRule> = {}): TaxRule {
  return { id, label: id, type: 'percent', rate, categoryIds: ['standard'], ...rest };
}

export function fixedRule(id: string, amount: string, appliesPer: 'unit' | 'line' = 'unit'): TaxRule {
  return { id, label: id, type: 'fixed', amount, appliesPer, categoryIds: ['standard'] };
}

/** A sound pack whose category "standard" lists all of its rules: 10 % VAT on top, unless told otherwise. */
export function samplePack(changes: Partial<TaxPack> = {}): TaxPack {
  // Settled before the pack, because the category's `ruleIds` are derived from it: rules `VAT` and
  // `CITY` give `['VAT', 'CITY']`. Changes that replace `categories` must list the ids themselves.
  const rules = changes.rules ?? [percentRule('VAT', '10')];
  return {
    schemaVersion: 1,
    id: 'official-sample',
    publisher: 'sample-publisher',
    version: '1.0.0',
    country: 'US',
    jurisdiction: '*',
    currency: 'USD',
    effectiveFrom: '2026-01-01',
    publishedAt: '2026-01-01',
    minMirelVersion: '2.4.0',
    taxPoint: 'finalized_at',
    inclusivePricingDefault: false,
    registrationNumberLabel: 'Tax registration',
    categories: [
      { id: 'standard', label: 'Standard', ruleIds: rules.map((rule) => rule.id) },
      { id: 'unclassified', label: 'Unclassified', ruleIds: [] },
    ],
    defaultCategories: {
      product: 'standard',
      packaging: 'standard',
      delivery: 'standard',
      service_charge: 'standard',
      addon: 'standard',
    },
    unclassifiedCategoryId: 'unclassified',
    rules,
    taxRounding: { scope: 'line', method: 'half_up', decimalPlaces: 2 },
    payableRounding: { increment: '0.01', method: 'half_up' },
    ...changes,
  };
}
