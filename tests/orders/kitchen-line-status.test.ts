/*
 * Tests the request with which a kitchen screen moves one line to another status. A move changes
 * the line, lets the order's status follow from its lines, and answers with the order as that user
 * may see it. The tests check who may move which line, by role, category and station, and which
 * states of a line or its order lock it. The last ones follow the effects of time and payment.
 */
import { expect, it } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { sql } from '../../src/db/sql.ts';
import { on } from '../../src/shop/events.ts';
import { assignStations } from '../../src/shop/identity/station-assignments.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addTable, statusOf } from '../support/floor.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, placeOrder } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';
import { cook, expectRefusal, LATER_TODAY, linePath } from './change-steps.ts';

let menu: Menu;
const shop = useShop({ prepare: async ({ owner }) => (menu = await createMenu(owner)) });

const NOT_YOURS = 'Not authorized to update this item';
const names = ({ order }: Json) => order.items.map(({ product_name }: Json) => product_name);
const mixedOrder = (changes = {}) =>
  placeOrder(shop.owner, [line(menu.coffee, 1, { addons: [{ id: menu.shot.id }] }), line(menu.sandwich)], changes);

/**
 * A null list is stored as NULL, which makes the station take lines of every category; other lists
 * are stored as JSON.
 */
function addStation(id: string, categoryIds: string[] | null): void {
  const stored = categoryIds && JSON.stringify(categoryIds);
  sql('INSERT INTO kitchen_stations (id, name, category_ids) VALUES (?, ?, ?)').run(id, id, stored);
}

it('moves a line either way, the order follows, and a stale screen is refused', async () => {
  const [tea] = (await placeOrder(shop.owner, [line(menu.tea)])).items;
  // A line may skip steps: pending goes straight to served.
  const served = await cook(shop.owner, tea, 'served', { expected_status: 'pending' }).ok();
  expect(served.order).toMatchObject({
    status: 'served',
    total: 3,
    items: [{ unit_price: 3, category_id: menu.drinks.id }],
  });
  // The order falls back to preparing, not to pending, although its only line is pending again.
  // That also makes the screen below, which still expects served, out of date.
  expect((await cook(shop.owner, tea, 'pending').ok()).order.status).toBe('preparing');

  const stale = () => cook(shop.owner, tea, 'ready', { expected_status: 'served' });
  expect(await expectRefusal(stale, 409, 'Item status changed; refresh and try again')).toMatchObject({
    reason_code: 'kds.status_rejected',
    outcome: 'not_applied',
    display_code: 'status_conflict',
  });
  const list = 'pending, preparing, ready, served';
  await expectRefusal(() => cook(shop.owner, tea, 'done'), 400, `Valid status required: ${list}`);
  // An expected status of null is refused, not treated as left out.
  await expectRefusal(
    () => cook(shop.owner, tea, 'ready', { expected_status: null }),
    400,
    `Invalid expected status. Use: ${list}`,
  );
  await expectRefusal(() => cook(shop.owner, { id: 99 }, 'ready'), 404, 'Order item not found');
  expect((await cook(await shop.as('cashier'), tea, 'ready')).body.code).toBe('permission_denied');
  await shop.set({ kds_enabled: 'false' });
  await expectRefusal(() => cook(shop.owner, tea, 'ready'), 403, 'KDS is disabled for this business');
});

it.each([
  ['voided', 'This item has been voided and can no longer be updated', 'item_voided'],
  ['void_adjustment', 'This bill adjustment cannot be updated from KDS', 'item_immutable'],
  ['refunded', 'This terminal item cannot be updated from KDS', 'item_terminal'],
])('leaves a %s line locked', async (status, error, displayCode) => {
  const [tea] = (await placeOrder(shop.owner, [line(menu.tea)])).items;
  // Written by SQL because the status route does not accept these values.
  sql('UPDATE order_items SET status = ?').run(status);
  expect((await expectRefusal(() => cook(shop.owner, tea, 'ready'), 400, error)).display_code).toBe(displayCode);
});

it('refuses a line of an unreleased order without a diagnosis, and one whose order is gone', async () => {
  const [tea] = (await placeOrder(shop.owner, [line(menu.tea)], LATER_TODAY)).items;
  const error = 'Scheduled order has not been released to the kitchen yet';
  expect(await expectRefusal(() => cook(shop.owner, tea, 'ready'), 409, error)).toEqual({ error });
  // Foreign keys are switched off for a moment so that the line can point to an order that does
  // not exist.
  getDatabase().exec('PRAGMA foreign_keys = OFF; UPDATE order_items SET order_id = 99; PRAGMA foreign_keys = ON');
  await expectRefusal(() => cook(shop.owner, tea, 'ready'), 404, 'Order item is not attached to an order');
});

