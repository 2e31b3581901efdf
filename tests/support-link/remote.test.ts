import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { sqlValue } from '../../src/db/sql.ts';
import { resolveRemoteChannel, resolveSnapshotChannel } from '../../src/links/support/channels.ts';
import { supportRequestRefusal } from '../../src/links/support/remote/refusals.ts';
import { RequestReplayer } from '../../src/links/support/remote/replay.ts';
import { activeSupportSessions, closeAllSupportSessions } from '../../src/links/support/remote/sessions.ts';
import { supportRemote } from '../../src/links/support/remote/tunnel.ts';
import { log } from '../../src/platform/log.ts';
import { setBoundPort } from '../../src/platform/ports.ts';
import { clock, holdTimers, until } from '../support/clock.ts';
import { startHttpPeer } from '../support/loopback.ts';
import { useShop } from '../support/shop.ts';
import { PATIENCE, SID, startSupportConsole } from './console.ts';

const shop = useShop();
const API = '/api/support-remote';

const keyFile = () => join(shop.dataDir, 'support-remote.json');
const status = () => shop.owner.get(`${API}/status`).ok();

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(keyFile(), { force: true });
  closeAllSupportSessions();
  supportRemote.restart();
});

async function desktopCloud() {
  const cloud = await startSupportConsole();
  vi.stubEnv('PELLIC_CLOUD_URL', `${cloud.origin}/`);
  return cloud;
}

async function inSession() {
  const cloud = await desktopCloud();
  await shop.owner.post(`${API}/pair`, { code: 'abcd-12 34' }).ok();
  await cloud.frame(({ t }) => t === 'hello');
  expect(await cloud.open()).toEqual({ t: 'opened', sid: SID });
  return cloud;
}

/** Puts a peer in the main listener's place, to see what a replay sends and to answer as no route does. */
async function replayAgainst(answer: Parameters<typeof startHttpPeer>[0]) {
  const peer = await startHttpPeer(answer);
  setBoundPort('server', Number(new URL(peer.origin).port));
  onTestFinished(() => setBoundPort('server', shop.ports.server));
  return peer;
}

