/** Which rules tax one line, in what order, and their unrounded amounts. */
import type { Decimal } from 'decimal.js';
import { readDecimal, TaxDecimal, taxSum } from './decimals.ts';
import type { TaxCategory, TaxPack, TaxRule } from './pack.ts';

/** The facts of a sale that rule conditions test. */
export interface SaleFacts {
  businessType: string;
  customerExempt: boolean;
  interstate: boolean;
}

interface LineAmounts {
  taxableBase: Decimal;
  /** Unrounded tax by rule id. */
  taxes: Map<string, Decimal>;
}

/**
 * A rule without a list serves every business type, while an empty list serves none.
 */
export function servesBusinessType(rule: TaxRule, businessType: string): boolean {
  return rule.conditions?.businessTypes?.includes(businessType) ?? true;
}

/**
 * All stated conditions must hold, and a condition left out does not restrict the rule.
 */
function conditionsHold(rule: TaxRule, sale: SaleFacts): boolean {
  const { customerExempt, customerStateRelation } = rule.conditions ?? {};
  if (!servesBusinessType(rule, sale.businessType)) return false;
  if (customerExempt !== undefined && customerExempt !== sale.customerExempt) return false;
  if (customerStateRelation === 'interstate') return sale.interstate;
  // Sales with unknown states land here, because `interstate` is true only when both are known.
  if (customerStateRelation === 'intra_or_unspecified') return !sale.interstate;
  return true;
}

/** The rules that apply to a category in this sale, each after the rules it compounds on. */
export function applicableRules(pack: TaxPack, category: TaxCategory, sale: SaleFacts): TaxRule[] {
  // The category and the rule must name each other. Filtering comes before sorting, so a rule that
  // compounds on one filtered out of this sale fails as unresolved.
  return inDependencyOrder(
    pack.rules.filter(
      (rule) =>
        category.ruleIds.includes(rule.id) && rule.categoryIds.includes(category.id) && conditionsHold(rule, sale),
    ),
  );
}

/**
 * Walks depth first and adds a rule only after its dependencies. Given S on A and F, listed S, A,
 * F, the result is A, F, S.
 */
function inDependencyOrder(rules: TaxRule[]): TaxRule[] {
  const byId = new Map(rules.map((rule) => [rule.id, rule]));
  const ordered = new Map<string, TaxRule>();
  const entered = new Set<string>();
  const visit = (rule: TaxRule): void => {
    if (ordered.has(rule.id)) return;
    // Entered but not yet ordered means the walk is still inside this rule's own dependencies, so
    // it has come back to itself.
    if (entered.has(rule.id)) throw new Error(`Tax rule dependency cycle at ${rule.id}`);
    if (rule.type === 'fixed' && rule.baseRuleIds?.length) {
      throw new Error(`Fixed tax rule ${rule.id} cannot depend on another tax rule`);
    }
    entered.add(rule.id);
    dependenciesOf(rule, byId, visit);
    ordered.set(rule.id, rule);
  };
  rules.forEach(visit);
  // A Map keeps insertion order, so the values come out with dependencies first.
  return [...ordered.values()];
}

/** Looks up each dependency of a rule in turn and maps it. */
function dependenciesOf<T, R>(rule: TaxRule, known: Map<string, T>, use: (dependency: T) => R): R[] {
  // `known` holds rules while sorting, and taxes or terms while calculating. The last two are
  // filled as the loops advance, so the lookups succeed only if the rules are already in
  // dependency order.
  return (rule.baseRuleIds ?? []).map((id) => {
    const dependency = known.get(id);
    if (dependency === undefined) throw new Error(`Tax rule ${rule.id} has unresolved line-local dependency ${id}`);
    return use(dependency);
  });
}

/**
 * A tax of 2.00 per unit on quantity 2 gives 4.00, and per line it stays 2.00.
 */
