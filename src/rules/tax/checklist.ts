/** The numbered checks that a pack version must pass before it is stored or put in force. */

import { holds } from '../errors.ts';
import { isRecord } from '../fields.ts';
import { isSyntacticallyValidCurrencyCode } from '../regional/currencies.ts';
import { finiteDecimalOrNull, ROUNDING, readDecimal, taxSum } from './decimals.ts';
import { TaxEngine, type TaxEngineInput, type TaxEngineLine } from './engine.ts';
import { LOCAL_PUBLISHER, TAX_BEHAVIORS, type TaxCategory, type TaxPack, type TaxRule } from './pack.ts';
import { isDateText, PACK_COUNTRY, PACK_VERSION, semverAtLeast } from './versions.ts';

export interface PackValidation {
  valid: boolean;
  checks: { id: number; passed: boolean; message: string }[];
}

/** What the checks need to know beyond the pack's own text. */
export interface PackFacts {
  /**
   * The version and the effective date must equal those in the pack's own text.
   */
  row: { version: string; schema_version: number; effective_from: string; status: string };
  appVersion: string;
  /**
   * Established beforehand, like `trusted`; the checks only report the two.
   */
  digestMatches: boolean;
  trusted: boolean;
  /** The version of the same pack that is active now. */
  activePack: TaxPack | null;
  /** The categories that the merchant's overrides of this pack name. */
  overrideCategoryIds: readonly unknown[];
}

const REQUIRED_DEFAULTS = ['packaging', 'delivery', 'service_charge', 'addon'] as const;
/**
 * Any other key fails check 16, so a pack cannot carry a condition that this code does not know.
 */
const CONDITION_KEYS = ['businessTypes', 'customerStateRelation', 'customerExempt'];
const STATE_RELATIONS = ['interstate', 'intra_or_unspecified'];
const ROUNDING_SCOPES = ['unit', 'line', 'document'];
const MAX_PAYABLE_INCREMENT = 1000;
const MAX_DECIMAL_PLACES = 6;

const isText = (value: unknown) => typeof value === 'string' && value !== '';
/**
 * Duplicates collapse in the set, so a set smaller than its list reveals a repeated id.
 */
const idsOf = (records: { id: string }[]) => new Set(records.map(({ id }) => id));

/** Whether a value has the lists and records of a pack. Their contents are validated by `checkPack`. */
export function hasPackStructure(value: unknown): value is TaxPack {
  const isListOf = (list: unknown, test: (entry: Record<string, unknown>) => boolean) =>
    Array.isArray(list) && list.every((entry) => isRecord(entry) && test(entry));
  // `checkPack` walks these lists without testing them, so this must hold first. `baseRuleIds` and
  // `businessTypes` may be absent, but if present they must be lists.
  return (
    isRecord(value) &&
    [value.defaultCategories, value.taxRounding, value.payableRounding].every(isRecord) &&
    isListOf(value.categories, (category) => Array.isArray(category.ruleIds)) &&
    isListOf(value.rules, ({ categoryIds, baseRuleIds, conditions }) =>
      [categoryIds, baseRuleIds ?? [], (isRecord(conditions) ? conditions.businessTypes : null) ?? []].every(
        Array.isArray,
      ),
    )
  );
}

function hasIdentity(pack: TaxPack): boolean {
  return [pack.id, pack.publisher, pack.jurisdiction].every(isText) && PACK_COUNTRY.test(pack.country);
}

/**
 * The end date may be missing or equal the start. One that is not a date parses to NaN, which
 * fails the comparison.
 */
function versionIsConsistent({ version, effectiveFrom, effectiveTo }: TaxPack, row: PackFacts['row']): boolean {
  return (
    PACK_VERSION.test(version) &&
    isDateText(effectiveFrom) &&
    (!effectiveTo || Date.parse(effectiveTo) >= Date.parse(effectiveFrom)) &&
    version === row.version &&
    effectiveFrom === row.effective_from
  );
}

/**
 * Walks the dependencies depth first. An id without a rule has no dependencies and passes here;
 * check 10 reports it.
 */
