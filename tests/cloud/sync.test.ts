/*
 * Runs the cloud link against the loopback admin service and checks both ends: rows and settings
 * in the shop's database, and the calls and frames the service received. Outgoing data waits in
 * outbox tables until a flush or background run delivers it, while commands and reports travel
 * over the relay socket. Time is controlled in two ways: the shop clock decides when a retry is
 * due and which hour a sale belongs to, and held timers drive reconnects and missed pongs. Tests
 * therefore wait for background work or a condition before they assert.
 */
import { expect, it, vi } from 'vitest';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { waitForBackgroundWork } from '../../src/links/cloud/background.ts';
import { eventOutbox, sendOrderStatus } from '../../src/links/cloud/order-events.ts';
import { markError } from '../../src/links/cloud/settings.ts';
import { link } from '../../src/links/cloud/state.ts';
import { queueSupportTicket } from '../../src/links/cloud/ticket-push.ts';
import type { Json } from '../support/client.ts';
import { clock, holdTimers, until } from '../support/clock.ts';
import { addCustomer } from '../support/customers.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { openShift } from '../support/shift.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';
import { storeBill } from '../support/stored-rows.ts';
import { API_KEY, startAdminService } from './admin-service.ts';

/**
 * Filled by prepare, so it can be read inside tests but not while the file loads. The sums below
 * rest on its prices: tea 3, coffee 4, cake 5 and sandwich 10.
 */
let menu: Menu;
const shop = useShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
    await openShift(owner);
  },
});
const EVENTS = 'POST /api/pos/events';
const SYNC = { cloud_sync_enabled: '1', cloud_orders_enabled: '1' };

it('sends an order without its customer, and a failed batch again under the same ids once it is due', async () => {
  const admin = await startAdminService({ [EVENTS]: () => [500, {}] });
  await admin.switchOn(SYNC);
  const customer = await addCustomer(shop.owner);
  // One marker word goes into every free-text field, so a single search of the sent JSON at the
  // end finds a leak from any of them.
  const notes = { customer_id: customer.id, special_instructions: 'PRIVATE', delivery_address: 'PRIVATE' };
  const order = await placeOrder(shop.owner, [line(menu.tea, 1, { special_instructions: 'PRIVATE' })], {
    type: 'delivery',
    ...notes,
  });
  await waitForBackgroundWork();
  // The first failure sets the retry two seconds ahead, from 12:00:00 to 12:00:02.
  expect(sql('SELECT status, attempt_count, last_error, next_attempt_at FROM cloud_sync_outbox').all()).toEqual([
    {
      status: 'failed',
      attempt_count: 1,
      last_error: 'event push failed (500)',
      next_attempt_at: '2026-03-10 12:00:02',
    },
  ]);

  // Without a handler the service answers 200, so the flush that follows would succeed if it sent
  // anything. The call count staying at one shows that a row not yet due is left alone.
  delete admin.handlers[EVENTS];
  await eventOutbox.flush();
  expect(admin.callsTo(EVENTS)).toHaveLength(1);
  clock.advance({ seconds: 2 });
  await eventOutbox.flush();
  // Comparing the complete events covers their ids as well, which let a receiver recognise the
  // repeat.
  const [first, second] = admin.callsTo(EVENTS).map(({ body }) => body.events);
  expect(second).toEqual(first);
  expect(first).toMatchObject([
    { type: 'order.created', entity_id: String(order.id), payload: { items: [{ product_name: 'Tea', addons: [] }] } },
  ]);
  expect(sqlValue('SELECT status FROM cloud_sync_outbox').all()).toEqual(['delivered']);

  // Ten percent off a tea at 3 leaves the 2.7 expected below.
  const discount = { discount_type: 'percentage', discount_value: 10, discount_reason: 'PRIVATE' };
  await shop.owner.patch(`/api/orders/${order.id}/discount`, discount).ok();
  await payBill(shop.owner, await billOrder(shop.owner, order));
  const { result } = await admin.command('orders.get', { order_id: order.id });
  expect(result.order.bill).toMatchObject({ payment_status: 'paid', total: 2.7 });
  expect(JSON.stringify([first, result])).not.toMatch(/PRIVATE|customer_id|payment_details/);
});

