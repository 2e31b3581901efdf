import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { triggerBillPaidAutomation } from '../../src/links/whatsapp/automation/bill-paid.ts';
import { recordMessageRow } from '../../src/links/whatsapp/messages.ts';
import { getStampBalance } from '../../src/shop/customers/stamps/balances.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addCustomer, enableStampCard, giveStamps } from '../support/customers.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';
import { AIDA, BEK, idle, storedMessages, useWhatsApp } from './stand-in.ts';

let menu: Menu;
let aida: Json;
const shop = useShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
    aida = await addCustomer(owner, { phone: AIDA, birthday: '1990-05-03' });
  },
});
const whatsApp = useWhatsApp(shop);

async function buy(items = [line(menu.tea)], changes = {}) {
  const { bill } = await sell(shop.owner, items, { customer_id: aida.id, ...changes });
  await idle();
  return bill;
}
const sweep = () => shop.owner.post('/api/whatsapp/automation/run-sweep').ok();
const rulesSent = () => storedMessages().map((row) => row.created_by_user_id?.slice('rule:'.length));
const heldRows = () => sql('SELECT rule_key, not_before FROM whatsapp_deferred_sends').all();
const broadcast = (fields = {}) =>
  shop.owner.post('/api/whatsapp/automation/broadcast', { template_id: 'winback', ...fields });
const lastBroadcast = async () => (await shop.owner.get('/api/whatsapp/automation').ok()).lastBroadcast;

it('sends one receipt for a paid bill, and follows its delivery', async () => {
  await whatsApp.link();
  await whatsApp.automate({ id: 'after_payment' });
  await buy([line(menu.tea)], { customer_id: undefined });
  const payments = [
    { method: 'card', amount: 6 },
    { method: 'cash', amount: 10 },
  ];
  const bill = await buy([line(menu.tea, 2), line(menu.sandwich)], { payments });
  await shop.owner.post(`/api/bills/${bill.id}/payments`, { payments });
  expect(await triggerBillPaidAutomation(bill.id)).toEqual({ triggered: [], results: {} });

  expect(whatsApp.sent).toHaveLength(1);
  expect(whatsApp.sent[0]?.text.replace(/\u202f/g, ' ').split('\n')).toEqual([
    'Dear Aida,',
    'Your purchase at Corner Café has been completed.',
    `Bill #: ${bill.bill_number} (Mar 10, 2026, 8:00 AM)`,
    '',
    'Items:',
    '2x Tea - $6.00',
    '1x Sandwich - $10.00',
    '',
    'Total: $16.00 (Card, Cash)',
    'Updated balance: 0 ($0.00)',
    'Share feedback:',
    'Reply STOP to opt out.',
  ]);
  const statuses = [storedMessages()[0]?.status];
  for (const receipt of [2, 3, 4] as const) {
    await whatsApp.acknowledge('sent-1', receipt);
    statuses.push(storedMessages()[0]?.status);
  }
  expect(statuses).toEqual(['typing', 'sent', 'delivered', 'read']);
  expect(storedMessages()).toMatchObject([{ kind: 'bill_receipt', bill_id: bill.id, customer_id: aida.id }]);
});

it('answers the payment while the socket hangs, and after it fails', async () => {
  await whatsApp.link();
  await whatsApp.automate({ id: 'after_payment' });
  const hanging = new Promise<(error: Error) => void>((resolve) => {
    whatsApp.beforeSend = () => new Promise((_sent, fail) => resolve(fail));
  });
  const { bill } = await sell(shop.owner, [line(menu.tea)], { customer_id: aida.id });
  expect(bill.payment_status).toBe('paid');
  (await hanging)(new Error('Connection Closed'));
  await idle();
  expect(storedMessages()).toMatchObject([{ status: 'failed', error: 'Connection Closed' }]);
});