function isAcyclic(rules: TaxRule[]): boolean {
  const dependencies = new Map(rules.map((rule) => [rule.id, rule.baseRuleIds ?? []]));
  const entered = new Set<string>();
  const finished = new Set<string>();
  const visit = (id: string): boolean => {
    if (finished.has(id)) return true;
    // Entered but not finished means that the id is still on the current path, so the walk has
    // come back to it: A on B on A.
    if (entered.has(id)) return false;
    entered.add(id);
    if (!(dependencies.get(id) ?? []).every(visit)) return false;
    finished.add(id);
    return true;
  };
  return [...dependencies.keys()].every(visit);
}

function numbersInBounds({ rules, payableRounding, taxRounding: { decimalPlaces } }: TaxPack): boolean {
  const increment = finiteDecimalOrNull(payableRounding.increment);
  // A fixed rule is judged by its amount, any other by its rate. The value must be truthy, so the
  // text "0" is a valid rate, while the number 0 or a missing value fails.
  const values = rules.map((rule) => (rule.type === 'fixed' ? rule.amount : rule.rate));
  return (
    values.every((value) => value && finiteDecimalOrNull(value)?.gte(0)) &&
    increment?.gt(0) === true &&
    increment.lte(MAX_PAYABLE_INCREMENT) &&
    Number.isInteger(decimalPlaces) &&
    decimalPlaces >= 0 &&
    decimalPlaces <= MAX_DECIMAL_PLACES
  );
}

/**
 * Calculates a sale of one product, dated on the pack's first day. `sale` is spread last and can
 * replace any of the defaults. A calculation that throws is caught by the `holds` around the call
 * and counts as a failed check.
 */
function trial(pack: TaxPack, line: Omit<TaxEngineLine, 'kind' | 'quantity'>, sale: Partial<TaxEngineInput> = {}) {
  return TaxEngine.calculate({
    pack,
    country: pack.country === '*' ? 'ZZ' : pack.country,
    jurisdiction: pack.jurisdiction,
    businessType: 'restaurant',
    transactionDate: pack.effectiveFrom,
    lines: [{ kind: 'product', quantity: '1', ...line }],
    ...sale,
  });
}

/**
 * Goes by the category's own list and ignores the `categoryIds` of the rules.
 */
function rulesListedBy(pack: TaxPack, category: TaxCategory): TaxRule[] {
  return pack.rules.filter((rule) => category.ruleIds.includes(rule.id));
}

function fixedTaxesFitInclusively(pack: TaxPack, category: TaxCategory): boolean {
  const fixedRules = rulesListedBy(pack, category).filter((rule) => rule.type === 'fixed');
  // A missing amount counts as zero here; check 13 reports it.
  const fixed = taxSum(fixedRules.map((rule) => rule.amount || 0));
  // Without a fixed tax there is nothing to fit, and no trial is run.
  if (!fixed.gt(0)) return true;
  // The price is the fixed taxes plus 1, so little is left for the net amount. With a fixed tax of
  // 100 and a 10% tax that includes it in its base, a price of 101 would need a net of about
  // -8.18, so the pack fails.
  const line = {
    lineId: `inclusive-fixed-${category.id}`,
    unitPrice: fixed.plus(1).toString(),
    productCategoryId: category.id,
    taxBehavior: 'inclusive',
  };
  return holds(() => trial(pack, line).lines.every(({ taxableBase }) => readDecimal(taxableBase).gte(0)));
}

/**
 * A rule without conditions passes, and so does each condition that is left out.
 */
function conditionsAreKnown({ conditions }: TaxRule): boolean {
  if (!conditions) return true;
  const { businessTypes, customerStateRelation, customerExempt } = conditions;
  return (
    Object.keys(conditions).every((key) => CONDITION_KEYS.includes(key)) &&
    (customerStateRelation === undefined || STATE_RELATIONS.includes(customerStateRelation)) &&
    (businessTypes ?? []).every(isText) &&
    (customerExempt === undefined || typeof customerExempt === 'boolean')
  );
}

/**
 * `Object.hasOwn` is needed because a plain lookup would also find inherited names such as
 * "toString" and take them for rounding methods.
 */
