/*
 * Follows a support ticket from the API into the support_ticket_outbox table and on to a relay or
 * a Telegram chat. Most tests call the sender's runOnce themselves and move the clock, then
 * compare the outbox rows with the requests that a local peer received. The destination comes from
 * environment variables or from a JSON file in the data folder, and both are reset after each
 * test. One test launches real processes instead, to check that a ticket outlives a kill. The rest
 * cover refused and oversized input, what is shown before sign-in, silence while nothing is
 * configured, and the companion app's card.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import type { SupportTicketOutboxRow } from '../../src/db/rows/outboxes.ts';
import { sql } from '../../src/db/sql.ts';
import { supportSnapshotSender } from '../../src/links/support/snapshot/sender.ts';
import { supportTicketSender } from '../../src/links/support/tickets/sender.ts';
import { host } from '../../src/platform/host.ts';
import { clock } from '../support/clock.ts';
import { startHttpPeer } from '../support/loopback.ts';
import { emptyFolder, launch } from '../support/process.ts';
import { useShop } from '../support/shop.ts';
import { runByHand, startBotApi, TOKEN } from '../telegram/bot-api.ts';

const shop = useShop();
const API = '/api/support-ticket';
/**
 * The support code S-3F2A1B seen below is made of the first six digits of this id, in upper case.
 */
const ID = '3f2a1b4c-0000-4000-8000-000000000000';
const TICKET = { client_ticket_id: ID, subject: ' Printer ', message: 'It is silent', category: 'printer' };

const rows = () => sql<SupportTicketOutboxRow>('SELECT * FROM support_ticket_outbox ORDER BY rowid').all();
const payloads = () => rows().map((row) => JSON.parse(row.payload));
/**
 * A function, because the peer's port is known only once it listens. The tests stub these
 * variables in this process or hand them to a launched one.
 */
const relayEnv = (origin: string) => ({
  PELLIC_SUPPORT_RELAY_URL: `${origin}/tickets`,
  PELLIC_SETUP_TOKEN: 'setup-key',
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(join(shop.dataDir, 'support-telegram.json'), { force: true });
});

it('keeps a ticket until there is a relay, retries a 502, and delivers its exact text once', async () => {
  await runByHand(supportTicketSender);
  const contact_phone = '(212) 555-0123';
  expect((await shop.owner.post(API, { ...TICKET, contact_phone, log_tail: 'last line' })).status).toBe(202);
  // Repeating a client_ticket_id is answered as queued but adds no row and changes nothing: the
  // text delivered later still has the first subject.
  expect((await shop.owner.post(API, { ...TICKET, subject: 'Again' })).body).toMatchObject({ status: 'queued' });
  // With no relay configured, a run must not count as an attempt.
  await supportTicketSender.runOnce();
  expect(rows()).toMatchObject([{ status: 'pending', attempt_count: 0 }]);

  const statuses = [502, 200];
  // Only a POST takes a status from the list, because && stops early for other methods. Those, and
  // any POST after the second, get 404.
  const relay = await startHttpPeer(
    ({ method }, res) => void res.writeHead((method === 'POST' && statuses.shift()) || 404).end(),
  );
  for (const [name, value] of Object.entries(relayEnv(relay.origin))) vi.stubEnv(name, value);
  await supportTicketSender.runOnce();
  // The first failure sets the next attempt 30 seconds ahead, so this second run has to leave
  // attempt_count at 1.
  await supportTicketSender.runOnce();
  const last_error = 'support relay answered 502';
  expect(rows()).toMatchObject([
    { status: 'failed', attempt_count: 1, next_attempt_at: '2026-03-10 12:00:30', last_error },
  ]);

  clock.advance({ seconds: 30 });
  await supportTicketSender.runOnce();
  // The ticket is delivered by now; a further POST would show up as a third entry in sent.
  await supportTicketSender.runOnce();
  const sent = relay.requests.filter((request) => request.url.pathname === '/tickets');
  expect(sent.map((request) => request.headers['x-pellic-setup-token'])).toEqual(['setup-key', 'setup-key']);
  // The text is compared whole, so a change of wording or order fails here. The subject arrives
  // trimmed and the phone number with its country code: (212) 555-0123 becomes +12125550123. The
  // attachment is the indented diagnostics followed by the log tail.
  expect(JSON.parse(String(sent[1]?.body))).toEqual({
    code: 'S-3F2A1B',
    subject: 'Printer',
    text: `Заявка в поддержку Pellic · S-3F2A1B
Кафе: Corner Café, US
От: Olive Owner · owner · +12125550123 · owner@example.invalid
Раздел: printer · срочность: normal
Тема: Printer

It is silent

Код: support.printer
Версия ${host().version}, ${process.platform}`,
    attachment: expect.stringMatching(/^\{\n {2}"category": "printer",.*\}\n\n--- log ---\nlast line$/s),
  });
  expect(await shop.owner.get(`${API}/${ID}/status`).ok()).toEqual({
    status: 'delivered',
    support_code: 'S-3F2A1B',
    last_error: null,
  });
});

