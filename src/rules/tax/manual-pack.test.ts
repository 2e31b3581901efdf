/*
 * Checks buildManualPack with form-shaped input: the ids it derives and keeps, the versions it
 * gives out, the payable step it picks for a currency, and the forms it refuses. The build helper
 * takes the pack of an earlier save as current and lists its version as stored, so a test can
 * chain two saves. The save time is fixed at 9 milliseconds after the epoch, which makes the
 * versions predictable.
 */
import { describe, expect, it } from 'vitest';
import { buildManualPack } from './manual-pack.ts';
import type { TaxPack } from './pack.ts';
import { applyPayableRounding } from './payable.ts';

/**
 * The categories in these tests carry no tempId, so the first one answers to __index_0 and
 * satisfies all four defaults.
 */
const DEFAULTS = {
  defaultProductCategoryTempId: '__index_0',
  packagingCategoryTempId: '__index_0',
  deliveryCategoryTempId: '__index_0',
  serviceChargeCategoryTempId: '__index_0',
};
const category = (label: string, component: object = { value: '5.0' }) => ({ label, components: [component] });

function build(categories: object[], form = {}, current: TaxPack | null = null, currency = 'EUR') {
  return buildManualPack(
    { ...DEFAULTS, categories, ...form },
    { country: 'DE', currency, savedAt: new Date(9), current, storedVersions: current ? [current.version] : [] },
  );
}

const ids = (pack: TaxPack) => pack.categories.map(({ id }) => id);

describe('the manual pack', () => {
  it('derives ids from labels', () => {
    const pack = build(['Еда', 'Food', ' Food ', 'Café Tax', 'Unclassified'].map((label) => category(label)));
    // A label without a-z or 0-9 takes its position, and the é of "Café" is dropped. The pack's
    // own hidden category gets its id last, so it is the one that receives the suffix.
    expect(ids(pack)).toEqual(['category_1', 'food', 'food_2', 'caf_tax', 'unclassified', 'unclassified_2']);
    expect(pack.rules[0]).toEqual({
      id: 'category_1',
      label: 'Еда',
      type: 'percent',
      categoryIds: ['category_1'],
      rate: '5',
    });
  });

  it('keeps the id of a category that moves, and always raises the version', () => {
    const first = build([category('Еда'), category('Вино')]);
    const second = build([category('Чай'), category('Вино'), category('Еда')], {}, first);
    // The new first category would fall back to category_1, but that id is already reserved for
    // the label that moved to third place, so it becomes category_1_2.
    expect(ids(second)).toEqual(['category_1_2', 'category_2', 'category_1', 'unclassified']);
    // Both saves happen at millisecond 9, so the second takes the stored 9 plus one.
    expect([first.version, second.version]).toEqual(['1.0.9', '1.0.10']);
  });

  it('bills a currency of three decimals to the minor unit', () => {
    expect(applyPayableRounding(1.375, build([category('A')], {}, null, 'KWD'), 'KWD').total).toBe(1.375);
    // The pack names KGS itself, so the whole-unit step for packs with currency XXX does not
    // apply.
    expect(build([category('A')], {}, null, 'KGS').payableRounding.increment).toBe('0.01');
  });

  it.each<[string, object[], object?]>([
    ['At least one tax category is required', []],
    ['Category 2 needs a name', [category('A'), category(' ')]],
    ['"A" needs at least one tax component (use 0% if it should stay tax-free)', [{ label: 'A' }]],
    ['"VAT" needs a valid number', [category('A', { label: 'VAT' })]],
    ['"A" must be zero or a positive number', [category('A', { value: -1 })]],
    ['"A" must be zero or a positive number', [category('A', { type: 'fixed', value: '1e900000000' })]],
    ['"A" cannot exceed 100%', [category('A', { type: 'amount', value: 100.01 })]],
    ['Choose a default category for delivery charges', [category('A')], { deliveryCategoryTempId: '' }],
    [
      'Default category for products does not match any category above',
      [category('A')],
      { defaultProductCategoryTempId: 'x' },
    ],
  ])('refuses with: %s', (message, categories, form = {}) => {
    // A string given to toThrow matches any part of the message.
    expect(() => build(categories, form)).toThrow(message);
  });
});
