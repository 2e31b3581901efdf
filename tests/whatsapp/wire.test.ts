/** The register with the real client library, against a server that speaks its protocol. */
import { randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type BinaryNode, BufferJSON, initAuthCreds, makeWASocket } from 'baileys';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { upsertSetting } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { baileysLibrary } from '../../src/links/whatsapp/baileys.ts';
import { listBlocklist } from '../../src/links/whatsapp/blocklist.ts';
import { clientLibraryLoader } from '../../src/links/whatsapp/client.ts';
import { ensureAuthDir, getAuthDir } from '../../src/links/whatsapp/credentials.ts';
import { initFromDb, shutdown } from '../../src/links/whatsapp/lifecycle.ts';
import { makeClientLibraryLogger } from '../../src/links/whatsapp/log.ts';
import { QrCodes } from '../../src/links/whatsapp/qr-codes.ts';
import { sendMessage } from '../../src/links/whatsapp/send.ts';
import { getStatus, service } from '../../src/links/whatsapp/state.ts';
import { log } from '../../src/platform/log.ts';
import { clock, holdTimers, until } from '../support/clock.ts';
import { useShop } from '../support/shop.ts';
import { AIDA, BEK, chatOf, idle, STORE_PHONE, storedMessages, useWhatsApp } from './stand-in.ts';
import { WireServer } from './wire-server.ts';

const shop = useShop();
const timers = useWhatsApp(shop);
let server: WireServer;

// Each test gets its own server, and the library that the register loads is pointed at its
// address. latestVersion is replaced by a fixed triple, so the version does not depend on a
// look-up.
beforeEach(async () => {
  server = await WireServer.start();
  const library = baileysLibrary({ waWebSocketUrl: server.url });
  clientLibraryLoader.provide(async () => ({ ...library, latestVersion: async () => [2, 3000, 42] }));
});

const post = (path: string, body?: object) => shop.owner.post(`/api/whatsapp/${path}`, body);
const setOffline = (offline_mode: boolean) => shop.owner.put('/api/settings/offline-mode', { offline_mode }).ok();
const send = (phoneE164 = AIDA) => sendMessage({ phoneE164, body: 'Hi', kind: 'manual_reply', userId: null });
/**
 * Polls in real time, every 5 ms for up to ten seconds, because an answer from the server reaches
 * the register's state some time after the call that caused it.
 */
const eventually = <T>(probe: () => T) => expect.poll(probe, { timeout: 10_000, interval: 5 });
const recipients = () => server.stanzas('message').map(({ attrs }) => attrs.to);
const inbox = () => storedMessages('inbound').map(({ phone_e164, body }) => `${phone_e164} ${body}`);
const blocked = () => listBlocklist().map(({ phone_e164 }) => phone_e164);

/** What a completed pairing leaves behind. */
function storePairing(): void {
  // The id is the number without its plus, followed by a device suffix; the tests expect the bare
  // number back as connectedPhone.
  const me = { id: `${STORE_PHONE.slice(1)}:7@s.whatsapp.net`, lid: '555:7@lid', name: 'Corner Café' };
  const credentials = { ...initAuthCreds(), me, account: {}, accountSyncCounter: 1 };
  ensureAuthDir();
  // The replacer writes the key bytes in the form that BufferJSON.reviver turns back into buffers.
  // Plain JSON would not keep every byte array readable as one.
  writeFileSync(join(getAuthDir(), 'creds.json'), JSON.stringify(credentials, BufferJSON.replacer));
}

/**
 * The credentials must be on disk before the link is enabled, so that it connects without a scan.
 * With caughtUp false the server stays in the phase where it hands over what was missed, until the
 * test ends that phase itself.
 */
async function logIn({ caughtUp = true } = {}): Promise<void> {
  storePairing();
  await post('enable').ok();
  await eventually(() => getStatus().state).toBe('connected');
  if (caughtUp) server.finishCatchingUp();
}

/** Sends a message that the server takes without an answer. */
async function sendUnanswered(): Promise<BinaryNode> {
  // The handler is in place before the send, as the stanza may arrive before sendMessage returns.
  // The send reports ok although nothing has been acknowledged, and the stanza is returned so that
  // the test can answer it later.
  const taken = new Promise<BinaryNode>((resolve) => {
    server.onMessage = resolve;
  });
  expect(await send()).toMatchObject({ ok: true });
  return taken;
}

