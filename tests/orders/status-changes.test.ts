/*
 * Drives order status changes through the API and checks what they touch: lines, stock, tables,
 * bills, the audit trail and events. Each test places real orders from the shared menu, brings
 * them into a state with the cooking and payment helpers, then calls `move`. Much of it concerns
 * which states demand an approver's PIN, who may approve, and how wrong PINs are limited. Where
 * the API would not produce a state, the tests write it by SQL.
 */
import { expect, it, vi } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import * as pins from '../../src/platform/pin-hash.ts';
import { on } from '../../src/shop/events.ts';
import type { Client, Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addTable, statusOf } from '../support/floor.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { rows } from '../support/rows.ts';
import { billOrder, line, payBill, placeOrder } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';
import { denyPermission, stockOf } from '../support/stock.ts';
import { cook, expectRefusal, LATER_TODAY, orderPath, storedBill } from './change-steps.ts';
import { auditOf } from './stored.ts';

/**
 * Assigned by the asynchronous prepare hook below, so it can be read inside tests but not in the
 * it.each tables.
 */
let menu: Menu;
const shop = useShop({ prepare: async ({ owner }) => (menu = await createMenu(owner)) });

const PIN = { override_pin: APPROVAL_PINS.owner };
const move = (order: Json, status: unknown, rest = {}, by: Client = shop.owner) =>
  by.patch(orderPath(order, 'status'), { status, ...rest });

it('moves forward only, leaves the lines alone, and answers a repeat unchanged', async () => {
  const order = await placeOrder(shop.owner, [line(menu.tea)]);
  const changes: unknown[] = [];
  // The listener is added after the order is placed, so it collects status events only. The
  // repeated request must add neither an event nor an audit entry.
  on('orderChanged', ({ change }) => changes.push(change));

  const answer = await move(order, 'ready').ok();
  expect(answer.order).toMatchObject({ ready_at: '2026-03-10 12:00:00', table: null, items: [{ status: 'pending' }] });
  expect(await move(order, 'ready').ok()).toEqual(answer);
  expect(auditOf(order)).toEqual([['status_changed', { from: 'pending', to: 'ready' }]]);
  expect(changes).toEqual(['order.ready']);

  await expectRefusal(
    () => move(order, 'preparing'),
    400,
    "Cannot transition order status from 'ready' to 'preparing'",
  );
  await expectRefusal(() => move(order, ''), 400, 'Status is required');
  await expectRefusal(
    () => move(order, 'pending'),
    400,
    'Invalid status. Use: preparing, ready, served, completed, cancelled',
  );
  await expectRefusal(() => move({ id: 999 }, 'ready'), 404, 'Order not found');
  await expectRefusal(() => move(order, 'cancelled', { reason: {} }), 400, 'reason must be a string');
});

it('returns the stock of unstarted lines only, and needs a PIN once the kitchen has begun', async () => {
  const oat = { addons: [{ id: menu.oatMilk.id }] };
  const order = await placeOrder(shop.owner, [line(menu.cake, 2), line(menu.cake, 3), line(menu.coffee, 2, oat)]);
  // Starting the first line means its 2 cakes count as used. Cancelling returns only the 3
  // unstarted ones, which leaves 18; returning all five would give 20. The coffee was not started,
  // so its oat milk goes back in full.
  await cook(shop.owner, order.items[0], 'preparing').ok();
  await expectRefusal(() => move(order, 'cancelled'), 400, 'Manager PIN required to cancel order in progress');

  const { order: cancelled } = await move(order, 'cancelled', { ...PIN, reason: 'Left' }).ok();
  expect(cancelled).toMatchObject({ status: 'cancelled', cancellation_reason: 'Left', total: 34 });
  expect(cancelled.items.map(({ status }: Json) => status)).toEqual(['cancelled', 'cancelled', 'cancelled']);
  expect([stockOf('products', menu.cake.id), stockOf('addons', menu.oatMilk.id)]).toEqual([18, 50]);
  expect(auditOf(order).at(-1)?.[1]).toMatchObject({ overridden_safeguards: ['order_in_progress'], reason: 'Left' });
});

it('frees a table only when asked to and no other order sits at it', async () => {
  const table_id = await addTable(shop.owner, 'T1');
  const seat = () => placeOrder(shop.owner, [line(menu.tea)], { type: 'dine_in', table_id });
  const [first, second] = [await seat(), await seat()];
  await move(first, 'completed', PIN).ok();
  expect(statusOf(table_id)).toBe('occupied');
  await move(second, 'cancelled', { free_table: false }).ok();
  expect(statusOf(table_id)).toBe('occupied');
  // Only the boolean false keeps the table occupied. The string 'false' does not count as a
  // refusal, so the table is freed.
  const answer = await move(await seat(), 'cancelled', { free_table: 'false' }).ok();
  expect(answer.order.table).toMatchObject({ name: 'T1', status: 'available' });
});

