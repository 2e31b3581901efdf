/*
 * Compares the kitchen boards that staff can reach through different routes, and checks that they
 * agree on which dishes a viewer sees and for how long. `boardsOf` fetches four boards for one
 * viewer and `expectEverywhere` holds them to the same dishes and counts. Further tests cover the
 * board of a single station, its display, and the pairing of screens. Some states are written
 * straight to the database by helpers such as `voidLine` and `corruptRouting`, and elapsed time
 * comes from moving the shared clock.
 */
import { describe, expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { sha256Hex } from '../../src/platform/digest.ts';
import type { Client, Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { openScreen } from '../support/kitchen-screen.ts';
import { billOrder, line, payBill, placeOrder } from '../support/sale.ts';
import { at, corruptRouting, dishesOf, limitToCategories, useKitchen, voidLine } from './kitchen.ts';

const { shop, kitchen } = useKitchen();

/**
 * The order of the keys matters: the field test below compares `Object.values` with a list in this
 * order. `listener` and `kds` ask for the same path, once on the separate kitchen listener and
 * once on the main one.
 */
async function boardsOf(staff: Client) {
  return {
    socket: (await openScreen(shop, staff)).firstBoard,
    listener: await shop.on('kds', staff).get('/api/kds/orders').ok(),
    kds: await staff.get('/api/kds/orders').ok(),
    list: await staff.get('/api/kitchen/orders').ok(),
  };
}

/**
 * `dishes` holds one inner list per order, while `counts` counts lines by status: two mixed orders
 * give `pending: 4` for an owner.
 */
async function expectEverywhere(staff: Client, dishes: string[][], counts: object) {
  for (const board of Object.values(await boardsOf(staff))) {
    expect([dishesOf(board), board.counts]).toEqual([dishes, counts]);
  }
}

const refusal = async (call: Promise<Json>) => call.then(({ status, body }) => [status, body.error]);
const display = (staff: Client, station: Json) => staff.get(`/api/kds/display?station_id=${station.id}`);
const NOT_ASSIGNED = [403, 'You are not assigned to this kitchen station'];

describe('the four boards', () => {
  it('show each viewer their share, and a claimed table to its station alone', async () => {
    await kitchen.orderMixed();
    await kitchen.orderMixed(at(kitchen.barTable));
    // This order is scheduled three hours ahead, so it must be missing from every expectation
    // below.
    await kitchen.orderMixed({ scheduled_for: '2026-03-10T15:00' });
    const both = ['Coffee', 'Sandwich'];

    await expectEverywhere(kitchen.barista, [['Coffee'], ['Coffee']], { pending: 2 });
    // The bar claims table B1, so the cook loses the sandwich ordered there and keeps the one from
    // the order without a table. The barista still gets coffees only, even at the claimed table.
    await expectEverywhere(kitchen.cook, [['Sandwich']], { pending: 1 });
    await expectEverywhere(shop.owner, [both, both], { pending: 4 });

    // Limits each account to food. The chef without a station sees both sandwiches, claimed table
    // included. For the barista the limit meets a station that takes drinks, which leaves nothing.
    // The owner's view ignores it.
    for (const staff of [kitchen.chef, kitchen.barista, shop.owner]) limitToCategories(staff, kitchen.menu.food);
    await expectEverywhere(kitchen.chef, [['Sandwich'], ['Sandwich']], { pending: 2 });
    await expectEverywhere(kitchen.barista, [], {});
    await expectEverywhere(shop.owner, [both, both], { pending: 4 });

    // A station with an empty category list takes every category. The cook gains the coffee, but
    // still not the order at the claimed table.
    await shop.owner.put(`/api/kitchen-stations/${kitchen.grill.id}`, { category_ids: [] }).ok();
    await expectEverywhere(kitchen.cook, [both], { pending: 2 });
  });

  it('withhold customers and money from a chef, each in its own form', async () => {
    await kitchen.orderMixed(at(kitchen.freeTable));
    const common = 'id order_number type guest_count special_instructions status created_at updated_at';
    const boards = await boardsOf(kitchen.chef);
    // Joining the keys checks their order as well as their presence, so a field that newly reaches
    // a chef fails here. No form holds a total.
    expect(Object.values(boards).map(({ orders }) => Object.keys(orders[0]).join(' '))).toEqual([
      `${common} table_name items table`,
      `${common} table_number table items`,
      `${common} table_name floor section items table`,
      `${common} items table`,
    ]);
    for (const { orders } of Object.values(boards)) {
      const [{ table, items }] = orders;
      // Exact equality keeps the table's id out of the chef's view, and the check below does the
      // same for the price of the extra shot.
      expect(table).toEqual({ name: 'T1' });
      expect(Object.keys(items[0]).join(' ')).toBe(
        'id order_id product_id product_name product_sku quantity status special_instructions created_at updated_at addons',
      );
      expect(items[0].addons).toEqual([{ id: kitchen.menu.shot.id, name: 'Extra shot', quantity: 1 }]);
    }
  });

  it('give an owner whole rows', async () => {
    await kitchen.orderMixed(at(kitchen.barTable));
    // There is no WHERE clause, so both lines are changed. That is harmless here because the test
    // has a single order.
    sql(`UPDATE order_items SET modifier_selection = '["hot"]'`).run();
    const { socket, listener, kds, list } = await boardsOf(shop.owner);
    const order = { total: 15, kitchen_station_id: kitchen.bar.id };
    // `toMatchObject` requires arrays of equal length, so the empty object stands for the sandwich
    // line without checking its fields.
    const parsed = [{ modifier_selection: ['hot'], category_id: kitchen.menu.drinks.id, addons: [{ price: 1 }] }, {}];
    expect(socket.orders).toMatchObject([{ ...order, table_name: 'B1', items: parsed }]);
    expect(listener.orders).toMatchObject([{ ...order, table_number: 'B1', items: parsed }]);
    expect(list.orders).toMatchObject([{ ...order, table: { id: kitchen.barTable.id, name: 'B1' }, items: parsed }]);
    // This one board leaves the stored selection as JSON text, where the other three parse it into
    // an array.
    expect(kds.orders[0].items[0]).toMatchObject({ modifier_selection: '["hot"]', category_name: 'Drinks' });
  });

  it('keep a paid order until it is served, and a voided line for a quarter of an hour', async () => {
    const order = await kitchen.orderMixed();
    await payBill(shop.owner, await billOrder(shop.owner, order));
    voidLine(order.items[0]);
    // The voided coffee is still shown after 14:59 and gone at exactly 15:00. The sandwich stays
    // although the bill is paid, until it is marked as served.
    clock.advance({ minutes: 14, seconds: 59 });
    await expectEverywhere(shop.owner, [['Coffee', 'Sandwich']], { voided: 1, pending: 1 });
    clock.advance({ seconds: 1 });
    await expectEverywhere(shop.owner, [['Sandwich']], { pending: 1 });
    await shop.owner.patch(`/api/kds/items/${order.items[1].id}/status`, { status: 'served' }).ok();
    await expectEverywhere(shop.owner, [], {});
  });

  it('drop what nobody marks as served a day after its payment or release, but never an unpaid order', async () => {
    const { coffee, tea, latte } = kitchen.menu;
    const pay = async (order: Json) => payBill(shop.owner, await billOrder(shop.owner, order));
    // Checks the four boards and the bar's own display against one list of names. That works
    // because the dishes used here are all drinks, so the station shows the same as the owner's
    // boards.
    const expectShown = async (...names: string[]) => {
      const boards = [...Object.values(await boardsOf(shop.owner)), await display(shop.owner, kitchen.bar).ok()];
      expect(boards.map((board) => dishesOf(board).flat())).toEqual(boards.map(() => names));
    };
    const unpaid = await placeOrder(shop.owner, [line(tea)]);
    await pay(await placeOrder(shop.owner, [line(coffee)]));
    const [small] = latte.variants;
    await pay(
      await placeOrder(shop.owner, [line(latte, 1, { variant_id: small.id })], { dispatch_policy: 'on_payment' }),
    );
    const preOrder = await placeOrder(shop.owner, [line(coffee)], { scheduled_for: '2026-03-20T09:00' });
    await pay(preOrder);

    // Exactly one day after payment the orders are still shown, and one second later they are
    // gone. The tea is unpaid and stays. The pre-order is paid too, but it is not shown before its
    // release.
    clock.advance({ days: 1 });
    await expectShown('Tea', 'Coffee', 'Latte');
    clock.advance({ seconds: 1 });
    await expectShown('Tea');

    clock.advance({ days: 6 });
    // Released seven days after its payment and ahead of its scheduled date, the pre-order still
    // appears: its day runs from the release.
    await shop.owner.post(`/api/orders/${preOrder.id}/release`).ok();
    await expectShown('Tea', 'Coffee');
    clock.advance({ hours: 12 });
    // Paying the tea now starts its own day. After another 12 hours and one second the coffee is
    // past its limit while the tea has used only half. The last 12 hours take the tea to one
    // second over a day.
    await pay(unpaid);
    clock.advance({ hours: 12, seconds: 1 });
    await expectShown('Tea');
    clock.advance({ hours: 12 });
    await expectShown();
  });

  it('do not bring back the past when the clock starts years behind', async () => {
    const { coffee, tea, cake } = kitchen.menu;
    const paid = await placeOrder(shop.owner, [line(coffee), line(cake)]);
    await payBill(shop.owner, await billOrder(shop.owner, paid));
    voidLine(paid.items[1]);
    await placeOrder(shop.owner, [line(tea)]);
    // Every earlier payment and void now lies in the future. An age test alone would find them
    // recent, so the paid coffee and the voided cake could show again.
    clock.set('2020-01-01T12:00:00Z');
    const today = await placeOrder(shop.owner, [line(coffee, 2)]);
    await payBill(shop.owner, await billOrder(shop.owner, today));

    const boards = [...Object.values(await boardsOf(shop.owner)), await display(shop.owner, kitchen.bar).ok()];
    // Coffee appears once although two paid orders hold it, and the unpaid tea stays whatever its
    // date.
    expect(boards.map((board) => dishesOf(board).flat().sort())).toEqual(boards.map(() => ['Coffee', 'Tea']));
    const { orders } = await shop.owner.get('/api/orders?view=active').ok();
    expect(orders.map(({ items }: Json) => items[0].product_name).sort()).toEqual(['Coffee', 'Tea']);
  });

  it('refuse a viewer whose routing is unreadable or whose last station is gone', async () => {
    // The barista's station now holds broken JSON and the cook's only station is deleted. Both are
    // refused with 403 rather than shown an empty or unlimited board.
    corruptRouting(kitchen.bar);
    await shop.owner.delete(`/api/kitchen-stations/${kitchen.grill.id}`).ok();
    for (const [staff, message] of [
      [kitchen.barista, 'Could not load station permissions'],
      [kitchen.cook, 'No active kitchen station is assigned to this user'],
    ] as const) {
      expect(await refusal(staff.get('/api/kds/orders'))).toEqual([403, message]);
      expect(await refusal(staff.get('/api/kitchen/orders'))).toEqual([403, message]);
      expect(await refusal(shop.on('kds', staff).get('/api/kds/orders'))).toEqual([403, message]);
    }
  });
});

describe('one station', () => {
  it('narrows the board for those who may open it', async () => {
    await kitchen.orderMixed();
    await kitchen.orderMixed(at(kitchen.barTable));
    const board = (staff: Client, id: string) => staff.get(`/api/kds/orders?station_id=${id}`);
    const narrowed = await board(shop.owner, kitchen.grill.id).ok();
    // The order at the bar's table is left out of the grill's board. The total remains that of the
    // whole order, 15, although only the sandwich is listed.
    expect([dishesOf(narrowed), narrowed.orders[0].total]).toEqual([[['Sandwich']], 15]);

    limitToCategories(kitchen.chef, kitchen.menu.food);
    // The chef is tied to no station, yet the food limit alone closes the bar to them.
    expect(await refusal(board(kitchen.chef, kitchen.bar.id))).toEqual(NOT_ASSIGNED);
    expect(await refusal(board(kitchen.cook, kitchen.bar.id))).toEqual(NOT_ASSIGNED);
    expect(await refusal(display(kitchen.cook, kitchen.bar))).toEqual(NOT_ASSIGNED);
    expect(await refusal(board(shop.owner, 'none'))).toEqual([404, 'Kitchen station not found']);
    expect(await refusal(shop.owner.get('/api/kds/display'))).toEqual([400, 'station_id is required']);
    corruptRouting(kitchen.bar);
    expect(await refusal(board(shop.owner, kitchen.bar.id))).toEqual([403, 'Could not load station permissions']);
  });

  it('displays what still waits, and a line just voided even on a finished order', async () => {
    // The three orders separate the cases: one untouched, one with its coffee served, and one
    // whose coffee is voided while everything else about it is finished.
    const [waiting, served, voided] = [
      await kitchen.orderMixed(at(kitchen.barTable)),
      await kitchen.orderMixed(),
      await kitchen.orderMixed(),
    ];
    await kitchen.orderMixed({ scheduled_for: '2026-03-10T15:00' });
    await kitchen.barista.patch(`/api/kds/items/${served.items[0].id}/status`, { status: 'served' }).ok();
    await display(kitchen.barista, kitchen.bar).ok();
    voidLine(voided.items[0]);
    sql("UPDATE order_items SET status = 'served' WHERE id = ?").run(voided.items[1].id);
    sql("UPDATE orders SET status = 'completed' WHERE id = ?").run(voided.id);

    const { station, orders } = await display(kitchen.barista, kitchen.bar).ok();
    expect(Object.keys(station)).toEqual(['id', 'name', 'description', 'category_ids', 'sort_order', 'is_active']);
    // The barista gets the table's name but a null `table_id`; the owner's request below shows the
    // id. The served order is absent because its remaining sandwich belongs to the grill.
    expect(orders).toMatchObject([
      { order_id: waiting.id, table_id: null, table: { name: 'B1' }, items: [{ product_name: 'Coffee' }] },
      { order_id: voided.id, order_status: 'completed', table: null, items: [{ status: 'voided' }] },
    ]);
    // At fifteen minutes the voided line expires, and the completed order goes with it.
    clock.advance({ minutes: 15 });
    expect((await display(shop.owner, kitchen.bar).ok()).orders).toMatchObject([{ table_id: kitchen.barTable.id }]);
  });

  it('is offered, like the categories of the filter, only to those who can use it', async () => {
    const { drinks, food } = kitchen.menu;
    const offered = async (staff: Client) => {
      const { stations } = await staff.get('/api/kds/pairing').ok();
      const { categories } = await shop.on('kds', staff).get('/api/categories').ok();
      return [...stations, ...categories].map(({ name }) => name);
    };
    limitToCategories(kitchen.chef, food);
    expect(await offered(shop.owner)).toEqual(['Bar', 'Grill', 'Drinks', 'Food']);
    expect(await offered(kitchen.barista)).toEqual(['Bar', 'Drinks']);
    expect(await offered(kitchen.chef)).toEqual(['Grill', 'Food']);

    // The bar now takes both categories. The cook is offered no further station, but the filter
    // gains Drinks. The chef's first station lists food alone, as JSON text and not as an array.
    await shop.owner.put(`/api/kitchen-stations/${kitchen.bar.id}`, { category_ids: [drinks.id, food.id] }).ok();
    expect(await offered(kitchen.cook)).toEqual(['Grill', 'Drinks', 'Food']);
    expect((await kitchen.chef.get('/api/kds/pairing').ok()).stations[0].category_ids).toBe(JSON.stringify([food.id]));
  });
});

it('stores a pairing token as a digest, and hides pairing while the display is off', async () => {
  const pair = (body: object, by: Client = shop.owner) => by.post('/api/kds/pairing', body);
  const { pairingToken } = await pair({ station_id: kitchen.bar.id }).ok();
  expect(pairingToken.pairing_url).toMatch(/^mirel:\/\/kds\/pair\?token=[0-9a-f]{64}$/);
  expect((await pair({ station_id: {} })).status).toBe(404);
  expect((await pair({}, kitchen.chef)).body.permission).toBe('kitchen.pair');
  // The single row shows that the two refused requests stored nothing. The token expires five
  // minutes after the clock's 12:00:00.
  expect(sql('SELECT token, station_id, expires_at FROM kds_pairing_tokens').all()).toEqual([
    { token: sha256Hex(pairingToken.token), station_id: kitchen.bar.id, expires_at: '2026-03-10 12:05:00' },
  ]);

  await shop.set({ kds_enabled: 'false' });
  const cashier = await shop.as('cashier');
  // With the display off, pairing answers as if the route did not exist. The order routes keep
  // answering 403: the cashier is told about permissions, the owner about the disabled display.
  expect(await refusal(pair({}, cashier))).toEqual([404, 'Not found']);
  expect(await refusal(cashier.get('/api/kds/orders'))).toEqual([403, 'Insufficient permissions']);
  expect(await refusal(shop.owner.get('/api/kitchen/orders'))).toEqual([403, 'KDS is disabled for this business']);
});
