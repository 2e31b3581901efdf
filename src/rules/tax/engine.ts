/** Turns the priced lines of one document into taxes under one pack. */
import type { Decimal } from 'decimal.js';
import { allocateByLargestRemainder } from './allocation.ts';
import { canonical, fixedText, readDecimal, roundPlaces, TaxDecimal, taxSum, toPlain } from './decimals.ts';
import { applicableRules, exclusiveAmounts, inclusiveAmounts, type SaleFacts } from './line-rules.ts';
import type { DecimalValue, LineKind, PayableRounding, TaxPack, TaxRounding, TaxRule } from './pack.ts';
import { calculationPlaces, roundToPayable } from './payable.ts';

/**
 * A line as the caller prices it. The category fields compete in the order set by
 * `resolveTaxCategory`, and an empty string there counts as absent.
 */
export interface TaxEngineLine {
  /** Unique within one call; it also breaks ties in document-scope rounding. */
  lineId: string;
  /**
   * Selects the pack's default category; only an `addon` can inherit its parent's.
   */
  kind: LineKind;
  quantity: DecimalValue;
  unitPrice: DecimalValue;
  /** On the whole line. */
  discount?: DecimalValue;
  /**
   * When empty or absent, the category's default behaviour applies, then the pack's pricing
   * default.
   */
  taxBehavior?: string;
  transactionExempt?: boolean;
  transactionCategoryId?: string;
  merchantCategoryId?: string;
  taxCategoryId?: string;
  productCategoryId?: string;
  inheritParentCategory?: boolean;
  parentProductCategoryId?: string;
}

export interface TaxEngineInput {
  pack: TaxPack;
  currency?: string;
  country: string;
  jurisdiction?: string;
  businessType?: string;
  storeStateCode?: string;
  transactionDate: string;
  customer?: { exempt?: boolean; registrationNumber?: string; stateCode?: string };
  lines: TaxEngineLine[];
}

/**
 * Records why a line got its category, listed from strongest to weakest claim.
 */
type CategorySource =
  | 'transaction_exemption'
  | 'transaction_override'
  | 'merchant_override'
  | 'explicit'
  | 'parent'
  | 'charge_default'
  | 'unclassified';

interface ComponentResult {
  ruleId: string;
  label: string;
  type: TaxRule['type'];
  rate?: DecimalValue;
  amountPer?: DecimalValue;
  baseRuleIds: string[];
  amount: string;
  /** Unrounded minus rounded, which lets the unrounded amount be rebuilt from a stored snapshot. */
  roundingRemainder: string;
}

/**
 * Amounts are text with the number of places used for the calculation, so trailing zeros survive
 * storage.
 */
export interface TaxLineResult {
  lineId: string;
  categoryId: string | null;
  categorySource: CategorySource;
  taxBehavior: string;
  grossAmount: string;
  taxableBase: string;
  taxAmount: string;
  components: ComponentResult[];
}

/**
 * Keeps the pack's version and rounding settings with the lines, so a stored result shows what it
 * was calculated under.
 */
export interface TaxSnapshot {
  packId: string;
  packVersion: string;
  effectiveFrom: string;
  taxRounding: TaxRounding;
  payableRounding: PayableRounding;
  appliedRuleIds: string[];
  lines: TaxLineResult[];
}

export interface TaxEngineResult {
  packId: string;
  packVersion: string;
  lines: TaxLineResult[];
  subtotal: string;
  taxAmount: string;
  totalBeforePayableRounding: string;
  payableTotal: string;
  payableRoundingAdjustment: string;
  snapshot: TaxSnapshot;
}

/**
 * Working form of one rule's tax on one line. `roundComponents` replaces `amount` and leaves
 * `raw`, from which the remainder is later derived.
 */
interface Component {
  rule: TaxRule;
  raw: Decimal;
  /** Equal to `raw` until the document is rounded. */
  amount: Decimal;
}

interface TaxedLine extends Pick<TaxLineResult, 'lineId' | 'categoryId' | 'categorySource' | 'taxBehavior'> {
  quantity: Decimal;
  gross: Decimal;
  taxableBase: Decimal;
  components: Component[];
}