it('links by QR code, although the first scan retires the secret in it', async () => {
  await post('enable').ok();
  await post('connect', { method: 'qr' }).ok();
  await until(() => getStatus().qr);
  // Every poll reads the code afresh, so once a scan has retired the secret, a later attempt scans
  // the code that replaced it.
  await eventually(() => server.scan(getStatus().qr ?? '')).toBe(true);
  // The wait before the next connection is fired by hand, and only once it has been armed, so the
  // test does not spend five real seconds on it.
  await timers.whenWaiting(5000);
  timers.fire(5000);
  await eventually(getStatus).toMatchObject({ state: 'connected', connectedPhone: STORE_PHONE });
});

it.each(['renews the secret before us', 'renews the secret after us', 'goes on to the next code with the old secret'])(
  'shows a code that links when the library %s',
  async (reaction) => {
    // The library updates this creds object in place, which is how the test can later read the
    // paired account from auth.creds.me. The old secret is taken out first, since a renewal would
    // overwrite it there.
    const auth = { creds: initAuthCreds(), keys: { get: async () => ({}), set: async () => {} } };
    const { advSecretKey } = auth.creds;
    const logger = makeClientLibraryLogger();
    const socket = makeWASocket({ waWebSocketUrl: server.url, auth, logger, version: [2, 3000, 42] });
    let [first, shown] = ['', ''];
    const react = () => {
      // Only the two "renews" cases make a new secret. In the third the first replace below
      // changes nothing, no creds.update goes out, and just the reference moves from 1 to 2.
      const renewed = reaction.startsWith('renews') ? randomBytes(32).toString('base64') : advSecretKey;
      if (renewed !== advSecretKey) socket.ev.emit('creds.update', { advSecretKey: renewed });
      socket.ev.emit('connection.update', { qr: first.replace(advSecretKey, renewed).replace('ence-1', 'ence-2') });
    };
    const letReact = () => void socket.ws.on('CB:notification,type:companion_reg_refresh', react);

    // Listeners run in the order in which they were added. Registering before QrCodes is built
    // makes the library's reaction come first; the other two cases register after it.
    if (reaction.endsWith('before us')) letReact();
    const codes = new QrCodes(socket, (code) => {
      // The first code is kept for good, because react builds the next one from it by swapping the
      // secret and the reference. The latest code goes into shown, which is the one scanned.
      first ||= code;
      shown = code;
    });
    if (!reaction.endsWith('before us')) letReact();
    socket.ev.on('connection.update', ({ qr }) => qr && codes.show(qr));
    await until(() => shown);
    await eventually(() => server.scan(shown)).toBe(true);
    await eventually(() => auth.creds.me?.id).toBe(`${STORE_PHONE.slice(1)}:7@s.whatsapp.net`);
    expect(shown).toContain('#reference-2,');
    await socket.end(undefined);
  },
);

it('asks for a pairing code once WhatsApp is ready for it, however slow the line', async () => {
  let offer = () => {};
  // The server holds back its offer until this promise resolves, so the test decides when the line
  // becomes ready.
  server.offering = new Promise<void>((resolve) => {
    offer = resolve;
  });
  const ask = () => post('connect', { method: 'pairing_code', phone: AIDA }).ok();
  const requests = () => server.received.filter(({ attrs }) => attrs.xmlns === 'md').length;
  await post('enable').ok();
  const asking = ask();
  await timers.whenWaiting(20_000);
  timers.fire(20_000);
  expect(await asking).toEqual({ ok: false, error: 'Socket not ready, try again.' });

  const askingAgain = ask();
  await timers.whenWaiting(20_000);
  // While the offer is outstanding no request has gone out, neither from this call nor from the
  // one that timed out. The maintenance lock can still be had, so a waiting pairing does not hold
  // up a backup.
  expect(requests()).toBe(0);
  expect(await withDatabaseMaintenanceLock(() => 'backed up')).toBe('backed up');
  offer();
  expect(await askingAgain).toEqual({ ok: true, code: expect.stringMatching(/^\w{8}$/) });
  // Two calls were made but one request arrives: the call that gave up after twenty seconds does
  // not send its own once the offer comes.
  await eventually(requests).toBe(1);

  // The pairing code brings a secret of its own.
  const { pairingCode } = getStatus();
  server.scan('');
  // The ack shows that the client has taken the notification. Without this wait, the unchanged
  // code below could simply mean that nothing had arrived yet.
  await until(() => server.stanzas('ack').length);
  expect(getStatus()).toMatchObject({ state: 'waiting_pairing', pairingCode });
});

it('follows a message from the server’s acknowledgement to its being read', async () => {
  await logIn();
  const message = await sendUnanswered();
  // The row already carries the id of the stanza, by which the later acknowledgement and receipts
  // find it. Its status stays at typing until the server acknowledges.
  expect(storedMessages()).toMatchObject([{ status: 'typing', external_message_id: message.attrs.id }]);
  server.acknowledge(message);
  await eventually(storedMessages).toMatchObject([{ status: 'sent' }]);
  server.receipt(message);
  await eventually(storedMessages).toMatchObject([{ status: 'delivered' }]);
  server.receipt(message, { type: 'read' });
  await eventually(storedMessages).toMatchObject([{ status: 'read' }]);
});