describe('a support session', () => {
  it('is paired, opened for two hours, and works as the owner while no credential leaves', async () => {
    const cloud = await inSession();
    const [{ device_id, device_secret, ...pairing }] = cloud.pairings;
    expect(pairing).toEqual({ code: 'ABCD1234', name: 'Corner Café' });
    const headers = { 'x-pellic-device-id': device_id, 'x-pellic-device-key': device_secret };
    expect(cloud.upgrades).toMatchObject([{ path: `${API}/tunnel`, headers }]);
    expect(readFileSync(keyFile(), 'utf8')).not.toContain(device_secret);

    const seen = await cloud.request('get', `${API}/status`, undefined, { headers: { 'x-accept-renewed-token': '1' } });
    expect(seen.body).toMatchObject({
      viewer_is_support: true,
      connected: true,
      label: 'Corner till',
      sessions: [{ staff: 'Sam Support', expires_at: '2026-03-10T14:00:00.000Z' }],
    });
    const me = await cloud.request('GET', '/api/auth/me');
    expect(me.body.user.id).toBe(shop.owner.id);
    expect((await cloud.request('POST', '/api/categories', { name: 'Tea' })).status).toBe(201);
    expect(JSON.stringify([cloud.frames.filter(({ t }) => t !== 'data'), me.body])).not.toMatch(/eyJ|proof|cookie/);

    const stolen = shop.anonymous.withToken(activeSupportSessions()[0]?.token ?? '');
    const forged = { 'x-pellic-support-session': SID, 'x-pellic-support-proof': '0'.repeat(64) };
    for (const path of ['/api/categories', '/api/auth/me']) expect((await stolen.get(path, forged)).status).toBe(401);

    for (const hours of [2, -24]) {
      clock.advance({ hours });
      expect(await cloud.request('GET', '/api/categories')).toMatchObject({
        status: 401,
        failure: 'support session ended',
      });
    }
  });

  it('is refused what is forbidden, in any disguise, and changes nothing', async () => {
    const cloud = await inSession();
    const changes = () => sqlValue('SELECT total_changes()').get();
    const before = changes();
    const refused = await cloud.request('POST', '/API/%44b/backup/', {});
    const error = 'Недоступно поддержке Pellic: the database is not available to support';
    expect(refused).toMatchObject({ status: 403, body: { error, code: 'support_forbidden' } });
    for (const key of ['support_snapshot_consent', 'support_remote_access']) {
      expect((await cloud.request('PUT', `/api/settings/${key}`, { value: 'granted' })).status).toBeGreaterThanOrEqual(
        400,
      );
    }
    expect(await cloud.request('GET', '/api//db')).toMatchObject({ status: 400, failure: 'bad path' });
    expect(changes()).toBe(before);
  });

  it('hands the API the very body that was judged, whatever its headers say of it', async () => {
    const cloud = await inSession();
    const disguises = [
      { 'content-type': 'application/json; charset=utf-7' },
      { 'content-type': 'application/json', 'Content-Encoding': 'br' },
    ];
    for (const [n, headers] of disguises.entries()) {
      const reply = await cloud.request('POST', '/api/categories', { name: `T+AGU-a ${n}` }, { headers });
      expect(reply.body).toMatchObject({ category: { name: `T+AGU-a ${n}` } });
    }

    const local = await replayAgainst(() => 'seen');
    const headers = { 'content-type': 'text/csv', 'idempotency-key': 'k', 'x-not-listed': '1' };
    await cloud.request('POST', '/api/x', '{"password":"x"}', { headers });
    await cloud.request('GET', '/api/x', { password: 'x' });
    const [other, read] = local.requests.map((request) => request.headers);
    expect(other).toMatchObject({ 'content-type': 'application/octet-stream', 'idempotency-key': 'k' });
    expect([other?.['x-not-listed'], read?.['content-length']]).toEqual([undefined, undefined]);
  });

  it('switches nothing on that would go on sending after it has ended', async () => {
    const automation = '/api/whatsapp/automation';
    const zRule = { trigger: 'z_report_day_close', enabled: false, recipientPhone: '+12125550123' };
    const { config } = await shop.owner.put(automation, { rules: [zRule] }).ok();
    const cloud = await inSession();
    const error = 'Недоступно поддержке Pellic: only the owner changes this';
    for (const [method, path, body] of [
      ['PUT', '/api/settings/product-analytics', { level: 'full' }],
      ['PUT', '/api/settings/telemetry_enabled', { value: true }],
      ['PUT', '/api/settings/diagnostics%5Fconsent/', { value: true }],
      ['PUT', '/api/settings/diagnostics_transmission_enabled', { value: true }],
      ['POST', '/api/telegram/bind-group', {}],
      ['PUT', automation, { rules: [{ id: ' z_report_day_close', recipientPhone: '+12125550199' }] }],
      ['PUT', automation, { rules: [{ ...zRule, enabled: true }] }],
    ] as const) {
      expect(await cloud.request(method, path, body), path).toMatchObject({ status: 403, body: { error } });
    }

    // The screens send the whole configuration back, the Z rule included.
    const saved = await cloud.request('PUT', automation, { ...config, safety: { maxPerCustomerPerWeek: 3 } });
    expect(saved.body.config).toMatchObject({ rules: config.rules, safety: { maxPerCustomerPerWeek: 3 } });
  });

  it('survives nonsense from the far side', async () => {
    const cloud = await inSession();
    for (const frame of [null, 7, [], { t: 'open', sid: { toString: 1 } }, { t: 'abort' }]) cloud.send(frame);
    expect((await cloud.request('GE T', '/api/categories')).status).toBe(502);
    expect(
      (await cloud.request('GET', '/api/categories', undefined, { headers: { accept: 'b\r\nc: d' } })).status,
    ).toBe(502);
    expect((await cloud.open({ sid: SID.slice(1) })).error).toBe('bad session');
    expect((await cloud.open({ expires_at: 'soon' })).error).toBe('session already over');
    expect((await cloud.request('GET', '/api/categories')).status).toBe(200);
  });

  it('ends when staff say so, and the tunnel closes only when the owner declines', async () => {
    const cloud = await inSession();
    const cashier = await shop.as('cashier');
    expect(await cashier.post(`${API}/end`).ok()).toEqual({ ended: 1 });
    expect((await cloud.request('GET', '/api/categories')).status).toBe(401);

    await cloud.open();
    await shop.owner.put('/api/settings/offline-mode', { offline_mode: true }).ok();
    expect((await cloud.request('GET', '/api/categories')).status).toBe(200);
    expect((await cashier.put(`${API}/enabled`, { enabled: false })).status).toBe(403);
    const declined = await shop.owner.put(`${API}/enabled`, { enabled: false }).ok();
    expect(declined).toMatchObject({ enabled: false, connected: false, sessions: [] });
    await cloud.frame(({ by }) => by === 'disabled');
    expect(cloud.frames.filter(({ t }) => t === 'ended').map(({ by }) => by)).toEqual(['cafe', 'disabled']);
  });

  it("streams 600 KiB in three frames, and swaps the far side's headers for its own", async () => {
    const cloud = await inSession();
    const answered = { 'set-cookie': 'a=b', 'x-renewed-token': 't', 'x-kept': 'yes' };
    const local = await replayAgainst((_, res) => void res.writeHead(200, answered).end(Buffer.alloc(600 * 1024)));
    const headers = { Cookie: 'c', 'X-Forwarded-For': '127.0.0.1', 'x-pellic-setup-token': 'k', accept: '*/*' };
    const reply = await cloud.request('GET', '/big?x=1', undefined, { headers, ip: '::ffff:203.0.113.9' });
    await cloud.request('GET', '/', undefined, { ip: 'nowhere' });

    expect(reply.pieces.map((piece) => piece.length / 1024)).toEqual([256, 256, 88]);
    expect(Object.keys(reply.head.headers).filter((name) => name in answered)).toEqual(['x-kept']);
    expect(local.requests.map((request) => request.headers['x-forwarded-for'])).toEqual([
      '203.0.113.9',
      '198.51.100.1',
    ]);
    const passed = Object.keys(local.requests[0]?.headers ?? {});
    expect(passed.filter((name) => /^(cookie|accept|x-pellic-setup-token)$/.test(name))).toEqual(['accept']);
  });

  it('holds the local answer back until the frame before has left', async () => {
    const cloud = await inSession();
    await replayAgainst((_, res) => void res.end(Buffer.alloc(600 * 1024)));
    const sent: string[] = [];
    let letThrough = () => {};
    const bufferEmptied = new Promise<void>((resolve) => {
      letThrough = resolve;
    });
    const overSlowLine = new RequestReplayer(({ t }) => {
      sent.push(t);
      return bufferEmptied;
    });
    overSlowLine.replay({ id: 'slow', sid: SID });
    await vi.waitUntil(() => sent.includes('data'), PATIENCE);
    // Meanwhile the same answer passes whole through the real tunnel.
    await cloud.request('GET', '/');
    expect(sent).toEqual(['head', 'data']);
    letThrough();
    await vi.waitUntil(() => sent.includes('end'), PATIENCE);
    expect(sent).toEqual(['head', 'data', 'data', 'data', 'end']);
  });

  it('passes an event stream on at once, drops it on request, and reports one that breaks off', async () => {
    const cloud = await inSession();
    let closed = 0;
    await replayAgainst(({ url }, res) => {
      res.on('close', () => closed++).writeHead(200, { 'content-type': 'text/event-stream' });
      res.write('data: 1\n\n', () => url.pathname === '/broken' && res.destroy());
    });
    cloud.send({ t: 'req', id: 'live', sid: SID });
    expect(atob((await cloud.frame(({ t }) => t === 'data')).b64)).toBe('data: 1\n\n');
    cloud.send({ t: 'abort', id: 'live' });
    await vi.waitUntil(() => closed === 1, PATIENCE);
    expect((await cloud.request('GET', '/broken')).failure).toBe('answer broke off');
    expect(cloud.frames.filter(({ id }) => id === 'live').map(({ t }) => t)).toEqual(['head', 'data']);
  });

  it('drops a request in flight for a new one under the same id', async () => {
    const cloud = await inSession();
    let isFirstClosed = false;
    const local = await replayAgainst(({ url }, res) => {
      if (url.pathname === '/second') return 'second';
      res.on('close', () => {
        isFirstClosed = true;
      });
    });
    cloud.send({ t: 'req', id: 'same', sid: SID, url: '/first' });
    await vi.waitUntil(() => local.requests.length, PATIENCE);
    expect((await cloud.request('GET', '/second')).body).toBe('second');
    expect(isFirstClosed).toBe(false);
    cloud.send({ t: 'req', id: 'same', sid: SID, url: '/second' });
    await cloud.frame(({ t, id }) => t === 'end' && id === 'same');
    await vi.waitUntil(() => isFirstClosed, PATIENCE);
    expect(cloud.frames.filter(({ id }) => id === 'same').map(({ t }) => t)).toEqual(['head', 'data', 'end']);
  });
});

