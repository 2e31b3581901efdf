/*
 * Exercises the movement ledger behind three kinds of stock pool: a product, one of its variants
 * and an add-on. Most tests move stock through movePool and then look at the result, at the rows
 * written or at the list that the API returns. The rule they share is that a pool's stock equals
 * the running sum of its movements, with each row holding the stock after it. The last tests cover
 * the filters, paging and access of the movement list.
 */
import fc from 'fast-check';
import { expect, it } from 'vitest';
import type { InventoryMovementRow } from '../../src/db/rows/stock.ts';
import { sql } from '../../src/db/sql.ts';
import { roundQuantity } from '../../src/rules/stock/units.ts';
import { orderItemInventoryTarget, type StockMove } from '../../src/shop/stock/inventory.ts';
import type { Json } from '../support/client.ts';
import { addAddonGroup } from '../support/menu.ts';
import { rowCounts } from '../support/rows.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct, movePool, stockOf } from '../support/stock.ts';

let cake: Json;
let slice: Json;
let cream: Json;

/**
 * Cake starts with 2, while Slice and Cream start with nothing, so taking one from either of these
 * is refused unless the move may pass zero.
 */
const shop = useShop({
  async prepare({ owner }) {
    cake = await addStockedProduct(owner, 'Cake', 2, {
      variants: [{ name: 'Slice', price: 2, track_inventory: true }],
    });
    [slice] = cake.variants;
    [cream] = (await addAddonGroup(owner, { addons: [{ name: 'Cream', price: 1, track_inventory: true }] })).addons;
  },
});

/**
 * Replaces the sale that movePool records by default. A sale may go below zero and an adjustment
 * may not, so the refusals need this.
 */
const adjustment = { movementType: 'adjustment' } as const;
const list = (query = '') => shop.owner.get(`/api/inventory/movements?${query}`);

it('lets sales and increases pass zero, and nothing else', () => {
  // The refused move must leave the 2 in place, as the stockBefore of the next move confirms. From
  // there the stock runs -5, -3, -2 and finally -3. Increases are accepted even where the result
  // is still negative, and allowNegative lifts the limit for an adjustment.
  expect(() => movePool(shop.owner, cake.id, -5, adjustment)).toThrow('Insufficient stock for "Cake"');
  expect(movePool(shop.owner, cake.id, -7)).toEqual({ stockBefore: 2, stockAfter: -5 });
  expect(movePool(shop.owner, cake.id, 2).stockAfter).toBe(-3);
  expect(movePool(shop.owner, cake.id, 1, adjustment).stockAfter).toBe(-2);
  expect(() => movePool(shop.owner, cake.id, -1, { movementType: 'cancel_restore' })).toThrow('Insufficient stock');
  expect(movePool(shop.owner, cake.id, -1, { ...adjustment, allowNegative: true }).stockAfter).toBe(-3);
});

it('refuses a bad move with its own message and writes nothing', () => {
  const before = rowCounts('inventory_movements');
  // Each entry changes an adjustment of -1 on Cake, which would succeed as it stands because Cake
  // holds 2. The refusal therefore comes from the changed fields.
  const cases: [Partial<StockMove>, string][] = [
    [{ quantityDelta: Number.NaN }, 'quantity_delta must be a non-zero finite number'],
    [{ quantityDelta: 0.000000004 }, 'quantity_delta is too small to change stock'],
    [{ reason: 5 }, 'reason must be a string'],
    [{ reason: 'x'.repeat(501) }, 'reason is too long'],
    [{ addonId: cream.id }, 'A movement moves either a product pool or an add-on pool, not both'],
    [{ productId: null }, 'product_id or addon_id is required'],
    [{ productId: 'other', variantId: slice.id }, 'Variant not found'],
    [{ variantId: slice.id }, 'Insufficient stock for "Cake" (Slice)'],
    [{ variantId: slice.id, quantityDelta: 0.00000001 }, 'Insufficient stock for "Cake" (Slice)'],
    [{ productId: null, addonId: cream.id }, 'Insufficient stock for add-on "Cream"'],
  ];
  for (const [move, message] of cases) {
    expect(() => movePool(shop.owner, cake.id, -1, { ...adjustment, ...move })).toThrow(message);
  }
  expect(rowCounts('inventory_movements')).toEqual(before);
});

it('gives a return to the pool that the line drew', () => {
  // The sold product differs from the pool that was drawn, and the recorded pool wins. Without
  // one, the line falls back to its own product if that can be found, and otherwise there is no
  // target.
  const line = { product_id: 'sold', inventory_product_id: cake.id, inventory_variant_id: slice.id };
  expect(orderItemInventoryTarget(line)).toEqual({ productId: cake.id, variantId: slice.id });
  expect(orderItemInventoryTarget({ product_id: cake.id })).toEqual({ productId: cake.id, variantId: null });
  expect(orderItemInventoryTarget({ product_id: 'gone' })).toBeNull();
});