it('rewards crossing the points threshold, reminds weekly, and counts visits', async () => {
  await shop.owner.put('/api/settings/loyalty', { loyalty_enabled: true, global_cashback_percent: 10 }).ok();
  await whatsApp.link();
  await whatsApp.automate({ id: 'points_threshold', pointsThreshold: 2 }, { id: 'nth_visit', nthVisit: 3 });
  for (const days of [0, 0, 1, 8]) {
    clock.advance({ days });
    await buy([line(menu.sandwich)]);
  }
  expect(rulesSent()).toEqual(['points_threshold', 'nth_visit', 'points_threshold']);
  expect(whatsApp.sent[0]?.text).toContain(
    'earned 1 points at Corner Café and your loyalty balance is now 2 points (worth $2.00)',
  );
  expect(whatsApp.sent[1]?.text).toContain(
    'Thank you for 3 visits to Corner Café, Aida!\nTotal spent with us: $30.00.',
  );
});

it('gives each check of a split its own lines, and the order one milestone', async () => {
  await shop.set({ split_checks_enabled: 'true', printer_trim_decimals: 'true' });
  await whatsApp.link();
  await whatsApp.automate({ id: 'after_payment' }, { id: 'nth_visit', nthVisit: 1 });
  const { table } = await shop.owner.post('/api/tables', { number: '7' }).ok();
  const order = await placeOrder(shop.owner, [line(menu.tea, 3)], {
    type: 'dine_in',
    table_id: table.id,
    customer_id: aida.id,
  });
  const checks = [1, 2].map((quantity) => ({ items: [{ order_item_id: order.items[0].id, quantity }] }));
  const { bills } = await shop.owner
    .post(`/api/bills/${(await billOrder(shop.owner, order)).id}/split-check`, { checks })
    .ok();
  await Promise.all(bills.map((bill: Json) => payBill(shop.owner, bill)));
  await idle();
  expect(rulesSent().sort()).toEqual(['after_payment', 'after_payment', 'nth_visit']);
  expect(whatsApp.sent.flatMap(({ text }) => text.match(/\dx Tea.*/g) ?? []).sort()).toEqual([
    '1x Tea - $3',
    '2x Tea - $6',
  ]);
});

it('follows the stamp card, and holds its message through the night', async () => {
  await enableStampCard(shop.owner);
  await giveStamps(shop.owner, aida, 1);
  await whatsApp.link();
  await whatsApp.automate({ id: 'stamp_progress' }, { id: 'stamp_gift_ready' }, { id: 'stamp_gift_used' });
  clock.set('2026-03-10T18:00:00Z');
  await buy();
  await buy();
  expect(whatsApp.sent.map(({ text }) => text.split('\n')[0])).toEqual([
    'Hi Aida! You have 3 of 5 stamps at Corner Café.',
  ]);

  clock.set('2026-03-11T03:30:00Z');
  await buy([line(menu.tea, 2)]);
  expect(heldRows()).toEqual([{ rule_key: 'stamp_gift_ready', not_before: '2026-03-11 13:00:00' }]);
  clock.set('2026-03-11T12:54:00Z');
  for (const expected of [1, 2]) {
    whatsApp.fire(300_000);
    await idle();
    expect(whatsApp.sent).toHaveLength(expected);
  }
  await buy([line(menu.tea, 1, { stamp_reward: true }), line(menu.sandwich)]);
  expect([rulesSent(), heldRows()]).toEqual([['stamp_progress', 'stamp_gift_ready', 'stamp_gift_used'], []]);
});

it('tells once of a gift whose order has two checks paid together', async () => {
  await shop.set({ split_checks_enabled: 'true' });
  await enableStampCard(shop.owner);
  await giveStamps(shop.owner, aida, 5);
  clock.set('2026-03-10T18:00:00Z');
  const items = [line(menu.tea, 1, { stamp_reward: true }), line(menu.sandwich, 2)];
  const order = await placeOrder(shop.owner, items, { type: 'dine_in', customer_id: aida.id });
  const [gift, sandwich] = order.items.map(({ id }: Json) => ({ order_item_id: id, quantity: 1 }));
  const { id } = await billOrder(shop.owner, order);
  const checks = [{ items: [gift, sandwich] }, { items: [sandwich] }];
  const { bills } = await shop.owner.post(`/api/bills/${id}/split-check`, { checks }).ok();
  for (const bill of bills) await payBill(shop.owner, bill);

  await whatsApp.link();
  await whatsApp.automate({ id: 'stamp_gift_used' });
  // The first notice has no row while its number is looked up, and the second check's turn comes meanwhile.
  whatsApp.socket.onWhatsApp = (jid) => nextTurn([{ jid, exists: true }]);
  const runs = await Promise.all(bills.map((bill: Json) => triggerBillPaidAutomation(bill.id)));
  expect(runs.flatMap(({ results }) => Object.keys(results))).toEqual(['stamp_gift_used']);
  expect(whatsApp.sent).toHaveLength(1);
});

