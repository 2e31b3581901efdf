import { describe, expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import type { Client, Json } from '../support/client.ts';
import { addTable, statusOf } from '../support/floor.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';
import { addSupply, setRecipe, stockOf } from '../support/stock.ts';
import { enableTax } from '../support/tax.ts';
import {
  cook,
  edit,
  expectRefusal,
  flat,
  LATER_TODAY,
  linePath,
  orderPath,
  percent,
  storedBill,
  storedLine,
  storedOrder,
} from './change-steps.ts';
import { auditOf, configureCharges, saleTables } from './stored.ts';

let menu: Menu;
let beans: Json;
const shop = useShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
    beans = await addSupply(owner, { stock_quantity: 1000 });
    await setRecipe(owner, menu.coffee, [[beans, 10]]);
    await owner.put('/api/settings/discount', { discount_mode: 'both' }).ok();
  },
});

const cancel = (item: Json, body = {}, by: Client = shop.owner) => by.patch(linePath(item, 'cancel'), body);
const restore = (item: Json, by: Client = shop.owner) => by.patch(linePath(item, 'restore'));
const reprice = (item: Json, price: number) => shop.owner.patch(linePath(item, 'price'), { price, reason: 'Promised' });
const oatCoffee = (quantity: number) => line(menu.coffee, quantity, { addons: [{ id: menu.oatMilk.id }] });
const pools = () => [
  stockOf('products', menu.cake.id),
  stockOf('addons', menu.oatMilk.id),
  stockOf('supplies', beans.id),
];

describe('cancelling and restoring', () => {
  it('moves exactly what the sale recorded, whatever the catalog says by then', async () => {
    const order = await placeOrder(shop.owner, [line(menu.cake, 2), oatCoffee(3), line(menu.tea)]);
    const taken = order.items.slice(0, 2);
    await setRecipe(shop.owner, menu.coffee, [[beans, 99]]);
    sql('UPDATE products SET track_inventory = 0').run();
    for (const item of [...taken, ...taken]) await cancel(item).ok();
    expect([storedOrder(order).total, ...pools()]).toEqual([3, 20, 50, 1000]);
    for (const item of [...taken, ...taken]) await restore(item).ok();
    expect([storedOrder(order).total, ...pools()]).toEqual([26.5, 18, 47, 970]);
    expect(auditOf(order).map(([action]) => action)).toEqual([
      'item_cancelled',
      'item_cancelled',
      'item_restored',
      'item_restored',
    ]);
  });

  it('returns into an overdrawn pool, but does not restore from a short one', async () => {
    const [small] = (await placeOrder(shop.owner, [line(menu.cake, 2), line(menu.cake, 30)])).items;
    await cancel(small).ok();
    expect(stockOf('products', menu.cake.id)).toBe(-10);
    await expectRefusal(() => restore(small), 400, 'Insufficient stock for "Cake"');
  });

  it('draws from the catalog for a line that was cancelled when its order was released', async () => {
    const order = await placeOrder(shop.owner, [line(menu.cake, 2), oatCoffee(3), line(menu.tea)], LATER_TODAY);
    const skipped = order.items.slice(0, 2);
    for (const item of skipped) await cancel(item).ok();
    await shop.owner.post(orderPath(order, 'release')).ok();
    expect(pools()).toEqual([20, 50, 1000]);
    for (const item of skipped) await restore(item).ok();
    expect(pools()).toEqual([18, 47, 970]);
    expect(storedLine(skipped[0])).toMatchObject({ ingredient_cost: 4, ingredient_cost_known: 1 });
    for (const item of skipped) await cancel(item).ok();
    expect(pools()).toEqual([20, 50, 1000]);
  });

  it('voids a started line with a PIN: a negative mirror is added and the stock stays spent', async () => {
    await enableTax(shop.owner);
    const [cashier, manager] = [await shop.as('cashier'), await shop.as('manager')];
    const order = await placeOrder(shop.owner, [line(menu.cake, 2), line(menu.tea)]);
    const [cake, tea] = order.items;
    await cook(shop.owner, cake, 'ready').ok();
    await expectRefusal(() => cancel(tea, {}, cashier), 403, 'Only owner or manager can cancel this item');
    await expectRefusal(() => restore(tea, cashier), 403, 'Only owner or manager can restore items');
    await expectRefusal(() => cancel(cake), 400, 'Manager PIN required to void an item already in progress');
    await expectRefusal(() => cancel(cake, { override_pin: Number(APPROVAL_PINS.owner) }), 403, 'Invalid manager PIN');

    const answer = await cancel(cake, { override_pin: APPROVAL_PINS.manager }, cashier).ok();
    const mirror = {
      product_name: 'Void: Cake',
      status: 'void_adjustment',
      quantity: 2,
      unit_price: -5,
      tax_amount: -1,
      total: -11,
    };
    expect(answer.order).toMatchObject({ total: 3.3, items: [{ status: 'voided' }, { status: 'pending' }, mirror] });
    expect(auditOf(order)).toContainEqual(['item_voided', { approved_by: manager.id }]);
    expect(await restore(cake).ok()).toEqual(answer);
    expect(stockOf('products', menu.cake.id)).toBe(18);
  });

  it('cancels the order with its last line, and drops even a fixed charge', async () => {
    const cover = {
      id: 'cover',
      name: 'Cover',
      type: 'fixed',
      value: 2,
      calculation_basis: 'net',
      order_types: ['dine_in'],
    };
    await shop.owner.put('/api/settings/charges', [cover]).ok();
    const table_id = await addTable(shop.owner, 'T1');
    const order = await placeOrder(shop.owner, [line(menu.tea)], { type: 'dine_in', table_id });
    expect((await billOrder(shop.owner, order)).total).toBe(5);
    const gone = { status: 'cancelled', cancellation_reason: 'All items cancelled', total: 0, charges_breakdown: '[]' };
    expect((await cancel(order.items[0]).ok()).order).toMatchObject(gone);
    expect([storedBill(order).total, statusOf(table_id)]).toEqual([0, 'available']);
    await expectRefusal(() => restore(order.items[0]), 400, 'Cannot restore items on completed or cancelled orders');
  });

  it('stops at the first payment, except for a repeat', async () => {
    const order = await placeOrder(shop.owner, [line(menu.cake), line(menu.tea)]);
    const [cake, tea] = order.items;
    await expectRefusal(() => cancel(cake, { reason: 7 }), 400, 'reason must be a string');
    await cancel(tea, { reason: 7 }).ok();
    await payBill(shop.owner, await billOrder(shop.owner, order), [{ method: 'card', amount: 1 }]);
    await cancel(tea).ok();
    await expectRefusal(() => cancel(cake), 409, 'Cannot cancel items on a paid or partially paid order');
    await expectRefusal(() => restore(tea), 400, 'Cannot restore items on a paid order');
    await expectRefusal(
      () => reprice(cake, 1),
      409,
      'Prices cannot be overridden once a bill has payments, a split, or a refund',
    );
  });
});

