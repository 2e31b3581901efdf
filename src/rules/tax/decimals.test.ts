/*
 * Checks that `parseDecimal` and `toNumber` accept and refuse the same decimal texts.
 */
import { expect, it } from 'vitest';
import { toNumber } from '../fields.ts';
import { parseDecimal } from './decimals.ts';

it.each([
  ['12.50', 12.5],
  ['-.5', -0.5],
  ['+3.', 3],
  ['1e-7', 0.0000001],
])('reads %s as a decimal', (text, value) => {
  // Only `toNumber` gets the text padded with blanks, which must not change its result.
  expect([parseDecimal(text)?.toNumber(), toNumber(` ${text} `)]).toEqual([value, value]);
});

it('takes no other base, no separators and no endless text for a decimal', () => {
  for (const value of ['0x10', '0B11', '0o7', '0x1p4', '1_000', '1,5', '.', '1'.repeat(501), ['0x10']]) {
    expect([parseDecimal(value), toNumber(value)]).toEqual([null, Number.NaN]);
  }
});
