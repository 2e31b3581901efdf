/*
 * Checks how money, numbers and dates are written for a store, how an amount input converts
 * between shown and stored units, and which typed amounts can be read back. Expected texts are
 * exact, so they also depend on the runtime's locale data.
 */
import { describe, expect, test } from 'vitest';
import {
  formatCurrency,
  formatCurrencyForTenant,
  formatDateForTenant,
  formatMoney,
  formatNumberForTenant,
  getCurrencyUnitAdapter,
} from './formats.ts';
import { canonicalizeLocalizedAmount } from './localized-amounts.ts';
import { resolveRegionalSnapshot } from './regional-snapshot.ts';

/**
 * `Intl` puts this space between a currency and its number. It looks like a plain space but does
 * not compare equal to one.
 */
const NBSP = '\u00a0';

// Toman rows divide by ten, so 12345 rials become 1,234.5, and the preference has no effect on
// USD. 'US' is no valid currency code, so the code is put before a plain number. A malformed
// locale defeats that number format too, which leaves 1234.5 ungrouped.
test.each([
  [12345, 'IRR', 'en-US', { currencyDisplay: 'toman_short', digits: 'latin' }, '1,234.5T'],
  [12345, 'IRR', 'fa-IR', { currencyDisplay: 'toman_short' }, '۱٬۲۳۴٫۵ت'],
  [5000, 'IRR', 'en-US', { currencyDisplay: 'toman' }, '500 تومان'],
  [12345.6, 'IRR', 'en-US', undefined, `IRR${NBSP}12,346`],
  [5, 'USD', 'en-US', { currencyDisplay: 'toman' }, '$5.00'],
  [1234567.5, 'INR', 'en-IN', undefined, '₹12,34,567.50'],
  [1234.5, 'EUR', 'de-DE', undefined, `1.234,50${NBSP}€`],
  [1234.5, 'COP', 'en-US', undefined, '$1,235'],
  [1234.5, 'IDR', 'en-US', undefined, `Rp${NBSP}1,234.50`],
  [1234.5, undefined, 'en-US', undefined, '1,234.5'],
  [5, 'US', 'en-US', undefined, 'US 5'],
  [1234.5, 'USD', 'not a locale', undefined, 'USD 1234.5'],
])('%d %s in %s with %j is %s', (amount, currency, locale, preferences, text) => {
  expect(formatMoney(amount, currency, locale, preferences)).toBe(text);
});

test('without preferences a currency shows its customary decimals', () => {
  // COP shows two decimals here, whereas `formatMoney` rounds it to whole pesos.
  const texts = ['COP', 'IRR', 'US', undefined].map((currency) => formatCurrency(5, currency));
  expect(texts).toEqual(['$5.00', `IRR${NBSP}5`, 'US 5.00', '5.00']);
});

test('the tenant forms use the locale of the country, and en-US for an unknown one', () => {
  expect(formatCurrencyForTenant(1234.5, 'ZZ', 'EUR')).toBe('€1,234.50');
  expect(formatNumberForTenant(1234.5, 'DE')).toBe('1.234,5');
  expect(formatNumberForTenant(12, 'IR')).toBe('۱۲');
  expect(formatNumberForTenant(12, 'IR', { digits: 'latin' })).toBe('12');
});

describe('dates', () => {
  // Half past midnight in Tehran on the Persian new year of 1403.
  const instant = new Date('2024-03-19T21:00:00Z');
  // The words come from en-US while the country stays IR, which shows whose digits and calendar
  // win.
  const inTehran = (preferences = {}) => formatDateForTenant(instant, 'IR', 'Asia/Tehran', preferences, {}, 'en-US');

  test("keep the store's digits and calendar in another display language", () => {
    // The pattern is open at the end, so text after the year, such as an era, is accepted.
    expect(inTehran()).toMatch(/^۱\/۱\/۱۴۰۳/);
    expect(inTehran({ digits: 'latin', calendar: 'gregorian' })).toBe('3/20/2024');
  });

  test('fall back to ISO text for an unknown zone, and fail for an invalid instant', () => {
    expect(formatDateForTenant(instant, 'US', 'Mars/Olympus')).toBe('2024-03-19T21:00:00.000Z');
    // The ISO fallback cannot write an invalid date either, so its own RangeError gets out.
    expect(() => formatDateForTenant(new Date(Number.NaN), 'US', 'UTC')).toThrow(RangeError);
  });
});

test('an amount input takes tomans and stores rials', () => {
  const toman = getCurrencyUnitAdapter('IRR', 'IR', { currencyDisplay: 'toman' });
  // Stored amounts keep two decimals in rials, so 50.25 rials need three in tomans: 5.025. Input
  // text is cut to three places, turning 2.5004 into 2.5.
  expect([toman.toDisplay(50.25), toman.toStored(5.025), toman.formatInput(2.5004)]).toEqual([5.025, 50.25, '2.5']);
  expect(toman).toMatchObject({ scale: 0.1, label: 'تومان', step: '0.001' });
  // The step is 0.01 because rials are stored with two decimals, even though `formatMoney` shows
  // none.
  expect(getCurrencyUnitAdapter('IRR', 'IR')).toMatchObject({ scale: 1, label: 'IRR', step: '0.01' });
  expect(getCurrencyUnitAdapter('KGS', 'KG').label).toBe('сом');
  expect(getCurrencyUnitAdapter('JPY')).toMatchObject({ step: '1', maxDecimals: 0 });
});

// Currency signs and grouping go, and the decimal mark becomes a dot. A plus sign, leading zeros
// and a trailing dot stay as typed.
test.each([
  ['US', { '$12,345.6': '12345.6', '12,345.6 $': '12345.6', '$-5': '-5', '+05.10': '+05.10', '5.': '5.' }],
  ['DE', { '1.234,5 €': '1234.5', ',5': '.5', '1234567': '1234567' }],
  ['IN', { '₹1,00,000': '100000' }],
])('amounts written the way of %s are read', (country, cases) => {
  const snapshot = resolveRegionalSnapshot({ country });
  for (const [raw, plain] of Object.entries(cases)) expect(canonicalizeLocalizedAmount(raw, snapshot)).toBe(plain);
});

// Grouping must fit the country: '12.5' fails in DE, where the dot separates thousands, and
// '100,000' fails in IN, which writes 1,00,000.
test.each([
  ['US', ['', ' ', '$', '-', '-$5', '$5$', '1$5', '1,00', '01,000', ',100', '1.2.3', '1.2,3', '12a', '- 5']],
  ['DE', ['12.5', '1,2,3']],
  ['IN', ['100,000']],
  ['IR', ['۱۲']],
])('amounts that could be misread in %s are refused', (country, texts) => {
  const snapshot = resolveRegionalSnapshot({ country });
  // The second argument names the offending text when an expectation in the loop fails.
  for (const raw of texts) expect(canonicalizeLocalizedAmount(raw, snapshot), raw).toBeNull();
});
