/** The tax pack format, schema version 1: one JSON document that says how a country taxes a sale. */

/** Packs write amounts and rates as decimal text; the engine accepts JSON numbers as well. */
export type DecimalValue = string | number;

/** The three standard charges of a document, in the order in which they are taxed. */
export const CHARGE_KINDS = ['packaging', 'delivery', 'service_charge'] as const;
export type ChargeKind = (typeof CHARGE_KINDS)[number];

/** The kinds of line that can be taxed, which are also the targets of a merchant override. */
export const ENTITY_TYPES = ['product', 'addon', ...CHARGE_KINDS] as const;
export type LineKind = (typeof ENTITY_TYPES)[number];

export const TAX_BEHAVIORS = ['country_default', 'inclusive', 'exclusive', 'exempt'] as const;
export type TaxBehavior = (typeof TAX_BEHAVIORS)[number];

export type RoundingMethod = 'half_up' | 'half_even' | 'floor' | 'ceiling';

/** The publisher of packs made on the till. They are unsigned and never come from the catalogue. */
export const LOCAL_PUBLISHER = 'local';

export interface TaxCategory {
  id: string;
  label: string;
  ruleIds: string[];
  defaultBehavior?: TaxBehavior;
}

export interface TaxRuleConditions {
  businessTypes?: string[];
  customerExempt?: boolean;
  customerStateRelation?: 'interstate' | 'intra_or_unspecified';
}

/** A rule applies only where it and the category name each other. */
export interface TaxRule {
  id: string;
  label: string;
  type: 'percent' | 'fixed';
  categoryIds: string[];
  rate?: DecimalValue;
  /** Major units. */
  amount?: DecimalValue;
  appliesPer?: 'unit' | 'line';
  /** Rules of the same line whose tax is added to this rule's base. */
  baseRuleIds?: string[];
  conditions?: TaxRuleConditions;
}

export interface TaxRounding {
  scope: 'unit' | 'line' | 'document';
  method: RoundingMethod;
  /** Used only when the calculation has no currency. */
  decimalPlaces: number;
  remainderAllocation?: 'largest_remainder';
}

export interface PayableRounding {
  increment: DecimalValue;
  method: RoundingMethod;
}

export interface RegistrationNumberFormat {
  pattern: string;
  description: string;
}

export interface TaxPack {
  schemaVersion: number;
  id: string;
  publisher: string;
  version: string;
  /** ISO 3166 alpha-2, or "*" for every country without a pack of its own. */
  country: string;
  jurisdiction: string;
  /** ISO 4217; "XXX" makes the payable increment follow the store currency. */
  currency: string;
  effectiveFrom: string;
  effectiveTo?: string;
  publishedAt: string;
  minMirelVersion: string;
  taxPoint: string;
  inclusivePricingDefault: boolean;
  registrationNumberLabel: string;
  registrationNumberFormat?: RegistrationNumberFormat;
  categories: TaxCategory[];
  defaultCategories: Partial<Record<LineKind, string>>;
  unclassifiedCategoryId: string;
  rules: TaxRule[];
  taxRounding: TaxRounding;
  payableRounding: PayableRounding;
  sourceType?: 'official' | 'community';
}