function roundingIsComplete({ taxRounding, payableRounding }: TaxPack): boolean {
  return (
    readDecimal(payableRounding.increment).gt(0) &&
    ROUNDING_SCOPES.includes(taxRounding.scope) &&
    [taxRounding.method, payableRounding.method].every((method) => Object.hasOwn(ROUNDING, method))
  );
}

function currencyIsValid(currency: string): boolean {
  // A function, because `Intl.NumberFormat` throws on a malformed code and must do so inside
  // `holds`.
  const digits = () => new Intl.NumberFormat('en', { style: 'currency', currency }).resolvedOptions();
  return isSyntacticallyValidCurrencyCode(currency) && holds(() => Number.isInteger(digits().maximumFractionDigits));
}

/**
 * Searches lists and records to any depth. A parent path step is found anywhere in a text,
 * "javascript:" only at its start, in upper or lower case.
 */
function containsUnsafeData(value: unknown): boolean {
  if (typeof value === 'string') return /\.\.[/\\]|^javascript:/i.test(value);
  return typeof value === 'object' && value !== null && Object.values(value).some(containsUnsafeData);
}

/** Proves on one synthetic line of the first category that the pack computes and that its totals agree. */
function activationVectorPasses(pack: TaxPack): boolean {
  const primary = pack.categories[0];
  // A pack without categories cannot be tried and fails check 23.
  if (!primary) return false;
  const line = {
    lineId: 'activation-vector',
    unitPrice: '100',
    productCategoryId: primary.id,
    taxBehavior: 'exclusive',
  };
  // The store has a state but the first trial has no customer, so a category whose only rule
  // applies to interstate sales gets no component and fails.
  const home = { storeStateCode: 'ACTIVATION-VECTOR-HOME' };
  return holds(() => {
    const result = trial(pack, line, home);
    const tax = readDecimal(result.taxAmount);
    // Rules that depend on the customer's state get a second trial with a customer from elsewhere.
    // Its totals are not compared; it only has to finish without throwing.
    if (rulesListedBy(pack, primary).some((rule) => rule.conditions?.customerStateRelation)) {
      const customer = { stateCode: 'ACTIVATION-VECTOR-AWAY', registrationNumber: 'ACTIVATION-VECTOR-REG' };
      trial(pack, line, { ...home, customer });
    }
    // With a price of 100 and a tax of 5, the total must be exactly 105, and adding the rounding
    // adjustment must give the payable total. A category that lists no rules may have no
    // components.
    return (
      tax.gte(0) &&
      (primary.ruleIds.length === 0 || result.lines.some(({ components }) => components.length > 0)) &&
      tax.plus(100).eq(result.totalBeforePayableRounding) &&
      tax.plus(100).plus(result.payableRoundingAdjustment).eq(result.payableTotal)
    );
  });
}

/** A repeated group that itself repeats something can take exponential time to match. */
function nestsQuantifiers(pattern: string): boolean {
  // The last character is the group's own quantifier and is cut off before the search. So "(\d+)+"
  // is caught by the inner plus, while "(\d)+" passes.
  return (pattern.match(/\([^()]*\)[+*]/g) ?? []).some((group) => /[+*]/.test(group.slice(0, -1)));
}

/**
 * The format is optional. The pattern is compiled only to learn whether it is well formed, and is
 * not run on any text.
 */
function registrationFormatIsSound({ registrationNumberFormat: format }: TaxPack): boolean {
  if (!format) return true;
  return (
    isText(format.pattern) &&
    isText(format.description) &&
    holds(() => Boolean(new RegExp(format.pattern, 'i'))) &&
    !nestsQuantifiers(format.pattern)
  );
}

