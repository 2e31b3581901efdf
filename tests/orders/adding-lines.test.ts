/*
 * Adds lines to orders that already exist and checks everything that has to follow: discount,
 * charges, taxes, bill, stock, audit log and kitchen status. Most tests place an order through the
 * API, bend its stored rows with SQL into the state they need, and then append through `add`.
 * Prices are checked as exact sums, with tea at 3, cake at 5 and sandwich at 10. Two tests also
 * call the repricing and the tax code directly.
 */
import { expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { createOrSyncBillForOrder } from '../../src/shop/billing/creation.ts';
import { recalcItemTaxFromSavedSnapshot } from '../../src/shop/orders/line-taxes.ts';
import { requireOrder } from '../../src/shop/orders/records.ts';
import { repriceOrder } from '../../src/shop/orders/repricing.ts';
import { getTenantTaxContext } from '../../src/shop/tax/tax-settings.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addProduct, createMenu, type Menu } from '../support/menu.ts';
import { rows } from '../support/rows.ts';
import { line, placeOrder } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { stockOf } from '../support/stock.ts';
import { enableTax, TAXED } from '../support/tax.ts';
import { auditOf, configureCharges, saleTables } from './stored.ts';

let menu: Menu;
/**
 * The menu is filled in while the shop is prepared, so it can be read inside a test but not in a
 * table such as that of `it.each`, which is built when the file loads.
 */
const shop = useShop({ prepare: async ({ owner }) => (menu = await createMenu(owner)) });

const add = (order: { id: unknown }, items: unknown, body = {}, headers?: Record<string, string>) =>
  shop.owner.post(`/api/orders/${order.id}/items`, { items, ...body }, headers);

it('re-prices the discount, charges and taxes, and the partly paid bill follows', async () => {
  await enableTax(shop.owner, { charges: ['service_charge'] });
  await configureCharges(shop.owner);
  const order = await placeOrder(shop.owner, [line(menu.sandwich)], { type: 'dine_in' });
  // The bill exists before the new lines, so it has to be brought up to date and not created.
  createOrSyncBillForOrder(order.id);
  // 2.5 is 25 % of the sandwich alone. Kept as it is, it would be too small once the subtotal is
  // 20.
  sql("UPDATE orders SET discount_type = 'percentage', discount_value = 25, discount_amount = 2.5").run();
  sql("UPDATE bills SET paid_amount = 10.1, payment_status = 'partial'").run();

  const answer = await add(order, [line(menu.cake, 2)]).ok();
  // 20 less 25 % is 15; service 1.50; tax 1.50 and 0.15.
  const figures = { subtotal: 20, discount_amount: 5, service_charge: 1.5, tax_amount: 1.65, total: 18.15 };
  expect(answer).toMatchObject({ order: figures, inserted_item_ids: [2] });
  // What was paid stays, and the balance becomes 18.15 less 10.10, which is 8.05.
  expect(rows('SELECT * FROM bills')).toMatchObject([{ ...figures, paid_amount: 10.1, balance: 8.05 }]);
  expect(answer.order.tax_snapshot.slice(0, 2).map(({ lines }: Json) => lines[0].lineId)).toEqual([
    'line-0001:1',
    'line-0002:2',
  ]);
  // Two cakes leave 18 of the 20 in stock.
  expect([auditOf(order), stockOf('products', menu.cake.id)]).toEqual([[['items_added', { item_ids: [2] }]], 18]);
});

// The order holds a tea for 3 and grows to 13 with the sandwich. The flat 8 had been cut to 3 and
// now applies in full. 1.50 of 3 is half, so without a stored value the percentage is worked out
// as 50, giving 6.50. An amount without a type stays at 1.50.
it.each([
  ['a flat discount that was cut down', "discount_type = 'amount', discount_value = 8, discount_amount = 3", 8],
  ['a percentage without a value', "discount_type = 'percentage', discount_amount = 1.5", 6.5],
  ['an amount without a type', 'discount_amount = 1.5', 1.5],
])('derives %s again, and keeps a typed charge', async (_, stored, discount) => {
  const order = await placeOrder(shop.owner, [line(menu.tea)], { service_charge: 2 });
  sql(`UPDATE orders SET ${stored}`).run();
  // The total is 13 for the goods and 2 for the typed service charge, less the discount.
  expect((await add(order, [line(menu.sandwich)]).ok()).order).toMatchObject({
    discount_amount: discount,
    total: 15 - discount,
  });
});

it('spreads document-scope rounding over the lines, and rewrites a line only when its share moves', async () => {
  await enableTax(shop.owner, { rate: 7.5 });
  sql("UPDATE country_pack_versions SET pack_json = json_set(pack_json, '$.taxRounding.scope', 'document')").run();
  const mint = await addProduct(shop.owner, { price: 1, tax_category_id: TAXED });
  // 7.5 % of 1.00 is 0.075 a line. Rounded line by line that would make 0.08 twice, or 0.16;
  // rounded once for the document it is 0.15, so one line bears 0.08 and the other 0.07.
  const { order } = await add(await placeOrder(shop.owner, [line(mint)]), [line(mint)]).ok();
  expect(order).toMatchObject({ tax_amount: 0.15, total: 2.15, items: [{ total: 1.08 }, { total: 1.07 }] });

  const before = rows('SELECT * FROM order_items');
  // Time moves on so that a needless rewrite would leave a newer timestamp and fail the comparison
  // below.
  clock.advance({ minutes: 1 });
  expect(repriceOrder(requireOrder(order.id)).total).toBe(2.15);
  expect(rows('SELECT * FROM order_items')).toEqual(before);
});

it('taxes a sold line again at the rate it was sold with', async () => {
  await enableTax(shop.owner, { rate: 10 });
  const [{ tax_snapshot }] = (await placeOrder(shop.owner, [line(menu.tea)])).items;
  await enableTax(shop.owner, { rate: 20 });
  // Taxes an amount of 50 with the given snapshot. One that cannot be used gives no result, hence
  // the `?.`.
  const taxOf = (snapshot: Json) =>
    recalcItemTaxFromSavedSnapshot(getTenantTaxContext(), snapshot, 50, null)?.tax_amount;

  // The shop now charges 20 %, but the snapshot's 10 % gives 5. With a version that is not
  // installed the present rate is used, which gives 10. Another pack or broken JSON gives nothing.
  expect(taxOf(JSON.stringify(tax_snapshot))).toBe(5);
  expect(taxOf({ ...tax_snapshot, packVersion: 'uninstalled' })).toBe(10);
  expect([taxOf({ ...tax_snapshot, packId: 'another' }), taxOf('{')]).toEqual([undefined, undefined]);
});

it('takes a served order back to the kitchen, unless the display is off', async () => {
  const order = await placeOrder(shop.owner, [line(menu.tea)]);
  // 'then' is a marker and no real time, so it is plain afterwards which of the three moments were
  // kept and which were cleared.
  const serve = () => {
    sql("UPDATE order_items SET status = 'served'").run();
    sql(
      "UPDATE orders SET status = 'served', cooking_started_at = 'then', ready_at = 'then', served_at = 'then'",
    ).run();
  };
  serve();
  // Cooking did start, so that moment stays; the order is no longer ready or served, so those two
  // are cleared.
  expect((await add(order, [line(menu.tea)]).ok()).order).toMatchObject({
    status: 'preparing',
    cooking_started_at: 'then',
    ready_at: null,
    served_at: null,
  });
  expect(auditOf(order).at(-1)).toEqual([
    'status_changed',
    { from: 'served', to: 'preparing', source: 'kds_reconciliation' },
  ]);

  // The order went back to preparing above and has to be served again before the second half means
  // anything.
  serve();
  await shop.set({ kds_enabled: 'false' });
  expect((await add(order, [line(menu.tea)]).ok()).order.status).toBe('served');
});

it('adds once for a key, keeps or clears the notes, and draws nothing before the release', async () => {
  // Due the next day and therefore not yet released, which is why the cakes added below leave the
  // stock at 20.
  const scheduled = { scheduled_for: '2026-03-11T09:00', special_instructions: 'No sugar' };
  const order = await placeOrder(shop.owner, [line(menu.tea)], scheduled);
  const keyed = { 'Idempotency-Key': 'more' };
  const first = await add(order, [line(menu.cake)], {}, keyed).ok();

  // Tea and cake make 8. The request says nothing about the notes, so they are kept.
  expect(first.order).toMatchObject({ total: 8, special_instructions: 'No sugar' });
  // The same key with the same items gets the first answer again, while the same key with other
  // items is a conflict.
  expect(await add(order, [line(menu.cake)], {}, keyed).ok()).toEqual(first);
  expect((await add(order, [line(menu.tea)], {}, keyed)).status).toBe(409);
  // An empty text clears the notes to null. The total of 13 is one tea and two cakes, so neither
  // the repeat nor the conflict added a line.
  const { order: cleared } = await add(order, [line(menu.cake)], { special_instructions: '' }).ok();
  expect([cleared.total, cleared.special_instructions, stockOf('products', menu.cake.id)]).toEqual([13, null, 20]);
});

it('refuses, and undoes the lines before the one it refuses', async () => {
  const order = await placeOrder(shop.owner, [line(menu.tea)]);
  createOrSyncBillForOrder(order.id);
  // Taken after the bill is made, so that all three failures are measured against the same state.
  const before = saleTables();
  // The order is looked up before the items are judged: the empty list goes unmentioned.
  expect((await add({ id: 'abc' }, [])).body).toEqual({ error: 'Order not found' });
  // The cake is valid and comes first, so it has to be undone when the second product turns out to
  // be missing.
  expect((await add(order, [line(menu.cake), line({ id: 'gone' })])).body).toEqual({ error: 'Product gone not found' });
  // A quantity this large fails later than the lookup, and the cake before it must be undone all
  // the same.
  expect((await add(order, [line(menu.cake), line(menu.tea, 1e300)])).body).toMatchObject({
    operation: 'order.append',
  });
  expect(saleTables()).toEqual(before);

  // Each change adds a reason that goes before those already there.
  for (const [change, status, error] of [
    ["UPDATE bills SET payment_status = 'partially_refunded'", 409, 'Cannot add items to a refunded order'],
    ["UPDATE orders SET status = 'completed'", 400, 'Cannot add items to a completed or cancelled order'],
    ["UPDATE bills SET split_group_id = 'g'", 409, 'Items cannot be changed after a check has been split'],
    ["UPDATE orders SET dispatch_policy = 'on_payment'", 409, expect.stringContaining('edits are locked')],
  ]) {
    // The changes pile up. In the last round the order is refunded, completed, split and held for
    // payment at once, and the answer names the lock.
    sql(change).run();
    expect(await add(order, [line(menu.tea)])).toMatchObject({ status, body: { error } });
  }
});