describe('an edit', () => {
  it('supersedes a pending line, with its price, its discount and its share of the recorded stock', async () => {
    const order = await placeOrder(shop.owner, [oatCoffee(3)]);
    const [old] = order.items;
    await reprice(old, 3.5).ok();
    await shop.owner.patch(linePath(old, 'discount'), percent(10)).ok();
    sql('UPDATE addons SET is_active = 0').run();
    await expectRefusal(() => edit(shop.owner, old, { quantity: 4 }), 400, 'Add-on "Oat milk" is not available');

    const { items } = (await edit(shop.owner, old, { quantity: 2, reason: 'One left' }).ok()).order;
    expect(items).toMatchObject([
      { status: 'cancelled', superseded: true },
      {
        status: 'pending',
        display_order: old.id,
        unit_price: 3.5,
        original_unit_price: 4,
        discount_amount: 0.8,
        subtotal: 7.2,
      },
    ]);
    expect(pools()).toEqual([20, 48, 980]);
    const told = {
      kind: 'quantity',
      from_quantity: 3,
      from_product_id: menu.coffee.id,
      superseded: true,
      to_quantity: 2,
    };
    expect(auditOf(order).slice(-2)).toEqual([
      ['item_discount_applied', percent(10)],
      ['item_edited', { ...told, new_item_id: items[1].id, reason: 'One left' }],
    ]);
    await expectRefusal(() => restore(old), 400, 'Superseded order items cannot be restored');
  });

  it('reduces a started line in place, so that only the rest can ever return', async () => {
    const order = await placeOrder(shop.owner, [line(menu.cake, 3), oatCoffee(3), line(menu.tea)]);
    const started = order.items.slice(0, 2);
    for (const item of started) {
      await cook(shop.owner, item, 'served').ok();
      await edit(shop.owner, item, { quantity: 1 }).ok();
    }
    expect(storedLine(started[0])).toMatchObject({ status: 'served', quantity: 1, total: 5, ingredient_cost: 2 });
    expect(auditOf(order).at(-1)?.[1]).toMatchObject({ superseded: false, wasted_quantity: 2 });
    expect(pools()).toEqual([17, 47, 970]);
    for (const item of started) await cancel(item).ok();
    expect(pools()).toEqual([18, 48, 980]);
  });

  it.each([
    [percent(10), 1.35],
    [flat(2), 0],
  ])('adds the extra units of a started line under %j', async (terms, carried) => {
    const [item] = (await placeOrder(shop.owner, [oatCoffee(2)])).items;
    await shop.owner.patch(linePath(item, 'discount'), terms).ok();
    await cook(shop.owner, item, 'ready').ok();
    sql('UPDATE addons SET price = 9').run();
    const { order } = await edit(shop.owner, item, { quantity: 5 }).ok();
    const extra = { status: 'pending', quantity: 3, discount_amount: carried, subtotal: 13.5 - carried };
    expect(order).toMatchObject({ status: 'preparing', items: [{ status: 'ready', quantity: 2 }, extra] });
    const error = 'Cannot replace an item once kitchen preparation has started; reduce quantity or void instead';
    await expectRefusal(() => edit(shop.owner, item, { replacement: line(menu.tea) }), 400, error);
  });

  it('is applied once for a key', async () => {
    const [item] = (await placeOrder(shop.owner, [line(menu.cake)])).items;
    const send = (quantity: unknown) => edit(shop.owner, item, { quantity, expected_edit_version: 0 }, 'key');
    const first = await send(2).ok();
    const stored = saleTables();
    expect(await send('2').ok()).toEqual(first);
    expect(saleTables()).toEqual(stored);
    await expectRefusal(() => send(3), 409, 'Idempotency-Key was already used for a different order request');
    await expectRefusal(() => edit(shop.owner, item, { quantity: 2 }, ' '), 400, 'Idempotency-Key header is required');
  });

  it('refuses what is malformed, stale or too cheap, and settles at exactly what was paid', async () => {
    const order = await placeOrder(shop.owner, [line(menu.cake, 5)]);
    const [item] = order.items;
    await payBill(shop.owner, await billOrder(shop.owner, order), [{ method: 'card', amount: 20 }]);
    const overridden = line(menu.tea, 1, { price_override: { price: 30, reason: 'Why not' } });
    for (const [changes, status, error] of [
      [{ quantity: 2, expected_edit_version: '0' }, 400, 'expected_edit_version must be a non-negative integer'],
      [{}, 400, 'Provide either quantity or replacement'],
      [{ quantity: 0 }, 400, 'quantity must be a positive number'],
      [{ replacement: [] }, 400, 'replacement must be an item object'],
      [{ quantity: 2, reason: 'x'.repeat(201) }, 400, 'reason must be a string of at most 200 characters'],
      [
        { quantity: 2, expected_edit_version: 7 },
        409,
        'Order item was modified by another request; refresh and try again',
      ],
      [{ quantity: 5 }, 400, 'Quantity is unchanged'],
      [{ quantity: 4.5 }, 400, 'Invalid quantity for Cake: fractional quantities are not allowed'],
      [{ replacement: { ...overridden, product_id: 'gone' } }, 404, 'Product gone not found'],
      [{ replacement: overridden }, 403, 'Only the owner can override item prices'],
      [{ quantity: 3 }, 409, 'The new total is below the amount already collected; refund the difference first'],
    ] as const) {
      await expectRefusal(() => edit(shop.owner, item, changes), status, error);
    }
    expect((await edit(shop.owner, item, { quantity: 4 }).ok()).order.status).toBe('completed');
  });
});

