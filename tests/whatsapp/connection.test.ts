import { existsSync, readdirSync, statSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { clientLibraryLoader } from '../../src/links/whatsapp/client.ts';
import { getAuthDir } from '../../src/links/whatsapp/credentials.ts';
import { initFromDb, shutdown } from '../../src/links/whatsapp/lifecycle.ts';
import { recordMessageRow } from '../../src/links/whatsapp/messages.ts';
import { service } from '../../src/links/whatsapp/state.ts';
import { listenForTest } from '../support/loopback.ts';
import { useShop } from '../support/shop.ts';
import { AIDA, idle, STORE_PHONE, storedMessages, useWhatsApp } from './stand-in.ts';

const shop = useShop();
const whatsApp = useWhatsApp(shop);

const post = (path: string, body?: object) => shop.owner.post(`/api/whatsapp/${path}`, body);
const get = (path: string) => shop.owner.get(`/api/whatsapp/${path}`);
const status = () => get('status').ok();
const setOffline = (offline_mode: boolean) => shop.owner.put('/api/settings/offline-mode', { offline_mode }).ok();
const hasCredentials = () => existsSync(join(getAuthDir(), 'creds.json'));

it('contacts nothing until the owner connects, and links by QR with one start', async () => {
  expect(await post('connect', { method: 'qr' }).ok()).toEqual({ ok: false, error: 'WhatsApp is not enabled.' });
  await post('enable').ok();
  await idle();
  expect([whatsApp.sockets, (await get('qr')).body.reason]).toEqual([[], 'no_qr']);

  const connects = [post('connect', { method: 'qr' }).ok(), post('connect', { method: 'qr' }).ok()];
  expect(await Promise.all(connects)).toEqual([{ ok: true }, { ok: true }]);
  expect(whatsApp.sockets.map(({ options }) => options.version)).toEqual([[2, 3000, 42]]);

  whatsApp.socket.handlers.connection({ qr: 'secret-payload' });
  expect(await status()).toEqual({
    enabled: true,
    state: 'waiting_qr',
    connectedPhone: null,
    lastError: null,
    lastErrorReason: null,
    cooldownUntil: null,
    offlineMode: false,
    filterGroups: true,
  });
  expect((await get('qr').ok()).dataUrl).toMatch(/^data:image\/png;base64,/);
  expect((await (await shop.as('cashier')).get('/api/whatsapp/qr')).status).toBe(403);

  whatsApp.socket.handlers.connection({ connection: 'open' });
  expect(await status()).toMatchObject({ state: 'connected', connectedPhone: STORE_PHONE });
  expect(getSettingValue('whatsapp_connected_phone')).toBe(STORE_PHONE);
});

it('keeps a pairing after which WhatsApp closes the connection at once', async () => {
  await post('enable').ok();
  await post('connect', { method: 'qr' }).ok();
  whatsApp.socket.handlers.credentials();
  whatsApp.close(515);
  await idle();
  expect(hasCredentials()).toBe(true);
});

it('links by pairing code', async () => {
  await post('enable').ok();
  const refusals = [{ method: 'sms' }, { method: 'pairing_code' }, { method: 'pairing_code', phone: '12' }];
  const replies = await Promise.all(refusals.map((body) => post('connect', body)));
  expect(replies.map(({ body }) => body.reason)).toEqual([
    'bad_connect_method',
    'phone_required_pairing',
    'invalid_phone',
  ]);
  const request = { method: 'pairing_code', phone: '(212) 555-0100' };
  expect(await post('connect', request).ok()).toEqual({ ok: true, code: 'CODE-12125550100' });
  await post('connect', request).ok();
  expect(whatsApp.waits.filter((ms) => ms === 1500)).toHaveLength(1);
  expect([(await status()).state, await get('pairing-code').ok()]).toEqual([
    'waiting_pairing',
    { code: 'CODE-12125550100' },
  ]);

  // The library would forget the account for which it is asked to pair.
  whatsApp.socket.handlers.connection({ connection: 'open' });
  expect(await post('connect', request).ok()).toEqual({ ok: false, error: 'Socket not ready, try again.' });
});

it('reconnects after a drop, but wipes the link when WhatsApp has ended it', async () => {
  await whatsApp.link();
  const first = whatsApp.socket;
  whatsApp.close(428);
  expect(await status()).toMatchObject({
    state: 'connecting',
    lastError: 'Connection closed (428), reconnecting in 5s…',
  });
  whatsApp.fire(5000);
  await idle();
  first.handlers.connection({ connection: 'open' });
  expect([whatsApp.sockets.length, (await status()).state, hasCredentials()]).toEqual([2, 'connecting', true]);

  whatsApp.close(401);
  whatsApp.fire(5000);
  await idle();
  expect(await status()).toMatchObject({
    enabled: true,
    state: 'disconnected',
    connectedPhone: null,
    lastErrorReason: 'logged_out',
  });
  expect([whatsApp.sockets.length, existsSync(getAuthDir()), getSettingValue('whatsapp_connected_phone')]).toEqual([
    2,
    false,
    '',
  ]);
});

it.each([
  ['disconnect', true],
  ['disable', false],
])('unpairs on %s, so that an enable starts nothing', async (command, logsOut) => {
  await whatsApp.link();
  await post(command).ok();
  expect([whatsApp.socket.loggedOut, whatsApp.socket.ended, whatsApp.timers.size]).toEqual([logsOut, true, 0]);
  expect((await post('send', { phone_e164: AIDA, body: 'Hi' })).body.error).toBe('WhatsApp is shutting down.');
  await post('enable').ok();
  await idle();
  expect([whatsApp.sockets.length, hasCredentials()]).toEqual([1, false]);
});

it('closes for offline mode, ending the send under way, and comes back with the same link', async () => {
  await whatsApp.link();
  whatsApp.held.push(800);
  const send = post('send', { phone_e164: AIDA, body: 'Hi' });
  await whatsApp.whenWaiting(800);
  await setOffline(true);
  expect((await send).body.reason).toBe('send_failed');
  expect([whatsApp.socket.ended, whatsApp.socket.loggedOut, whatsApp.sent]).toEqual([true, false, []]);
  expect(await status()).toMatchObject({ state: 'disconnected', offlineMode: true, lastError: null });
  expect((await post('connect', { method: 'qr' }).ok()).error).toBe('Offline mode is on.');
  expect(await post('messages/1/retry')).toMatchObject({ status: 503, body: { reason: 'offline_mode' } });

  await setOffline(false);
  await idle();
  expect([whatsApp.sockets.length, hasCredentials()]).toEqual([2, true]);
});

it('at the first start fails whatever was left pending, however young, but not on leaving offline mode', async () => {
  const message = { phone_e164: AIDA, direction: 'outbound', kind: 'manual_reply', body: 'Hi' } as const;
  recordMessageRow({ ...message, status: 'queued' });
  recordMessageRow({ ...message, status: 'typing', external_message_id: 'handed-over' });
  recordMessageRow({ ...message, status: 'sent', external_message_id: 'confirmed' });
  await setOffline(true);
  await setOffline(false);
  expect(storedMessages().map((row) => row.status)).toEqual(['queued', 'typing', 'sent']);

  service.startupSweepDone = false;
  initFromDb();
  expect(storedMessages()).toMatchObject([
    { status: 'failed', error: 'The message was not handed to WhatsApp in time.' },
    { status: 'failed', error: 'WhatsApp never confirmed this message; it may still have been delivered.' },
    { status: 'sent', error: null },
  ]);
});

it('says so when the library cannot be loaded', async () => {
  clientLibraryLoader.provide(() => Promise.reject(new Error('Cannot find package')));
  await post('enable').ok();
  expect((await post('connect', { method: 'qr' })).status).toBe(500);
  expect(await status()).toMatchObject({
    state: 'disconnected',
    lastError: 'WhatsApp connection could not be started.',
    lastErrorReason: 'startup_failed',
  });
});

it('handles the real library’s failure to connect, and keeps its files private', async () => {
  const port = await listenForTest(createServer((peer) => peer.destroy()));
  const { baileysLibrary } = await import('../../src/links/whatsapp/baileys.ts');
  const real = baileysLibrary({ waWebSocketUrl: `ws://127.0.0.1:${port}/ws/chat` });
  clientLibraryLoader.provide(async () => ({ ...real, latestVersion: () => Promise.reject(new Error('No network')) }));
  await post('enable').ok();
  await post('connect', { method: 'qr' }).ok();
  await whatsApp.whenWaiting(5000);
  expect(await status()).toMatchObject({ state: 'connecting', lastErrorReason: 'reconnecting' });

  await (await real.openCredentialStore(getAuthDir())).save();
  const paths = [getAuthDir(), ...readdirSync(getAuthDir()).map((name) => join(getAuthDir(), name))];
  expect(paths.map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);
});

it('makes the table’s sign-up code from the linked number and the keyword', async () => {
  const tableQr = () => shop.owner.get('/api/settings/loyalty-signup/table-qr');
  expect(await tableQr()).toMatchObject({ status: 409, body: { code: 'WHATSAPP_NOT_CONNECTED' } });
  await whatsApp.link();
  expect(await tableQr()).toMatchObject({ status: 409, body: { code: 'KEYWORD_MISSING' } });
  await shop.owner.put('/api/settings/loyalty-signup', { keyword: 'My card' }).ok();
  const { qr, ...rest } = await tableQr().ok();
  expect(rest).toEqual({ link: 'https://wa.me/12125550100?text=My%20card', phone: STORE_PHONE, keyword: 'My card' });
  expect(Buffer.from(qr.split(',')[1], 'base64').readUInt32BE(16)).toBe(800);
});

// Last, because a shutdown is final for the process.
it('shuts down in the middle of a send, keeping the link and leaving no timer', async () => {
  await whatsApp.link();
  whatsApp.held.push(800);
  const send = post('send', { phone_e164: AIDA, body: 'Hi' });
  await whatsApp.whenWaiting(800);
  const stopping = shutdown();
  expect(shutdown()).toBe(stopping);
  await stopping;
  expect((await send).body.error).toBe('WhatsApp is shutting down.');
  expect(storedMessages()).toMatchObject([{ status: 'failed', error: 'WhatsApp is shutting down.' }]);
  expect([
    whatsApp.socket.ended,
    whatsApp.socket.loggedOut,
    hasCredentials(),
    whatsApp.timers.size,
    service.socket,
  ]).toEqual([true, false, true, 0, null]);
  expect(await post('enable').ok()).toEqual({ ok: false, error: 'WhatsApp is shutting down.' });
});
