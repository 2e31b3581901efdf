import { describe, expect, it } from 'vitest';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { closeDay } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { AIDA, BEK, refusedQuery, storedMessages, useWhatsApp } from './stand-in.ts';

const shop = useShop();
const whatsApp = useWhatsApp(shop);

const sendDailySales = (phone_e164: string) => shop.owner.post('/api/reports/daily-sales/whatsapp', { phone_e164 });

describe.each([
  ['z_report', 'cash-closes/1/whatsapp'],
  ['daily_sales_report', 'daily-sales/whatsapp'],
])('a %s sent by hand', (kind, path) => {
  const send = (phone_e164: string) => shop.owner.post(`/api/reports/${path}`, { phone_e164, body: ' Z 1 ' });
  const refused = (status: number, reason: string) => ({ status, body: { reason } });

  it('goes out under its sender’s name, and meets the limits of every other message', async () => {
    await closeDay(shop.owner);
    await whatsApp.link();
    const { success, messageId, body = ' Z 1 ' } = await send('(212) 555-0101').ok();
    expect([success, whatsApp.sent]).toMatchObject([true, [{ to: AIDA, text: body }]]);
    expect(storedMessages()).toMatchObject([{ id: messageId, kind, created_by_user_id: shop.owner.id }]);
    expect(await send(AIDA)).toMatchObject(refused(429, 'rate_limited'));

    await shop.owner.post('/api/whatsapp/blocklist', { phone_e164: AIDA }).ok();
    expect(await send(AIDA)).toMatchObject(refused(400, 'blocked'));
    whatsApp.beforeSend = () => Promise.reject(refusedQuery(429));
    expect(await send(BEK)).toMatchObject(refused(400, 'send_failed'));
    expect(await send(BEK)).toMatchObject(refused(429, 'cooldown'));
    whatsApp.close(428);
    expect(await send(BEK).ok()).toMatchObject({ fallback: true, reason: 'not_connected' });
    expect(whatsApp.sent).toHaveLength(1);
  });

  it('keeps no backup waiting', async () => {
    await closeDay(shop.owner);
    await whatsApp.link();
    const held = new Promise<() => void>((arrive) => {
      whatsApp.beforeSend = () => new Promise<void>((release) => arrive(release));
    });
    const reply = send(AIDA).ok();
    const release = await held;
    await withDatabaseMaintenanceLock(() => {});
    release();
    expect(await reply).toMatchObject({ success: true });
  });
});

it('waits a second and a half for the server to confirm the daily sales', async () => {
  await whatsApp.link();
  expect((await sendDailySales(AIDA).ok()).deliveryStatus).toBe('submitted');
  expect(whatsApp.waits.filter((ms) => ms === 100)).toHaveLength(15);

  whatsApp.held.push(100);
  const reply = sendDailySales(BEK).ok();
  await whatsApp.whenWaiting(100);
  await whatsApp.acknowledge('sent-2', 2);
  whatsApp.fire(100);
  expect((await reply).deliveryStatus).toBe('sent');
});

it('does not call the daily sales a success when the server rejects them during that wait', async () => {
  await whatsApp.link();
  whatsApp.held.push(100);
  const reply = sendDailySales(AIDA);
  await whatsApp.whenWaiting(100);
  whatsApp.reject('sent-1', '463');
  whatsApp.fire(100);
  expect(await reply).toMatchObject({
    status: 400,
    body: { error: 'WhatsApp rejected this message (463).', reason: 'send_failed' },
  });
});
