/*
 * Puts the same changes of an item's status through four ways in: two routes of the main API, the
 * kitchen listener and the socket. An `Endpoint` hides the transport and boils the answer down to
 * a string, so one set of tests runs against a table of expected messages. The refusals must leave
 * the stored rows as they were, and the accepted changes must carry through to the order, its
 * table and the watching screens. The tests at the end cover what belongs to a single way in.
 */
import { describe, expect, it } from 'vitest';
import { sql, sqlValue } from '../../src/db/sql.ts';
import type { Client, Json } from '../support/client.ts';
import { openScreen } from '../support/kitchen-screen.ts';
import { billOrder, payBill } from '../support/sale.ts';
import { denyPermission } from '../support/stock.ts';
import { at, limitToCategories, useKitchen, voidLine } from './kitchen.ts';

const { shop, kitchen } = useKitchen();

/** Gives "ok", or the refusal's messages after its status, where it has one. */
type Endpoint = (staff: Client, itemId: number, change: object) => Promise<string>;

const overHttp =
  (listener: 'server' | 'kds', path: string): Endpoint =>
  async (staff, itemId, change) => {
    const { status, body } = await shop.on(listener, staff).patch(`${path}/${itemId}/status`, change);
    return status === 200 ? 'ok' : `${status} ${body.error}`;
  };

const overSocket: Endpoint = async (staff, order_item_id, change) => {
  // A new screen is opened for each change, so the staff member must be able to sign in to the
  // kitchen.
  const screen = await openScreen(shop, staff);
  screen.send({ type: 'status_update', order_item_id, ...change });
  // A successful change sends a board first and the confirmation after it, so the last frame is
  // the answer.
  const answer = (await screen.received()).at(-1);
  return answer.type === 'status_updated' ? 'ok' : answer.message;
};

const STATUSES = 'pending, preparing, ready, served';
const VOIDED = 'This item has been voided and can no longer be updated';
const UNRELEASED = 'Scheduled order has not been released to the kitchen yet';

/**
 * The main API's wording is the base, and the others override what they say differently. `typeof
 * MAIN_API` below makes the compiler demand an entry for every case.
 */
const MAIN_API = {
  missing: '404 Order item not found',
  stale: '409 Item status changed; refresh and try again',
  otherStation: '403 Not authorized to update this item',
  otherCategory: '403 Not authorized to update this item',
  voided: `400 ${VOIDED}`,
  unreleased: `409 ${UNRELEASED}`,
  voidedAndUnreleased: `400 ${VOIDED}`,
  forbidden: '403 Insufficient permissions',
  noStatus: `400 Valid status required: ${STATUSES}`,
};

/**
 * The entry `voidedAndUnreleased` fixes which check comes first: the kitchen listener names the
 * missing release, the other three name the void.
 */
const ENDPOINTS: [string, Endpoint, typeof MAIN_API][] = [
  ['the order-items route', overHttp('server', '/api/order-items'), MAIN_API],
  ['the main API', overHttp('server', '/api/kds/items'), { ...MAIN_API, noStatus: '400 Status is required' }],
  [
    'the kitchen listener',
    overHttp('kds', '/api/kds/items'),
    {
      ...MAIN_API,
      stale: '409 The order item changed before it could be updated',
      otherStation: '403 Not authorized to update this station',
      voidedAndUnreleased: `409 ${UNRELEASED}`,
      forbidden: '403 Not authorized to update KDS items',
    },
  ],
  [
    'the socket',
    overSocket,
    {
      missing: 'Item not found',
      stale: 'Item status changed; refresh and try again',
      otherStation: 'Not authorized to update this station',
      otherCategory: 'Not authorized to update this item',
      voided: VOIDED,
      unreleased: UNRELEASED,
      voidedAndUnreleased: VOIDED,
      forbidden: 'Insufficient permissions',
      noStatus: 'order_item_id and status required',
    },
  ],
];

