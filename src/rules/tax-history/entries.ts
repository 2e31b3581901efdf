/** One tax amount of one bill, rebuilt from what was stored at the sale. Amounts are in major units. */
import type { Decimal } from 'decimal.js';
import { finiteDecimalOrNull, roundPlaces, TaxDecimal, taxSum } from '../tax/decimals.ts';

/** The title of an amount whose tax cannot be identified. */
export const UNKNOWN_TAX = 'Unknown';
/** The title of a tax that was stored without one. */
export const UNNAMED_TAX = 'Tax';

export const ZERO = new TaxDecimal(0);

export interface HistoricalTaxEntry {
  readonly title: string;
  /** Percent, without trailing zeros. Null for a fixed amount, and where none was stored. */
  readonly rate: string | null;
  readonly taxableBase: Decimal | null;
  readonly amount: Decimal;
  /** Other taxes were computed on the same base, or are part of it. */
  readonly sharedBase: boolean;
  /** The rate or the base is missing. The amount counts all the same. */
  readonly incompleteDetail: boolean;
}

export type Entries = readonly HistoricalTaxEntry[];

/** The first of the values that is a finite number or its text. */
export function decimalOrNull(...values: unknown[]): Decimal | null {
  for (const value of values) {
    const decimal = finiteDecimalOrNull(typeof value === 'string' ? value.trim() : value);
    if (decimal) return new TaxDecimal(decimal);
  }
  return null;
}

/** Five minor units: what discount scaling and split allocation can leave over. */
export function getMinorUnitRoundingTolerance(minorFactor: number): Decimal {
  return new TaxDecimal(5).div(minorFactor > 0 ? minorFactor : 100);
}

export function unknownEntry(amount: Decimal, taxableBase: Decimal | null = null): HistoricalTaxEntry {
  return { title: UNKNOWN_TAX, rate: null, taxableBase, amount, sharedBase: false, incompleteDetail: true };
}

export function totalOf(entries: readonly { readonly amount: Decimal }[]): Decimal {
  return taxSum(entries.map(({ amount }) => amount));
}

/** Takes a discount off an amount. */
export type Scale = (value: Decimal) => Decimal;

export function scaleBy(ratio: Decimal, fractionDigits: number): Scale {
  return (value) => (ratio.eq(1) ? value : roundPlaces(value.times(ratio), fractionDigits));
}

export function scaleHistoricalTaxEntries(entries: Entries, scale: Scale): Entries {
  return entries.map((entry) => ({
    ...entry,
    taxableBase: entry.taxableBase && scale(entry.taxableBase),
    amount: scale(entry.amount),
  }));
}

/**
 * Makes the entries add up to the target. A rounding remainder is added to an existing entry; a larger difference
 * becomes a separate "Unknown" entry.
 */
export function reconcileBillTaxEntries(entries: Entries, target: Decimal, tolerance: Decimal): Entries {
  const sum = totalOf(entries);
  const difference = target.minus(sum);
  if (difference.isZero()) return entries;
  if (sum.isZero()) return [unknownEntry(target)];
  if (difference.abs().gt(tolerance)) return [...entries, unknownEntry(difference)];
  const lastComplete = entries.findLastIndex((entry) => !entry.incompleteDetail);
  const taker = lastComplete < 0 ? entries.length - 1 : lastComplete;
  return entries.map((entry, index) => (index === taker ? { ...entry, amount: entry.amount.plus(difference) } : entry));
}
