/** Taxes the items and standard charges of one order or bill in a single engine call. Amounts are in major units. */
import { errorMessage } from '../errors.ts';
import { isNone } from '../fields.ts';
import { Refusal } from '../refusal.ts';
import { parseDecimal, plainSum, withoutNoise } from './decimals.ts';
import { TaxEngine, type TaxEngineInput, type TaxEngineLine, type TaxLineResult, type TaxSnapshot } from './engine.ts';
import { CHARGE_KINDS, type ChargeKind, type TaxPack } from './pack.ts';
import { breakdownOf, type ChargeTaxes, type LineBreakdown, noChargeTaxes, taxLineId } from './records.ts';

/** The store's tax settings. */
export interface TenantTaxContext {
  country: string;
  currency: string;
  business_type: string;
  state_code: string;
  taxes_enabled: boolean;
}

/** A products row, or a record with the same tax fields. Without an id no merchant override is looked up. */
export interface TaxableProduct {
  id?: string | number | null;
  tax_category_id?: string | null;
  tax_category?: string | null;
  tax_behavior?: string | null;
}

/**
 * One sold line as the caller prices it. An absent or empty `lineId` is replaced by a generated
 * one in `taxedItems`.
 */
export interface DocumentItem {
  lineId?: string;
  product: TaxableProduct;
  /** The whole line after its own discount, quantity and add-ons included. */
  taxableAmount: number;
}

/** An order row fits this type. */
export interface ChargeTaxContext {
  /**
   * The three amounts are `unknown` because they can come straight from a request or a row;
   * `normalizeChargeAmount` turns them into numbers.
   */
  packaging_charge?: unknown;
  delivery_charge?: unknown;
  service_charge?: unknown;
  packaging_tax_category_id?: string | null;
  delivery_tax_category_id?: string | null;
  service_charge_tax_category_id?: string | null;
}

/** A customers row fits this type, though it has neither a registration number nor a state. */
export interface TaxCustomer {
  id?: string | number;
  /**
   * Both spellings are accepted, and `runEngine` takes this one first if it is not empty.
   */
  taxRegistrationNumber?: string | null;
  tax_registration_number?: string | null;
  customer_state_code?: string | null;
}

export interface TaxableDocument {
  items: readonly DocumentItem[];
  chargeContext?: ChargeTaxContext | null;
  customer?: TaxCustomer | null;
}

export interface MerchantOverride {
  id: string;
  categoryId: string;
}

/** What a document is taxed under. */
interface TaxRegime {
  tenant: TenantTaxContext;
  pack: TaxPack;
  /** By product id. */
  productOverrides: ReadonlyMap<string, MerchantOverride>;
  transactionDate: string;
}

/**
 * An engine snapshot cut down to a single line. Only `lines` is narrowed: `appliedRuleIds` still
 * names the rules applied across the whole engine call.
 */
export interface ItemTaxSnapshot extends TaxSnapshot {
  country: string;
  currency: string;
  merchantOverridesApplied: {
    overrideId: string;
    entityType: 'product';
    entityId: string;
    fieldName: 'tax_category_id';
    categoryId: string;
  }[];
}

export interface ItemTaxResult {
  tax_amount: number;
  tax_breakdown: LineBreakdown;
  /** "none", "inclusive" or "exclusive". */
  tax_type: string;
  tax_snapshot: ItemTaxSnapshot | null;
}

export interface DocumentTaxes {
  /**
   * Same length and order as the document's items, with untaxed items holding an `untaxedItem`
   * result.
   */
  itemResults: ItemTaxResult[];
  chargeTaxes: ChargeTaxes;
}

/** The line id of an item that is taxed alone. */
const LONE_LINE_ID = 'legacy-item-adapter';

/**
 * Maps each charge kind to its amount field. The category fields need no such table, since they
 * follow the pattern `<kind>_tax_category_id`.
 */
const CHARGE_AMOUNT_FIELDS = {
  packaging: 'packaging_charge',
  delivery: 'delivery_charge',
  service_charge: 'service_charge',
} as const;

export function untaxedItem(): ItemTaxResult {
  return { tax_amount: 0, tax_breakdown: [], tax_type: 'none', tax_snapshot: null };
}

/**
 * The result for a document that sends nothing to the engine; it still holds one entry per item so
 * that callers can match by index.
 */
