/*
 * Checks that the taxes of a paid bill can be rebuilt from whatever detail was stored with it or
 * its order. Each bill goes through `resolveBillHistoricalTaxEntries`, and the entries through
 * `aggregateDailyTaxRows`. The table compares the resulting rows as short texts, one stored form
 * at a time. The property test sends random and partly malformed data down the same path and
 * requires the entries to add up to the bill's `tax_amount`.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { resolveBillHistoricalTaxEntries } from './bill.ts';
import { aggregateDailyTaxRows } from './daily-rows.ts';
import { getMinorUnitRoundingTolerance, totalOf } from './entries.ts';

type Bill = Parameters<typeof resolveBillHistoricalTaxEntries>[0];
type Order = Parameters<typeof resolveBillHistoricalTaxEntries>[1];

/**
 * The tolerance follows from the same digits: two digits mean 100 minor units in a major one.
 */
const entriesOf = (bill: Bill, order?: Order, digits = 2) =>
  resolveBillHistoricalTaxEntries(bill, order, digits, getMinorUnitRoundingTolerance(10 ** digits));

/** "title rate base amount", marked when the base is shared or the detail incomplete. */
const rowsOf = (bill: Bill, order?: Order) =>
  aggregateDailyTaxRows('2026-03-10', entriesOf(bill, order)).map((row) => {
    const marks = [row.shared_base && 'shared', row.incomplete_detail && 'incomplete'].filter(Boolean);
    // `??` keeps a zero rate or base visible, so `VAT 0 100 0` stays distinct from a row whose
    // rate and base are unknown.
    return [row.tax_name, row.tax_rate ?? '-', row.taxable_base ?? '-', row.tax_amount, ...marks].join(' ');
  });

/**
 * `more` is spread last, so a case can replace the label or the rate as well as add fields.
 */
const vat = (amount: number | string, more = {}) => ({ label: 'VAT', rate: '10', amount, ...more });
const snapshot = (taxableBase: number, components: object[], more = {}) => ({
  lines: [{ taxableBase, components }],
  ...more,
});
/**
 * The base is ten times the tax so that the 10% rate holds: `item(2)` is a tax of 2 on 20.
 */
const item = (tax: number, more = {}) => ({ tax_amount: tax, tax_snapshot: snapshot(tax * 10, [vat(tax)]), ...more });
/**
 * Already a list, so `[flat(10)]` in a case is a list within a list.
 */
const flat = (amount: number, more = {}) => [{ title: 'VAT', rate: 10, amount, ...more }];

