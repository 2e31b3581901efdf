/*
 * Checks phone parsing against the real metadata of the phone library, so the expected values
 * depend on its numbering rules. Most cases turn on how the store's country and a leading "+"
 * decide the reading.
 */
import { expect, it } from 'vitest';
import { normalizeOptionalPhone, parsePhoneE164, stripPhoneDigits } from './phones.ts';

it.each([
  ['0700123456', 'kg'],
  [' +996 (700) 12-34-56 ', ''],
  ['+996700123456', 'ZZ'],
  [700123456, 'KG'],
])('reads %s in region "%s"', (input, country) => {
  expect(parsePhoneE164(input, country)).toEqual({ e164: '+996700123456', countryCode: '+996' });
});

// Each of the last three keeps its national reading for a different reason: the first is already a
// mobile number in Germany, the second has a leading 8 that is not in its national number, and the
// third has 10 digits, below the minimum of 11.
it.each([
  ['4915112345678', 'DE', '+4915112345678'],
  ['49 151 12345678', 'DE', '+4915112345678'],
  ['33612345678', 'DE', '+33612345678'],
  ['62853728328', 'ID', '+62853728328'],
  ['38344123456', 'XK', '+38344123456'],
  // National numbers that would also be a mobile number of the United States, Vietnam or São Tomé with a "+".
  ['15123456789', 'DE', '+4915123456789'],
  ['84867127458', 'RU', '+74867127458'],
  ['2399022222', 'GR', '+302399022222'],
])('reads %s in region %s as %s', (input, country, e164) => {
  expect(parsePhoneE164(input, country)?.e164).toBe(e164);
});

// `String()` throws on the object whose `toString` is not callable, and the parser turns that into
// null.
it.each([
  ['0700123456', ''],
  ['0700123456', 'ZZ'],
  ['070012', 'KG'],
  ['call +996700123456', 'KG'],
  [null, 'KG'],
  [{ toString: 1 }, 'KG'],
])('finds no number in %j in region "%s"', (input, country) => {
  expect(parsePhoneE164(input, country)).toBeNull();
});

it('lets an optional phone be blank but not wrong', () => {
  expect(normalizeOptionalPhone('  ', 'KG')).toEqual({ valid: true, e164: null, countryCode: null });
  expect(normalizeOptionalPhone('0700123456', 'KG')).toMatchObject({ valid: true, e164: '+996700123456' });
  expect(normalizeOptionalPhone('abc', 'KG')).toMatchObject({ valid: false, error: expect.stringMatching(/^Invalid/) });
});

it('keeps only ASCII digits', () => {
  expect([stripPhoneDigits('+996 (700) ٣12'), stripPhoneDigits(null)]).toEqual(['99670012', '']);
});