describe.each(ENDPOINTS)('%s', (_name, endpoint, messages) => {
  it('refuses with its own messages and changes nothing', async () => {
    const [coffee, sandwich] = (await kitchen.orderMixed()).items;
    // Scheduled for a later hour, so neither of its lines has been released to the kitchen.
    const [later, laterVoided] = (await kitchen.orderMixed({ scheduled_for: '2026-03-10T15:00' })).items;
    voidLine(sandwich);
    voidLine(laterVoided);
    // The chef is then limited to food, which puts the coffee outside his categories.
    limitToCategories(kitchen.chef, kitchen.menu.food);
    // The coffee is the barista's own station's, so the missing permission is the one thing left
    // to refuse him for.
    await denyPermission(shop.owner, kitchen.barista.id, 'kitchen.status.update');
    // The audit log is included, so a refused attempt must not leave an entry there either.
    const stored = () =>
      ['order_items', 'orders', 'order_audit_log'].map((table) => sql(`SELECT * FROM ${table}`).all());
    const before = stored();
    const ready = { status: 'ready' };

    // The calls run one after another against the same rows, and comparing the whole object shows
    // every wrong message at once.
    expect({
      missing: await endpoint(shop.owner, 999, ready),
      stale: await endpoint(shop.owner, coffee.id, { ...ready, expected_status: 'preparing' }),
      otherStation: await endpoint(kitchen.cook, coffee.id, ready),
      otherCategory: await endpoint(kitchen.chef, coffee.id, ready),
      voided: await endpoint(shop.owner, sandwich.id, ready),
      unreleased: await endpoint(shop.owner, later.id, ready),
      voidedAndUnreleased: await endpoint(shop.owner, laterVoided.id, ready),
      forbidden: await endpoint(kitchen.barista, coffee.id, ready),
      noStatus: await endpoint(shop.owner, coffee.id, {}),
    }).toEqual(messages);
    expect(stored()).toEqual(before);
  });

  it('completes a paid order with its last line, frees the table and tells the screens', async () => {
    // The order is held back until it is paid, so the payment below both releases it to the
    // kitchen and meets one of the two conditions for completing it.
    const order = await kitchen.orderMixed({ ...at(kitchen.freeTable), dispatch_policy: 'on_payment' });
    await payBill(shop.owner, await billOrder(shop.owner, order));
    const state = () =>
      sqlValue("SELECT orders.status || ' ' || tables.status FROM orders JOIN tables ON tables.id = table_id").get();
    // Opened after the payment, so that the two changes below are all it hears of.
    const watcher = await openScreen(shop, shop.owner, 'server');

    expect(await endpoint(kitchen.barista, order.items[0].id, { status: 'served', expected_status: 'pending' })).toBe(
      'ok',
    );
    // One line is still open, so neither the order nor the table may change yet.
    expect(state()).toBe('preparing occupied');
    expect(await endpoint(kitchen.cook, order.items[1].id, { status: 'served' })).toBe('ok');
    expect(state()).toBe('completed available');
    // The first board counts one line served and one pending. With the last line the order leaves
    // the board, and no counts remain.
    expect((await watcher.received()).map(({ counts }) => counts)).toEqual([{ served: 1, pending: 1 }, {}]);
  });
});

it('leaves the table occupied when another order still sits at it', async () => {
  const order = await kitchen.orderMixed({ ...at(kitchen.freeTable), dispatch_policy: 'on_payment' });
  await payBill(shop.owner, await billOrder(shop.owner, order));
  await kitchen.orderMixed(at(kitchen.freeTable));
  // Served one by one, because the second line is the one that completes the order.
  for (const { id } of order.items) expect(await overSocket(kitchen.chef, id, { status: 'served' })).toBe('ok');

  // Shows that the first order did complete, so the table stays occupied because of the second one
  // and not for want of a finished order.
  expect((await shop.owner.get(`/api/orders/${order.id}`).ok()).order.status).toBe('completed');
  expect((await shop.owner.get(`/api/tables/${kitchen.freeTable.id}`).ok()).table.status).toBe('occupied');
});

it('sends a screen one new board, and then the confirmation of its change', async () => {
  const [{ id }] = (await kitchen.orderMixed()).items;
  const screen = await openScreen(shop, kitchen.barista);
  // The id goes out as text and must come back just as it was sent.
  screen.send({ type: 'status_update', order_item_id: String(id), status: 'ready' });
  // The board has the type `initial_data` here too, although it follows a change and not a
  // sign-in.
  expect(await screen.next()).toMatchObject({ type: 'initial_data', counts: { ready: 1 } });
  expect(await screen.received()).toEqual([{ type: 'status_updated', order_item_id: String(id), status: 'ready' }]);
});

it('answers a change on the main API with the stored line, without its price for a chef', async () => {
  const [{ id }] = (await kitchen.orderMixed()).items;
  const change = async (staff: Client): Promise<Json> =>
    (await staff.patch(`/api/kds/items/${id}/status`, { status: 'preparing' }).ok()).item;
  expect(await change(shop.owner)).toMatchObject({ id, status: 'preparing', unit_price: 4 });
  // The line is already being prepared, so this also shows that setting the same status again is
  // accepted.
  expect(await change(kitchen.chef)).not.toHaveProperty('unit_price');
});