it('overrides a price, keeping the add-ons, the discount and the first price', async () => {
  const order = await placeOrder(shop.owner, [line(menu.coffee, 2, { addons: [{ id: menu.shot.id }] })]);
  const [coffee] = order.items;
  await billOrder(shop.owner, order);
  await shop.owner.patch(linePath(coffee, 'discount'), flat(5)).ok();
  expect((await reprice(coffee, 2.5).ok()).item).toMatchObject({ discount_amount: 5, subtotal: 2, edit_version: 2 });
  expect(storedBill(order)).toMatchObject({ total: 2, balance: 2 });
  expect((await reprice(coffee, 1).ok()).item).toMatchObject({
    discount_amount: 4,
    subtotal: 0,
    original_unit_price: 4,
  });
  expect(auditOf(order).at(-1)?.[1]).toEqual({
    original_unit_price: 4,
    previous_unit_price: 2.5,
    new_unit_price: 1,
    reason: 'Promised',
  });
  expect((await (await shop.as('manager')).patch(linePath(coffee, 'price'), {})).status).toBe(403);
});

it('keeps order and bill at the hand-worked total through every kind of change', async () => {
  await enableTax(shop.owner, { charges: ['service_charge'] });
  await configureCharges(shop.owner);
  const latte = line(menu.latte, 2, { variant_id: menu.large.id, addons: [{ id: menu.shot.id }] });
  const order = await placeOrder(shop.owner, [latte, line(menu.sandwich)], { type: 'dine_in' });
  const [drink, sandwich] = order.items;
  await billOrder(shop.owner, order);

  // Dine-in costs the discounted lines plus 10 % service, and 10 % tax on both.
  for (const [change, total] of [
    [() => shop.owner.post(orderPath(order, 'items'), { items: [line(menu.tea, 2)] }), 36.3],
    [() => shop.owner.patch(orderPath(order, 'discount'), flat(5)), 30.25],
    [() => shop.owner.patch(linePath(drink, 'discount'), flat(4)), 25.41],
    [() => reprice(sandwich, 8), 22.99],
    [() => edit(shop.owner, drink, { quantity: 3 }), 31.46],
    [() => cancel(sandwich), 21.78],
    [() => restore(sandwich), 31.46],
    [() => shop.owner.patch(orderPath(order, 'convert-to-takeaway')), 28.6],
  ] as const) {
    await change().ok();
    expect([storedOrder(order).total, storedBill(order).balance]).toEqual([total, total]);
  }
});

