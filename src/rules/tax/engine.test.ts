/*
 * Checks the tax engine and payable rounding with sample packs whose results can be worked out by
 * hand. Most cases go through the `calculate` helper, which fills in the country and date, so a
 * test states only the pack, lines and sale facts it is about. Tables of examples cover
 * compounding, rounding scopes, rule conditions, category choice and failures. A property test
 * then runs generated sales to show that inclusive prices split without loss. The last group
 * covers the step to which a total is rounded for payment.
 */
import fc from 'fast-check';
import { describe, expect, it, vi } from 'vitest';
import { fixedRule, percentRule, samplePack } from '../../../tests/support/tax-packs.ts';
import { roundPlaces, TaxDecimal, taxSum } from './decimals.ts';
import { resolveTaxCategory, TaxEngine, type TaxEngineInput, type TaxEngineLine } from './engine.ts';
import { getBundledCountryPack } from './generic-pack.ts';
import type { RoundingMethod, TaxPack, TaxRounding } from './pack.ts';
import { applyPayableRounding, resolvePayableIncrement } from './payable.ts';

/**
 * Defaults to a single unit of product L1 with no tax behaviour, so the category or pack decides
 * whether the price includes tax.
 */
function line(unitPrice: string, rest: Partial<TaxEngineLine> = {}): TaxEngineLine {
  return { lineId: 'L1', kind: 'product', quantity: '1', unitPrice, ...rest };
}

/**
 * `sale` is spread last, so a test can replace any of the defaults.
 */
function calculate(pack: TaxPack, lines: TaxEngineLine[], sale: Partial<TaxEngineInput> = {}) {
  return TaxEngine.calculate({ pack, lines, country: 'US', transactionDate: '2026-03-01', ...sale });
}

/**
 * Only the rounding part of a pack, to be spread into `samplePack` overrides.
 */
const rounding = (scope: TaxRounding['scope'], method: RoundingMethod = 'half_up') => ({
  taxRounding: { scope, method, decimalPlaces: 2 },
});
/**
 * S is listed first although it compounds on A and F, so the tests pass only if the engine sorts
 * the rules itself.
 */
const compound = [percentRule('S', '5', { baseRuleIds: ['A', 'F'] }), percentRule('A', '10'), fixedRule('F', '2.00')];

