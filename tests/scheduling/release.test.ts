/*
 * Covers how a scheduled or pay-first order is released: by the sweep, by a payment or by hand.
 * Each test places orders through the API, moves the clock or changes rows directly, triggers a
 * release and then checks the order's state, the stock, the audit log and the tickets asked for. A
 * mock stands in for the printer, so a test can hold a ticket back and see who has to wait for it.
 * Stock figures recur throughout, since a release must draw them once or, when it is blocked, not
 * at all.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { cancelHttpShutdownWork } from '../../src/api/http/request-tracking.ts';
import { announceReplacement, getDatabase } from '../../src/db/connection.ts';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { listOrderItems, requireOrder } from '../../src/shop/orders/records.ts';
import { releasedOrderPrinter, releaseScheduledOrder } from '../../src/shop/scheduling/release.ts';
import {
  DUE_ORDERS_SQL,
  finishTickets,
  startScheduledOrderSweep,
  stopScheduledOrderSweep,
  triggerScheduledOrderSweep,
} from '../../src/shop/scheduling/release-sweep.ts';
import { clock } from '../support/clock.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';

let menu: Menu;
const shop = useShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
  },
});

const printTicket = vi.fn(async (_orderId: number) => true);

// The timed sweep is stopped so that it cannot release orders behind a test's back, and calls
// counted by the previous test are dropped. The printer callback passes on the order id alone, so
// calls can be compared with lists such as [[id]].
beforeEach(() => {
  stopScheduledOrderSweep();
  printTicket.mockClear();
  releasedOrderPrinter.provide((orderId) => printTicket(orderId));
});

/** The next ticket waits until the returned function lets it fail. */
function switchPrinterOff(): () => void {
  // A Promise runs its executor at once, so `giveUp` already holds the resolving function when it
  // is returned. The empty function is just a starting value.
  let giveUp = () => {};
  const printed = new Promise<boolean>((resolve) => {
    giveUp = () => resolve(false);
  });
  // Holds back a single ticket; later ones succeed at once. Calling the helper twice holds back
  // two.
  printTicket.mockReturnValueOnce(printed);
  return giveUp;
}

/** Two cakes, and three coffees with two oat milks each, for an hour from now. */
async function schedule(changes: Record<string, unknown> = {}): Promise<number> {
  const items = [line(menu.cake, 2), line(menu.coffee, 3, { addons: [{ id: menu.oatMilk.id, quantity: 2 }] })];
  return (await placeOrder(shop.owner, items, { scheduled_for: '2026-03-10T09:00', ...changes })).id;
}

const release = (id: number) => shop.owner.post(`/api/orders/${id}/release`);
const reschedule = (id: number, scheduled_for: unknown) =>
  shop.owner.patch(`/api/orders/${id}/schedule`, { scheduled_for });

/**
 * One release of the standard order takes 2 cakes and 3 × 2 = 6 oat milks, so 20 and 50 become 18
 * and 44. A second draw would show as 16 and 38.
 */
const UNTOUCHED = { cake: 20, oatMilk: 50 };
const DRAWN_ONCE = { cake: 18, oatMilk: 44 };
const stock = () => ({
  cake: sqlValue('SELECT stock_quantity FROM products WHERE id = ?').get(menu.cake.id),
  oatMilk: sqlValue('SELECT stock_quantity FROM addons WHERE id = ?').get(menu.oatMilk.id),
});

/**
 * Returns the details of every entry with this action, whichever order it belongs to.
 */
function audited(action: string): unknown[] {
  const entries = sqlValue<string>('SELECT details_json FROM order_audit_log WHERE action = ?').all(action);
  return entries.map((details) => JSON.parse(details));
}

/**
 * Without an amount the tests count on the bill being settled in full; with one, it can be a part
 * payment.
 */
async function pay(id: number, amount?: number): Promise<void> {
  await payBill(shop.owner, await billOrder(shop.owner, { id }), [{ method: 'card', amount }]);
}