it('completes an unpaid order only with an approver who may take payments, and records what was overridden', async () => {
  const manager = await shop.as('manager');
  // Without this permission the manager's own correct PIN is answered below with 'Invalid manager
  // PIN', the same message as for a wrong one.
  await denyPermission(shop.owner, manager.id, 'payments.take');
  const order = await placeOrder(shop.owner, [line(menu.sandwich)]);
  const bill = await payBill(shop.owner, await billOrder(shop.owner, order), [{ method: 'card', amount: 4 }]);
  await expectRefusal(() => move(order, 'completed'), 400, 'Manager PIN required to complete unpaid order');
  await expectRefusal(
    () => move(order, 'cancelled'),
    400,
    'Manager PIN required to cancel order with collected payment',
  );
  await expectRefusal(
    () => move(order, 'completed', { override_pin: APPROVAL_PINS.manager }),
    403,
    'Invalid manager PIN',
  );
  // Undelivered lines matter only with this setting on; it adds a second safeguard to the unpaid
  // one, and both are then audited.
  await shop.set({ require_kitchen_delivered_before_settlement: 'true' });
  await expectRefusal(
    () => move(order, 'completed'),
    400,
    'Manager PIN required to complete unpaid order with undelivered kitchen items',
  );

  const answer = await move(order, 'completed', PIN).ok();
  expect(answer.order).toMatchObject({ status: 'completed', served_at: null, items: [{ status: 'served' }] });
  expect(storedBill(order)).toMatchObject({ payment_status: 'partial', balance: 6 });
  expect(auditOf(order).at(-1)?.[1]).toEqual({
    from: 'pending',
    to: 'completed',
    actor_user_id: shop.owner.id,
    approved_by: shop.owner.id,
    overridden_safeguards: ['unsettled_payment', 'kitchen_undelivered'],
    bill_ids: [bill.id],
    outstanding_amount: 6,
    outstanding_amounts: [{ bill_id: bill.id, outstanding_amount: 6, collected_amount: 4 }],
    collected_amount: 4,
    undelivered_items: ['Sandwich'],
  });
});

// The order costs 10, and being marked paid is not enough. Payments may be proved by paid_amount
// or by the details, 4 + 6 = 10, but 9 falls short. A bill of 8 paid in full fails because it does
// not cover the order, while 9.95 passes since the round_off of -0.05 explains the gap.
it.each([
  ['paid_amount = 10', 200],
  [`payment_details = '[{"amount":4},{"amount":6}]'`, 200],
  [`paid_amount = 9, payment_details = '[{"amount":9}]'`, 400],
  ['total = 8, paid_amount = 8', 400],
  ['total = 9.95, round_off = -0.05, paid_amount = 9.95', 200],
])('judges a bill marked paid with %s', async (columns, status) => {
  const order = await placeOrder(shop.owner, [line(menu.sandwich)]);
  await billOrder(shop.owner, order);
  sql(`UPDATE bills SET payment_status = 'paid', balance = 0, ${columns}`).run();
  expect((await move(order, 'completed')).status).toBe(status);
});

it('lets an unreleased order only be cancelled, unpaid and without moving stock', async () => {
  const [unpaid, paid] = [
    await placeOrder(shop.owner, [line(menu.cake)], LATER_TODAY),
    await placeOrder(shop.owner, [line(menu.cake)], LATER_TODAY),
  ];
  await payBill(shop.owner, await billOrder(shop.owner, paid));
  expect(await move(unpaid, 'preparing')).toMatchObject({ status: 409, body: { code: 'ORDER_NOT_RELEASED' } });
  // Even a valid PIN does not help here: collected money must be refunded before an unreleased
  // order can be cancelled.
  expect(await move(paid, 'cancelled', PIN)).toMatchObject({
    status: 409,
    body: { code: 'REFUND_REQUIRED_BEFORE_CANCEL' },
  });
  await move(unpaid, 'cancelled').ok();
  expect(rows("SELECT * FROM inventory_movements WHERE reference_type = 'order_item'")).toEqual([]);
});

it('locks one action after five wrong PINs, parallel ones included, for fifteen minutes', async () => {
  const order = await placeOrder(shop.owner, [line(menu.tea)]);
  // Sent at once, the seven guesses must still give exactly five 403 answers and two 429, so
  // parallel requests cannot slip past the count. Which guess gets which answer is not fixed,
  // hence the sort.
  const guesses = await Promise.all(
    Array.from({ length: 7 }, () => move(order, 'cancelled', { override_pin: '0000' })),
  );
  expect(guesses.map(({ status }) => status).sort()).toEqual([403, 403, 403, 403, 403, 429, 429]);
  await expectRefusal(() => move(order, 'cancelled', PIN), 429, 'Too many PIN attempts. Try again in 15 minutes.');
  // Completing has its own count of attempts, so it answers 403 while cancelling the same order is
  // locked.
  await expectRefusal(() => move(order, 'completed', { override_pin: '12a' }), 403, 'Invalid manager PIN');
  clock.advance({ minutes: 16 });
  await move(order, 'cancelled', PIN).ok();
});

// The paths with items/1 rely on the order's only line having id 1, so each case needs a fresh
// database.
it.each([
  ['status', { status: 'completed' }],
  ['discount', { discount_type: 'percentage', discount_value: 5 }],
  ['items/1/discount', { discount_type: 'percentage', discount_value: 5 }],
  ['items/1/cancel', {}],
])('refuses %s when the approver is deactivated while the PIN is compared', async (action, body) => {
  const manager = await shop.as('manager');
  await shop.owner.put('/api/settings/discount', { discount_requires_approval: true }).ok();
  const order = await placeOrder(shop.owner, [line(menu.tea)]);
  await cook(shop.owner, order.items[0], 'ready').ok();
  // The real function is kept before the spy replaces it, so the mock can still do a true
  // comparison. Deactivating the manager inside the mock places the change after the approver was
  // looked up and before the answer.
  const compare = pins.verifyPinAsync;
  const spy = vi.spyOn(pins, 'verifyPinAsync').mockImplementationOnce((hash, pin) => {
    sql('UPDATE users SET is_active = 0 WHERE id = ?').run(manager.id);
    return compare(hash, pin);
  });
  const approval = { override_pin: APPROVAL_PINS.manager, manager_id: manager.id };
  await expectRefusal(
    () => shop.owner.patch(orderPath(order, action), { ...body, ...approval }),
    403,
    'Invalid manager PIN',
  );
  // The PIN itself matched, so the 403 can only come from checking the approver again after the
  // comparison.
  expect(await spy.mock.results[0]?.value).toBe(true);
  spy.mockRestore();
});