it('takes a receipt that the library merges into its own copy of the message', async () => {
  await logIn({ caughtUp: false });
  // The receipt comes while Baileys still buffers its events, so it can be folded into the
  // buffered message instead of arriving as an update of its own. The ack proves that it was taken
  // before the buffer is released.
  server.receipt(await sendUnanswered(), { offline: '1' });
  await until(() => server.stanzas('ack').length);
  server.finishCatchingUp();
  await eventually(storedMessages).toMatchObject([{ status: 'delivered' }]);
});

it('fails a rejected message with its code, also after its time-out, and lets it be retried', async () => {
  await logIn();
  const rejected = { status: 'failed', error: 'WhatsApp rejected this message (479).' };
  server.acknowledge(await sendUnanswered(), '479');
  await eventually(storedMessages).toMatchObject([rejected]);

  clock.advance({ seconds: 30 });
  await post('messages/1/retry').ok();
  // Stanza 0 is the rejected message, so index 1 is the retry.
  const retried = await until(() => server.stanzas('message')[1]);
  clock.advance({ seconds: 1 });
  // Five minutes without an acknowledgement fail the message as never confirmed. The late
  // rejection must still replace that error with its code, and a 479, unlike a 429, starts no
  // cooldown.
  timers.fire(300_000);
  await eventually(storedMessages).toMatchObject([{ error: expect.stringMatching(/never confirmed/) }]);
  server.acknowledge(retried, '479');
  await eventually(storedMessages).toMatchObject([rejected]);
  expect(getStatus().cooldownUntil).toBeNull();
});

// The last column holds the errors stored afterwards. A 429 on the look-up comes before a row
// exists, so it leaves none; the other two leave one failed row each.
it.each([
  ['the look-up', () => Object.assign(server.trouble, { contact: 429 }), []],
  ['a query within the send', () => Object.assign(server.trouble, { devices: 429 }), ['refused']],
  [
    'the acknowledgement',
    () => Object.assign(server, { onMessage: (message: BinaryNode) => server.acknowledge(message, '429') }),
    ['WhatsApp rejected this message (429).'],
  ],
])('pauses all sending after a 429 on %s', async (_where, throttle, errors) => {
  await logIn();
  throttle();
  await send();
  await eventually(getStatus).toMatchObject({ lastErrorReason: 'rate_limited' });
  // The trouble is lifted and another number is used, so that only a pause on all sending can
  // refuse this message. It adds no row, which is why the list of errors below does not grow.
  Object.assign(server.trouble, { contact: undefined, devices: undefined });
  expect(await send(BEK)).toMatchObject({ reason: 'cooldown' });
  expect(storedMessages().map(({ error }) => error)).toEqual(errors);
});

it('tells a number without an account from a look-up that is never answered', async () => {
  await logIn();
  server.accounts.set(BEK, null);
  expect(await send(BEK)).toMatchObject({ reason: 'not_on_whatsapp' });

  const lookUps = () => server.received.filter(({ attrs }) => attrs.xmlns === 'usync').length;
  server.trouble.contact = 'silence';
  holdTimers();
  const sending = send();
  // The first look-up was for BEK, the second is for AIDA. It must have reached the server before
  // the clock is moved, so that its time-out is already running; the message then goes to the
  // address made from the dialled number.
  await until(() => lookUps() === 2);
  vi.advanceTimersByTime(60_000);
  expect(await sending).toMatchObject({ ok: true });
  await until(() => recipients().length);
  expect(recipients()).toEqual([chatOf(AIDA)]);
});

it('heeds the stop word of an account whose address is not the dialled number', async () => {
  // The account's number is the dialled one less a single nine, so the two cannot be matched as
  // text.
  const [dialled, account] = ['+5531999998888', '+553199998888'];
  await logIn();
  server.accounts.set(dialled, chatOf(account));
  // Holding the 800 ms wait keeps the message in its typing phase while the stop word comes in.
  // The block is checked again after the wait, which stops message 1; the second send is refused
  // before it gets a row.
  timers.held.push(800);
  const typing = send(dialled);
  await timers.whenWaiting(800);
  server.deliver({ id: 'a', from: chatOf(account) }, { conversation: 'STOP' });
  await eventually(blocked).toEqual([account]);
  timers.fire(800);
  expect(await typing).toMatchObject({ reason: 'blocked', messageId: 1 });
  expect(await send(dialled)).toMatchObject({ reason: 'blocked' });
  expect([storedMessages().length, recipients()]).toEqual([1, []]);
});

