/** Builds a local pack from the form on which a store describes its own taxes. */
import { type Fields, fieldsOf } from '../fields.ts';
import { Refusal } from '../refusal.ts';
import { getCurrencyFractionDigits } from '../regional/currencies.ts';
import { canonical, parseDecimal, TaxDecimal } from './decimals.ts';
import { type LineKind, LOCAL_PUBLISHER, type TaxCategory, type TaxPack, type TaxRule } from './pack.ts';
import { isAmount } from './records.ts';

interface ManualPackContext {
  country: string;
  currency: string;
  savedAt: Date;
  /** The manual pack's current version, whose categories keep their ids. */
  current: TaxPack | null;
  /**
   * Versions already in use, as dotted text. The next version is raised above the ones listed here
   * and no others, so the list has to be complete.
   */
  storedVersions: readonly string[];
}

export function manualPackId(country: string): string {
  return `manual-${country.toLowerCase()}`;
}

/** Derives an id from a label and adds it to `taken`. */
function slugifyTaxId(label: string, taken: Set<string>, fallback: string): string {
  // Only runs of a-z and 0-9 survive: "Café Tax" gives caf_tax. A label with none of them, such as
  // one in Cyrillic, has no match and takes the fallback.
  const words = label.toLowerCase().match(/[a-z0-9]+/g);
  const base = words?.join('_') ?? fallback;
  let id = base;
  // The second holder of an id gets _2, the third _3. The loop tests each candidate against the
  // set, because a label such as "Food 2" may already have taken food_2.
  for (let suffix = 2; taken.has(id); suffix++) id = `${base}_${suffix}`;
  taken.add(id);
  return id;
}

/**
 * Anything that is not an array counts as an empty list, so a missing list and an empty one meet
 * the same refusal in readCategories.
 */
function entriesOf(list: unknown): Fields[] {
  return Array.isArray(list) ? list.map(fieldsOf) : [];
}

/**
 * Numbers are accepted as text, so a label of 5 reads as "5"; objects, booleans and null read as
 * empty.
 */
const textOf = (value: unknown) => (isAmount(value) ? String(value) : '');
const labelOf = (entry: Fields) => textOf(entry.label).trim();

/**
 * Products refer to categories by id, and an id may come from a category's position. So a label that the current
 * version already has keeps its id in any position; otherwise reordering would move products to another rate.
 */
function keptIds(entries: Fields[], current: TaxPack | null): (string | undefined)[] {
  // The filter makes a new array, so the splice below leaves the current pack untouched. The
  // hidden category is left out, so a store's own category called "Unclassified" does not inherit
  // its id.
  const unclaimed = current?.categories.filter(({ id }) => id !== current.unclassifiedCategoryId) ?? [];
  return entries.map((entry) => {
    const index = unclaimed.findIndex(({ label }) => label === labelOf(entry));
    // Removing the match lets each old id be claimed once. Two categories with the same label pair
    // up with the old ones in order, and a renamed category finds no match and gets a new id.
    return index < 0 ? undefined : unclaimed.splice(index, 1)[0]?.id;
  });
}

/**
 * Turns one component into a rule tied to a single category. A component without a label borrows
 * the category's, which then also appears in the refusals. Any type other than "fixed" is treated
 * as a percentage, so the limit of 100 applies to it.
 */
function buildRule(component: Fields, category: TaxCategory, taken: Set<string>, fallbackId: string): TaxRule {
  const label = labelOf(component) || category.label;
  const type = component.type === 'fixed' ? 'fixed' : 'percent';
  const value = parseDecimal(component.value);
  // This catches values that do not parse. Zero passes, because a decimal object is truthy
  // whatever its value.
  if (!value) throw new Refusal(400, `"${label}" needs a valid number`);
  if (!value.isFinite() || value.lt(0)) {
    throw new Refusal(400, `"${label}" must be zero or a positive number`);
  }
  // Exactly 100 is allowed. Fixed amounts have no upper limit beyond being finite.
  if (type === 'percent' && value.gt(100)) throw new Refusal(400, `"${label}" cannot exceed 100%`);
  const text = canonical(value);
  return {
    id: slugifyTaxId(`${category.id}_${label}`, taken, fallbackId),
    label,
    type,
    categoryIds: [category.id],
    ...(type === 'fixed' ? { amount: text, appliesPer: 'line' } : { rate: text }),
  };
}

