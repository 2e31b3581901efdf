/*
 * Fixes the number rules of stock by direct calls: converting and rounding quantities, rounding
 * costs, moving a pool's stock and choosing the pool that a sale draws. The cases share only
 * constant inputs, so their order does not matter.
 */
import { expect, it } from 'vitest';
import { roundCurrencyCost, roundUnitCost } from './costs.ts';
import { movePool, resolveInventoryDeduction } from './pools.ts';
import { convertQuantity, roundQuantity } from './units.ts';

// 0.000004 g is 4e-9 kg, which eight places round to 0. NaN with `KG` breaks two rules at once,
// which shows the order of the checks and that upper case is refused.
it('converts within a dimension only, and names a bad unit before a bad quantity', () => {
  expect(convertQuantity(1.5, 'kg', 'g')).toBe(1500);
  expect(convertQuantity(250, 'ml', 'l')).toBe(0.25);
  expect(convertQuantity(0.000004, 'g', 'kg')).toBe(0);
  expect(() => convertQuantity(1, 'l', 'kg')).toThrow('Cannot convert between units of different dimensions (l → kg)');
  expect(() => convertQuantity(Number.NaN, 'KG', 'g')).toThrow('from_unit must be one of: each, g, kg, ml, l');
  expect(() => roundQuantity(Number.POSITIVE_INFINITY)).toThrow('quantity must be a finite number');
});

// `toEqual` tells 0 from -0. As a double, 1.005 lies just below the tie, so it gives 1.01 only
// when read as decimal.
it('rounds ties away from zero, costs as they are written, and never to a negative zero', () => {
  expect([1.123456789, -0.000000001].map(roundQuantity)).toEqual([1.12345679, 0]);
  expect([2.345, -2.345, 1.005, -0.001].map((cost) => roundCurrencyCost(cost, 2))).toEqual([2.35, -2.35, 1.01, 0]);
  expect([roundCurrencyCost(0.5, 0), roundUnitCost(1 / 3)]).toEqual([1, 0.3333333333]);
});

// In the second case the 1e-8 left over is within the tolerance and becomes 0, so the recorded
// change grows to -1.00000001 to keep the ledger adding up.
it('keeps a pool to eight places, but carries an older, finer quantity on exactly', () => {
  expect(movePool(100.1, -100)).toEqual({ stockAfter: 0.1, recordedDelta: -100 });
  expect(movePool(1.00000001, -1)).toEqual({ stockAfter: 0, recordedDelta: -1.00000001 });
  expect(movePool(0.123456789, 1).stockAfter).toBe(0.123456789 + 1);
});

const tracked = { id: 'p', track_inventory: 1 };
const link = (inventory_deduction_quantity: number | null) => ({
  inventory_product_id: 'x',
  inventory_deduction_quantity,
});

// A link with factor 0 gives null and does not fall back to the tracked product; a null factor
// counts as 1.
it.each([
  [
    'a linked variant',
    tracked,
    { id: 'v', track_inventory: 1, ...link(0.25) },
    { productId: 'x', deductedQuantity: 0.75 },
  ],
  ['a link without a usable factor', tracked, { id: 'v', ...link(0) }, null],
  [
    'a tracked variant',
    tracked,
    { id: 'v', track_inventory: true },
    { productId: 'p', variantId: 'v', deductedQuantity: 3 },
  ],
  ['a plain variant', tracked, { id: 'v' }, { productId: 'p', deductedQuantity: 3 }],
  ['a linked product', { ...tracked, ...link(null) }, null, { productId: 'x', deductedQuantity: 3 }],
  ['an untracked product', { id: 'p', track_inventory: 0 }, null, null],
])('finds the pool that three of %s draw', (_, product, variant, expected) => {
  expect(resolveInventoryDeduction(product, 3, variant)).toEqual(expected);
});