describe('the sweep', () => {
  it('releases an order at its time, and takes its stock once whoever else tries', async () => {
    const id = await schedule();
    expect((await triggerScheduledOrderSweep()).checkedCount).toBe(0);
    expect(stock()).toEqual(UNTOUCHED);

    clock.advance({ hours: 1 });
    let paymentOutcome: string | undefined;
    // Tries to release the same order from inside its own printing. By then the release must
    // already be recorded, otherwise the payment would draw the stock again.
    printTicket.mockImplementationOnce(async () => {
      paymentOutcome = (await releaseScheduledOrder(id, { trigger: 'payment' })).outcome;
      return true;
    });
    const triggers = ['sweep', 'sweep', 'resume'] as const;
    // The two sweeps started together share one run and get the very same result object. The
    // resume trigger gets a result of its own and finds nothing left to do.
    const [first, shared, resumed] = await Promise.all(triggers.map((trigger) => triggerScheduledOrderSweep(trigger)));
    expect(first?.releasedIds).toEqual([id]);
    expect(shared).toBe(first);
    expect(resumed?.checkedCount).toBe(0);
    expect(paymentOutcome).toBe('already_released');
    expect(await release(id).ok()).toMatchObject({ already_released: true, kot_auto_printed: false });

    expect(stock()).toEqual(DRAWN_ONCE);
    expect(printTicket.mock.calls).toEqual([[id]]);
    expect(listOrderItems(id)[0]).toMatchObject({ inventory_deducted_quantity: 2, ingredient_cost: 4 });
    // 09:00 in New York is 13:00 UTC on this date. The clock was moved to exactly that moment, so
    // the due time and the release time are equal.
    const due = '2026-03-10T13:00:00.000Z';
    expect(requireOrder(id)).toMatchObject({ release_status: 'released', status: 'pending', released_at: due });
    expect(audited('order_released')).toEqual([
      { trigger: 'sweep', initiated_by: 'server_sweep', scheduled_for: due, released_at: due },
    ]);
  });

  it('releases at the start what fell due meanwhile, and the rest at its interval', async () => {
    const [early, late] = [await schedule(), await schedule({ scheduled_for: '2026-03-10T10:00' })];
    let time = Date.parse('2026-03-10T13:30:00Z');
    // The sweep reads the time from the function given here, not from the test clock. At 13:30 UTC
    // the order for 09:00 is overdue, while the one for 10:00, which is 14:00 UTC, is not.
    startScheduledOrderSweep(5, () => time);
    await expect.poll(() => requireOrder(early).release_status).toBe('released');
    expect(requireOrder(late).release_status).toBe('scheduled');
    time = Date.parse('2026-03-10T14:00:00Z');
    await expect.poll(() => requireOrder(late).release_status).toBe('released');
    stopScheduledOrderSweep();
    // The triggers tell the two apart: the first order went out with the run at the start, the
    // second with a later run of the timer.
    expect(audited('order_released')).toMatchObject([{ trigger: 'startup' }, { trigger: 'sweep' }]);
  });

  it('releases all that are due at once, and keeps nobody waiting for a printer that is off', async () => {
    const ids = [await schedule(), await schedule(), await schedule()];
    const giveUp = switchPrinterOff();
    clock.advance({ hours: 1 });
    // The result arrives although the first ticket is still held back, so releasing does not wait
    // for printing.
    expect((await triggerScheduledOrderSweep()).releasedIds).toEqual(ids);
    // The maintenance lock must be obtainable while a ticket hangs; a printer that is off would
    // otherwise hold up a backup.
    expect(await withDatabaseMaintenanceLock(() => 'backed up')).toBe('backed up');
    // Tickets of a sweep go out one after another, so the second is not asked for until the first
    // has ended.
    expect(printTicket.mock.calls).toEqual([[ids[0]]]);
    giveUp();
    // The failed ticket is not tried again and does not stop the others: each order is asked for
    // once, in the order of release.
    await expect.poll(() => printTicket.mock.calls).toEqual(ids.map((id) => [id]));
  });

  it('prints nothing for an order that a restore has replaced meanwhile', async () => {
    const ids = [await schedule(), await schedule()];
    const giveUp = switchPrinterOff();
    clock.advance({ hours: 1 });
    expect((await triggerScheduledOrderSweep()).releasedIds).toEqual(ids);
    // The first ticket must be under way before the database is announced as replaced, so that
    // just the second is left to be dropped. Its id may belong to another order, or to none, in
    // the restored data.
    await expect.poll(() => printTicket.mock.calls).toHaveLength(1);
    announceReplacement();
    giveUp();
    // Waits for the ticket queue to end. Without this, the count of 1 could be read before the
    // second ticket had its turn.
    await finishTickets();
    expect(printTicket.mock.calls).toHaveLength(1);
  });

  it('blocks an order that fails unexpectedly and goes on, but rests during maintenance', async () => {
    const [broken, sound] = [await schedule(), await schedule()];
    // Makes each update of the broken order's lines fail inside SQLite. The id is written into the
    // text because a trigger cannot contain bound parameters. As a temporary trigger it belongs to
    // this connection alone.
    getDatabase().exec(`CREATE TEMP TRIGGER fault BEFORE UPDATE ON order_items WHEN OLD.order_id = ${broken}
      BEGIN SELECT RAISE(ABORT, 'disk trouble'); END`);
    clock.advance({ hours: 1 });
    // During maintenance the sweep does not even look at orders that are due. They stay waiting,
    // and the next sweep checks both.
    expect((await withDatabaseMaintenanceLock(() => triggerScheduledOrderSweep())).checkedCount).toBe(0);

    expect(await triggerScheduledOrderSweep()).toEqual({
      checkedCount: 2,
      releasedIds: [sound],
      blockedIds: [broken],
      skippedIds: [],
    });
    expect(requireOrder(broken).release_blocked_reason).toMatch(/^Automatic release failed/);
    // Only the sound order has drawn stock. Had the broken one kept its cakes, 16 would be left
    // instead of 18.
    expect(stock()).toEqual(DRAWN_ONCE);
  });

  it('reads only the waiting orders', () => {
    // EXPLAIN QUERY PLAN describes the query without running it, so the bound value does not
    // matter. SQLite writes SCAN where it walks through a whole table or index and SEARCH where it
    // looks rows up.
    const plan = JSON.stringify(getDatabase().prepare(`EXPLAIN QUERY PLAN ${DUE_ORDERS_SQL}`).all(''));
    expect(plan).toContain('idx_orders_release_due');
    expect(plan).not.toContain('SCAN');
  });
});