it('conserves stock and keeps the bill in step over a random walk', async () => {
  await enableTax(shop.owner, { rate: 7.5 });
  await configureCharges(shop.owner);
  let seed = 2026;
  const pick = <T>(choices: readonly T[]) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return choices[seed % choices.length];
  };
  const some = () => pick([1, 2, 3, 4]) ?? 1;
  const anyLine = () => pick([line(menu.cake, some()), oatCoffee(some())]);
  const order = await placeOrder(shop.owner, [line(menu.tea), line(menu.cake), oatCoffee(2)], { type: 'dine_in' });
  await billOrder(shop.owner, order);
  const lines = () => sql<Json>('SELECT * FROM order_items WHERE product_id != ?').all(menu.tea.id);
  const liveUnits = (product: Json) =>
    lines().reduce(
      (sum, item) => sum + (item.product_id === product.id && item.status === 'pending' ? item.quantity : 0),
      0,
    );
  const steps = [
    () => shop.owner.post(orderPath(order, 'items'), { items: [anyLine()] }),
    () => shop.owner.patch(orderPath(order, 'discount'), percent(some() * 3)),
    (item: Json) => shop.owner.patch(linePath(item, 'discount'), flat(some())),
    (item: Json) => reprice(item, some() + 0.33),
    (item: Json) => edit(shop.owner, item, { quantity: some() }),
    (item: Json) => edit(shop.owner, item, { replacement: anyLine() }),
    (item: Json) => cancel(item),
    (item: Json) => restore(item),
  ];

  let applied = 0;
  for (let turn = 0; turn < 80; turn++) {
    const reply = await pick(steps)?.(pick(lines().slice(-4)));
    expect([200, 400]).toContain(reply?.status);
    if (reply?.status === 200) applied += 1;
    const coffees = liveUnits(menu.coffee);
    expect(pools()).toEqual([20 - liveUnits(menu.cake), 50 - coffees, 1000 - 10 * coffees]);
    expect(storedBill(order).total).toBe(storedOrder(order).total);
  }
  expect(applied).toBeGreaterThan(40);
});
