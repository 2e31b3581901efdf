import { expect, it, onTestFinished, vi } from 'vitest';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { sendMessage } from '../../src/links/whatsapp/send.ts';
import { log } from '../../src/platform/log.ts';
import { clock } from '../support/clock.ts';
import { addProduct } from '../support/menu.ts';
import { billOrder, line, placeOrder } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { denyPermission } from '../support/stock.ts';
import { AIDA, BEK, chatOf, idle, refusedQuery, storedMessages, useWhatsApp } from './stand-in.ts';

const shop = useShop();
const whatsApp = useWhatsApp(shop);

const send = (body: unknown, fields: object = {}) =>
  shop.owner.post('/api/whatsapp/send', { phone_e164: AIDA, body, ...fields });
const automated = (body: string, rule = 'winback') =>
  sendMessage({ phoneE164: AIDA, body, kind: 'auto_followup', userId: `rule:${rule}` });
const reasonOf = (result: { ok: boolean; reason?: string }) => result.reason ?? 'sent';
const texts = () => whatsApp.sent.map(({ text }) => text);

it('refuses in order, and writes no row for a refusal', async () => {
  const outcome = async (body: unknown, fields?: object) => {
    const reply = await send(body, fields);
    return `${reply.status} ${reply.body.reason}`;
  };
  const link = 'http://example.com';
  await shop.owner.post('/api/whatsapp/blocklist', { phone_e164: '212 555 0101' }).ok();
  expect(await outcome(5, { phone_e164: '' })).toBe('400 phone_required');
  expect(await outcome(5, { phone_e164: '12' })).toBe('400 invalid_phone');
  expect(await outcome(5)).toBe('400 body_required');
  expect(await outcome(' ')).toBe('400 feature_off');
  await shop.owner.post('/api/whatsapp/enable').ok();
  expect(await outcome(' ')).toBe('400 content_blocked');
  expect(await outcome('x'.repeat(4097), { kind: 'z_report' })).toBe('400 content_blocked');
  expect(await outcome(link)).toBe('400 blocked');
  await shop.owner.delete(`/api/whatsapp/blocklist/${encodeURIComponent(AIDA)}`).ok();
  expect(await outcome(link, { kind: 'auto_followup' })).toBe('400 quiet_hours');
  expect(await outcome(link)).toBe('503 not_connected');
  await whatsApp.link();
  whatsApp.accounts.set(chatOf(BEK), null);
  expect(await outcome(link, { phone_e164: BEK })).toBe('400 not_on_whatsapp');
  expect(await outcome(link)).toBe('400 content_blocked');
  const unpaid = await billOrder(shop.owner, await placeOrder(shop.owner, [line(await addProduct(shop.owner))]));
  expect((await send('Hi', { bill_id: unpaid.id })).body.error).toBe('Bill is not paid.');
  expect((await send('Hi', { kind: 'other' })).body.error).toMatch(/CHECK constraint/);
  expect([storedMessages(), whatsApp.sent]).toEqual([[], []]);
  expect(await send('Hi', { bill_id: 999 }).ok()).toEqual({ ok: true, messageId: 1 });
});

it('keeps the order, the gap, the repeat window and the hourly and weekly limits', async () => {
  await whatsApp.link();
  clock.advance({ hours: 2 });
  await send('One').ok();
  expect((await send('Two')).body.reason).toBe('rate_limited');
  const together = await Promise.all(['x'.repeat(250), 'One', 'Three', 'Four', 'Five'].map((body) => automated(body)));
  expect(together.map(reasonOf)).toEqual(['sent', 'content_blocked', 'sent', 'sent', 'rate_limited']);
  expect(texts()).toEqual(['One', 'x'.repeat(250), 'Three', 'Four']);
  expect(whatsApp.waits.slice(-4)).toEqual([800, 2400, 800, 800]);

  clock.advance({ hours: 2 });
  const later = [
    automated('A'),
    automated('B', 'birthday'),
    automated('C'),
    automated('D'),
    automated('E', 'after_payment'),
  ];
  expect((await Promise.all(later)).map(reasonOf)).toEqual(['sent', 'sent', 'sent', 'weekly_cap', 'sent']);
});

it('does not hold against a number what it got on a day that has not come yet', async () => {
  await whatsApp.link();
  clock.advance({ days: 3, hours: 4 });
  const sendFour = async () => {
    const results = [await send('Hi'), await automated('A'), await automated('B'), await automated('C')];
    return results.map((result) => ('body' in result ? (result.body.reason ?? 'sent') : reasonOf(result)));
  };
  expect(await sendFour()).toEqual(['sent', 'sent', 'sent', 'sent']);
  expect((await send('Bye')).body.reason).toBe('rate_limited');
  clock.advance({ days: -3 });
  expect(await sendFour()).toEqual(['sent', 'sent', 'sent', 'sent']);
  expect((await send('Bye')).body.reason).toBe('rate_limited');
});