describe('a release that the catalog no longer allows', () => {
  // Each row pairs a change to the database with the reason staff should read. The limits on
  // selections count quantities: one coffee carries 2 oat milks, which is over a maximum of 1 and
  // under a minimum of 3.
  it.each([
    [
      "UPDATE products SET deleted_at = '2026-03-10' WHERE name = 'Coffee'",
      'Product "Coffee" is no longer available in the catalog.',
    ],
    [
      "UPDATE categories SET is_active = 0 WHERE name = 'Drinks'",
      'Category "Drinks" for "Coffee" is currently inactive.',
    ],
    ['UPDATE addon_groups SET is_active = 0', 'Add-on "Oat milk" on "Coffee" is currently inactive.'],
    ['UPDATE order_item_addons SET addon_id = NULL', 'Add-on "Oat milk" on "Coffee" is missing a catalog reference.'],
    ['DELETE FROM addon_group_product', 'Add-on "Oat milk" is no longer linked to "Coffee".'],
    [
      'UPDATE addon_groups SET allow_multiple_quantities = 0',
      'Add-on group "Extras" on "Coffee" no longer allows multiple quantities.',
    ],
    ['UPDATE addon_groups SET max_selection = 1', 'Add-on group "Extras" on "Coffee" exceeds maximum allowed (1).'],
    [
      'UPDATE addon_groups SET min_selection = 3',
      'Required add-on group "Extras" on "Coffee" needs at least 3 selection(s).',
    ],
    [
      "UPDATE product_variants SET product_id = (SELECT id FROM products WHERE name = 'Coffee')",
      'A variant must be selected for Coffee',
    ],
    ["UPDATE order_items SET status = 'refunded'", 'Order has no active items to release to the kitchen.'],
  ])('blocks the order after %s', async (change, error) => {
    // The order must be placed first, while the catalog still allows it; the change then comes
    // between placing and releasing.
    const id = await schedule();
    sql(change).run();
    expect(await release(id)).toMatchObject({
      status: 409,
      body: { error, code: 'RELEASE_BLOCKED', order: { release_status: 'blocked', release_blocked_reason: error } },
    });
    // The cakes are the first line and mostly pass the checks, yet they must not stay deducted
    // when the coffee is refused.
    expect(stock()).toEqual(UNTOUCHED);
  });

  it('gives back what earlier lines took, and then waits for staff', async () => {
    // Tea comes last on purpose: cakes and oat milk are handled before the line that blocks the
    // order.
    const items = [
      line(menu.cake, 2),
      line(menu.coffee, 3, { addons: [{ id: menu.oatMilk.id, quantity: 2 }] }),
      line(menu.tea),
    ];
    const id = await schedule({ items });
    const offerTea = (on: number) => sql('UPDATE products SET is_active = ? WHERE id = ?').run(on, menu.tea.id);
    offerTea(0);
    clock.advance({ hours: 1 });
    expect((await triggerScheduledOrderSweep()).blockedIds).toEqual([id]);
    expect(stock()).toEqual(UNTOUCHED);
    const reason = 'Product "Tea" is currently inactive.';
    expect(audited('release_blocked')).toMatchObject([{ reason }]);

    offerTea(1);
    // A new time does not unblock the order; the reason stays on it.
    const { order } = await reschedule(id, '2026-03-10T09:30').ok();
    expect(order).toMatchObject({ scheduled_for: '2026-03-10T13:30:00.000Z', release_blocked_reason: reason });
    clock.advance({ hours: 1 });
    // The new time, 09:30, has passed by now, but the sweep leaves blocked orders alone. Only the
    // request by staff below releases this one and clears the reason.
    expect((await triggerScheduledOrderSweep()).checkedCount).toBe(0);

    expect(await release(id).ok()).toMatchObject({
      order: { release_status: 'released', release_blocked_reason: null },
      already_released: false,
      kot_auto_printed: true,
    });
    expect(stock()).toEqual(DRAWN_ONCE);
  });
});