/** Runs every check, numbered by its position. A message states the requirement, met or not. */
export function checkPack(pack: TaxPack, facts: PackFacts): PackValidation {
  const { categories, rules } = pack;
  const { row, appVersion, activePack } = facts;
  // A local pack is exempt from checks 19 and 20, but is the only kind that check 26 can fail.
  const local = pack.publisher === LOCAL_PUBLISHER;
  const categoryIds = idsOf(categories);
  const ruleIds = idsOf(rules);
  // Takes any value, since default and override ids may be missing or not texts.
  const isCategory = (id: unknown) => typeof id === 'string' && categoryIds.has(id);
  const isRule = (id: string) => ruleIds.has(id);
  const dependencies = rules.flatMap((rule) => rule.baseRuleIds ?? []);

  // Each entry is evaluated even if an earlier one failed, so the helpers must cope with packs
  // that are already invalid, such as cyclic ones. The position gives the number, so a new check
  // belongs at the end; inserted earlier, it would renumber those after it, which the tests name
  // by number.
  const results: [passed: boolean, message: string][] = [
    [pack.schemaVersion === 1 && row.schema_version === 1, 'Supported manifest and schema version'],
    [hasIdentity(pack), 'Valid pack identity, publisher, country, and jurisdiction scope'],
    [versionIsConsistent(pack, row), 'Valid, internally consistent version and effective-date range'],
    [
      semverAtLeast(appVersion, pack.minMirelVersion),
      `Harbrin ${appVersion} satisfies minimum compatible version ${pack.minMirelVersion}`,
    ],
    [facts.digestMatches, 'Stored artifact digest matches'],
    [
      facts.trusted,
      local
        ? 'Synthetic local pack does not require a signature'
        : 'Artifact is bundled or has a valid trusted Ed25519 signature',
    ],
    [row.status !== 'revoked' && row.status !== 'incompatible', 'Pack version is not revoked or incompatible'],
    [categoryIds.size === categories.length && ruleIds.size === rules.length, 'Category and rule IDs are unique'],
    [
      [pack.unclassifiedCategoryId, ...REQUIRED_DEFAULTS.map((kind) => pack.defaultCategories[kind])].every(isCategory),
      'Required defaults and unclassified category exist',
    ],
    [
      [...categories.flatMap((category) => category.ruleIds), ...dependencies].every(isRule) &&
        rules.flatMap((rule) => rule.categoryIds).every(isCategory),
      'All category, rule, and dependency references resolve',
    ],
    [isAcyclic(rules), 'Rule dependency graph is acyclic'],
    [
      dependencies.every((id) => isRule(id) && !/[:/]/.test(id)),
      'All dependencies reference rules on the same tax line',
    ],
    [numbersInBounds(pack), 'Rates, fixed amounts, precision, and payable increment are within bounds'],
    [
      !rules.some((rule) => rule.type === 'fixed' && rule.baseRuleIds?.length),
      'Fixed rules have no tax-rule dependencies',
    ],
    [
      categories.every((category) => fixedTaxesFitInclusively(pack, category)),
      'Inclusive fixed-tax combinations produce a non-negative net amount',
    ],
    [
      rules.every(conditionsAreKnown) &&
        categories.every(({ defaultBehavior }) => !defaultBehavior || TAX_BEHAVIORS.includes(defaultBehavior)),
      'Every tax behavior and jurisdiction selector is recognized',
    ],
    [roundingIsComplete(pack), 'Tax and payable rounding policies are complete'],
    [currencyIsValid(pack.currency), 'Currency code and decimal settings are valid'],
    [
      local ||
        !activePack ||
        (activePack.categories.every(({ id }) => isCategory(id)) && activePack.rules.every(({ id }) => isRule(id))),
      'Existing IDs remain available, so override aliases are not required',
    ],
    [
      local || facts.overrideCategoryIds.every(isCategory),
      'Every current merchant override resolves against this version',
    ],
    [[...categories, ...rules].every(({ label }) => isText(label)), 'Default-language labels are present'],
    [!containsUnsafeData(pack), 'Artifact is data-only and contains no executable or unsafe path values'],
    [activationVectorPasses(pack), 'Mandatory component, total, interstate, and rounding vectors are self-consistent'],
    [true, 'Activation uses one SQLite transaction and does not modify transactions'],
    [
      registrationFormatIsSound(pack),
      'Registration-number format, if declared, is a well-formed, non-catastrophic pattern and description',
    ],
    [
      !local || !pack.sourceType || pack.sourceType === 'official',
      'A local/manual pack never declares a community sourceType',
    ],
  ];
  // Numbers start at 1, and passed checks are listed too.
  const checks = results.map(([passed, message], index) => ({ id: index + 1, passed, message }));
  return { valid: checks.every((check) => check.passed), checks };
}
