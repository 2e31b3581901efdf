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