describe('payment', () => {
  it('leaves a paid order to its time, and the sweep then tells whether it is still settled', async () => {
    const payFirst = { dispatch_policy: 'on_payment' };
    const [settled, short] = [await schedule(payFirst), await schedule(payFirst)];
    await pay(settled);
    await pay(short);
    expect(stock()).toEqual(UNTOUCHED);

    // Raises the total by one cent above what was paid. The sweep must compare again when the
    // order falls due instead of relying on the earlier payment, and so skips it.
    sql('UPDATE orders SET total = total + 0.01 WHERE id = ?').run(short);
    clock.advance({ hours: 1 });
    expect(await triggerScheduledOrderSweep()).toMatchObject({ releasedIds: [settled], skippedIds: [short] });
  });

  it('is answered while the printer is off, and so is a release at a shutdown', async () => {
    const giveUps = [switchPrinterOff(), switchPrinterOff()];
    // Without a time the order waits for its payment alone, which must return even though its
    // ticket is held back.
    const paid = await schedule({ dispatch_policy: 'on_payment', scheduled_for: undefined });
    await pay(paid);
    expect(requireOrder(paid).release_status).toBe('released');

    // Deliberately not awaited: this request answers only once its ticket is printed, given up or
    // cut short by the shutdown. The poll below makes sure that the ticket has been asked for
    // before the shutdown starts.
    const released = release(await schedule()).ok();
    await expect.poll(() => printTicket.mock.calls).toHaveLength(2);
    cancelHttpShutdownWork();
    expect((await released).kot_auto_printed).toBe(false);
    // Settles both held tickets so that no promise is left pending after the test.
    for (const giveUp of giveUps) giveUp();
  });

  it('counts until all of it has been refunded', async () => {
    const payFirst = { dispatch_policy: 'on_payment', scheduled_for: '2026-03-10T09:00' };
    const [oneDishSoldOut, calledOff] = [await schedule(payFirst), await schedule(payFirst)];
    const refund = (order_id: number, amount?: number) => {
      const bill_id = sqlValue('SELECT id FROM bills WHERE order_id = ?').get(order_id);
      const approval = { approver_id: shop.owner.id, override_pin: APPROVAL_PINS.owner };
      return shop.owner.post('/api/refunds', { bill_id, amount, method: 'card', ...approval }).ok();
    };
    for (const id of [oneDishSoldOut, calledOff]) await pay(id);
    // A refund of 4 leaves the first order counted as paid, while refunding the whole total makes
    // the second unpaid again, for the sweep as for a request by hand.
    await refund(oneDishSoldOut, 4);
    await refund(calledOff, sqlValue<number>('SELECT total FROM orders WHERE id = ?').get(calledOff));

    clock.advance({ hours: 1 });
    expect(await triggerScheduledOrderSweep()).toMatchObject({
      releasedIds: [oneDishSoldOut],
      skippedIds: [calledOff],
    });
    expect((await release(calledOff)).body.code).toBe('ORDER_NOT_PAID');

    // Serves each line through the kitchen display. The order must still complete after the
    // partial refund.
    for (const id of sqlValue<number>('SELECT id FROM order_items WHERE order_id = ?').all(oneDishSoldOut)) {
      await shop.owner.patch(`/api/kds/items/${id}/status`, { status: 'served' }).ok();
    }
    expect(requireOrder(oneDishSoldOut).status).toBe('completed');
  });

  it('locks the lines of a scheduled order', async () => {
    const id = await schedule();
    const addTea = () => shop.owner.post(`/api/orders/${id}/items`, { items: [line(menu.tea)] });
    await addTea().ok();
    // 5 does not even cover the two cakes at 10, so a part payment is enough to lock the lines.
    // Before it, adding tea was still allowed.
    await pay(id, 5);
    expect(await addTea()).toMatchObject({ status: 409, body: { code: 'SCHEDULED_ORDER_PAID' } });
  });

  // With the display off, a paid order is completed by the release itself; with it on, the order
  // stays pending.
  it.each([
    ['true', 'pending'],
    ['false', 'completed'],
  ])('with the kitchen display at %s leaves a released takeaway %s', async (kds_enabled, status) => {
    upsertSettings({ kds_enabled });
    const id = await schedule();
    await pay(id);
    expect((await release(id).ok()).order.status).toBe(status);
  });
});

