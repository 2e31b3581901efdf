/*
 * Runs documents through the tax code and checks what comes out at each stage. The tax helper
 * taxes items and charges against a sample pack, and rollUp feeds those results into the order
 * rollup with a discount ratio. Smaller tests cover the arithmetic that scales, merges, inverts
 * and re-rounds stored taxes. Two property tests then generate whole orders and check that
 * breakdowns, snapshots and printed components agree with the tax charged.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { fixedRule, percentRule, samplePack } from '../../../tests/support/tax-packs.ts';
import { resolveTaxComponents } from './components.ts';
import { roundByShift, taxSum } from './decimals.ts';
import { type TaxableDocument, taxDocument } from './document.ts';
import { allocateDocumentTaxRounding } from './document-rounding.ts';
import { invertTaxBreakdown, invertTaxSnapshot } from './inversion.ts';
import type { TaxPack, TaxRounding } from './pack.ts';
import { taxLineId } from './records.ts';
import { aggregateTaxBreakdown, rollupOrderTaxes } from './rollup.ts';
import { computeDiscountTaxRatio, scaleTaxBreakdowns, scaleTaxSnapshots } from './scaling.ts';

/**
 * The rest is spread last, so a test can replace rules or even the rounding given here.
 */
const scoped = (scope: TaxRounding['scope'], rest: Partial<TaxPack> = {}) =>
  samplePack({ taxRounding: { scope, method: 'half_up', decimalPlaces: 2 }, ...rest });
/**
 * The product id comes from the amount, so an item of 77 is p77, the product that has an override
 * in the tax helper. Passing null leaves the item without a category, while omitting the argument
 * means standard.
 */
const item = (taxableAmount: number, tax_category_id: string | null = 'standard', tax_behavior?: string) => ({
  product: { id: `p${taxableAmount}`, tax_category_id, tax_behavior },
  taxableAmount,
});
/**
 * The amount is unknown so that tests can also pass text and values that must be refused.
 */
const delivery = (amount: unknown) => ({ delivery_charge: amount, delivery_tax_category_id: 'standard' });

function tax(pack: TaxPack, document: TaxableDocument, currency = 'USD') {
  const tenant = { country: 'US', currency, business_type: 'restaurant', state_code: '', taxes_enabled: true };
  const productOverrides = new Map([['p77', { id: 'o1', categoryId: 'standard' }]]);
  return taxDocument(document, { tenant, pack, productOverrides, transactionDate: '2026-03-01' });
}

/**
 * Passes the taxed lines on as an order would hold them. The ratio scales the tax on items, with 1
 * meaning no discount. The decimals have to be those of the currency, since the minor factor is
 * derived from them: 2 gives 100 and 3 gives 1000.
 */
function rollUp(pack: TaxPack, document: TaxableDocument, itemTaxRatio: number, currency = 'USD', decimals = 2) {
  const { itemResults, chargeTaxes } = tax(pack, document, currency);
  const items = itemResults.map((result, index) => ({
    taxAmount: result.tax_amount,
    taxType: result.tax_type,
    breakdown: result.tax_breakdown,
    snapshot: result.tax_snapshot,
    lineIdOverride: taxLineId(index, 40 + index),
  }));
  const minorFactor = 10 ** decimals;
  return rollupOrderTaxes({ items, chargeTaxes, currency, decimals, minorFactor, itemTaxRatio, taxesEnabled: true });
}

