/*
 * Runs the snapshot resolver on the real country table and the runtime's own Intl data, with no
 * mocks. The separators it yields are also fed to the CSV writer and the amount parser, which must
 * agree on them. Unusable currencies, zones and preferences fall back, while an unusable country
 * throws.
 */
import { expect, test } from 'vitest';
import { COUNTRIES, countryName, DEFAULT_COUNTRY_PROFILE, getCountryByCode } from './countries.ts';
import { isSupportedCurrencyCode } from './currencies.ts';
import { canonicalizeLocalizedAmount, formatAmountForCsv } from './localized-amounts.ts';
import { RegionalNotConfiguredError, resolveRegionalSnapshot, resolveTenantCurrency } from './regional-snapshot.ts';
import { isValidTimeZone, listTimeZones } from './time-zones.ts';

test('every country gives a usable snapshot and reads back the CSV amounts it writes', () => {
  expect(COUNTRIES).toHaveLength(132);
  for (const { code } of COUNTRIES) {
    const snapshot = resolveRegionalSnapshot({ country: code });
    expect(isValidTimeZone(snapshot.timezone), code).toBe(true);
    expect(isSupportedCurrencyCode(snapshot.currency), code).toBe(true);
    // In a comma locale -0.5 is written "-0,5"; the parser sets the sign aside, splits at the
    // comma and rejoins "-0.5". The last amount would expose any grouping or rounding.
    for (const amount of [0, 12, -0.5, 1234567.891]) {
      expect(canonicalizeLocalizedAmount(formatAmountForCsv(amount, snapshot), snapshot), code).toBe(String(amount));
    }
  }
});

test('countries are listed India and Argentina first, then by name, and found in either case', () => {
  expect(COUNTRIES.slice(0, 3).map(({ name }) => name)).toEqual(['India', 'Argentina', 'Afghanistan']);
  expect(getCountryByCode('kg')).toMatchObject({ code: 'KG', dialCode: '+996', timezone: 'Asia/Bishkek' });
  // The code is not trimmed, and a name inherited from Object.prototype must not pass for a
  // country.
  expect([' KG', '', undefined, 'constructor'].map(getCountryByCode)).toEqual(Array(4).fill(undefined));
  expect(['cu', 'xx', 'not a code'].map(countryName)).toEqual(['Cuba', 'xx', 'not a code']);
  expect(getCountryByCode('US')).toMatchObject({ locale: DEFAULT_COUNTRY_PROFILE.locale });
});

test('a snapshot follows the locale of the country', () => {
  // Germany offers no "toman", so that preference reads as the neutral "rial".
  expect(resolveRegionalSnapshot({ country: 'de', currency: ' eur', currency_display: 'toman' })).toEqual({
    country: 'DE',
    locale: 'de-DE',
    currency: 'EUR',
    currencySymbol: '€',
    currencyPosition: 'suffix',
    currencyFractionDigits: 2,
    decimalSeparator: ',',
    groupSeparator: '.',
    timezone: 'Europe/Berlin',
    preferences: { currencyDisplay: 'rial', digits: 'locale', calendar: 'locale' },
  });
});

// "EURO" is not shaped like a code and gives way to the country's currency, but "ZZZ" is and
// stays. "Latin" fails because values match case-sensitively.
test.each([
  [{ country: 'DE', currency: 'EURO' }, { currency: 'EUR' }],
  [
    { country: 'DE', currency: 'ZZZ' },
    { currency: 'ZZZ', currencySymbol: 'ZZZ', currencyFractionDigits: 2 },
  ],
  [
    { country: 'IN', timezone: 'Europe/Berlin' },
    { timezone: 'Europe/Berlin', currencyPosition: 'prefix' },
  ],
  [{ country: 'IN', timezone: 'Mars/Olympus' }, { timezone: 'Asia/Kolkata' }],
  [{ country: 'KG' }, { currencySymbol: 'сом' }],
  [{ country: 'MV' }, { decimalSeparator: '.', groupSeparator: ',' }],
  [
    { country: 'IR', currency_display: 'toman', number_digits: 'Latin', calendar: 'gregorian' },
    { preferences: { currencyDisplay: 'toman', digits: 'locale', calendar: 'gregorian' } },
  ],
])('%j resolves to %j', (settings, expected) => {
  expect(resolveRegionalSnapshot(settings)).toMatchObject(expected);
});

test.each([
  [undefined, 'undefined'],
  [null, 'null'],
  ['', '""'],
  ['ZZ', '"ZZ"'],
])('there is no default for the country %j, whatever the currency', (country, shown) => {
  // JSON.stringify keeps a missing country distinguishable from an empty one, which shows as "".
  const message = `Regional settings are not configured (country: ${shown})`;
  expect(() => resolveRegionalSnapshot({ country, currency: 'USD' })).toThrow(message);
  expect(() => resolveTenantCurrency('USD', country)).toThrow(RegionalNotConfiguredError);
});

test('the zones on offer are sorted and all valid', () => {
  const zones = listTimeZones();
  // An empty list, which listTimeZones returns on failure, would satisfy the next check.
  expect(zones).toContain('Europe/Berlin');
  expect(zones).toEqual(zones.filter(isValidTimeZone).sort());
  // 101 characters is one over the limit.
  expect(['', null, 7, 'x'.repeat(101)].some(isValidTimeZone)).toBe(false);
});