describe('the tax engine', () => {
  // Gross is 2 × 55 = 110 and F is 2 × 2.00 = 4. Exclusive: A is 11, and S is 5 % of 110 + 11 + 4,
  // which is 6.25. Inclusive: the net is (110 - 4 - 0.20) / 1.155 = 91.60, where 0.20 is S on F
  // and 1.155 is 1 + 0.10 + 0.055; the total stays 110.
  it.each([
    ['inclusive', ['A 9.16', 'F 4.00', 'S 5.24'], '91.60', '18.40', '110.00', '110'],
    ['exclusive', ['A 11.00', 'F 4.00', 'S 6.25'], '110.00', '21.25', '131.25', '131.25'],
  ])('compounds rules in dependency order on an %s line', (taxBehavior, amounts, base, tax, total, payable) => {
    const result = calculate(samplePack({ rules: compound }), [line('55.00', { quantity: '2', taxBehavior })]);
    expect(result.lines[0]?.components.map((c) => `${c.ruleId} ${c.amount}`)).toEqual(amounts);
    expect(result.lines[0]?.taxableBase).toBe(base);
    expect(result).toMatchObject({ taxAmount: tax, totalBeforePayableRounding: total, payableTotal: payable });
  });

  // At 10 % the first row has raw taxes of 0.027, 0.024 and 0.015, together 0.066, rounded to
  // 0.07. Rounding each down gives 0.05, and the two cents left go to the largest remainders, L1
  // and L3. In the second row all remainders tie, so L1 and L2 win by id. The last row shows that
  // the order ignores case: `a` comes before `B`.
  it.each([
    [
      ['0.27', '0.24', '0.15'],
      ['L1', 'L2', 'L3'],
      ['0.03', '0.02', '0.02'],
    ],
    [
      ['0.25', '0.25', '0.15'],
      ['L1', 'L2', 'L3'],
      ['0.03', '0.03', '0.01'],
    ],
    [
      ['0.05', '0.05'],
      ['B', 'a'],
      ['0.00', '0.01'],
    ],
  ])('shares a document tax over %j by largest remainder, then alphabetically', (prices, ids, taxes) => {
    const lines = prices.map((price, index) => line(price, { lineId: ids[index] }));
    expect(calculate(samplePack(rounding('document')), lines).lines.map((l) => l.taxAmount)).toEqual(taxes);
  });

  // The tax on 3 × 0.35 is 0.105, which gives 0.11 by line. By unit, 0.035 becomes 0.04 and three
  // units make 0.12. For yen, 10.5 becomes 11 without decimals.
  it('rounds by unit or by line, to the places of the currency when there is one', () => {
    const lines = [line('0.35', { quantity: '3' })];
    expect(calculate(samplePack(rounding('line')), lines).taxAmount).toBe('0.11');
    expect(calculate(samplePack(rounding('unit')), lines).taxAmount).toBe('0.12');
    expect(calculate(samplePack(), [line('105')], { currency: 'JPY' }).taxAmount).toBe('11');
    // A fixed tax per line is rounded whole even in unit scope; splitting it over 3 units would
    // give 3 × 0.33 = 0.99.
    const perLine = samplePack({ ...rounding('unit'), rules: [fixedRule('F', '1.00', 'line')] });
    expect(calculate(perLine, lines).taxAmount).toBe('1.00');
  });

  // A sale counts as interstate only when both states and the registration number are known and
  // the states differ; the last two rows each lack one of these. The expected ids are in plain
  // string order, which puts the capital A first.
  it.each<[Partial<TaxEngineInput>, string[]]>([
    [{}, ['home', 'liable']],
    [{ businessType: 'bar' }, ['bar', 'home', 'liable']],
    [{ customer: { exempt: true } }, ['home']],
    [{ storeStateCode: 'A', customer: { stateCode: 'B', registrationNumber: '1' } }, ['Away', 'liable']],
    [{ storeStateCode: 'A', customer: { stateCode: 'B' } }, ['home', 'liable']],
    [{ customer: { stateCode: 'B', registrationNumber: '1' } }, ['home', 'liable']],
  ])('applies the rules whose conditions hold for %j', (sale, applied) => {
    // `oneSided` lists no category, so it stays out of every row: a rule has to name the category
    // too.
    const rules = [
      percentRule('liable', '1', { conditions: { customerExempt: false } }),
      percentRule('bar', '1', { conditions: { businessTypes: ['bar'] } }),
      percentRule('Away', '1', { conditions: { customerStateRelation: 'interstate' } }),
      percentRule('home', '1', { conditions: { customerStateRelation: 'intra_or_unspecified' } }),
      percentRule('oneSided', '1', { categoryIds: [] }),
    ];
    expect(calculate(samplePack({ rules }), [line('1')], sale).snapshot.appliedRuleIds).toEqual(applied);
  });

  // Each row sets a competing source to show which wins. The last one is a product, for which the
  // parent's category is ignored even though the flag is set.
  it.each<[Partial<TaxEngineLine>, string | null, string]>([
    [{ transactionExempt: true, transactionCategoryId: 't' }, null, 'transaction_exemption'],
    [{ transactionCategoryId: 't', merchantCategoryId: 'm' }, 't', 'transaction_override'],
    [{ merchantCategoryId: 'm', taxCategoryId: 'e' }, 'm', 'merchant_override'],
    [{ taxCategoryId: '', productCategoryId: 'p' }, 'p', 'explicit'],
    [{ kind: 'addon', inheritParentCategory: true, parentProductCategoryId: 'p' }, 'p', 'parent'],
    [{ inheritParentCategory: true, parentProductCategoryId: 'p' }, 'standard', 'charge_default'],
  ])('resolves the category of %j', (fields, categoryId, source) => {
    // Resolving does not look the id up among the pack's categories, so made-up ids such as `t`
    // and `m` will do.
    expect(resolveTaxCategory(samplePack(), line('1', fields))).toEqual({ categoryId, source });
  });

  it('takes the behaviour of the category only when the line names none', () => {
    // The category is exempt by default. `country_default` counts as naming a behaviour, so the
    // second line follows the pack and is taxed at 10 %.
    const pack = samplePack({
      categories: [{ id: 'standard', label: 'Standard', ruleIds: ['VAT'], defaultBehavior: 'exempt' }],
    });
    const { lines } = calculate(pack, [line('10'), line('10', { taxBehavior: 'country_default' })]);
    expect(lines.map((l) => `${l.taxBehavior} ${l.taxAmount}`)).toEqual(['exempt 0.00', 'exclusive 1.00']);
  });

  // The gross becomes 0 but F still charges 2.00. A is 0 and S is 5 % of 2.00, so the tax is 2.10.
  it('clamps a discount above the price, keeping fixed taxes', () => {
    // The stub keeps the warning out of the test output and records it for the check below.
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    expect(calculate(samplePack({ rules: compound }), [line('1', { discount: '3' })])).toMatchObject({
      subtotal: '0.00',
      taxAmount: '2.10',
    });
    expect(warn).toHaveBeenCalledWith(
      '[TaxEngine] Line L1 discount (3) exceeds gross amount (1), clamping gross to 0.',
    );
    // Puts the real `console.warn` back for the tests that follow.
    warn.mockRestore();
  });

  // The last two rows fail at different points. A gross of 1.99 is below the fixed tax of 2.00. A
  // gross of 2.05 covers that, but S adds 0.10 on top of F, which leaves a negative net.
  it.each<[string, TaxPack['rules'], Partial<TaxEngineLine>]>([
    ['Line L1 quantity must be greater than zero', [], { quantity: 0 }],
    ['Line L1 has a negative amount', [], { unitPrice: '-1' }],
    ['Invalid decimal value: NaN', [], { unitPrice: Number.NaN }],
    ['Line L1 resolved unknown tax category x', [], { taxCategoryId: 'x' }],
    ['Tax rule dependency cycle at A', [percentRule('A', '1', { baseRuleIds: ['A'] })], {}],
    ['Tax rule A has unresolved line-local dependency B', [percentRule('A', '1', { baseRuleIds: ['B'] })], {}],
    ['Fixed tax rule F cannot depend on another tax rule', [{ ...fixedRule('F', '1'), baseRuleIds: ['A'] }], {}],
    ['Fixed tax rule F cannot be negative', [fixedRule('F', '-1')], {}],
    ['Percent tax rule A requires rate', [percentRule('A', '')], {}],
    ['Fixed inclusive tax exceeds gross amount on line L1', compound, { unitPrice: '1.99', taxBehavior: 'inclusive' }],
    ['Inclusive taxes exceed gross amount on line L1', compound, { unitPrice: '2.05', taxBehavior: 'inclusive' }],
  ])('fails with "%s"', (message, rules, fields) => {
    expect(() => calculate(samplePack({ rules }), [line('10', fields)])).toThrow(message);
  });

  it('conserves inclusive prices and the once-rounded document tax', () => {
    // Prices run from 3.000 to 900.000. The lower bound stays above the 2.10 per unit that F and S
    // on F take, so no generated inclusive line fails.
    const sale = fc.record({
      currency: fc.constantFrom<[string, number]>(['JPY', 0], ['USD', 2], ['KWD', 3]),
      scope: fc.constantFrom('unit', 'line', 'document'),
      method: fc.constantFrom('half_up', 'half_even', 'floor', 'ceiling'),
      rows: fc.array(fc.tuple(fc.integer({ min: 3000, max: 900000 }), fc.integer({ min: 1, max: 9 })), {
        minLength: 1,
      }),
    });
    fc.assert(
      fc.property(sale, ({ currency: [currency, places], scope, method, rows }) => {
        const pack = samplePack({ rules: compound, inclusivePricingDefault: true, ...rounding(scope, method) });
        const lines = rows.map(([price, quantity], i) => line(String(price / 1000), { quantity, lineId: `L${i}` }));
        const result = calculate(pack, lines, { currency });
        // Amount plus remainder gives back the unrounded tax of each component.
        const raws = result.lines.map((l) => l.components.map((c) => taxSum([c.amount, c.roundingRemainder])));
        lines.forEach(({ unitPrice, quantity }, index) => {
          const taxes = raws[index] ?? [];
          // A comes first in dependency order and is 10 % of the net, so ten times A is the net.
          const net = taxSum(taxes.slice(0, 1)).times(10);
          // Net and unrounded taxes must add up to price times quantity. The small tolerance
          // allows for division with limited precision.
          const error = taxSum([net, ...taxes]).minus(new TaxDecimal(unitPrice).times(quantity));
          expect(error.abs().toNumber()).toBeLessThan(1e-14);
        });
        // Only this scope rounds the sum once; the others round each part, so their totals may
        // differ from the rounded sum.
        if (scope === 'document') {
          expect(result.taxAmount).toBe(roundPlaces(taxSum(raws.flat()), places, method).toFixed(places));
        }
      }),
      { seed: 7, numRuns: 200 },
    );
  });
});

describe('payable rounding', () => {
  // 12.45 is 124.5 steps of 0.10, exactly halfway. `half_up` goes to 125 steps and `half_even` to
  // the even 124.
  it.each<[RoundingMethod, number, number]>([
    ['half_up', 12.5, 0.05],
    ['half_even', 12.4, -0.05],
    ['floor', 12.4, -0.05],
    ['ceiling', 12.5, 0.05],
  ])('rounds 12.45 to a step of 0.10 by %s', (method, total, adjustment) => {
    const pack = samplePack({ payableRounding: { increment: '0.10', method } });
    expect(applyPayableRounding(12.45, pack, 'USD')).toEqual({ total, adjustment });
  });

  // No bundled pack is made for US, so the lookup returns the generic one. The lower-case code
  // shows that case does not matter, and the sample pack keeps its own 0.01 even for yen.
  it('adapts the step to the store currency only for a pack without one', () => {
    const currencies = ['JPY', 'KWD', 'kgs', 'EUR'];
    const generic = getBundledCountryPack('US');
    expect(currencies.map((code) => resolvePayableIncrement(generic, code))).toEqual(['1', '0.001', '1', '0.01']);
    expect(resolvePayableIncrement(samplePack(), 'JPY')).toBe('0.01');
  });
});