it("uses the support team's chat, honours its wait, and does not resend for a lost attachment", async () => {
  await runByHand(supportTicketSender);
  const bot = await startBotApi();
  writeFileSync(join(shop.dataDir, 'support-telegram.json'), JSON.stringify({ token: TOKEN, chat_id: -77 }));
  await shop.owner.post(API, TICKET).ok();
  await shop.owner.post(API, { subject: 'Second', message: 'Too' }).ok();

  // The wait of 20 seconds comes from the bot's answer, not from the sender's own 30. It also ends
  // the run: the second ticket stays pending, untried.
  bot.script.push({ status: 429, description: `slow down ${TOKEN}`, parameters: { retry_after: 20 } });
  await supportTicketSender.runOnce();
  expect(rows()).toMatchObject([{ next_attempt_at: '2026-03-10 12:00:20' }, { status: 'pending' }]);
  // The bot's description contains the token, and this route answers without sign-in, so the
  // stored error must have it cut out.
  expect((await shop.anonymous.get(`${API}/pre-login/${ID}/status`).ok()).last_error).toBe('slow down <redacted>');

  clock.advance({ seconds: 20 });
  // Each ticket takes two requests, a message and then its attachment, so the 413 hits the second
  // attachment. Its message has already arrived, and a retry would post that twice; the ticket
  // therefore counts as delivered, with the loss noted in last_error.
  bot.script.push('ok', 'ok', 'ok', { status: 413, description: 'too big' });
  await supportTicketSender.runOnce();
  expect(bot.messages.map((message) => message.chat_id)).toEqual(['-77', '-77']);
  // Request 0 was the one refused with 429 and request 1 the first ticket's message, so index 2 is
  // its attachment.
  expect(String(bot.requests[2]?.body)).toMatch(/filename="S-3F2A1B.txt".*Corner Café.*S-3F2A1B: Printer.*-77/s);
  expect(rows()).toMatchObject([
    { status: 'delivered', last_error: null },
    { status: 'delivered', last_error: 'attachment not sent: too big' },
  ]);
});

it('does not lose a ticket when the process is killed while delivering it', { timeout: 120_000 }, async () => {
  // The request in hand is already counted, so the first POST gets no reply body and the second
  // gets one. posts is defined below, which works because the handler runs only once a request
  // comes in.
  const relay = await startHttpPeer(({ method }) => (method === 'POST' && posts().length > 1 ? {} : undefined));
  const posts = () => relay.requests.filter((request) => request.method === 'POST');
  const folder = emptyFolder();
  const first = launch(folder, relayEnv(relay.origin));
  await (await first.ready()).main.post(`${API}/pre-login`, TICKET).ok();
  await vi.waitUntil(() => posts().length === 1, 20_000);
  // The relay has the ticket, but the process has not recorded a delivery. SIGKILL leaves it no
  // chance to tidy up, so the row on disk is all that the next process has.
  first.child.kill('SIGKILL');
  // Both processes use one folder, so the first must be gone before the second starts.
  await first.exitCode;

  const second = launch(folder, relayEnv(relay.origin));
  const { main } = await second.ready();
  const status = async () => (await main.get(`${API}/pre-login/${ID}/status`).ok()).status;
  await expect.poll(status, { interval: 500, timeout: 20_000 }).toBe('delivered');
  // The same ticket reaches the relay twice: a delivery cut off midway is repeated rather than
  // lost.
  expect(posts()).toHaveLength(2);
});

/**
 * Valid as it stands when correlation_id equals ID; the rows below spoil one thing at a time.
 */
const failure = { capture_point: 'hb.backend.http.unhandled', operation_id: ID, outcome: 'unknown' };

// Blanks count as missing, and a null operation_failure is refused rather than taken as absent. An
// unknown key inside it is refused too.
it.each([
  [{ message: '  ' }, 'subject and message are required'],
  [{ operation_failure: null }, 'invalid operation_failure'],
  [{ operation_failure: { ...failure, message: 'x' }, correlation_id: ID }, 'invalid operation_failure'],
  [{ operation_failure: { ...failure, capture_point: 'x' }, correlation_id: ID }, 'invalid operation_failure'],
  [{ operation_failure: failure, correlation_id: 'other' }, 'operation_failure must match correlation_id'],
  [{ contact_email: 'a@b' }, 'contact_email must be a valid email address'],
  [{ contact_phone: '12' }, 'contact_phone must be a valid phone number'],
  [{ diagnostics: { big: 'x'.repeat(15_000) } }, 'diagnostics are too large'],
])('refuses ticket %# and queues nothing', async (changes, error) => {
  expect(await shop.owner.post(API, { ...TICKET, ...changes })).toMatchObject({ status: 400, body: { error } });
  expect(rows()).toEqual([]);
});