describe('pairing and channels', () => {
  it('maps each failure of a pairing and stores no key', async () => {
    const cloud = await desktopCloud();
    const pair = async (pairingStatus: number, code = 'ABCD1234') => {
      cloud.pairingStatus = pairingStatus;
      const reply = await shop.owner.post(`${API}/pair`, { code });
      return `${reply.status} ${reply.body.error}`;
    };
    expect([await pair(200, 'ABC-1234'), await pair(404), await pair(500)]).toEqual([
      '400 bad code',
      '400 bad_code',
      '502 refused',
    ]);
    await shop.owner.put('/api/settings/offline-mode', { offline_mode: true }).ok();
    expect(await pair(200)).toBe('502 network');
    expect(cloud.pairings).toHaveLength(2);
    expect(await status()).toMatchObject({ paired: false, needs_code: true });
  });

  it('reads a plain key, forgets one that the cloud refuses, and takes a foreign one for none', async () => {
    const cloud = await desktopCloud();
    cloud.upgradeStatus = 401;
    writeFileSync(keyFile(), JSON.stringify({ device: { id: 'a', secret: 'plain' } }));
    supportRemote.restart();
    await expect
      .poll(status, { timeout: 10_000 })
      .toMatchObject({ needs_code: true, last_error: 'Pellic cloud answered 401' });
    expect(cloud.upgrades[0]?.headers['x-pellic-device-key']).toBe('plain');
    writeFileSync(keyFile(), JSON.stringify({ device: { id: 'a', secret: 'enc:AAAA' } }));
    expect((await status()).paired).toBe(false);
  });

  it('doubles its wait to five minutes while it is refused, and starts over once it has been connected', async () => {
    const cloud = await desktopCloud();
    cloud.upgradeStatus = 503;
    writeFileSync(keyFile(), JSON.stringify({ device: { id: 'a', secret: 'plain' } }));
    holdTimers();
    supportRemote.restart();
    async function nextWait(): Promise<number> {
      await until(() => vi.getTimerCount());
      const from = Date.now();
      vi.advanceTimersToNextTimer();
      return (Date.now() - from) / 1000;
    }
    const waits = [];
    for (let attempt = 0; attempt < 9; attempt++) waits.push(await nextWait());
    expect(waits).toEqual([0.2, 5, 10, 20, 40, 80, 160, 300, 300]);

    cloud.upgradeStatus = 101;
    await until(() => cloud.frames.length);
    cloud.hangUp();
    expect(await nextWait()).toBe(5);
  });

  it('quotes nothing of a broken key file in the log', async () => {
    const warn = vi.spyOn(log, 'warn');
    onTestFinished(() => warn.mockRestore());
    writeFileSync(keyFile(), '{"secret":hush}');
    expect((await status()).paired).toBe(false);
    expect(warn).toHaveBeenCalledWith('[SupportRemote] support-remote.json unreadable: not a JSON object');
  });

  it('connects a hosted register to its relay by the setup key, without a pairing', async () => {
    const relay = await startSupportConsole();
    vi.stubEnv('PELLIC_SUPPORT_RELAY_URL', `${relay.origin}/tickets`).stubEnv('PELLIC_SETUP_TOKEN', 'setup-key');
    supportRemote.restart();
    await relay.frame(({ t }) => t === 'hello');
    expect(relay.upgrades).toMatchObject([
      { path: '/internal/support-tunnel', headers: { 'x-pellic-setup-token': 'setup-key' } },
    ]);
    expect(await status()).toMatchObject({ channel: 'hosted', connected: true, paired: true, needs_code: false });
    expect((await shop.owner.post(`${API}/pair`, { code: 'ABCD1234' })).status).toBe(409);
  });

  it.each([
    [
      'http://127.0.0.1:9/x',
      'https://a.test',
      'ws://127.0.0.1:9/internal/support-tunnel',
      'http://127.0.0.1:9/internal/support-snapshot',
    ],
    ['http://127.0.0.1:9', 'https://a.test//', 'https://a.test', 'https://a.test/api/support-snapshot'],
    ['http://10.0.0.1:9/', 'https://a.test/v1', undefined, 'https://a.test/v1/api/support-snapshot'],
    ['http://127.0.0.1:9@a.test/', 'http://a.test:80', undefined, undefined],
  ])('resolves relay %s and cloud %s', (relay, base, remote, snapshot) => {
    vi.stubEnv('PELLIC_SETUP_TOKEN', 'key')
      .stubEnv('PELLIC_SUPPORT_RELAY_URL', relay)
      .stubEnv('PELLIC_CLOUD_URL', base);
    const channel = resolveRemoteChannel();
    expect(channel?.kind === 'desktop' ? channel.base : channel?.url).toBe(remote);
    expect(resolveSnapshotChannel()?.url).toBe(snapshot);
  });
});