export function untaxedDocument(items: readonly DocumentItem[]): DocumentTaxes {
  return { itemResults: items.map(untaxedItem), chargeTaxes: noChargeTaxes() };
}

/** Reads the amount of a standard charge from a request or a row. A missing value counts as 0. */
export function normalizeChargeAmount(value: unknown, kind: ChargeKind): number {
  if (isNone(value)) return 0;
  const decimal = parseDecimal(value);
  // Text that does not parse gets its own message. Other unparsable values become NaN and are
  // refused by the range check below.
  if (!decimal && typeof value === 'string') throw new Refusal(400, `${kind} charge is invalid`);
  const amount = decimal?.toNumber() ?? Number.NaN;
  if (!Number.isFinite(amount) || amount < 0) {
    throw new Refusal(400, `${kind} charge must be a non-negative finite amount`);
  }
  // Negative zero passes the check above, since -0 < 0 is false, and `|| 0` turns it into plain 0.
  return amount || 0;
}

function calculationFailed(reason: string): Refusal {
  return new Refusal(400, `Tax calculation failed: ${reason}`);
}

/**
 * Builds engine lines for the items that can be taxed and keeps beside each one what `taxDocument`
 * needs to put the result back.
 */
function taxedItems({ items, chargeContext }: TaxableDocument, { productOverrides }: TaxRegime) {
  // Any charge context, even one without amounts, means the item is not alone and gets an indexed
  // line id.
  const alone = items.length === 1 && !chargeContext;
  return items.flatMap(({ lineId, product, taxableAmount }, index) => {
    // `||` lets an empty string fall through, so an empty `tax_category_id` gives way to
    // `tax_category`.
    const category = product.tax_category_id || product.tax_category || undefined;
    // Overrides are keyed by text, so a numeric id is converted first. A missing id becomes an
    // empty string, which skips the lookup.
    const productId = String(product.id ?? '');
    const override = productId ? productOverrides.get(productId) : undefined;
    // An item with a negative amount is left out and stays untaxed. A zero amount still goes to
    // the engine.
    if ((!category && !override) || taxableAmount < 0) return [];
    // The amount already covers the whole line, so quantity is 1: three pieces at 4.00 arrive as
    // one unit of 12. Sending `country_default` when the product names no behaviour makes the
    // engine use the pack's pricing default and pass over the category's own `defaultBehavior`.
    const line: TaxEngineLine = {
      lineId: lineId || (alone ? LONE_LINE_ID : taxLineId(index)),
      kind: 'product',
      quantity: '1',
      unitPrice: withoutNoise(taxableAmount).toString(),
      merchantCategoryId: override?.categoryId,
      productCategoryId: category,
      taxBehavior: product.tax_behavior || 'country_default',
    };
    // The original index travels along because skipped items shift the positions of those after
    // them.
    return [{ index, productId, override, line }];
  });
}

function chargeLines(context: ChargeTaxContext): TaxEngineLine[] {
  return CHARGE_KINDS.flatMap((kind) => {
    // The amount is read before the category is checked, so an invalid amount is refused even for
    // a charge that would not be taxed.
    const amount = normalizeChargeAmount(context[CHARGE_AMOUNT_FIELDS[kind]], kind);
    const merchantCategoryId = context[`${kind}_tax_category_id`];
    if (amount === 0 || !merchantCategoryId) return [];
    const priced = { quantity: '1', unitPrice: withoutNoise(amount).toString(), taxBehavior: 'country_default' };
    // The category goes in as the merchant's choice, which the engine ranks above the pack's
    // default for this kind.
    return [{ lineId: `charge:${kind}`, kind, merchantCategoryId, ...priced }];
  });
}

/**
 * Translates the store's and customer's fields into engine input. Empty customer strings become
 * undefined, so they count as unknown.
 */
function runEngine(lines: TaxEngineLine[], customer: TaxCustomer | null | undefined, regime: TaxRegime): TaxSnapshot {
  const { tenant, pack, transactionDate } = regime;
  const input: TaxEngineInput = {
    pack,
    currency: tenant.currency,
    country: tenant.country,
    businessType: tenant.business_type,
    storeStateCode: tenant.state_code,
    transactionDate,
    customer: {
      registrationNumber: customer?.taxRegistrationNumber || customer?.tax_registration_number || undefined,
      stateCode: customer?.customer_state_code || undefined,
    },
    lines,
  };
  // Whatever the engine throws, such as an unknown category or a rule cycle, reaches the caller as
  // a 400 refusal carrying the engine's message.
  try {
    return TaxEngine.calculate(input).snapshot;
  } catch (error) {
    throw calculationFailed(errorMessage(error));
  }
}

