/*
 * Checks the decimals, codes and names of currencies, partly against the runtime's own `Intl` data
 * and partly with its currency list replaced.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { COUNTRIES } from './countries.ts';
import {
  getCurrencyDisplayName,
  getCurrencyFractionDigits,
  getCurrencyMinorUnitFactor,
  isSupportedCurrencyCode,
  normalizeSupportedCurrencyCode,
} from './currencies.ts';

// Puts the real `Intl.supportedValuesOf` back, as a replaced list would otherwise reach the next
// test.
afterEach(() => vi.restoreAllMocks());

test('the fraction digits of every currency of the country table are pinned, as stored amounts depend on them', () => {
  const currencies = [...new Set(COUNTRIES.map(({ currency }) => currency))].sort();
  const withDigits = (digits: number) => currencies.filter((code) => getCurrencyFractionDigits(code) === digits);

  // 18 + 5 + 87 makes 110, so every currency of the table has 0, 3 or 2 decimals.
  expect(currencies).toHaveLength(110);
  expect(withDigits(0).join(' ')).toBe('AFN ALL CLP COP IQD ISK JPY KRW LAK LBP MMK PYG RWF UGX VND XAF XOF YER');
  expect(withDigits(3).join(' ')).toBe('BHD JOD KWD OMR TND');
  expect(withDigits(2)).toHaveLength(87);
});

// The exceptions for COP and IRR match upper case only: 'cop' and 'irr' take their standard 2 and
// 0 decimals, hence 100 and 1.
test.each([
  ['COP', 1],
  ['cop', 100],
  ['IRR', 100],
  ['irr', 1],
  ['jpy', 1],
  ['KWD', 1000],
  ['ZZZ', 100],
  ['US', 100],
  [840, 100],
  [undefined, 100],
])('%s has %d minor units', (currency, factor) => {
  expect(getCurrencyMinorUnitFactor(currency)).toBe(factor);
});

test('a typed code is normalised only when it names a real currency', () => {
  expect(normalizeSupportedCurrencyCode(' usd ')).toBe('USD');
  // 'ZZZ' has the right form but is missing from the runtime's list; the others already fail on
  // form.
  for (const value of ['US', 'EURO', '', 840, 'ZZZ']) expect(normalizeSupportedCurrencyCode(value)).toBeNull();
});

test('reserved codes are never supported, and a runtime that lists nothing still has the popular ones', () => {
  const listed = vi.spyOn(Intl, 'supportedValuesOf').mockReturnValue(['XXX', 'XTS', 'inr']);
  expect(['XXX', 'xts', 'INR'].map(isSupportedCurrencyCode)).toEqual([false, false, true]);

  listed.mockImplementation(() => {
    throw new RangeError('no data');
  });
  // INR is not among the popular codes, so it is refused once the list cannot be read.
  expect(['INR', 'JPY'].map(isSupportedCurrencyCode)).toEqual([false, true]);
});

test('a currency is named in the given locale, or by its code when the locale is malformed', () => {
  expect(getCurrencyDisplayName('CHF', 'de')).toBe('Schweizer Franken');
  expect(getCurrencyDisplayName('CHF', 'not a locale')).toBe('CHF');
});