function fixedTax(rule: TaxRule, quantity: Decimal): Decimal {
  if (rule.amount == null || rule.amount === '' || !rule.appliesPer) {
    throw new Error(`Fixed tax rule ${rule.id} requires amount and appliesPer`);
  }
  if (rule.appliesPer !== 'unit' && rule.appliesPer !== 'line') {
    throw new Error(`Fixed tax rule ${rule.id} has invalid appliesPer value: ${rule.appliesPer}`);
  }
  const amount = readDecimal(rule.amount);
  if (amount.lt(0)) throw new Error(`Fixed tax rule ${rule.id} cannot be negative`);
  return rule.appliesPer === 'unit' ? amount.times(quantity) : amount;
}

function fixedTaxes(rules: TaxRule[], quantity: Decimal): Map<string, Decimal> {
  return new Map(rules.filter((rule) => rule.type === 'fixed').map((rule) => [rule.id, fixedTax(rule, quantity)]));
}

function percentRate(rule: TaxRule): Decimal {
  // An empty rate is an error and not 0 %, so a tax-free rule has to state 0.
  if (rule.rate == null || rule.rate === '') throw new Error(`Percent tax rule ${rule.id} requires rate`);
  return readDecimal(rule.rate);
}

/** Taxes added on top of the gross amount. */
export function exclusiveAmounts(rules: TaxRule[], gross: Decimal, quantity: Decimal): LineAmounts {
  // Fixed taxes depend on no other rule, so they are worked out first and percent rules can
  // compound on them.
  const taxes = fixedTaxes(rules, quantity);
  for (const rule of rules.filter(({ type }) => type === 'percent')) {
    const rate = percentRate(rule);
    const compounded = taxSum(dependenciesOf(rule, taxes, (tax) => tax));
    // On a gross of 110 with A at 11 and F at 4, a 5 % rule on both gives 125 × 0.05 = 6.25.
    taxes.set(rule.id, gross.plus(compounded).times(rate).div(100));
  }
  return { taxableBase: gross, taxes };
}

/**
 * Taxes contained in the gross amount. Every tax is linear in the unknown net amount B (tax = slope × B + offset),
 * however the rules compound, so B is solved for exactly instead of approximated.
 */
export function inclusiveAmounts(rules: TaxRule[], gross: Decimal, quantity: Decimal, lineId: string): LineAmounts {
  const taxes = fixedTaxes(rules, quantity);
  // A quick check on fixed taxes alone; percent rules that compound on them can still push the net
  // below zero further down.
  if (taxSum([...taxes.values()]).gt(gross)) {
    throw new Error(`Fixed inclusive tax exceeds gross amount on line ${lineId}`);
  }

  // A fixed tax does not vary with the net, so its slope is 0 and its amount is the offset.
  const terms = new Map([...taxes].map(([id, offset]) => [id, { slope: new TaxDecimal(0), offset }]));
  for (const rule of rules.filter(({ type }) => type === 'percent')) {
    const rate = percentRate(rule).div(100);
    // With no negative rate, no slope is negative, so the divisor below is at least 1.
    if (rate.lt(0)) throw new Error(`Percent tax rule ${rule.id} rate cannot be negative`);
    // The 1 stands for the net itself. With A at 10 % and F at 4, S at 5 % has slope (1 + 0.10) ×
    // 0.05 = 0.055 and offset 4 × 0.05 = 0.20.
    terms.set(rule.id, {
      slope: taxSum([1, ...dependenciesOf(rule, terms, (term) => term.slope)]).times(rate),
      offset: taxSum(dependenciesOf(rule, terms, (term) => term.offset)).times(rate),
    });
  }

  const all = [...terms.values()];
  // Gross is net × (1 + slopes) + offsets, solved here for the net: (110 - 4.20) / 1.155 is about
  // 91.60.
  const net = gross.minus(taxSum(all.map((term) => term.offset))).div(taxSum([1, ...all.map((term) => term.slope)]));
  // Happens when the offsets exceed the gross: 2.05 less 2.00 fixed tax and 0.10 compounded on it
  // leaves less than nothing.
  if (net.lt(0)) throw new Error(`Inclusive taxes exceed gross amount on line ${lineId}`);
  for (const [id, { slope, offset }] of terms) {
    // Fixed taxes are already in the map and keep their exact amounts; only percent taxes are
    // filled in from the net.
    if (!taxes.has(id)) taxes.set(id, net.times(slope).plus(offset));
  }
  return { taxableBase: net, taxes };
}
