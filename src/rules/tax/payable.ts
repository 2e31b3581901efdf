import type { Decimal } from 'decimal.js';
import { getCurrencyFractionDigits, getCurrencyMinorUnitFactor } from '../regional/currencies.ts';
import { canonical, readDecimal, roundPlaces, TaxDecimal } from './decimals.ts';
import type { TaxPack } from './pack.ts';

/** Currencies whose coins below the main unit are no longer in everyday use, so totals are paid in whole units. */
const WHOLE_UNIT_PAYABLE_CURRENCIES = new Set(['KGS']);

/** The decimals of a calculation: the currency's when one is given (even an empty one), else the pack's. */
export function calculationPlaces(pack: TaxPack, currency?: string): number {
  return currency === undefined ? pack.taxRounding.decimalPlaces : getCurrencyFractionDigits(currency);
}

/**
 * The step of payable totals. Only a pack without a currency of its own adapts it to the store's.
 * Exported for tests.
 */
export function resolvePayableIncrement(pack: TaxPack, currency?: string): string {
  const configured = String(pack.payableRounding.increment);
  if (pack.currency !== 'XXX' || currency === undefined) return configured;
  if (WHOLE_UNIT_PAYABLE_CURRENCIES.has(currency.toUpperCase())) return '1';
  if (getCurrencyFractionDigits(currency) === readDecimal(configured).decimalPlaces()) return configured;
  return canonical(new TaxDecimal(1).div(getCurrencyMinorUnitFactor(currency)));
}

export function roundToPayable(total: Decimal, pack: TaxPack, currency?: string): Decimal {
  const increment = readDecimal(resolvePayableIncrement(pack, currency));
  if (increment.lte(0)) throw new Error('payableRounding.increment must be greater than zero');
  return roundPlaces(total.div(increment), 0, pack.payableRounding.method).times(increment);
}

/** What a customer is asked to pay for an exact total, and the difference that makes. Major units. */
export function applyPayableRounding(
  exactTotal: number,
  pack: TaxPack,
  currency?: string,
): { total: number; adjustment: number } {
  const exact = roundPlaces(readDecimal(exactTotal), calculationPlaces(pack, currency));
  const total = roundToPayable(exact, pack, currency);
  return { total: total.toNumber() || 0, adjustment: total.minus(exact).toNumber() || 0 };
}