it('holds events until there is a key, and then sends them fifty at a time, oldest first', async () => {
  const admin = await startAdminService();
  // An empty key overrides the default of switchOn, so the sixty events can be queued but not
  // sent.
  await admin.switchOn({ ...SYNC, cloud_api_key: '' });
  for (let index = 0; index < 60; index++) sendOrderStatus(String(index), 'ready');
  await waitForBackgroundWork();
  // Puts the oldest row in the state of a delivery that was cut off midway. It must still go out,
  // and in first place: the batches hold '0' to '49' and '50' to '59'.
  sql("UPDATE cloud_sync_outbox SET status = 'sending' WHERE entity_id = '0'").run();
  await admin.switchOn({ cloud_api_key: API_KEY });
  await eventOutbox.flush();
  expect(admin.callsTo(EVENTS).map(({ body: { events } }) => [events.length, events[0].entity_id])).toEqual([
    [50, '0'],
    [10, '50'],
  ]);
});

it('stops a run of tickets at the first failure', async () => {
  const admin = await startAdminService({
    'POST /api/pos/support-ticket': ({ subject }) => (subject === 'b' ? [500, {}] : [200, { support_code: 'S-1' }]),
  });
  // Each letter becomes one ticket, queued before the link is on so that all three wait for the
  // same run. The handler fails just 'b', so 'a' is delivered and 'c' is never tried. The attempt
  // count rises on failure, not on delivery, which is why 'a' stays at 0.
  for (const id of 'abc') await queueSupportTicket({ client_ticket_id: id, subject: id, message: 'Help', contact: {} });
  await waitForBackgroundWork();
  await admin.switchOn(SYNC);
  expect(sql('SELECT status, support_code, attempt_count FROM support_ticket_outbox ORDER BY rowid').all()).toEqual([
    { status: 'delivered', support_code: 'S-1', attempt_count: 0 },
    { status: 'failed', support_code: null, attempt_count: 1 },
    { status: 'pending', support_code: null, attempt_count: 0 },
  ]);
});

it('stands still during maintenance, and makes its writes afterwards', async () => {
  const admin = await startAdminService();
  await admin.switchOn({ cloud_command_polling_enabled: '1' });
  await until(() => link.relayMode === 'websocket');
  await withDatabaseMaintenanceLock(() => {
    // The error takes effect in memory at once and drops the relay, but the stored flag keeps its
    // old value until the lock is released.
    markError('late');
    expect([link.relayMode, getSettingValue('cloud_connected')]).toEqual(['disconnected', 'true']);
    // Closing the relay before the lock ends makes the next handshake fail, so a quick reconnect
    // cannot set the stored flag back to true.
    admin.relay.open = false;
  });
  await waitForBackgroundWork();
  expect(getSettingValue('cloud_connected')).toBe('false');
  await until(() => admin.relay.handshakes === 2);
});

it('restarts only for a flag that really changes, and drops a relay that misses its pong', async () => {
  // Timers must be held before the link starts, so that those it creates are under the test's
  // control.
  holdTimers();
  const admin = await startAdminService();
  await admin.switchOn(SYNC);
  const acknowledge = (features: object) =>
    admin.relay.sockets.at(-1)?.send(JSON.stringify({ type: 'heartbeat_ack', features }));
  await until(() => admin.relay.frames[0]);
  // Neither the booleans nor the text 'true' count as a change here, so the link keeps its first
  // connection.
  acknowledge({ cloud_sync_enabled: true, cloud_reports_enabled: 'true', cloud_command_polling_enabled: true });
  // Frames on one socket arrive in order, so a reply to this command means the acknowledgement
  // before it has been received too. Without it the handshake count could be read too early.
  await admin.command('health.get');
  expect(admin.relay.handshakes).toBe(1);
  // This flag was '1', so it is a real change: it is stored as '0' and the link reconnects on a
  // second socket.
  acknowledge({ cloud_orders_enabled: false });
  await until(() => admin.relay.sockets.length === 2 && link.relayMode === 'websocket');
  expect(getSettingValue('cloud_orders_enabled')).toBe('0');

  // The service never answers pings, so after 50 seconds the link gives up the socket. A further
  // 2.4 seconds covers the longest first wait before it reconnects.
  vi.advanceTimersByTime(50_000);
  await until(() => link.relayMode === 'disconnected');
  vi.advanceTimersByTime(2400);
  await until(() => link.relayMode === 'websocket');
});