/** Exported for tests. */
export function resolveTaxCategory(
  pack: TaxPack,
  line: TaxEngineLine,
): { categoryId: string | null; source: CategorySource } {
  // Exemption comes first, so it beats even a category set on the transaction. The null category
  // makes `taxLine` skip the rules.
  if (line.transactionExempt) return { categoryId: null, source: 'transaction_exemption' };
  const inherits = line.kind === 'addon' && line.inheritParentCategory;
  // The first non-empty candidate wins, so the order of this list is the precedence. Moving an
  // entry changes which category lines are taxed under.
  const candidates: [string | undefined, CategorySource][] = [
    [line.transactionCategoryId, 'transaction_override'],
    [line.merchantCategoryId, 'merchant_override'],
    [line.taxCategoryId || line.productCategoryId, 'explicit'],
    [inherits ? line.parentProductCategoryId : undefined, 'parent'],
    [pack.defaultCategories[line.kind], 'charge_default'],
  ];
  for (const [categoryId, source] of candidates) {
    if (categoryId) return { categoryId, source };
  }
  return { categoryId: pack.unclassifiedCategoryId, source: 'unclassified' };
}

function saleFacts({ businessType = '', storeStateCode, customer }: TaxEngineInput): SaleFacts {
  // All three facts are needed. A customer in state B buying from a store in state A without a
  // registration number is treated as not interstate.
  const statesKnown = Boolean(customer?.registrationNumber && customer.stateCode && storeStateCode);
  return {
    businessType,
    customerExempt: customer?.exempt ?? false,
    interstate: statesKnown && customer?.stateCode !== storeStateCode,
  };
}

/**
 * Reads and checks the amounts of a line and returns its gross after discount.
 */
function measure(line: TaxEngineLine): { quantity: Decimal; gross: Decimal } {
  const quantity = readDecimal(line.quantity);
  const unitPrice = readDecimal(line.unitPrice);
  const discount = readDecimal(line.discount);
  // This also protects unit-scope rounding, which divides by the quantity.
  if (quantity.lte(0)) throw new Error(`Line ${line.lineId} quantity must be greater than zero`);
  if (unitPrice.lt(0) || discount.lt(0)) throw new Error(`Line ${line.lineId} has a negative amount`);
  const full = unitPrice.times(quantity);
  // A discount above the price is reported but does not stop the sale; the gross becomes 0. With
  // price 1 and discount 3, fixed taxes can still apply.
  if (discount.gt(full)) {
    console.warn(
      `[TaxEngine] Line ${line.lineId} discount (${discount}) exceeds gross amount (${full}), clamping gross to 0.`,
    );
  }
  return { quantity, gross: toPlain(TaxDecimal.max(0, full.minus(discount))) };
}

/**
 * Taxes one line without rounding. Rounding waits until all lines are known, because document
 * scope shares one rounded total among them.
 */
function taxLine(pack: TaxPack, line: TaxEngineLine, sale: SaleFacts): TaxedLine {
  const { lineId } = line;
  const { quantity, gross } = measure(line);
  const { categoryId, source } = resolveTaxCategory(pack, line);
  const category = pack.categories.find(({ id }) => id === categoryId);
  // Null is a deliberate exemption, but an id absent from the pack is an error, so a mistyped
  // category cannot pass as untaxed.
  if (categoryId !== null && !category) throw new Error(`Line ${lineId} resolved unknown tax category ${categoryId}`);

  // A line that says `country_default` has named a behaviour, so the category's default is skipped
  // and the pack decides.
  const named = line.taxBehavior || category?.defaultBehavior || 'country_default';
  const countryDefault = pack.inclusivePricingDefault ? 'inclusive' : 'exclusive';
  const taxBehavior = named === 'country_default' ? countryDefault : named;
  const measured = { lineId, categoryId, categorySource: source, quantity, gross };
  // Without a category or when exempt, the whole gross is the base and there are no components.
  if (!category || taxBehavior === 'exempt') {
    return { ...measured, taxBehavior: 'exempt', taxableBase: gross, components: [] };
  }

  const rules = applicableRules(pack, category, sale);
  // Only `inclusive` takes tax out of the gross; any other behaviour that gets here is added on
  // top.
  const { taxableBase, taxes } =
    taxBehavior === 'inclusive'
      ? inclusiveAmounts(rules, gross, quantity, lineId)
      : exclusiveAmounts(rules, gross, quantity);
  // Components follow the dependency order of the rules. Both start at the unrounded amount, and a
  // rule for which no tax was worked out gets 0.
  const components = rules.map((rule) => {
    const raw = taxes.get(rule.id) ?? new TaxDecimal(0);
    return { rule, raw, amount: raw };
  });
  return { ...measured, taxBehavior, taxableBase, components };
}

