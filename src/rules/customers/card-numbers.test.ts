/*
 * Checks that generated card numbers carry the right check digit and that only such numbers are
 * read back.
 */
import { expect, it } from 'vitest';
import { cardNumberOf, formatCardCode, normalizeCustomerCode } from './card-numbers.ts';

it('ends a card number in its check digit and prints it in groups', () => {
  expect(cardNumberOf(1234567)).toBe('9912345676');
  expect(cardNumberOf(0)).toBe('9900000002');
  expect(formatCardCode('9912345676')).toBe('99 1234 5676');
});

// The nulls come from a wrong check digit, another prefix, a missing digit and a non-string.
it.each([
  ['99 1234 5676', '9912345676'],
  ['99-1234-5676\n', '9912345676'],
  ['9912345678', null],
  ['8812345674', null],
  ['991234567', null],
  [9912345676, null],
])('reads %j as %j', (typed, code) => {
  expect(normalizeCustomerCode(typed)).toBe(code);
});