const nested = (depth: number) => `${'['.repeat(depth)}1${']'.repeat(depth)}`;
const STAFF = 'staff passwords and PINs stay with the café';
const KEYS = 'passwords, PINs and keys stay with the café';

it.each<[request: string, refusal: string | null, body?: string, contentType?: string]>([
  ['GET /api/%2e%2e/db', 'bad path'],
  ['GET /api/x/../db', 'bad path'],
  ['GET /api/a%2Fb', 'bad path'],
  ['GET /api/a#b', 'bad path'],
  ['GET /api/%zz', 'bad path'],
  ['GET /api/é', 'bad path'],
  ['POST /pos', 'only pages can be opened'],
  ['GET /Downloads/a.exe', 'downloads stay in the café'],
  ['GET /pos?next=//a', null],
  ['GET /api/auth/setup/status', null],
  ['POST /api/auth/me', 'sign-in is not available to support'],
  ['GET /api/db-tools/backups', 'the database is not available to support'],
  ['PUT /api/support-remote/enabled', 'only the owner changes remote access'],
  ['POST /api/support-remote/end', null],
  ['PUT /api/support-snapshot/consent', 'only the owner changes this'],
  ['GET /api/support-snapshot', null],
  ['GET /api/whatsapp/QR', 'the café’s WhatsApp account stays with the café'],
  ['GET /api/whatsapp/status', null],
  ['DELETE /api/telegram/token/', 'keys, accounts and permissions stay with the owner'],
  ['POST /api/users/1/reset-password', STAFF],
  ['PUT /api/staff/1', 'staff changes must be JSON', 'pin=1', 'text/plain'],
  ['PUT /api/staff/1', STAFF, '{"loginPIN":false}'],
  ['PUT /api/staff/1', null, '{"pin":"","name":"Ann"}', 'application/json; charset="UTF-8"'],
  ['PUT /api/staff/1', KEYS, '{"more":{"p\\u0069n":0}}'],
  ['PUT /api/x', 'malformed JSON', '{'],
  ['PUT /api/x', KEYS, '{"a":[{"key":"bot_token","value":"1"}]}'],
  ['PUT /api/x', KEYS, '{"myApiKey":"1"}'],
  ['PUT /api/x', null, '{"pinned":true,"spinner":1,"master_pin":null}'],
  ['PUT /api/x', null, nested(20)],
  ['PUT /api/x', KEYS, nested(21)],
  ['PUT /api/x', KEYS, '['.repeat(300)],
  ['POST /api/x', null, 'password,1', 'text/csv'],
])('judges %s: %s', (request, refusal, body = '', contentType = 'application/json') => {
  const [method = '', url = ''] = request.split(' ');
  expect(supportRequestRefusal(method, url, Buffer.from(body), contentType)).toBe(refusal);
});