describe('taxing a document', () => {
  it('taxes categorised items and charges, and leaves the rest alone', () => {
    // At 10%, 10 exclusive adds 1, and 11 inclusive already contains 1. The exempt item is taxed
    // at nothing but still gets a snapshot, whereas the item without a category gets none. Further
    // down, neither does the negative amount, and 77 has no category but is taxed through its
    // override.
    const items = [item(10), item(11, 'standard', 'inclusive'), item(12, 'standard', 'exempt'), item(13, null)];
    const { itemResults, chargeTaxes } = tax(samplePack(), {
      items: [...items, item(-5), item(77, null)],
      chargeContext: { ...delivery('2.50'), packaging_charge: 4 },
    });
    // Line ids count positions in the document and not taxed lines, so the sixth item is line-0006
    // although the two before it have no snapshot.
    expect(itemResults.map((r) => [r.tax_amount, r.tax_type, r.tax_snapshot?.lines[0]?.lineId])).toEqual([
      [1, 'exclusive', 'line-0001'],
      [1, 'inclusive', 'line-0002'],
      [0, 'none', 'line-0003'],
      [0, 'none', undefined],
      [0, 'none', undefined],
      [7.7, 'exclusive', 'line-0006'],
    ]);
    expect(itemResults[5]?.tax_snapshot?.merchantOverridesApplied).toMatchObject([
      { overrideId: 'o1', entityId: 'p77' },
    ]);
    // The packaging charge of 4 has no category and adds no entry. The 0.25 is 10% of the delivery
    // charge alone.
    expect(chargeTaxes).toMatchObject({ taxAmount: 0.25, breakdowns: [[{ title: 'VAT', rate: 10, amount: 0.25 }]] });
    // The pattern is anchored to the end of the text, so these two keys must stay the last ones in
    // the snapshot.
    expect(chargeTaxes.snapshotJson[0]).toMatch(/"chargeKind":"delivery","configuredCategoryId":"standard"}$/);
  });

  it.each<[TaxableDocument, string]>([
    [{ items: [item(1, 'unclassified')] }, 'no tax rules apply to category unclassified for business type restaurant'],
    [{ items: [item(1, 'gone')] }, 'failed: Line legacy-item-adapter resolved unknown tax category gone'],
    [
      { items: [], chargeContext: { service_charge: 1, service_charge_tax_category_id: 'unclassified' } },
      'no tax rules apply to service_charge category unclassified',
    ],
    [{ items: [], chargeContext: { packaging_charge: 'abc' } }, 'packaging charge is invalid'],
    [{ items: [], chargeContext: delivery('1e999') }, 'delivery charge must be a non-negative finite amount'],
  ])('refuses %j', (document, message) => {
    // The packaging case names no category, yet its unreadable amount is still refused. Text that
    // is no number and a number that is out of range get different messages.
    expect(() => tax(samplePack(), document)).toThrow(message);
  });
});

describe('arithmetic on stored taxes', () => {
  it('clamps the discount ratio', () => {
    const pairs = [
      [90, 100],
      [120, 100],
      [-1, 100],
      [5, 0],
    ] as const;
    // A total that rose after the discount gives 1 and a negative one gives 0. With nothing to
    // discount from, the ratio is 1 and not a division by zero.
    expect(pairs.map(([after, before]) => computeDiscountTaxRatio(after, before).toNumber())).toEqual([0.9, 1, 0, 1]);
  });

  it('merges breakdowns by title and rate, rounding as written', () => {
    const vat = (rate: number, amount: number) => ({ title: 'VAT', rate, amount });
    // The two entries at 5% add up to 0.305, which rounds to 0.31. As a binary number 1.005 lies
    // just below the half, so plain rounding would give 1.00; the expected 1.01 follows the
    // decimal text.
    expect(aggregateTaxBreakdown([[vat(5, 0.105), vat(7, 1.005)], [vat(5, 0.2)]])).toEqual([
      vat(5, 0.31),
      vat(7, 1.01),
    ]);
    // Halves go towards positive infinity, so a negative half loses magnitude and does not become
    // -0.13.
    expect(roundByShift(-0.125)).toBe(-0.12);
  });

  it('corrects scaled breakdowns to the target, wrapping when it is far off', () => {
    const half = [{ title: 'VAT', rate: 5, amount: 0.05 }];
    const scaled = (target: number) => scaleTaxBreakdowns([half, half], 0.5, target).map(([entry]) => entry?.amount);
    // Half of 0.05 is 0.025, or 0.03 when rounded. Two of those make 0.06, one cent above the
    // target, and the first entry gives it up.
    expect(scaled(0.05)).toEqual([0.02, 0.03]);
    // This target is five cents above 0.06. The cents are handed out in turn from the first entry,
    // which gets three while the second gets two.
    expect(scaled(0.11)).toEqual([0.06, 0.05]);
  });

  it('mirrors the records of a line and ignores what it cannot read', () => {
    const snapshot = JSON.stringify(tax(samplePack(), { items: [item(15.04)] }).itemResults[0]?.tax_snapshot);
    // The tax on 15.04 is 1.504, stored as 1.5 with a remainder of 0.004. The mirror negates the
    // remainder along with the amounts, and marks the line id as a void adjustment.
    expect(JSON.parse(invertTaxSnapshot(snapshot) ?? '').lines[0]).toMatchObject({
      lineId: 'legacy-item-adapter:void-adjustment',
      grossAmount: '-15.04',
      taxAmount: '-1.5',
      components: [{ amount: '-1.5', roundingRemainder: '-0.004' }],
    });
    expect(invertTaxBreakdown('[{"title":"VAT","amount":1.5}]')).toBe('[{"title":"VAT","amount":-1.5}]');
    // Empty text, broken JSON and an amount that is no number all give null instead of an error.
    expect(['', '{', '{"lines":[{"taxAmount":"x"}]}'].map(invertTaxSnapshot)).toEqual([null, null, null]);
    // An unreadable snapshot is dropped from the list, so the result can be shorter than the
    // input. At ratio 1 the readable one comes back with its text unchanged.
    expect(scaleTaxSnapshots(['{', snapshot], 1)).toEqual([snapshot]);
  });

  // Each line owes 0.005, which alone would round to 0.01 and make 0.03 for three. Rounded as a
  // document, 0.015 becomes 0.02, so two lines get a cent and the third gets none. At half the
  // tax, 0.0075 becomes a single cent.
  it.each([
    ['document', 1, [0.01, 0.01, 0]],
    ['document', 0.5, [0.01, 0, 0]],
    ['line', 1, [false, false, false]],
  ] as const)('re-rounds lines of scope %s, each taxed alone, at ratio %d', (scope, itemTaxRatio, expected) => {
    const { itemResults, chargeTaxes } = tax(scoped(scope), { items: [item(0.05)] });
    // The same snapshot stands in for three lines, and the override gives each its own id.
    const items = [0, 1, 2].map((i) => ({ snapshot: itemResults[0]?.tax_snapshot, lineIdOverride: taxLineId(i) }));
    const { itemOutputs } = allocateDocumentTaxRounding({ items, chargeTaxes, currency: 'USD', itemTaxRatio });
    // False means that the allocation left the line alone, as it does when the pack rounds by
    // line.
    expect(itemOutputs.map((output) => output.handled && output.taxAmount)).toEqual(expected);
  });
});

