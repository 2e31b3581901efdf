/*
 * Drives stock through deliveries, sales, restores and counts, then checks the reports that a
 * closing shift or day draws from those movements. Times matter throughout: the clock is moved
 * between steps so that each movement falls inside or outside the window or day under test.
 * dayStockFacts gathers the differences of a day and stockHints turns them into likely causes, so
 * several tests feed the one into the other. Handovers are stored directly as closed shifts, which
 * lets a test choose their times and contents.
 */
import { expect, it } from 'vitest';
import { withTxn } from '../../src/db/connection.ts';
import { insertRow } from '../../src/db/sql.ts';
import { stockHints } from '../../src/rules/stock/stock-hints.ts';
import { dayStockFacts } from '../../src/shop/closing/stock-facts.ts';
import { shiftStockMovement } from '../../src/shop/closing/stock-movement.ts';
import { applySupplyStockChange } from '../../src/shop/stock/supply-ledger.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct, addSupply, movePool, reimportStock, setRecipe } from '../support/stock.ts';

const shop = useShop();
/**
 * The day after the one on which the shop's clock starts.
 */
const TOMORROW = '2026-03-11';

const receive = (product: Json, packs: number, pack_cost_cents: number) =>
  shop.owner.post(`/api/purchasing/products/${product.id}/receive`, { packs, pack_cost_cents }).ok();

/** Counts a minute from now, and lets another minute pass. */
async function count(...found: [item: Json, quantity: number][]) {
  // An item with a base_unit is a supply and any other is a product, so callers can mix both kinds
  // in one call.
  const entries = (kind: string, items: typeof found) => items.map(([{ id }, quantity]) => ({ [kind]: id, quantity }));
  // The minutes on both sides keep a count strictly later than the moves before it and earlier
  // than those after it.
  clock.advance({ minutes: 1 });
  await shop.owner
    .post('/api/supplies/counts', {
      counts: entries(
        'supply_id',
        found.filter(([item]) => item.base_unit),
      ),
      product_counts: entries(
        'product_id',
        found.filter(([item]) => !item.base_unit),
      ),
    })
    .ok();
  clock.advance({ minutes: 1 });
}

function useSupply(supply: Json, quantityDelta: number) {
  // The sign picks the type: a negative change is recorded as use by a recipe, and a positive one
  // as its return.
  const movementType = quantityDelta < 0 ? 'recipe_depletion' : 'recipe_restore';
  withTxn(() =>
    applySupplyStockChange({ supplyId: supply.id, quantityDelta, movementType, actorUserId: shop.owner.id }),
  );
}

function storeShift(opened_at: string, handover: object | string): number {
  // A string is stored untouched, so that a test can put broken JSON in the column.
  const handover_json = typeof handover === 'string' ? handover : JSON.stringify(handover);
  const staff = { opened_by: shop.owner.id, opened_by_name: 'Olive' };
  return insertRow('cash_sessions', { ...staff, opened_at, opening_float_cents: 0, status: 'closed', handover_json });
}

it('explains a window from opening to closing, apart from variants and later moves', async () => {
  const cake = await addStockedProduct(shop.owner, 'cake', 10, {
    variants: [{ name: 'Slice', price: 1, track_inventory: true }],
  });
  await addStockedProduct(shop.owner, 'Still', 3);
  const milk = await addSupply(shop.owner, { name: 'Milk', stock_quantity: 500 });
  const idle = await addSupply(shop.owner, { name: 'Idle', stock_quantity: 5 });
  clock.advance({ hours: 1 });
  // Cake goes 10 + 6 - 5 + 1 = 12, and the count of 11 adjusts it by -1. Used is 4 because the
  // restore is taken off the sale. The 40 slices belong to the variant's own pool and must not
  // appear.
  await receive(cake, 6, 100);
  movePool(shop.owner, cake.id, -5);
  movePool(shop.owner, cake.id, 1);
  movePool(shop.owner, cake.id, -40, { variantId: cake.variants[0].id });
  // Leaves 379.9996, so the count of 375 is a change of -4.9996. The report shows the rounded 120
  // used and -5 adjusted.
  useSupply(milk, -120.0004);
  await count([cake, 11], [milk, 375]);
  clock.advance({ hours: 1 });
  // These two moves come more than an hour after the first ones, past the end of the one-hour
  // window. Idle is therefore missing from the supplies, while Still is listed among the products
  // without having moved.
  movePool(shop.owner, cake.id, -3);
  useSupply(idle, -1);

  expect(shiftStockMovement('2026-03-10 13:00:00', '2026-03-10 14:00:00')).toMatchObject({
    products: [
      { name: 'cake', unit: 'each', opening: 10, received: 6, used: 4, adjusted: -1, closing: 11 },
      { name: 'Still', opening: 3, received: 0, used: 0, adjusted: 0, closing: 3 },
    ],
    supplies: [{ name: 'Milk', unit: 'g', opening: 500, received: 0, used: 120, adjusted: -5, closing: 375 }],
  });
});