it('pauses all sending for five minutes after a 429, and logs no full number', async () => {
  const spies = (['info', 'warn', 'error'] as const).map((level) => vi.spyOn(log, level));
  onTestFinished(() => void vi.restoreAllMocks());
  await whatsApp.link();
  whatsApp.beforeSend = vi.fn().mockRejectedValueOnce(refusedQuery(429));
  expect((await send('Hi')).body).toEqual({ error: 'refused with 429', reason: 'send_failed' });
  expect(await send('Hi', { phone_e164: BEK })).toMatchObject({ status: 503, body: { reason: 'cooldown' } });
  expect((await shop.owner.post('/api/whatsapp/messages/1/retry')).body).toMatchObject({
    reason: 'cooldown',
    messageId: 1,
  });
  expect(storedMessages()).toMatchObject([{ status: 'failed', error: 'Send is temporarily paused.' }]);
  whatsApp.fire(300_000);
  expect(await shop.owner.get('/api/whatsapp/status').ok()).toMatchObject({
    cooldownUntil: null,
    lastErrorReason: 'rate_limited',
  });
  await shop.owner.post('/api/whatsapp/messages/1/retry').ok();
  expect(texts()).toEqual(['Hi']);

  const lines = JSON.stringify(spies.map((spy) => spy.mock.calls));
  expect(lines).toContain('+*******0101');
  expect(lines).not.toMatch(/212555/);
});

it('holds back a message that was being typed when the 429 came', async () => {
  await whatsApp.link();
  await send('Hi', { phone_e164: BEK }).ok();
  whatsApp.held.push(800);
  const typing = send('Hi');
  await whatsApp.whenWaiting(800);
  whatsApp.reject('sent-1', '429');
  whatsApp.fire(800);
  expect((await typing).body.reason).toBe('cooldown');
  expect(whatsApp.sent).toMatchObject([{ to: BEK }]);
});

it('takes the server’s answers that come before the message’s id is known', async () => {
  await whatsApp.link();
  whatsApp.beforeSendReturns = (id) => whatsApp.reject(id, '463');
  const error = 'WhatsApp rejected this message (463).';
  expect((await send('Hi')).body).toEqual({ error, reason: 'send_failed' });

  clock.advance({ seconds: 30 });
  whatsApp.beforeSendReturns = (id) =>
    whatsApp.socket.handlers.statuses([3, 2].map((status) => ({ key: { id }, update: { status } })));
  await send('Hi').ok();
  expect(storedMessages()).toMatchObject([
    { status: 'failed', error },
    { status: 'delivered', error: null },
  ]);
});

it('times an unconfirmed message out, takes a late receipt, and never lowers a status', async () => {
  await whatsApp.link();
  await send('Hi').ok();
  expect(whatsApp.socket.options.findSentMessage('sent-1')).toEqual({ conversation: 'Hi' });
  clock.advance({ seconds: 1 });
  whatsApp.fire(300_000);
  await idle();
  expect(storedMessages()).toMatchObject([{ status: 'failed', error: expect.stringMatching(/never confirmed/) }]);
  await whatsApp.acknowledge('sent-1', 4);
  clock.advance({ minutes: 1 });
  await whatsApp.acknowledge('sent-1', 3);
  const at = '2026-03-10 12:05:01';
  expect(storedMessages()).toMatchObject([
    { status: 'read', error: null, failed_at: null, sent_at: at, delivered_at: at, read_at: at },
  ]);
  expect(await shop.owner.post('/api/whatsapp/messages/1/retry')).toMatchObject({
    status: 409,
    body: { reason: 'not_failed' },
  });
});

it('heeds a stop word that comes in during a backup, while a message is being typed', async () => {
  await whatsApp.link();
  whatsApp.held.push(800);
  const typing = sendMessage({ phoneE164: AIDA, body: 'Hi', kind: 'manual_reply', userId: null });
  await whatsApp.whenWaiting(800);
  await withDatabaseMaintenanceLock(async () => {
    whatsApp.fire(800);
    await new Promise(setImmediate);
    whatsApp.receive(AIDA, ' Stop please ');
    await new Promise(setImmediate);
    expect(storedMessages('inbound')).toEqual([]);
  });
  expect(await typing).toMatchObject({ ok: false, reason: 'blocked', messageId: 1 });
  expect((await shop.owner.get('/api/whatsapp/blocklist').ok()).blocklist).toMatchObject([
    { phone_e164: AIDA, reason: 'Auto opt-out: STOP PLEASE', blocked_by_user_id: 'system:auto_opt_out' },
  ]);
  expect((await shop.owner.post('/api/whatsapp/messages/1/retry')).body.reason).toBe('blocked');
  expect((await shop.owner.post('/api/whatsapp/inbox/2/reply', { body: 'Sorry' })).body.reason).toBe('blocked');
  expect(whatsApp.sent).toEqual([]);
});

