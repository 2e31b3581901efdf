/*
 * Pins the period part of bill numbers around the start of a financial year, and the cleaning of
 * stored prefixes.
 */
import { expect, it } from 'vitest';
import { invoicePeriodSegment, sanitizedNumberPrefix } from './document-numbers.ts';

// With a start of 31 February, 28 February still belongs to the year before and 1 March to the new
// one.
it.each([
  ['daily', '20250315', 4, 1, '20250315'],
  ['monthly', '20250315', 4, 1, '202503'],
  ['financial_year', '20250331', 4, 1, 'FY2024-25'],
  ['financial_year', '20250401', 4, 1, 'FY2025-26'],
  ['financial_year', '20250228', 2, 31, 'FY2024-25'],
  ['financial_year', '20250301', 2, 31, 'FY2025-26'],
  ['financial_year', '20991231', 1, 1, 'FY2099-00'],
])('the %s period of %s, in a year starting %i/%i, is %s', (period, stamp, month, day, segment) => {
  expect(invoicePeriodSegment(period, stamp, month, day)).toBe(segment);
});

it('cleans a prefix, and falls back only when there is none at all', () => {
  expect(['T#1-', '', '--', null].map((stored) => sanitizedNumberPrefix(stored, 'INV'))).toEqual(['T1', '', '', 'INV']);
});