it('falls back to HTTP at the fifth failure, and returns to the relay when it opens', async () => {
  holdTimers();
  // The slash in the id checks that it is escaped in the result path. The type is a name that
  // plain objects inherit, so a careless lookup would find a function instead of reporting an
  // unsupported command.
  const admin = await startAdminService({
    'GET /api/pos/commands': () => [200, { commands: [{ id: 'a/b', type: 'constructor' }] }],
  });
  admin.relay.open = false;
  // Deleting the stored error after seeing it makes the next wait respond to a new failure, not
  // the old one.
  const failure = async () => {
    await until(() => getSettingValue('cloud_last_error'));
    sql("DELETE FROM settings WHERE key = 'cloud_last_error'").run();
  };
  await admin.switchOn({ ...SYNC, cloud_command_polling_enabled: '1' });
  // The longest wait doubles after each failure. The first handshake plus one after each of these
  // four waits makes five, and until then no HTTP call may be made.
  for (const longestWait of [2400, 4800, 9600, 19_200]) {
    await failure();
    expect([link.relayMode, admin.calls.length]).toEqual(['disconnected', 0]);
    vi.advanceTimersByTime(longestWait);
  }
  // The three calls are one heartbeat, one fetch of commands and one result.
  const [result] = await until(() =>
    admin.calls.length === 3 ? admin.callsTo('POST /api/pos/commands/a%2Fb/result') : null,
  );
  expect([link.relayMode, admin.relay.handshakes]).toEqual(['http_fallback', 5]);
  expect(result?.body).toMatchObject({
    correlation_id: 'a/b',
    ok: false,
    error: 'Unsupported command type: constructor',
  });
  expect(admin.callsTo('POST /api/pos/heartbeat')).toHaveLength(1);

  await waitForBackgroundWork();
  admin.relay.open = true;
  // The relay is still retried during the fallback, with the wait doubled once more from 19,200 to
  // 38,400.
  vi.advanceTimersByTime(38_400);
  await until(() => link.relayMode === 'websocket');
  await waitForBackgroundWork();
  // Counted after the background work has settled. Twenty more seconds without a new call show
  // that HTTP polling has stopped.
  const calls = admin.calls.length;
  vi.advanceTimersByTime(20_000);
  await waitForBackgroundWork();
  expect(admin.calls).toHaveLength(calls);
});

it('adds up on the dashboard the methods that differ only in letter case', async () => {
  const payments = [
    { method: 'Voucher', amount: 5 },
    { method: 'voucher', amount: 2 },
  ];
  // One bill holds both spellings, and 5 and 2 must meet as 7 under the lower-case name.
  storeBill(payments, { paid_amount: 7, paid_at: now() });
  const admin = await startAdminService();
  await admin.switchOn(SYNC);
  expect((await admin.command('report.dashboard')).result.payment_breakdown).toEqual({ voucher: 7 });
});

