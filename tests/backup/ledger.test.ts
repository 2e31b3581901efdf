import fc from 'fast-check';
import { expect, it } from 'vitest';
import { validateInventoryLedgerReplacement, validateInventoryLedgerRows } from '../../src/backup/ledger/checks.ts';
import { movePool } from '../../src/rules/stock/pools.ts';

const move = (id: unknown, quantity_delta: unknown, stock_after: unknown, more: object = {}) => ({
  id,
  product_id: 'p',
  quantity_delta,
  stock_after,
  movement_type: 'adjustment',
  ...more,
});
const stocked = (stock_quantity: unknown) => [{ id: 'p', stock_quantity }];
const CHAIN = [move(1, 10, 10), move(2, -3, 7)];

it.each([
  ['a sound chain', 7.00000000000001, CHAIN, null],
  ['numbers as text, listed out of order', '7', [move('2', '-3', ' 7 '), move('1', '10', '10')], null],
  ['a large stock nearly used up', 0.1, [move(1, 100.1, 100.1), move(2, -100, 0.1)], null],
  ['another quantity', 7.0000000000001, CHAIN, 'Product stock does not match the latest inventory movement'],
  ['stock from nowhere', 5, [], 'Product stock has no matching inventory movement history'],
  ['only a variant’s chain', 5, [move(1, 5, 5, { variant_id: 'v' })], 'has no matching inventory movement history'],
  ['no number', '0x7', CHAIN, 'Product stock quantity is invalid in the inventory snapshot'],
  ['no opening', 8, [move(1, 5, 8)], 'missing an opening balance'],
  ['no ids to order by', 7, [move(2, -3, 7), move(undefined, 10, 10)], 'missing an opening balance'],
  ['a gap', 6, [move(1, 10, 10), move(2, -3, 6)], 'broken stock chain'],
  ['a sale that adds', 1, [move(1, 1, 1, { movement_type: 'sale' })], 'Sale movements must reduce product stock'],
  ['two owners', 1, [move(1, 1, 1, { addon_id: 'a' })], 'invalid stock state'],
  ['no change', 0, [move(1, 0, 0)], 'invalid stock state'],
  ['no row', 0, [null], 'invalid stock state'],
])('judges a ledger with %s', (_name, stock, movements, problem) => {
  expect(validateInventoryLedgerRows({ products: stocked(stock), movements })).toEqual(
    problem && expect.stringContaining(problem),
  );
});

it('holds variants and add-ons to their own chains', () => {
  const stock = { products: stocked(7), movements: CHAIN };
  expect(validateInventoryLedgerRows({ ...stock, variants: [{ id: 'v', product_id: 'p', stock_quantity: 7 }] })).toBe(
    'Variant stock has no matching inventory movement history',
  );
  expect(validateInventoryLedgerRows({ ...stock, addons: [{ id: 'p' }] })).toBe(
    'Add-on stock quantity is missing from the inventory snapshot',
  );
});

it('accepts every chain that the stock rules write', () => {
  const change = fc.integer({ min: -2e9, max: 2e9 }).filter(Boolean);
  fc.assert(
    fc.property(fc.array(fc.tuple(change, fc.constantFrom(10, 1e3, 1e8)), { maxLength: 40 }), (changes) => {
      let stock = 0;
      const movements = changes.map(([units, scale], index) => {
        const { stockAfter, recordedDelta } = movePool(stock, units / scale);
        stock = stockAfter;
        return move(index + 1, recordedDelta, stockAfter);
      });
      expect(validateInventoryLedgerRows({ products: stocked(stock), movements })).toBeNull();
    }),
    { seed: 20, numRuns: 300 },
  );
});

it('lets a replacement add to the ledger, but not take from it or move stock without it', () => {
  const replace = (stock: number, movements: unknown[], current = CHAIN) =>
    validateInventoryLedgerReplacement(
      { products: stocked(7), movements: current },
      { products: stocked(stock), movements },
    );
  const erased = 'Inventory movement history cannot be erased by a replacement';
  expect(replace(9, [...CHAIN, move(3, 2, 9)])).toBeNull();
  expect(replace(7, [move('2', '-3', 7), move(1, 10, 10, { source_reason: null })])).toBeNull();
  expect(replace(10, CHAIN.slice(0, 1))).toBe(erased);
  expect(replace(7, [CHAIN[0], move(2, -3, 7, { reason: 'rewritten' })])).toBe(erased);
  expect(replace(7, CHAIN, [...CHAIN, ...CHAIN])).toBe(erased);
  expect(replace(6, [], [])).toBe('Product stock replacement is missing matching inventory movement history');
});