it('reschedules only a waiting order, and only to a time to come', async () => {
  const id = await schedule();
  const codeOf = async (time: unknown, orderId = id) => (await reschedule(orderId, time)).body.code;
  expect(await codeOf('')).toBe('INVALID_FORMAT');
  // One minute before the clock's 08:00, so already past.
  expect(await codeOf('2026-03-10T07:59')).toBe('PAST_SCHEDULED_TIME');
  expect(await codeOf('2026-03-11T09:00', 999)).toBe('ORDER_NOT_FOUND');

  await reschedule(id, '2026-03-11T09:00').ok();
  expect(audited('schedule_updated')).toMatchObject([
    {
      previous_scheduled_for: '2026-03-10T13:00:00.000Z',
      scheduled_for: '2026-03-11T13:00:00.000Z',
      timezone: 'America/New_York',
    },
  ]);

  // Released by hand a day ahead of its new time, after which the schedule can no longer be
  // changed.
  await release(id).ok();
  expect(await codeOf('2026-03-11T10:00')).toBe('ALREADY_RELEASED');
  // The order is now both released and completed. The status is checked first, so the answer
  // changes from ALREADY_RELEASED to INVALID_ORDER_STATUS, and a repeated release gets an error
  // instead of `already_released`.
  sql("UPDATE orders SET status = 'completed'").run();
  expect(await codeOf('2026-03-11T10:00')).toBe('INVALID_ORDER_STATUS');
  expect((await release(id)).body.error).toBe('Cannot release a completed order');
});