it('hands nothing to a number that has opted out, whichever rule is due', async () => {
  await enableStampCard(shop.owner);
  await whatsApp.link();
  await whatsApp.automate({ id: 'stamp_gift_ready' });
  await buy([line(menu.tea, 5)]);
  expect(heldRows()).toHaveLength(1);
  whatsApp.receive(AIDA, 'STOP');
  await whatsApp.automate({ id: 'after_payment' }, { id: 'feedback_delay' }, { id: 'winback' }, { id: 'birthday' });
  await buy();
  for (const time of ['2026-03-10T18:00:00Z', '2026-05-03T18:00:00Z']) {
    clock.set(time);
    await sweep();
  }
  expect([whatsApp.sent, storedMessages(), heldRows()]).toEqual([[], [], []]);
});

it('asks for feedback once, gives up after three failures, and reminds the absent once a period', async () => {
  await whatsApp.link();
  await whatsApp.automate({ id: 'feedback_delay', delayHours: 3 }, { id: 'winback' });
  await buy();
  clock.advance({ hours: 2 });
  expect((await sweep()).feedbackSent).toBe(0);
  clock.advance({ hours: 1 });
  await Promise.all([sweep(), sweep()]);
  expect([(await sweep()).feedbackSent, whatsApp.sent.length]).toEqual([0, 1]);

  await buy();
  clock.advance({ hours: 3 });
  const failing = vi.fn(() => Promise.reject(new Error('Down')));
  whatsApp.beforeSend = failing;
  for (let i = 0; i < 4; i++) await sweep();
  expect(failing).toHaveBeenCalledTimes(3);

  whatsApp.beforeSend = () => {};
  const reminders = [];
  for (const days of [13, 2, 13, 2]) {
    clock.advance({ days });
    reminders.push((await sweep()).winbackSent);
  }
  expect(reminders).toEqual([0, 1, 0, 1]);
});

it("asks about each guest's newest bill only, and about none when that is refunded", async () => {
  clock.set('2026-03-10T18:00:00Z');
  const bek = await addCustomer(shop.owner, { name: 'Bek', phone: BEK });
  await buy();
  const newestOfBek = await buy([line(menu.tea)], { customer_id: bek.id });
  clock.advance({ days: 3 });
  await buy();
  clock.advance({ hours: 1 });
  const newest = await buy();
  await whatsApp.link();
  await whatsApp.automate({ id: 'feedback_delay', delayHours: 3 });

  // Aida's first bill of today comes due an hour before her newest.
  const asked = async (hours: number) => {
    clock.advance({ hours });
    await sweep();
    return storedMessages().map(({ bill_id }) => bill_id);
  };
  expect([await asked(0), await asked(2)]).toEqual([[newestOfBek.id], [newestOfBek.id]]);
  expect(await asked(1)).toEqual([newestOfBek.id, newest.id]);
  const approval = { approver_id: shop.owner.id, override_pin: APPROVAL_PINS.owner };
  await shop.owner.post('/api/refunds', { bill_id: newest.id, amount: 3, method: 'cash', ...approval }).ok();
  expect(await asked(1)).toHaveLength(2);
});

it('asks a guest who comes daily about each day, also when the question waits for a day', async () => {
  await whatsApp.link();
  await whatsApp.automate({ id: 'feedback_delay', delayHours: 24 });
  clock.set('2026-03-10T18:00:00Z');
  const bills = [];
  for (let day = 0; day < 4; day++) {
    bills.push((await buy()).id);
    clock.advance({ hours: 2 });
    await sweep();
    clock.advance({ hours: 21 });
  }
  expect(storedMessages().map(({ bill_id }) => bill_id)).toEqual(bills.slice(0, 3));
});