it('keeps every chain unbroken through a long run of fractional moves', () => {
  const pools = [
    { table: 'products', id: cake.id, move: { productId: cake.id } },
    { table: 'product_variants', id: slice.id, move: { productId: cake.id, variantId: slice.id } },
    { table: 'addons', id: cream.id, move: { addonId: cream.id } },
  ] as const;
  // Dividing by 3 or -7 gives fractions that binary numbers cannot hold exactly, so rounding
  // errors would build up over the run. The negative divisors make the moves that take stock.
  const step = fc.tuple(fc.constantFrom(...pools), fc.integer({ min: 1, max: 900 }), fc.constantFrom(3, -7, 10, -10));
  // The fixed seed repeats the same 600 moves on each run. They are sales by default, so none is
  // refused when a pool drops below zero.
  for (const [pool, units, divisor] of fc.sample(step, { seed: 17, numRuns: 600 })) {
    movePool(shop.owner, null, units / divisor, pool.move);
  }
  for (const { table, id } of pools) {
    // Starts from zero even for Cake, because its opening 2 is a movement of its own.
    let stock = 0;
    // A variant's row also carries its product_id, so the most specific id has to decide the pool.
    // Filtering by product_id alone would mix Slice into Cake's chain. The order by id replays the
    // rows as they were written.
    for (const row of sql<InventoryMovementRow>(
      'SELECT * FROM inventory_movements WHERE COALESCE(addon_id, variant_id, product_id) = ? ORDER BY id',
    ).all(id)) {
      // Rounds after each step, as the ledger must do for the exact comparisons below to hold.
      stock = roundQuantity(stock + row.quantity_delta);
      expect(row.stock_after).toBe(stock);
    }
    expect(stockOf(table, id)).toBe(stock);
  }
});

it('pages by time, not by id, and finds imported rows by their old reference', async () => {
  const sale = { referenceType: 'order_item', referenceId: 7 } as const;
  // The times run against the order of writing: the slice is written after Cake's opening stock
  // but dated before it. It must therefore come on the last page, where sorting by id would put it
  // on the first.
  movePool(shop.owner, cake.id, -1, { ...sale, createdAt: '2026-03-10 13:00:00' });
  movePool(shop.owner, cake.id, -2, { variantId: slice.id, createdAt: '2026-03-10 11:00:00' });
  movePool(shop.owner, null, -3, { addonId: cream.id, createdAt: '2026-03-10 14:00:00' });
  // Gives the Cream row its reference in the source columns only, as on an imported row. The
  // filter below has to find it together with the sale that holds the same reference directly.
  sql(
    "UPDATE inventory_movements SET source_reference_type = 'order_item', source_reference_id = '7' WHERE addon_id = ?",
  ).run(cream.id);
  const deltas = (page: Json) => page.movements.map((row: Json) => row.quantity_delta);

  const first = await list(`product_id=${cake.id}&per_page=2`).ok();
  expect(deltas(first)).toEqual([-1, 2]);
  expect(first.movements[0]).toMatchObject({ product_name: 'Cake', actor_name: 'Olive Owner', reference_id: '7' });
  const last = await list(`product_id=${cake.id}&per_page=2&before_id=${first.nextCursor}`).ok();
  expect(last).toEqual({ movements: [expect.objectContaining({ variant_id: slice.id })] });

  expect(deltas(await list('reference_type=order_item&reference_id=7').ok())).toEqual([-3, -1]);
  // The type is trimmed, a before_id above those in use hides nothing, and a per_page that is not
  // a number is ignored instead of refused.
  expect(deltas(await list('movement_type=%20sale%20&before_id=999&per_page=abc').ok())).toEqual([-3, -1, -2]);
});

// An id of 129 characters is one over the limit. A parameter given twice is refused with the same
// message, instead of one of its values being picked.
it.each([
  [`product_id=${'x'.repeat(129)}`, 'product_id must be a non-empty string of at most 128 characters'],
  ['addon_id=a&addon_id=b', 'addon_id must be a non-empty string of at most 128 characters'],
  ['movement_type=waste', 'movement_type is invalid'],
  ['before_id=0', 'before_id must be a positive integer'],
])('refuses the query %s', async (query, error) => {
  const { status, body } = await list(query);
  expect([status, body]).toEqual([400, { error }]);
});

it('keeps the stock routes from a cashier', async () => {
  const cashier = await shop.as('cashier');
  for (const path of ['inventory/movements', 'supplies', 'recipes', 'suppliers', 'purchasing/restock']) {
    expect((await cashier.get(`/api/${path}`)).status).toBe(403);
  }
});
