/** Reads the flat `tax_breakdown` of a line or a bill, which is all that older records have. */
import type { Decimal } from 'decimal.js';
import { isList, isRecord } from '../fields.ts';
import { canonical, TaxDecimal } from '../tax/decimals.ts';
import { firstText, parseStored } from '../tax/records.ts';
import {
  decimalOrNull,
  type Entries,
  type HistoricalTaxEntry,
  type Scale,
  totalOf,
  UNNAMED_TAX,
  ZERO,
} from './entries.ts';

interface LegacyTaxComponent {
  readonly title: string;
  /**
   * Null also where zero was stored, since `nonZero` drops it.
   */
  readonly rate: string | null;
  /** Never zero. */
  readonly amount: Decimal;
  /**
   * Null where the record has none. A line's entry then takes the derived base, while a bill's
   * entry is left incomplete.
   */
  readonly explicitBase: Decimal | null;
}

/** An order's line as its bill carries it. The JSON fields may be text or already parsed. */
export interface TaxedItem {
  readonly status?: unknown;
  readonly subtotal?: unknown;
  readonly tax_amount?: unknown;
  readonly tax_type?: unknown;
  readonly tax_snapshot?: unknown;
  readonly tax_breakdown?: unknown;
}

/**
 * Accepts lists nested to any depth and skips what is not a record. A record whose amount is
 * missing, unreadable or zero yields nothing, and a value that is not a list yields an empty list.
 */
function flattenLegacyBreakdownRaw(stored: unknown): LegacyTaxComponent[] {
  const list = parseStored(stored);
  const records = isList(list) ? list.flat(Number.POSITIVE_INFINITY).filter(isRecord) : [];
  return records.flatMap((record) => {
    const amount = nonZero(decimalOrNull(record.amount));
    const rate = nonZero(decimalOrNull(record.rate));
    if (!amount) return [];
    return {
      title: firstText(record.title, record.name, record.label) || UNNAMED_TAX,
      rate: rate && canonical(rate),
      amount,
      explicitBase: decimalOrNull(record.taxable_base, record.taxableBase),
    };
  });
}

const nonZero = (value: Decimal | null) => (value?.isZero() ? null : value);
/**
 * The NUL keeps title and rate apart: without it, "Tax 1" at 5 and "Tax " at 15 would share a key.
 */
const keyOf = ({ title, rate }: Pick<HistoricalTaxEntry, 'title' | 'rate'>) => `${title}\0${rate ?? ''}`;

/**
 * A base is kept only together with a rate. An entry that lacks either one loses both its base and
 * its shared mark, but keeps its amount.
 */
function entryOf(tax: LegacyTaxComponent, amount: Decimal, base: Decimal | null, shared: boolean): HistoricalTaxEntry {
  const complete = tax.rate !== null && base !== null;
  return {
    title: tax.title,
    rate: tax.rate,
    taxableBase: complete ? base : null,
    amount,
    sharedBase: complete && shared,
    incompleteDetail: !complete,
  };
}

/** A base that was not stored is derived from the line's subtotal. */
export function extractItemLegacyEntries(item: TaxedItem, scaleBase: Scale, scaleAmount: Scale): Entries {
  const components = flattenLegacyBreakdownRaw(item.tax_breakdown);
  // The line's own tax wins. The components are added up only when it is missing or zero.
  const tax = scaleAmount(nonZero(decimalOrNull(item.tax_amount)) ?? totalOf(components));
  const subtotal = nonZero(decimalOrNull(item.subtotal));
  // An inclusive subtotal contains the tax, so the tax comes off after both are scaled: 110 with a
  // tax of 10 gives a base of 100. Without a subtotal the base stays null.
  const derivedBase = subtotal && scaleBase(subtotal).minus(item.tax_type === 'inclusive' ? tax : 0);
  return components.map((component) => {
    const base = component.explicitBase ? scaleBase(component.explicitBase) : derivedBase;
    return entryOf(component, scaleAmount(component.amount), base, components.length > 1);
  });
}

/** Whether the covered entries fall short of the target by more than rounding explains. */
export function shouldExtractDocumentResiduals(covered: Entries, target: Decimal, tolerance: Decimal): boolean {
  const sum = totalOf(covered);
  // Rounding can excuse a gap only if something is covered. With a tolerance of 0.05, 9.97 of 10
  // is enough, but nothing covered of 0.03 is not.
  if (target.isZero() || (!sum.isZero() && target.minus(sum).abs().lte(tolerance))) return false;
  // A negative target turns the comparison round. Entries that already exceed the target ask for
  // no residuals.
  return target.gt(0) ? sum.lt(target) : sum.gt(target);
}

/** What a bill's breakdown holds beyond the covered entries. */
export function extractDocumentLegacyResidualEntries(stored: unknown, covered: Entries, tolerance: Decimal): Entries {
  const unmatched = new Map<string, Decimal>();
  // Covered entries with the same title and rate pool their amounts.
  for (const entry of covered) unmatched.set(keyOf(entry), entry.amount.plus(unmatched.get(keyOf(entry)) ?? 0));
  const components = flattenLegacyBreakdownRaw(stored);
  const shared = components.length > 1 && components.every(({ explicitBase }) => explicitBase);

  return components.flatMap((component) => {
    const { amount, explicitBase } = component;
    const cover = unmatched.get(keyOf(component)) ?? ZERO;
    // Cover is used up only by an amount of the same sign, and at most to its full size: a
    // component of 10 against a cover of 7 consumes 7 and leaves a residual of 3.
    const consumed = cover.s === amount.s ? TaxDecimal.min(cover.abs(), amount.abs()).times(amount.s) : ZERO;
    // What is left covers the next component with the same key, so no cover is counted twice.
    unmatched.set(keyOf(component), cover.minus(consumed));
    const residual = amount.minus(consumed);
    // A small rest of a partly covered component is dropped, as 0.02 is when 9.98 of 10 is
    // covered. One with its own stored base is kept.
    const isRoundingRemainder = !cover.isZero() && !explicitBase && residual.abs().lte(tolerance);
    return residual.isZero() || isRoundingRemainder ? [] : entryOf(component, residual, explicitBase, shared);
  });
}