it('reports a split bill, a cancelled line and a refund', async () => {
  const { owner } = shop;
  await shop.set({ split_checks_enabled: true });
  // 12:00. Three teas (9) and a sandwich (10), as 13 in cash and 6 by card. A cake was cancelled.
  const order = await placeOrder(owner, [line(menu.tea, 3), line(menu.sandwich), line(menu.cake)], { type: 'dine_in' });
  const [teas, sandwich, cake] = order.items;
  await owner.patch(`/api/orders/${order.id}/items/${cake.id}/cancel`, { reason: 'Changed mind' }).ok();
  const share = (item: Json, quantity: number) => ({ order_item_id: item.id, quantity });
  // The first check is one tea and the sandwich, 3 + 10 = 13. The second is the other two teas, 6.
  const checks = [{ items: [share(teas, 1), share(sandwich, 1)] }, { items: [share(teas, 2)] }];
  const { bills } = await owner.post(`/api/bills/${(await billOrder(owner, order)).id}/split-check`, { checks }).ok();
  await payBill(owner, bills[0]);
  await payBill(owner, bills[1], [{ method: 'card', amount: 6 }]);
  // 13:00. A coffee (4) and a cake (5) in cash, the coffee refunded; a tea is still open.
  clock.advance({ hours: 1 });
  const sale = await sell(owner, [line(menu.coffee), line(menu.cake)]);
  const approval = { method: 'cash', approver_id: owner.id, override_pin: APPROVAL_PINS.owner };
  await owner.post('/api/refunds', { bill_id: sale.bill.id, order_item_id: sale.order.items[0].id, ...approval }).ok();
  // Left unpaid on purpose: it must not appear in any sales figure, yet it has to show up among
  // the live orders.
  const open = await placeOrder(owner, [line(menu.tea)]);

  const admin = await startAdminService();
  await admin.switchOn(SYNC);
  const result = async (type: string, payload?: object) => (await admin.command(type, payload)).result;
  const day = { from: '2026-03-10', to: '2026-03-10', date: '2026-03-10' };
  // Today's sales are 13 + 6 + 9 less the refund of 4, which gives 24 over three bills.
  expect(await until(() => admin.relay.frames[0])).toMatchObject({
    type: 'heartbeat',
    today_sales: 24,
    today_bills: 3,
  });
  // Gross sales stay at 28 because the refund lowers just the paid amount. The item list likewise
  // keeps the refunded coffee, while the cancelled cake is left out, so the one cake counted is
  // from the second sale.
  expect(await result('report.sales', day)).toMatchObject({
    totals: { bill_count: 3, gross_sales: 28, paid_amount: 24 },
    data: [{ period: '2026-03-10', total: 24, bill_count: 3 }],
    top_items: [
      { product_name: 'Sandwich', quantity: 1, total: 10 },
      { product_name: 'Tea', quantity: 3, total: 9 },
      { product_name: 'Cake', quantity: 1, total: 5 },
      { product_name: 'Coffee', quantity: 1, total: 4 },
    ],
  });
  // The average is 24 / 3 = 8. Cash is 13 + 9 - 4 = 18, so the refund comes off the method it was
  // paid out in.
  expect(await result('report.dashboard')).toMatchObject({
    total_sales: 24,
    avg_order_value: 8,
    payment_breakdown: { cash: 18, card: 6 },
  });
  // Hours without sales are filled with zeros, so the index equals the hour. At 13:00 the sale of
  // 9 less the refund of 4 leaves 5.
  const { hours } = await result('report.hourly', day);
  expect([hours.length, hours[0], hours[12], hours[13]]).toEqual([
    24,
    { hour: '00:00', sales: 0, bills: 0 },
    { hour: '12:00', sales: 19, bills: 2 },
    { hour: '13:00', sales: 5, bills: 1 },
  ]);
  // Two bills were paid in cash, and the refund counts as the third entry. The shares are 18 / 24
  // and 6 / 24.
  expect(await result('report.payments', day)).toEqual({
    total: 24,
    breakdown: [
      { method: 'cash', amount: 18, count: 3, percent: 75 },
      { method: 'card', amount: 6, count: 1, percent: 25 },
    ],
  });
  // A payload may be wrapped in an envelope with its own correlation id, which comes back in the
  // reply. The limit '0' is raised to 1, so one item is returned.
  expect(
    await admin.command('report.items', { version: 1, correlation_id: 'mine', payload: { limit: '0' } }),
  ).toMatchObject({
    correlation_id: 'mine',
    result: { items: [{ name: 'Sandwich', qty_sold: 1, revenue: 10 }] },
  });
  // A day without payments gives a zero total and an empty list, with no shares to divide.
  expect(await result('report.payments', { from: '2026-03-09', to: '2026-03-09' })).toEqual({
    total: 0,
    breakdown: [],
  });
  expect((await result('orders.live')).orders.at(-1)).toMatchObject({
    id: open.id,
    table: null,
    bills: expect.any(Array),
  });
  expect(await result('orders.live', { statuses: ['completed'] })).toEqual({ orders: [] });

  // A successful reply has no error field, so undefined means that the command was accepted.
  const error = async (type: string, payload: object) => (await admin.command(type, payload)).error;
  expect(await error('orders.get', {})).toBe('order_id is required');
  expect(await error('orders.get', { order_id: 999 })).toBe('Order not found');
  // These dates are exactly 370 days apart, 365 to the new year and 5 more, and are still allowed.
  // The next range is one millisecond longer and has its ends swapped, so the limit holds for
  // reversed ranges too.
  expect(await error('report.sales', { from: '2025-01-01', to: '2026-01-06' })).toBeUndefined();
  expect(await error('report.sales', { from: '2026-01-06T00:00:00.001Z', to: '2025-01-01' })).toBe(
    'Report range cannot exceed 370 days',
  );
});
