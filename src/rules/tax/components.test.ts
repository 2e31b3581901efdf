/*
 * Pins down how overlapping stored tax forms become one printed list. The table sends documents
 * with snapshots, breakdowns and totals, as objects or as JSON text, through
 * `resolveTaxComponents` and compares the whole result, order included. The last case runs two
 * documents through `aggregateTaxComponents`, where amounts under the same title and rate add up.
 */
import { describe, expect, it } from 'vitest';
import { aggregateTaxComponents, resolveTaxComponents, type TaxDocument } from './components.ts';

/**
 * `rest` lands on the snapshot itself and not on its line, because `chargeKind` and
 * `splitAllocation` are read from there to choose how the document is resolved.
 */
const snapshot = (amount: string, rest = {}, label = 'VAT') => ({
  lines: [{ components: [{ label, rate: '5.0', amount }] }],
  ...rest,
});
/**
 * The title is part of the merge key as written, so `VAT` and `vat` at the same rate stay two
 * taxes.
 */
const vat = (amount: number, title = 'VAT') => ({ title, rate: 5, amount });
const sold = (amount: string, status = 'served') => ({ status, tax_snapshot: JSON.stringify(snapshot(amount)) });

describe('printable tax components', () => {
  // In the first case the delivery charge of 0.25 comes off the total of 2.25, so the item lines
  // must meet 2.00. In the scaling case each 1 becomes 0.333333, and the missing 0.000001 goes to
  // the last tax.
  it.each<[string, TaxDocument, object[]]>([
    [
      'active lines and charges, without the cancelled line',
      {
        tax_amount: 2.25,
        items: [sold('1.00'), sold('1.00'), sold('0.40', 'cancelled')],
        tax_snapshot: [snapshot('1.00'), snapshot('1.00'), snapshot('0.25', { chargeKind: 'delivery' })],
      },
      [vat(2.25)],
    ],
    [
      'a line once, though it is stored three times',
      { tax_amount: 1, tax_breakdown: [[vat(1)]], items: [{ ...sold('1.00'), tax_breakdown: [vat(1)] }] },
      [vat(1)],
    ],
    [
      'what only the document breakdown holds',
      { tax_amount: '3.5', tax_breakdown: [[vat(1.5)], [vat(2, 'vat')]], items: [sold('1.00')] },
      [vat(1.5), vat(2, 'vat')],
    ],
    [
      'the lines as they are when the document breakdown rounded a discount differently',
      {
        tax_amount: 4.99,
        tax_breakdown: [[vat(2.75)], [vat(2.24, 'City')]],
        items: [sold('2.76'), { tax_snapshot: snapshot('2.23', {}, 'City') }],
      },
      [vat(2.76), vat(2.23, 'City')],
    ],
    [
      'amounts scaled to the stored total',
      { tax_amount: 1, tax_snapshot: ['A', 'B', 'C'].map((label) => snapshot('1', {}, label)) },
      [vat(0.333333, 'A'), vat(0.333333, 'B'), vat(0.333334, 'C')],
    ],
    [
      'the document breakdown as stored when no line has a snapshot',
      { tax_amount: 9, tax_breakdown: JSON.stringify([[vat(2)]]), items: [{ tax_breakdown: [vat(1)] }] },
      [vat(2)],
    ],
    [
      'the share of a split bill',
      {
        tax_amount: 0.5,
        tax_snapshot: [null, snapshot('0.50', { splitAllocation: 'minor-unit-v1' })],
        items: [sold('1.00'), { tax_snapshot: snapshot('3', {}, 'Other') }],
      },
      [vat(0.5)],
    ],
    ['a zero rate from a snapshot', { tax_amount: 0, items: [sold('0.00')] }, [vat(0)]],
    ['a bare total', { tax_amount: 2, tax_snapshot: '{' }, [{ title: 'Tax', rate: null, amount: 2 }]],
    ['nothing for an untaxed document', { tax_amount: 0, tax_breakdown: [vat(0)] }, []],
  ])('prints %s', (_, document, expected) => {
    expect(resolveTaxComponents(document)).toEqual(expected);
  });

  it('merges documents for a report', () => {
    expect(aggregateTaxComponents([{ items: [sold('0.10')] }, { tax_breakdown: [vat(0.2)] }])).toEqual([vat(0.3)]);
  });
});