/** A line that no rule taxes is a gap in the configuration; tax-free goods have a 0 % rule or are exempt. */
function isCovered(line: TaxLineResult | undefined): line is TaxLineResult {
  // A 0 % rule still yields a component with amount 0, so its line counts as covered.
  return line !== undefined && (line.taxBehavior === 'exempt' || line.components.length > 0);
}

function chargeTaxesOf(charges: TaxEngineLine[], snapshot: TaxSnapshot): ChargeTaxes {
  // Charges were sent after the items, so they are the last lines of the snapshot: with 3 item
  // lines and 2 charges, the charges start at index 3.
  const first = snapshot.lines.length - charges.length;
  const taxed = charges.map(({ kind, merchantCategoryId }, position) => {
    const line = snapshot.lines[first + position];
    if (!isCovered(line)) throw calculationFailed(`no tax rules apply to ${kind} category ${merchantCategoryId}`);
    // Each charge is stored with its own snapshot, reduced to its line and marked with the kind
    // and category it was taxed under.
    const stored = { ...snapshot, lines: [line], chargeKind: kind, configuredCategoryId: merchantCategoryId };
    return { line, text: JSON.stringify(stored) };
  });
  const lines = taxed.map(({ line }) => line);
  // Adds the amounts the engine has already rounded, so the totals agree with the stored lines.
  const taxOf = (counted: TaxLineResult[]) => plainSum(counted.map((line) => line.taxAmount)).toNumber();
  return {
    taxAmount: taxOf(lines),
    exclusiveTaxAmount: taxOf(lines.filter((line) => line.taxBehavior !== 'inclusive')),
    breakdowns: lines.map((line) => breakdownOf(line.components)),
    snapshotJson: taxed.map(({ text }) => text),
  };
}

/** Items with neither a category nor an override, and charges without a category, stay untaxed. */
export function taxDocument(document: TaxableDocument, regime: TaxRegime): DocumentTaxes {
  const items = taxedItems(document, regime);
  const charges = document.chargeContext ? chargeLines(document.chargeContext) : [];
  // With nothing to tax the engine is not called at all.
  if (items.length + charges.length === 0) return untaxedDocument(document.items);

  const { country, currency, business_type } = regime.tenant;
  // Items come first and charges last; the lookups by position here and in `chargeTaxesOf` depend
  // on this order. One shared call also lets document-scope rounding cover both.
  const snapshot = runEngine([...items.map(({ line }) => line), ...charges], document.customer, regime);
  // Every item starts untaxed, and the loop below overwrites those that had an engine line.
  const itemResults = document.items.map(untaxedItem);
  // `position` counts engine lines while `index` counts document items. If the first of two items
  // is untaxed, the second has position 0 and index 1.
  items.forEach(({ index, productId, override, line: sent }, position) => {
    const line = snapshot.lines[position];
    if (!isCovered(line)) {
      // Names the category the engine used: the merchant's override comes before the product's
      // own.
      const category = sent.merchantCategoryId ?? sent.productCategoryId;
      throw calculationFailed(`no tax rules apply to category ${category} for business type ${business_type}`);
    }
    const merchantOverridesApplied: ItemTaxSnapshot['merchantOverridesApplied'] = [];
    if (override) {
      merchantOverridesApplied.push({
        overrideId: override.id,
        entityType: 'product',
        entityId: productId,
        fieldName: 'tax_category_id',
        categoryId: override.categoryId,
      });
    }
    // An exempt line is reported as "none", the same type an untaxed item has, but it keeps its
    // snapshot.
    itemResults[index] = {
      tax_amount: Number(line.taxAmount),
      tax_breakdown: breakdownOf(line.components),
      tax_type: line.taxBehavior === 'exempt' ? 'none' : line.taxBehavior,
      tax_snapshot: { ...snapshot, lines: [line], country, currency, merchantOverridesApplied },
    };
  });
  return { itemResults, chargeTaxes: chargeTaxesOf(charges, snapshot) };
}