/**
 * Writes the rounded amounts into the components in place, so it has to run before `lineTax` and
 * `lineResult` read them.
 */
function roundComponents(lines: TaxedLine[], { scope, method }: TaxRounding, places: number): void {
  // One share per component over all lines. Equal remainders are decided by rule id first and line
  // id second.
  const shares = lines.flatMap(({ components, lineId, quantity }) =>
    components.map((component) => ({
      component,
      quantity,
      raw: component.raw,
      tieBreaks: [component.rule.id, lineId],
    })),
  );
  // Any scope other than unit or line is handled as document scope: the sum is rounded once and
  // spread over the shares.
  if (scope !== 'unit' && scope !== 'line') {
    for (const share of allocateByLargestRemainder(shares, places, method)) share.component.amount = share.rounded;
    return;
  }
  for (const { component, raw, quantity } of shares) {
    // A fixed tax per line does not depend on the quantity, so it is rounded whole even in unit
    // scope.
    const whole = scope === 'line' || (component.rule.type === 'fixed' && component.rule.appliesPer === 'line');
    // For a raw tax of 0.105 on 3 units, line scope gives 0.11, while unit scope rounds 0.035 to
    // 0.04 and multiplies to 0.12.
    component.amount = whole
      ? roundPlaces(raw, places, method)
      : roundPlaces(raw.div(quantity), places, method).times(quantity);
  }
}

function lineTax(line: TaxedLine): Decimal {
  return taxSum(line.components.map((component) => component.amount));
}

/**
 * Turns the working line into its stored form. `rate` and `amountPer` are left out when the rule
 * has none, and `baseRuleIds` is copied so that the result does not share the pack's array.
 */
function lineResult(line: TaxedLine, places: number): TaxLineResult {
  return {
    lineId: line.lineId,
    categoryId: line.categoryId,
    categorySource: line.categorySource,
    taxBehavior: line.taxBehavior,
    grossAmount: fixedText(line.gross, places),
    taxableBase: fixedText(line.taxableBase, places),
    taxAmount: fixedText(lineTax(line), places),
    components: line.components.map(({ rule, raw, amount }) => ({
      ruleId: rule.id,
      label: rule.label,
      type: rule.type,
      ...(rule.rate != null && { rate: rule.rate }),
      ...(rule.amount != null && { amountPer: rule.amount }),
      baseRuleIds: [...(rule.baseRuleIds ?? [])],
      amount: fixedText(amount, places),
      roundingRemainder: canonical(raw.minus(amount)),
    })),
  };
}

export const TaxEngine = {
  /** Document-scope rounding spans exactly the lines of one call, so pass a document's items and charges together. */
  calculate(input: TaxEngineInput): TaxEngineResult {
    const { pack, currency } = input;
    const sale = saleFacts(input);
    // Three passes in fixed order: tax every line, round across lines, then format.
    const taxed = input.lines.map((line) => taxLine(pack, line, sale));
    const places = calculationPlaces(pack, currency);
    roundComponents(taxed, pack.taxRounding, places);

    const lines = taxed.map((line) => lineResult(line, places));
    // The sum of gross amounts after discounts, so for inclusive lines it already contains the
    // tax.
    const subtotal = taxSum(taxed.map((line) => line.gross));
    // Only tax outside the price is added. A gross of 110 with 21.25 exclusive tax totals 131.25;
    // with 18.40 inclusive tax it stays 110.
    const total = subtotal.plus(taxSum(taxed.filter((line) => line.taxBehavior !== 'inclusive').map(lineTax)));
    const payable = roundToPayable(total, pack, currency);
    const ruleIds = lines.flatMap((line) => line.components.map((component) => component.ruleId));
    // `taxAmount` adds the rounded line texts, so it matches the lines shown. The result and its
    // snapshot share the same `lines` array, so a change to one shows in the other.
    return {
      packId: pack.id,
      packVersion: pack.version,
      lines,
      subtotal: fixedText(subtotal, places),
      taxAmount: fixedText(taxSum(lines.map((line) => line.taxAmount)), places),
      totalBeforePayableRounding: fixedText(total, places),
      payableTotal: canonical(payable),
      payableRoundingAdjustment: canonical(payable.minus(total)),
      snapshot: {
        packId: pack.id,
        packVersion: pack.version,
        effectiveFrom: pack.effectiveFrom,
        taxRounding: pack.taxRounding,
        payableRounding: pack.payableRounding,
        appliedRuleIds: [...new Set(ruleIds)].sort(),
        lines,
      },
    };
  },
};