describe('the taxes of a paid bill', () => {
  // Each case gives a name, the bill, its order and the expected rows. Against a total of 10, a
  // component of 9.98 leaves 0.02, which joins the VAT row; against 10.1 it leaves 0.12, which
  // becomes an incomplete row of its own. For the tax on a tax, the base of `b` is 100 plus the 5
  // of `A`, hence 105.
  it.each<[string, Bill, Order, string[]]>([
    ['no tax and no detail', { tax_amount: 0 }, undefined, []],
    ['a total alone', { tax_amount: 10, tax_snapshot: '{oops' }, undefined, ['Unknown - - 10 incomplete']],
    [
      'a rounding remainder',
      { tax_amount: 10, tax_snapshot: snapshot(100, [vat('9.98')]) },
      undefined,
      ['VAT 10 100 10'],
    ],
    [
      'a larger gap',
      { tax_amount: 10.1, tax_snapshot: snapshot(100, [vat('9.98')]) },
      undefined,
      ['VAT 10 100 9.98', 'Unknown - - 0.12 incomplete'],
    ],
    [
      'a gap that the breakdown explains',
      { tax_amount: 10, tax_snapshot: snapshot(90, [vat(9)]), tax_breakdown: JSON.stringify([flat(10)]) },
      undefined,
      ['VAT 10 90 9', 'VAT 10 - 1 incomplete'],
    ],
    [
      'fixed amounts and a zero rate',
      {
        tax_amount: 3,
        tax_snapshot: [
          snapshot(50, [vat(2, { label: 'Levy', amountPer: 'unit' })]),
          snapshot(50, [vat(1, { label: 'Fee', rate: 0 })]),
          snapshot(100, [vat(0, { rate: '0.00' })]),
        ],
      },
      undefined,
      ['Levy - - 2 incomplete', 'Fee - - 1 incomplete', 'VAT 0 100 0'],
    ],
    [
      'a tax on a tax',
      {
        tax_amount: 15.5,
        tax_snapshot: snapshot(100, [
          { ruleId: 'a', label: 'A', rate: 5, amount: 5 },
          { ruleId: 'b', rate: 10, amount: 10.5, baseRuleIds: ['a'] },
        ]),
      },
      undefined,
      ['b 10 105 10.5 shared', 'A 5 100 5 shared'],
    ],
    [
      'an old inclusive line',
      { tax_amount: 10 },
      { items: [{ subtotal: 110, tax_amount: 10, tax_type: 'inclusive', tax_breakdown: flat(10) }] },
      ['VAT 10 100 10'],
    ],
    [
      'a refunded line in the total',
      { tax_amount: 3 },
      { items: [item(1), item(2, { status: 'refunded' })] },
      ['VAT 10 30 3'],
    ],
    [
      'a refunded line out of it',
      { tax_amount: 1 },
      { items: [item(1), item(2, { status: 'refunded' })] },
      ['VAT 10 10 1'],
    ],
    [
      'a discount on the bill alone',
      { tax_amount: 9, subtotal: 100, discount_amount: 10 },
      { subtotal: 100, discount_amount: 0, items: [item(10)] },
      ['VAT 10 90 9'],
    ],
    [
      'a discount on the order, which only the single-line form lacks',
      { tax_amount: 9 },
      {
        subtotal: 100,
        discount_amount: 10,
        items: [item(4.5), { tax_amount: 4.5, tax_snapshot: { taxable_base: 50, components: [vat(5)] } }],
      },
      ['VAT 10 90 9'],
    ],
    [
      'a remainder beside a charge',
      {
        tax_amount: 11.01,
        tax_snapshot: [snapshot(10, [vat(1, { label: 'Service' })], { chargeKind: 'service_charge' })],
      },
      { items: [item(10)] },
      ['VAT 10 100 10.01', 'Service 10 10 1'],
    ],
    [
      'a guest check without a share of one tax',
      {
        tax_amount: 2,
        tax_snapshot: [snapshot(20, [vat(2), vat(0, { label: 'City' })], { splitAllocation: 'minor-unit-v1' })],
      },
      { items: [] },
      ['VAT 10 20 2'],
    ],
    [
      'a guest check of untaxed goods with a zero-rated charge',
      {
        tax_amount: 0,
        tax_snapshot: [
          snapshot(5, [vat(0, { rate: 0 })], { splitAllocation: 'minor-unit-v1', chargeKind: 'packaging' }),
        ],
      },
      { items: [{ status: 'served' }] },
      ['VAT 0 5 0'],
    ],
    [
      'a negative bill',
      { tax_amount: -5, tax_breakdown: flat(-5, { taxable_base: -50 }) },
      undefined,
      ['VAT 10 -50 -5'],
    ],
  ])('are rebuilt from %s', (_name, bill, order, rows) => {
    // The order of the rows is compared too. In the discount cases a tax of 10 on 100 becomes 9 on
    // 90, and the old inclusive line gets its base from 110 - 10 = 100.
    expect(rowsOf(bill, order)).toEqual(rows);
  });

  // The digits change both the size of a minor unit and the tolerance, so each setting runs the
  // whole property.
  it.each([0, 2, 3])('add up to the stored total in any stored form, with %i digits', (digits) => {
    // Drawn as whole minor units, so an amount never has more decimals than the currency: with two
    // digits, -5.00 to 500.00.
    const money = fc.integer({ min: -500, max: 50_000 }).map((minor) => minor / 10 ** digits);
    // A bare number would pass as a real amount, so it is filtered out. Turning `{ toString: 1 }`
    // into a string throws a TypeError, which catches code that converts stored values unchecked.
    const junk = fc.oneof(
      fc.jsonValue({ maxDepth: 1 }).filter((value) => typeof value !== 'number'),
      fc.constant({ toString: 1 }),
    );
    // About one value in seven is junk, so most records stay sound enough to get past the first
    // checks.
    const mostly = <T>(sound: fc.Arbitrary<T>) =>
      fc.oneof({ arbitrary: sound, weight: 6 }, { arbitrary: junk, weight: 1 });
    const few = <T>(element: fc.Arbitrary<T>) => fc.array(mostly(element), { maxLength: 3 });
    // No key is required, so any field can be missing as well as malformed.
    const some = <T extends Record<string, fc.Arbitrary<unknown>>>(fields: T) =>
      fc.record(fields, { requiredKeys: [] });
    // With only two names, labels and rule ids often collide, and a tax can name itself among its
    // `baseRuleIds`.
    const name = mostly(fc.constantFrom('VAT', 'City'));
    const amount = mostly(fc.oneof(money, money.map(String)));
    const tax = some({
      label: name,
      title: name,
      ruleId: name,
      baseRuleIds: few(name),
      rate: amount,
      amount,
      taxable_base: amount,
    });
    const line = some({ taxableBase: amount, taxAmount: amount, components: few(tax) });
    const lines = some({ lines: few(line), chargeKind: name, splitAllocation: fc.constant('minor-unit-v1') });
    // Stored detail may come parsed or as JSON text, and both must be read alike.
    const stored = (value: fc.Arbitrary<unknown>) =>
      fc.oneof(
        mostly(value),
        value.map((parsed) => JSON.stringify(parsed)),
      );
    const taxed = {
      subtotal: amount,
      discount_amount: amount,
      tax_snapshot: stored(fc.oneof(line, lines, few(lines))),
      tax_breakdown: stored(few(fc.oneof(tax, few(tax)))),
    };
    // The statuses cover a line that counts, one that is terminal but stays on the receipt, and
    // one that is left off it.
    const items = fc.array(
      some({ ...taxed, tax_amount: amount, status: fc.constantFrom('served', 'refunded', 'voided') }),
    );

    // The fixed seed repeats the same 300 cases on each run, so a failure can be reproduced.
    fc.assert(
      fc.property(money, some(taxed), some({ ...taxed, items }), (tax_amount, bill, order) => {
        // `tax_amount` is the one field that is always present and sound, as it is the total to be
        // met.
        const entries = entriesOf({ ...bill, tax_amount }, order, digits);
        // The entries are compared as decimals and must match exactly. The row amounts are added
        // as doubles, so the check on them allows for floating-point noise.
        expect(totalOf(entries).minus(tax_amount).isZero()).toBe(true);
        const rows = aggregateDailyTaxRows('2026-03-10', entries);
        expect(rows.reduce((sum, row) => sum + row.tax_amount, 0)).toBeCloseTo(tax_amount, 4);
      }),
      { seed: 18, numRuns: 300 },
    );
  });
});
