import { Decimal } from 'decimal.js';
import { isDecimalText } from '../fields.ts';
import type { RoundingMethod } from './pack.ts';

// Without a bound on exponents, a text such as "1e900000000" would be written out digit by digit.
const CONTEXT = { rounding: Decimal.ROUND_HALF_UP, maxE: 400, minE: -400 };

/** The context of tax arithmetic. */
export const TaxDecimal = Decimal.clone({ ...CONTEXT, precision: 40 });
/** The context of a line's gross amount and all that derives from it, and of sums of rounded amounts. */
export const PlainDecimal = Decimal.clone({ ...CONTEXT, precision: 20 });

export const ROUNDING: Record<RoundingMethod, Decimal.Rounding> = {
  half_up: Decimal.ROUND_HALF_UP,
  half_even: Decimal.ROUND_HALF_EVEN,
  floor: Decimal.ROUND_FLOOR,
  ceiling: Decimal.ROUND_CEIL,
};
const ROUNDING_BY_NAME = new Map<unknown, Decimal.Rounding>(Object.entries(ROUNDING));

/** The reader of every decimal from outside: a number or decimal text, finite or not. Null for anything else. */
export function parseDecimal(value: unknown): Decimal | null {
  return typeof value === 'number' || (typeof value === 'string' && isDecimalText(value))
    ? new TaxDecimal(value)
    : null;
}

/** Reads a finite decimal; a missing value counts as 0. */
export function readDecimal(value: unknown): Decimal {
  const decimal = parseDecimal(String(value ?? 0));
  if (!decimal?.isFinite()) throw new Error(`Invalid decimal value: ${value}`);
  return decimal;
}

/** A number or decimal text as a finite decimal, or null for anything else. */
export function finiteDecimalOrNull(value: unknown): Decimal | null {
  const decimal = parseDecimal(value);
  return decimal?.isFinite() ? new PlainDecimal(decimal) : null;
}

/**
 * Removes floating-point noise: 3 × 1.15 is stored as 3.4499999999999997 and means 3.45. The limit on digits handles
 * large amounts. The limit on places handles a small difference between two larger amounts.
 */
export function withoutNoise(amount: Decimal.Value): Decimal {
  return new TaxDecimal(amount).toSignificantDigits(15).toDecimalPlaces(8);
}

export function toPlain(value: Decimal): Decimal {
  return new PlainDecimal(value).toSignificantDigits();
}

export function timesRatio(value: Decimal.Value, ratio: Decimal.Value): Decimal {
  return toPlain(new TaxDecimal(value).times(ratio));
}

export function taxSum(values: readonly Decimal.Value[]): Decimal {
  return values.reduce<Decimal>((sum, value) => sum.plus(value), new TaxDecimal(0));
}

export function plainSum(values: readonly Decimal.Value[]): Decimal {
  return values.reduce<Decimal>((sum, value) => sum.plus(value), new PlainDecimal(0));
}

/** The method may come from a stored record; a name that is not known rounds half-up. */
export function roundPlaces(value: Decimal, places: number, method: unknown = 'half_up'): Decimal {
  return value.toDecimalPlaces(places, ROUNDING_BY_NAME.get(method) ?? Decimal.ROUND_HALF_UP);
}

/** A figure as reports give it: to six places, finer than any currency and coarser than floating-point noise. */
export function published(value: Decimal.Value): number {
  return roundPlaces(new TaxDecimal(value), 6).toNumber() + 0;
}

/** Plain notation without trailing zeros. */
export function canonical(value: Decimal): string {
  return value.toFixed();
}

/** Exactly `places` decimals. Rounding comes first so that a tiny negative amount is not written "-0.00". */
export function fixedText(value: Decimal, places: number): string {
  return roundPlaces(value, places).toFixed(places);
}

export function placesOfFactor(minorFactor: number): number {
  return Math.round(Math.log10(minorFactor));
}

/** Rounds the number's decimal text and not its binary value, so 1.005 gives 1.01. Halves go upward. */
export function roundByShift(value: number, places = 2): number {
  if (!Number.isFinite(value)) return 0;
  return new TaxDecimal(value).toDecimalPlaces(places, Decimal.ROUND_HALF_CEIL).toNumber() || 0;
}