it('gives a chef no prices, and only the lines of their categories', async () => {
  const chef = await shop.as('chef');
  const [coffee, sandwich] = (await mixedOrder({ type: 'dine_in', table_id: await addTable(shop.owner, 'T1') })).items;
  const answer = await cook(chef, coffee, 'ready').ok();
  // The joined keys pin the exact set and order of fields, so adding one to the chef's view fails
  // here.
  expect(Object.keys(answer.order).join(' ')).toBe(
    'id order_number type guest_count special_instructions status created_at updated_at items table',
  );
  expect(answer.order.table).toEqual({ name: 'T1' });
  expect(answer.order.items[0].addons).toEqual([{ id: menu.shot.id, name: 'Extra shot', quantity: 1 }]);
  // Searches the whole answer, so a price nested in an item or add-on is caught too.
  expect(JSON.stringify(answer)).not.toMatch(/price|total|category/);

  // Sets the category on every user, the owner included, yet the owner still gets both lines
  // below: the limit binds the chef and not the owner.
  sql('UPDATE users SET category_ids = ?').run(JSON.stringify([menu.food.id]));
  expect(names(await cook(chef, sandwich, 'ready').ok())).toEqual(['Sandwich']);
  expect((await expectRefusal(() => cook(chef, coffee, 'served'), 403, NOT_YOURS)).display_code).toBe(
    'category_scope_denied',
  );
  expect(names(await cook(shop.owner, coffee, 'served').ok())).toEqual(['Coffee', 'Sandwich']);
});

it('routes lines by station, and a table of another station hides them all', async () => {
  const chef = await shop.as('chef');
  addStation('bar', [menu.drinks.id]);
  addStation('terrace', null);
  assignStations(chef.id, ['bar']);
  const [coffee, sandwich] = (await mixedOrder()).items;
  // The coffee at this table is a drink, which the bar handles, but the table's own station comes
  // first and the bar loses it.
  const table_id = await addTable(shop.owner, 'T1', { kitchen_station_id: 'terrace' });
  const [outside] = (await mixedOrder({ type: 'dine_in', table_id })).items;

  expect(names(await cook(chef, coffee, 'ready').ok())).toEqual(['Coffee']);
  for (const item of [sandwich, outside]) {
    expect((await expectRefusal(() => cook(chef, item, 'ready'), 403, NOT_YOURS)).display_code).toBe(
      'station_scope_denied',
    );
  }
  // The terrace has no category list, so it gets both lines of either order, whether or not the
  // order sits at its table.
  assignStations(chef.id, ['terrace']);
  for (const item of [sandwich, outside])
    expect(names(await cook(chef, item, 'ready').ok())).toEqual(['Coffee', 'Sandwich']);

  // A category list that does not parse refuses the move; it does not count as no limit.
  sql("UPDATE kitchen_stations SET category_ids = '{'").run();
  const unreadable = await expectRefusal(() => cook(chef, coffee, 'ready'), 403, 'Could not load station permissions');
  expect(unreadable.reason_code).toBe('kds.permissions_unavailable');
  // The lists are still unreadable, so the different message shows that inactive stations are
  // dropped before their lists matter.
  sql('UPDATE kitchen_stations SET is_active = 0').run();
  await expectRefusal(() => cook(chef, coffee, 'ready'), 403, 'No active kitchen station is assigned to this user');
});

it('shows a voided line for a quarter of an hour', async () => {
  const [coffee, sandwich] = (await mixedOrder()).items;
  await cook(shop.owner, coffee, 'preparing').ok();
  await shop.owner.patch(linePath(coffee, 'cancel'), { override_pin: APPROVAL_PINS.owner }).ok();
  // Ten minutes after the voiding the coffee is still listed; after twenty it is gone. Moving the
  // sandwich to ready a second time is accepted and serves to fetch the order again.
  clock.advance({ minutes: 10 });
  expect(names(await cook(shop.owner, sandwich, 'ready').ok())).toEqual(['Coffee', 'Sandwich']);
  clock.advance({ minutes: 10 });
  expect(names(await cook(shop.owner, sandwich, 'ready').ok())).toEqual(['Sandwich']);
});

it('completes a paid order and frees its table when its last line is served', async () => {
  const table_id = await addTable(shop.owner, 'T1');
  const order = await mixedOrder({ type: 'dine_in', table_id });
  await billOrder(shop.owner, order);
  // Marks the bill paid by SQL, so no payment request can complete the order and only the serving
  // is left to do it.
  sql("UPDATE bills SET payment_status = 'paid', paid_amount = total, balance = 0").run();
  expect((await cook(shop.owner, order.items[0], 'served').ok()).order.status).toBe('preparing');

  const changes: unknown[] = [];
  on('orderChanged', ({ change }) => changes.push(change));
  expect((await cook(shop.owner, order.items[1], 'served').ok()).order.status).toBe('completed');
  // One request raises both events, served first. The listener was added after the coffee was
  // served, so that move is not in the list.
  expect(changes).toEqual(['order.served', 'order.completed']);
  expect(statusOf(table_id)).toBe('available');
});