it('keeps no backup waiting while a message is being typed', async () => {
  await whatsApp.link();
  whatsApp.held.push(800);
  const request = send('Hi');
  await whatsApp.whenWaiting(800);
  expect(await withDatabaseMaintenanceLock(() => storedMessages()[0]?.status)).toBe('typing');
  whatsApp.fire(800);
  await request.ok();
  expect(storedMessages()).toMatchObject([{ external_message_id: 'sent-1' }]);
});

it('stores what customers write, and shows it only to those who manage WhatsApp', async () => {
  await whatsApp.link();
  whatsApp.lids.set('888@lid', chatOf(AIDA));
  const text = { conversation: 'stop' };
  const batch = [
    { key: { remoteJid: '120363@g.us' }, message: text },
    { key: { remoteJid: 'status@broadcast' }, message: text },
    { key: { remoteJid: chatOf(AIDA), fromMe: true }, message: text },
    { key: { remoteJid: chatOf(AIDA) }, message: { imageMessage: {} } },
    { key: { remoteJid: '777@lid', remoteJidAlt: chatOf(BEK) }, message: { imageMessage: { caption: 'Look' } } },
    { key: { remoteJid: '777:2@lid' }, message: { extendedTextMessage: { text: 'Again' } } },
    { key: { remoteJid: '888@lid' }, message: { conversation: 'Known' } },
    { key: { remoteJid: '999@lid' }, message: { conversation: 'Who' } },
  ];
  whatsApp.socket.handlers.messages(batch);
  await idle();
  await shop.owner.post('/api/whatsapp/settings', { filterGroups: false }).ok();
  whatsApp.socket.handlers.messages(batch.slice(0, 1));
  await idle();
  const { messages } = await shop.owner.get('/api/whatsapp/inbox').ok();
  expect(messages).toMatchObject([
    { phone_e164: '+120363' },
    { phone_e164: '+999' },
    { phone_e164: AIDA, body: 'Known' },
    { phone_e164: BEK, body: 'Again' },
    { phone_e164: BEK, body: 'Look' },
  ]);
  expect((await shop.owner.get('/api/whatsapp/blocklist').ok()).blocklist).toEqual([]);

  await send('Hi').ok();
  await send('Takings', { phone_e164: BEK, kind: 'z_report' }).ok();
  const cashier = await shop.as('cashier');
  await denyPermission(shop.owner, cashier.id, 'reports.view');
  expect((await cashier.get('/api/whatsapp/messages').ok()).messages).toMatchObject([
    { body: 'Hi', trigger_rule: null },
  ]);
  expect(await cashier.get('/api/whatsapp/messages?direction=inbound').ok()).toEqual({ messages: [] });
  expect(await cashier.post('/api/whatsapp/messages/7/retry')).toMatchObject({
    status: 403,
    body: { required: 'reports.view' },
  });
  expect((await shop.owner.get('/api/whatsapp/messages?limit=2&offset=1').ok()).messages).toMatchObject([
    { id: 6 },
    { id: 5 },
  ]);
  for (const query of ['limit=0', 'limit=201', 'offset=-1', 'bill_id=x']) {
    expect((await shop.owner.get(`/api/whatsapp/messages?${query}`)).status).toBe(400);
  }
});

it('signs a guest up at the pace of a conversation, unless they have opted out', async () => {
  await shop.owner.put('/api/settings/loyalty-signup', { keyword: 'card', enabled: true }).ok();
  await whatsApp.link();
  for (const [phone, text] of [
    [BEK, 'stop'],
    [BEK, 'card'],
    [AIDA, 'card'],
    [AIDA, 'Aida'],
  ] as const) {
    whatsApp.receive(phone, text);
    await idle();
  }
  expect(whatsApp.sent).toEqual([
    { to: AIDA, text: expect.stringMatching(/^Hello! Send your name/), hasImage: false },
    { to: AIDA, text: expect.stringMatching(/^Done, Aida! Your card: 99 /), hasImage: true },
  ]);
  expect(whatsApp.waits.slice(-3)).toEqual([1000, 2000, 1000]);
});