describe('the order rollup', () => {
  it('keeps each scaled snapshot with its own line when an untaxed line stands between', () => {
    // Each taxed line owes 0.05, or 0.045 after the discount. The total of 0.09 is split into 0.04
    // and 0.05, so one cent has to differ between two equal lines.
    const { itemTaxAmount, taxRollup } = rollUp(scoped('line'), { items: [item(0.5), item(9, null), item(0.5)] }, 0.9);
    expect(itemTaxAmount).toBe(0.09);
    // The untaxed line leaves no snapshot behind. The last one must still carry the id of the
    // third line, 42 being 40 plus its index 2; counting snapshots instead would label it as the
    // second.
    expect(JSON.parse(taxRollup.snapshotJson ?? '')).toMatchObject([
      { lines: [{ lineId: 'line-0001:40', grossAmount: '0.45', taxAmount: '0.04' }] },
      { lines: [{ lineId: 'line-0003:42', grossAmount: '0.45', taxAmount: '0.05' }] },
    ]);
  });

  it.each(['line', 'document'] as const)('never discounts the tax on a charge (%s scope)', (scope) => {
    // A ratio of 0 removes the whole tax of 2 on the item, while the 0.5 on delivery stays.
    const result = rollUp(scoped(scope), { items: [item(20)], chargeContext: delivery(5) }, 0);
    expect(result).toMatchObject({ itemTaxAmount: 0, taxRollup: { taxAmount: 0.5, exclusiveTaxAmount: 0.5 } });
  });

  it('stores breakdowns and snapshots that add up to the tax, whatever the discount', () => {
    // B is charged on the base plus the tax of A, so the orders also cover a tax on a tax.
    const rules = [percentRule('A', '7.25'), percentRule('B', '1.5', { baseRuleIds: ['A'] })];
    const order = fc.record({
      money: fc.constantFrom<[string, number]>(['JPY', 0], ['USD', 2], ['KWD', 3]),
      scope: fc.constantFrom('unit', 'line', 'document'),
      rows: fc.array(fc.tuple(fc.nat(99999), fc.constantFrom('inclusive', 'exclusive', 'exempt')), { minLength: 1 }),
      percent: fc.nat(100),
    });
    // The fixed seed makes every run try the same 200 orders, so a failure can be repeated.
    fc.assert(
      fc.property(order, ({ money: [currency, places], scope, rows, percent }) => {
        // Amounts are generated in minor units and divided by the currency's factor: 99999 is
        // 999.99 in USD and 99.999 in KWD.
        const items = rows.map(([minor, behavior]) => item(minor / 10 ** places, 'standard', behavior));
        const document = { items, chargeContext: delivery(13) };
        const { taxRollup } = rollUp(scoped(scope, { rules }), document, percent / 100, currency, places);
        // Only the snapshots are given here, so the printed components cannot be copied from the
        // stored breakdowns. Both lists are then checked against the tax on their own, and toBe
        // allows no difference at all.
        const printed = resolveTaxComponents({ tax_snapshot: taxRollup.snapshotJson });
        for (const entries of [taxRollup.breakdowns.flat(), printed]) {
          expect(taxSum(entries.map((entry) => entry.amount)).toNumber()).toBe(taxRollup.taxAmount);
        }
      }),
      { seed: 11, numRuns: 200 },
    );
  });

  it('prints each tax as its own rule gives it, whichever lines are refunded', () => {
    const pack = samplePack({
      rules: [
        percentRule('VAT', '20'),
        fixedRule('Deposit', '0.25'),
        percentRule('Food', '5', { categoryIds: ['food'] }),
      ],
      categories: [
        { id: 'standard', label: 'Standard', ruleIds: ['VAT', 'Deposit'] },
        { id: 'food', label: 'Food', ruleIds: ['Food'] },
      ],
    });
    const row = fc.record({
      cents: fc.integer({ min: 1, max: 99_999 }),
      category: fc.constantFrom('standard', 'food'),
      status: fc.constantFrom('served', 'refunded'),
    });
    // An independent calculation in whole cents, rounding halves up on each line before adding.
    // For 13 cents at 20% it takes floor(310 / 100), which is 3. Rounding the sum instead would
    // give other totals.
    const percentOf = (rate: number, rows: { cents: number }[]) =>
      rows.reduce((sum, { cents }) => sum + Math.floor((cents * rate + 50) / 100), 0) / 100;

    fc.assert(
      fc.property(fc.array(row, { minLength: 1 }), fc.option(row), (sold, charge) => {
        // The optional charge may be null, in which case the document has no charges.
        const document = {
          items: sold.map(({ cents, category }) => item(cents / 100, category)),
          chargeContext: charge && { delivery_charge: charge.cents / 100, delivery_tax_category_id: charge.category },
        };
        const { taxAmount, breakdowns, snapshotJson } = rollUp(pack, document, 1).taxRollup;
        // The status is added after taxing, and the expected amounts below ignore it. A refunded
        // line must therefore leave every printed tax as it was.
        const items = tax(pack, document).itemResults.map((line, index) => ({ ...line, status: sold[index]?.status }));
        const bill = { tax_amount: taxAmount, tax_breakdown: breakdowns, tax_snapshot: snapshotJson, items };
        // A line of one cent at 5% rounds to no tax. Such zero entries are dropped here and from
        // the expected list, so that the two can be compared.
        const printed = resolveTaxComponents(bill).filter(({ amount }) => amount !== 0);

        // The charge is taxed by the same rules as an item of its category, so it counts as one
        // more line.
        const taxed = charge ? [...sold, charge] : sold;
        const standard = taxed.filter(({ category }) => category === 'standard');
        const food = taxed.filter(({ category }) => category === 'food');
        // The deposit is 0.25 for each standard line, hence a quarter of their number, and has no
        // rate to print. The entries are in order of title, which is how the printed list is
        // sorted before comparing.
        const expected = [
          { title: 'Deposit', rate: null, amount: standard.length / 4 },
          { title: 'Food', rate: 5, amount: percentOf(5, food) },
          { title: 'VAT', rate: 20, amount: percentOf(20, standard) },
        ];
        expect(printed.sort((a, b) => a.title.localeCompare(b.title))).toEqual(expected.filter(({ amount }) => amount));
        expect(taxSum(printed.map(({ amount }) => amount)).toNumber()).toBe(taxAmount);
      }),
      { seed: 7, numRuns: 200 },
    );
  });
});