it('puts a message into the inbox under its sender’s number, and no channel post', async () => {
  await logIn();
  const disappearing = { ephemeralMessage: { message: { extendedTextMessage: { text: 'STOP' } } } };
  server.deliver({ id: 'a', from: '120363000000000001@newsletter' }, { conversation: 'News' });
  server.deliver({ id: 'b', from: 'status@broadcast', participant: chatOf(AIDA) }, { conversation: 'Status' });
  server.deliver({ id: 'c', from: '1700000000@broadcast', participant: chatOf(AIDA) }, { conversation: 'To a list' });
  server.deliver({ id: 'd', from: '777@lid', sender_pn: chatOf(BEK) }, disappearing);
  // This message was delivered last, so its effect shows that the earlier ones have had their turn
  // and that the missing two were left out. Its text sits inside the disappearing wrapper, and its
  // number comes from sender_pn, not from the LID.
  await eventually(blocked).toEqual([BEK]);
  expect(inbox()).toEqual([`${AIDA} To a list`, `${BEK} STOP`]);
});

it('shows a number as linked after a restart only when its pairing was completed', async () => {
  const phoneAfterRestart = async () => {
    await idle();
    await setOffline(true);
    // Both the number in memory and the stored setting are cleared, so initFromDb can learn it
    // only from the credentials.
    service.connectedPhone = null;
    upsertSetting('whatsapp_connected_phone', '');
    initFromDb();
    return getStatus().connectedPhone;
  };
  await post('enable').ok();
  await post('connect', { method: 'qr' }).ok();
  await eventually(() => getStatus().state).toBe('waiting_qr');
  // Asking for a code makes Baileys fill in creds.me before anyone has linked, so a number found
  // there does not yet prove a completed pairing.
  expect(await post('connect', { method: 'pairing_code', phone: AIDA }).ok()).toMatchObject({ ok: true });
  expect(await phoneAfterRestart()).toBeNull();
  storePairing();
  expect(await phoneAfterRestart()).toBe(STORE_PHONE);
});

it('writes an outage to the log once, and its end', async () => {
  const lines: string[] = [];
  for (const level of ['info', 'warn', 'error'] as const) {
    const spy = vi.spyOn(log, level).mockImplementation((line) => void lines.push(line));
    onTestFinished(() => spy.mockRestore());
  }
  // Gives the number of lines that one failed attempt writes. The next five-second wait marks the
  // end of the attempt, and it is left armed for whoever fires it next.
  const retry = async () => {
    await timers.whenWaiting(5000);
    lines.length = 0;
    timers.fire(5000);
    await timers.whenWaiting(5000);
    return lines.length;
  };
  await logIn();
  // The server goes down before the drop, so that the very first attempt to reconnect fails.
  server.isDown = true;
  server.drop();
  expect(await retry()).toBeGreaterThan(0);
  await retry();
  expect([await retry(), await retry()]).toEqual([0, 0]);
  server.isDown = false;
  timers.fire(5000);
  await eventually(() => getStatus().state).toBe('connected');
  expect(lines).toEqual([expect.stringContaining('"state":"connected"')]);
});

// The shutdown is last, because it is final for the process.
it.each([
  ['the connection drops', () => server.drop()],
  ['offline mode is switched on', () => setOffline(true)],
  ['the register shuts down', () => shutdown()],
])('keeps the stop words that it has confirmed when %s while catching up', async (_event, interrupt) => {
  await shop.owner.put('/api/settings/loyalty-signup', { keyword: 'card', enabled: true }).ok();
  await logIn({ caughtUp: false });
  // The first message teaches the library the LID that the second comes under.
  server.deliver({ id: 'a', from: chatOf(AIDA), sender_lid: '777@lid', offline: '1' }, { conversation: 'card' });
  server.deliver({ id: 'b', from: '777@lid', offline: '1' }, { conversation: 'STOP' });
  // Two receipts mean that the server regards both messages as delivered and need not send them
  // again, while the inbox is still empty. An interruption now would lose them unless the buffered
  // events are still processed.
  await eventually(() => server.stanzas('receipt')).toHaveLength(2);
  expect(inbox()).toEqual([]);

  await interrupt();
  await eventually(blocked).toEqual([AIDA]);
  expect(inbox()).toEqual([`${AIDA} card`, `${AIDA} STOP`]);
  // The guest could not have been asked for their name, so their next message must not be taken for it.
  expect(sql('SELECT * FROM loyalty_signup_sessions').all()).toEqual([]);
});