it('values the day’s differences and suggests their causes', async () => {
  const cola = await addStockedProduct(shop.owner, 'Cola', 10);
  const fanta = await addStockedProduct(shop.owner, 'Fanta', 10);
  const bun = await addStockedProduct(shop.owner, 'Bun', 10);
  const fresh = await addStockedProduct(shop.owner, 'Fresh');
  const beans = await addSupply(shop.owner, { stock_quantity: 1000, unit_cost: 0.02 });
  const sugar = await addSupply(shop.owner, { name: 'Sugar', stock_quantity: 50 });
  const salt = await addSupply(shop.owner, { name: 'Salt' });
  await setRecipe(shop.owner, bun, [[beans, 25]]);
  // Two shortages on the first day. With the one on the next day they make the three that
  // repeat_shortage reports.
  await count([beans, 990]);
  await count([beans, 980]);

  clock.advance({ days: 1 });
  // A sale of 3 and its restore cancel out in the books, yet the count finds exactly 3 missing,
  // which is what leads to the hint cancelled_before_count.
  movePool(shop.owner, bun.id, -3);
  movePool(shop.owner, bun.id, 3);
  useSupply(salt, -4);
  await count([cola, 8], [fanta, 12], [bun, 7], [fresh, 5], [beans, 950], [sugar, 50], [salt, 100]);
  // Comes after the count and still prices it: 2 missing Cola at 75 cents are 150.
  await receive(cola, 1, 75);
  // Takes Fresh from the counted 5 to -1, which gives the negative_stock hint.
  movePool(shop.owner, fresh.id, -6);
  clock.advance({ minutes: 1 });

  const facts = dayStockFacts(TOMORROW);
  // A Bun is valued through its recipe, 25 g at 0.02 = 50 cents, so 3 are 150. Beans lose 30 g,
  // worth 60, and with Cola the shortage is 360. Fanta has no price and adds nothing to the extra
  // value. Fresh and Salt had no quantity before this count, so theirs are first entries instead
  // of differences, although Salt had already been used.
  expect(facts).toMatchObject({
    counts: [
      {
        source: 'count',
        name: 'Cola',
        expected: 10,
        counted: 8,
        diff: -2,
        value_cents: 150,
        counted_by: 'Olive Owner',
      },
      { name: 'Fanta', diff: 2, value_cents: null },
      { name: 'Bun', diff: -3, value_cents: 150 },
      { name: 'Beans', item_kind: 'supply', diff: -30, value_cents: 60 },
    ],
    matched_count: 1,
    first_entered: { count: 2, names: ['Fresh', 'Salt'] },
    unpriced_count: 1,
    short_value_cents: 360,
    extra_value_cents: 0,
  });
  expect(stockHints(facts)).toEqual([
    { code: 'maybe_swapped', short_name: 'Cola', extra_name: 'Fanta', quantity: 2, unit: 'each' },
    { code: 'cancelled_before_count', name: 'Bun', quantity: 3, unit: 'each' },
    { code: 'repeat_shortage', name: 'Beans', times: 3 },
    { code: 'negative_stock', names: ['Fresh'] },
  ]);
});

it('reads handovers, and notices when they only ever repeat the books', async () => {
  const cola = await addStockedProduct(shop.owner, 'Cola');
  const handover = (expected: number, counted: number) => ({
    previous: { cashier_name: 'Pat' },
    counted_by: 'Sam',
    rows: [{ product_id: cola.id, name: 'Cola', expected, counted }],
  });
  // Three matching handovers are too few for a hint. The next three shifts must not add to them:
  // one has only zeros, one cannot be parsed and one has no rows.
  for (const day of ['07', '08', '09']) storeShift(`2026-03-${day} 12:00:00`, handover(5, 5));
  storeShift('2026-03-09 13:00:00', handover(0, 0));
  storeShift('2026-03-09 14:00:00', '{broken');
  storeShift('2026-03-10 10:00:00', { drawer_counted: true });
  expect(stockHints(dayStockFacts('2026-03-10'))).toEqual([]);

  // The fourth real match brings the hint. Its count of 4 shows that the handover of zeros was
  // left out.
  storeShift('2026-03-10 11:00:00', handover(5, 5));
  expect(stockHints(dayStockFacts('2026-03-10'))).toEqual([{ code: 'handover_not_counted', count: 4 }]);

  // Only the second restore falls between the two counts.
  movePool(shop.owner, cola.id, 2, { createdAt: '2026-03-10 10:30:00' });
  movePool(shop.owner, cola.id, 1, { createdAt: '2026-03-10 11:15:00' });
  // A single handover that differs makes it 4 matches out of 5.
  const id = storeShift('2026-03-10 11:30:00', handover(5, 3));
  expect(dayStockFacts('2026-03-10')).toMatchObject({
    counts: [{ source: 'handover', group: `handover:${id}`, diff: -2, counted_by: 'Sam', previous_cashier: 'Pat' }],
    matched_count: 1,
    cancelled_before: { 0: 1 },
    handovers_total: 5,
    handovers_all_match: 4,
  });
});

it('tells the same of deliveries, sales and counts after they were imported on a later day', async () => {
  const bun = await addStockedProduct(shop.owner, 'Bun', 5);
  clock.advance({ minutes: 1 });
  // The pool goes 5 - 4 + 1 + 10 = 12, so counting 9 leaves 3 short, worth 300 at the 100 cents
  // just paid for each.
  movePool(shop.owner, bun.id, -4);
  movePool(shop.owner, bun.id, 1);
  clock.advance({ minutes: 1 });
  await receive(bun, 10, 100);
  await count([bun, 9]);
  clock.set(`${TOMORROW}T11:00:00Z`);
  // A function, because the same three views have to be read again after the import.
  const views = async () => ({
    yesterday: dayStockFacts('2026-03-10'),
    today: dayStockFacts(TOMORROW),
    history: await shop.owner.get('/api/supplies/counts').ok(),
  });

  const before = await views();
  expect(before.yesterday).toMatchObject({
    rows: [{ received: 10, used: 3, closing: 9 }],
    short_value_cents: 300,
    cancelled_before: { 0: 1 },
  });
  expect(before.history.counts).toMatchObject([{ lines: [{ name: 'Bun', delta: -3 }] }]);
  // The import runs on the next day. Reports that dated a movement by when its row was written
  // would shift it from yesterday to today, and the comparison below would fail.
  await reimportStock(shop.owner);
  clock.advance({ minutes: 1 });
  expect(await views()).toEqual(before);
});
