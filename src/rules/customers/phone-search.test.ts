/*
 * Checks the digit strings and LIKE patterns built from typed phone input; no database is
 * involved.
 */
import { expect, it } from 'vitest';
import { phoneSearchDigitVariants, phoneSearchSql } from './phone-search.ts';

// `0899` without its zero has three digits, under the minimum of six, so no shorter variant is
// added.
it.each([
  ['0700123456', 'KG', ['0700123456', '700123456', '996700123456']],
  ['0899', 'KG', ['0899']],
  ['87011234567', '', ['87011234567', '77011234567']],
  ['+87011234567', 'KZ', ['87011234567']],
  ['--', 'KG', []],
])('searches %j in %j under its stored forms', (typed, country, variants) => {
  expect(phoneSearchDigitVariants(typed, country)).toEqual(variants);
});

// The space in `700 12` rules out the bare-digits branch, so it matches anywhere.
it.each([
  ['12', 'KG', ['%12']],
  ['007', 'KG', ['%007']],
  ['0700', 'kg', ['%0700', '996700%']],
  ['0700', 'XX', ['%0700']],
  ['700 12', 'KG', ['%70012%']],
])('matches %j in %j by patterns', (typed, country, patterns) => {
  expect(phoneSearchSql('digits', typed, country)?.matchParams).toEqual(patterns);
});