it('bounds what a screen sends, and lets it override no fact of the system', async () => {
  const diagnostics = { app_version: 'forged', screen: 'pos' };
  // The tail is cut by bytes, not characters. Of the last 200,000 bytes, "!" takes 1 and 99,999
  // two-byte letters take 199,998; the byte left over is half a letter and decodes to U+FFFD.
  const long = { subject: 's'.repeat(300), log_tail: `${'a'.repeat(100_000)}${'é'.repeat(100_000)}!` };
  const odd = { severity: 'critical', category: 'billing', operation_failure: failure, correlation_id: ID };
  await shop.owner.post(API, { ...TICKET, ...long, ...odd, diagnostics }).ok();
  const { system } = (await shop.owner.get('/api/diagnostics/support-bundle').ok()).bundle;
  expect(system).toMatchObject({ restaurant_name: 'Corner Café', app_version: host().version });
  // The forged app_version gives way to the system's own value, while screen, which the system
  // does not set, is kept. The severity and category sent do not get through either: they end as
  // normal and support.general.
  expect(payloads()).toMatchObject([
    {
      subject: 's'.repeat(255),
      severity: 'normal',
      event_code: 'support.general',
      log_tail: `\uFFFD${'é'.repeat(99_999)}!`,
      diagnostics: { ...system, screen: 'pos', operation_failure: { correlation_id: ID, outcome: 'unknown' } },
    },
  ]);
});

it('tells nothing of the shop before sign-in, even with a token, and takes five tickets', async () => {
  const profile = await shop.owner.get(`${API}/pre-login/profile`).ok();
  // Dropping the empty values leaves just the version and the platform, although the request
  // carries the owner's token.
  expect(Object.values(profile).filter(Boolean)).toEqual([host().version, process.platform]);
  const statuses = [];
  // The first number has no country code and is refused. That refusal does not use up the
  // allowance: five tickets still pass before the 429, and they count although they share one id.
  for (const contact_phone of ['2125550123', '', '', '', '', '']) {
    statuses.push((await shop.owner.post(`${API}/pre-login`, { ...TICKET, contact_phone })).status);
  }
  expect(statuses).toEqual([400, 202, 202, 202, 202, 429]);
  expect(rows()[0]?.payload).not.toMatch(/Corner|Olive|owner|New_York/);
  // An upper-case id passes the format check and is merely not found, whereas a malformed one gets
  // 400.
  expect((await shop.owner.get(`${API}/${ID.toUpperCase()}/status`)).status).toBe(404);
  expect((await shop.owner.get(`${API}/nonsense/status`)).status).toBe(400);
});

it('contacts nobody while nothing is configured', async () => {
  // The spy lets calls through, so the shop's own client still works; its requests are filtered
  // out at the end.
  const fetches = vi.spyOn(globalThis, 'fetch');
  onTestFinished(() => void vi.restoreAllMocks());
  await shop.owner.post(API, TICKET).ok();
  const consent = await shop.owner.put('/api/support-snapshot/consent', { granted: true }).ok();
  // The choice is stored even though there is no cloud to send to.
  expect(consent).toMatchObject({ available: false, consent: 'granted' });
  const pairing = await shop.owner.post('/api/support-remote/pair', { code: 'ABCD1234' });
  expect(pairing).toMatchObject({ status: 409, body: { error: 'unavailable', code: 'unavailable' } });
  await Promise.all([supportTicketSender.runOnce(), supportSnapshotSender.runOnce()]);
  expect(fetches.mock.calls.filter(([url]) => !String(url).startsWith(shop.owner.origin))).toEqual([]);
});

it('shows the companion app with a QR code only when it has an HTTPS page', async () => {
  // Fetched afresh on each call, so the second check sees the variable stubbed in between, without
  // a restart.
  const card = async () => (await shop.owner.get('/api/more-apps/tiberly').ok()).app;
  expect(await shop.owner.get('/api/more-apps').ok()).toEqual({ apps: [] });
  expect(await card()).toMatchObject({ id: 'tiberly', landing_url: null, qr_data_url: null, available: false });
  vi.stubEnv('MIREL_COMPANION_APP_URL', 'https://app.example.invalid/');
  expect(await card()).toMatchObject({ qr_data_url: expect.stringMatching(/^data:image\/png/), available: true });
});