function readCategories(form: Fields, current: TaxPack | null) {
  const entries = entriesOf(form.categories);
  if (entries.length === 0) throw new Refusal(400, 'At least one tax category is required');
  // Kept ids are worked out for the whole form before any new id is derived. Otherwise a new
  // category at the top could take the id of an existing one further down.
  const kept = keptIds(entries, current);
  const categoryIds = new Set(kept.filter((id) => id !== undefined));
  // One set serves all categories, so rule ids are unique across the pack and not just within a
  // category.
  const ruleIds = new Set<string>();
  const idsByTempId = new Map<string, string>();
  const rules: TaxRule[] = [];

  const categories = entries.map((entry, index) => {
    const label = labelOf(entry);
    if (!label) throw new Refusal(400, `Category ${index + 1} needs a name`);
    const id = kept[index] ?? slugifyTaxId(label, categoryIds, `category_${index + 1}`);
    // The form's defaults point to categories by tempId, or by zero-based position when there is
    // none. The first category is therefore __index_0 here, while its fallback id above is
    // category_1.
    idsByTempId.set(textOf(entry.tempId) || `__index_${index}`, id);
    const components = entriesOf(entry.components);
    if (components.length === 0) {
      throw new Refusal(400, `"${label}" needs at least one tax component (use 0% if it should stay tax-free)`);
    }
    // The category starts without rules because buildRule needs its id first. The loop then
    // records each rule's id here, completing the link in both directions that a rule needs in
    // order to apply.
    const category: TaxCategory = { id, label, ruleIds: [] };
    components.forEach((component, position) => {
      const rule = buildRule(component, category, ruleIds, `rule_${index + 1}_${position + 1}`);
      category.ruleIds.push(rule.id);
      rules.push(rule);
    });
    return category;
  });
  // The hidden id is derived after all the others, so it gives way to a store category that
  // already uses "unclassified".
  return { categories, rules, idsByTempId, hiddenId: slugifyTaxId('unclassified', categoryIds, 'unclassified') };
}

/**
 * Resolves the form's choices to category ids. The map holds only the form's own categories, so
 * the hidden one cannot be chosen as a default. An empty choice and an unknown one are refused
 * with different messages.
 */
function readDefaults(form: Fields, idsByTempId: Map<string, string>): Record<LineKind, string> {
  const read = (tempId: unknown, field: string) => {
    if (!textOf(tempId)) throw new Refusal(400, `Choose a default category for ${field}`);
    const id = idsByTempId.get(textOf(tempId));
    if (!id) throw new Refusal(400, `Default category for ${field} does not match any category above`);
    return id;
  };
  // Read once and used for add-ons too, which have no choice of their own on the form.
  const product = read(form.defaultProductCategoryTempId, 'products');
  return {
    product,
    packaging: read(form.packagingCategoryTempId, 'packaging charges'),
    delivery: read(form.deliveryCategoryTempId, 'delivery charges'),
    service_charge: read(form.serviceChargeCategoryTempId, 'service charges'),
    addon: product,
  };
}

/** Every save is a new, higher version, even within one millisecond or after the clock was set back. */
function nextVersion({ savedAt, storedVersions }: ManualPackContext): string {
  // The third part is compared as a number, so 10 ranks above 9. A part that is missing or not
  // numeric counts as 0. With 1.0.9 stored and a save at millisecond 9, the result is 1.0.10.
  const successors = storedVersions.map((version) => (Number(version.split('.')[2]) || 0) + 1);
  return `1.0.${Math.max(savedAt.getTime(), ...successors)}`;
}

/**
 * Categories are read first, because the defaults are resolved through the temporary ids collected
 * there. Bad input throws a Refusal with status 400, and no partial pack is returned.
 */
export function buildManualPack(form: Fields, context: ManualPackContext): TaxPack {
  const { categories, rules, idsByTempId, hiddenId } = readCategories(form, context.current);
  const currency = context.currency.toUpperCase() || 'USD';
  // The date is taken in UTC, whatever the local day is. An invalid savedAt throws here, before a
  // version is computed.
  const today = context.savedAt.toISOString().slice(0, 10);
  // A step of 0.01 would bill 1.375 as 1.380 in a currency of three decimals.
  const increment = canonical(new TaxDecimal(10).pow(-Math.max(2, getCurrencyFractionDigits(currency))));
  // Prices count as tax-inclusive unless the form says exactly false, so a missing field means
  // inclusive. The hidden category is appended with no rules and is absent from the defaults.
  return {
    schemaVersion: 1,
    id: manualPackId(context.country),
    publisher: LOCAL_PUBLISHER,
    version: nextVersion(context),
    country: context.country,
    jurisdiction: '*',
    currency,
    effectiveFrom: today,
    publishedAt: today,
    minMirelVersion: '2.4.0',
    taxPoint: 'finalized_at',
    inclusivePricingDefault: form.inclusive !== false,
    registrationNumberLabel: 'Tax registration',
    categories: [...categories, { id: hiddenId, label: 'Unclassified', ruleIds: [] }],
    defaultCategories: readDefaults(form, idsByTempId),
    unclassifiedCategoryId: hiddenId,
    rules,
    taxRounding: { scope: 'line', method: 'half_up', decimalPlaces: 2, remainderAllocation: 'largest_remainder' },
    payableRounding: { increment, method: 'half_up' },
  };
}