it('gives the birthday gift exactly when its greeting is handed over', async () => {
  await enableStampCard(shop.owner);
  await whatsApp.link();
  await whatsApp.automate({ id: 'birthday', birthdayGift: true });
  clock.set('2026-05-01T18:00:00Z');
  const bek = await addCustomer(shop.owner, { name: 'Bek', phone: BEK, birthday: '1990-05-03' });
  const sweepAt = async (time: string) => {
    clock.set(time);
    return [(await sweep()).birthdaySent, getStampBalance(aida.id).rewardsAvailable];
  };
  // Still the day before in New York; then its night; then two days later.
  expect(await sweepAt('2026-05-03T01:00:00Z')).toEqual([0, 0]);
  expect(await sweepAt('2026-05-03T05:00:00Z')).toEqual([0, 0]);
  expect(await sweepAt('2026-05-05T18:00:00Z')).toEqual([2, 1]);
  expect(await sweepAt('2026-05-05T19:00:00Z')).toEqual([0, 1]);
  expect(whatsApp.sent.filter(({ text }) => text.includes('A free drink')).map(({ to }) => to)).toEqual([AIDA]);
  expect(getStampBalance(bek.id).balance).toBe(0);
});

async function addAudience(): Promise<string[]> {
  await whatsApp.link();
  const phones = ['+12125550111', '+12125550112', '+12125550113', '+12125550114'];
  for (const phone of phones) {
    clock.advance({ hours: 1 });
    await addCustomer(shop.owner, { phone });
    whatsApp.receive(phone, 'Hello');
  }
  await idle();
  return phones.reverse();
}

it('broadcasts only to those who wrote in, a text once a week, and 150 a day', async () => {
  expect([(await broadcast({ template_id: 'none' })).body.reason, (await broadcast()).body.reason]).toEqual([
    'body_required',
    'feature_off',
  ]);
  const phones = await addAudience();
  expect((await broadcast({ dry_run: true, min_visits: 1 }).ok()).matched).toBe(0);
  expect(await broadcast({ limit: 2 }).ok()).toEqual({
    ok: true,
    dryRun: false,
    matched: 5,
    queued: 2,
    skipped: 3,
    skippedReasons: { over_limit: 2, not_opted_in: 1 },
    dailyCapRemaining: 150,
  });
  await idle();
  expect(whatsApp.waits.slice(-3)).toEqual([800, 30_000, 800]);

  const earlier = {
    phone_e164: BEK,
    direction: 'outbound',
    kind: 'auto_followup',
    status: 'failed',
    body: 'x',
  } as const;
  for (let i = 0; i < 147; i++) recordMessageRow({ ...earlier, created_by_user_id: 'rule:broadcast:0' });
  expect((await broadcast().ok()).skippedReasons).toEqual({ already_received: 2, daily_cap: 1, not_opted_in: 1 });
  await idle();
  expect(whatsApp.sent.map(({ to }) => to)).toEqual(phones.slice(0, 3));
  expect(whatsApp.sent[0]?.text).not.toContain('last visit');
  clock.advance({ days: 8 });
  expect(await broadcast({ dry_run: true }).ok()).toMatchObject({ queued: 4, dailyCapRemaining: 150 });
  clock.advance({ hours: 11 });
  expect(await broadcast({ dry_run: true })).toMatchObject({ status: 409, body: { reason: 'quiet_hours' } });
});

it('passes over someone who opts out during a broadcast, and stops when the connection drops', async () => {
  const [first, second = ''] = await addAudience();
  whatsApp.held.push(30_000);
  await broadcast().ok();
  await whatsApp.whenWaiting(30_000);
  expect((await broadcast()).body.reason).toBe('broadcast_running');
  expect(await lastBroadcast()).toMatchObject({ finishedAt: null, queued: 4 });
  whatsApp.receive(second, 'stop');
  await new Promise(setImmediate);
  whatsApp.fire(30_000);
  await whatsApp.whenWaiting(30_000);
  whatsApp.close(428);
  whatsApp.fire(30_000);
  await idle();
  expect(whatsApp.sent.map(({ to }) => to)).toEqual([first]);
  expect(await lastBroadcast()).toMatchObject({ queued: 4, sent: 1, failed: 1, stopReason: 'not_connected' });
});
