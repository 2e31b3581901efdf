import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';
import { probeBackendHealth } from '../../src/api/listeners/health-probe.ts';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { getConfigDir } from '../../src/db/paths.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { log } from '../../src/platform/log.ts';
import * as diagnostics from '../../src/shop/diagnostics/capture.ts';
import { on } from '../../src/shop/events.ts';
import { clock } from '../support/clock.ts';
import { startHttpPeer } from '../support/loopback.ts';
import { useShop } from '../support/shop.ts';
import { rawRequest } from './raw-http.ts';

const adapters = vi.hoisted(() => vi.fn(() => ({})));
vi.mock('node:os', async (original) => ({ ...(await original()), networkInterfaces: adapters }));

const shop = useShop();

const LISTENERS = ['server', 'kds', 'serverApp'] as const;

async function postText(port: number, path: string, body: string | Buffer<ArrayBuffer>, more: object = {}) {
  // A kept connection could time out while a huge body is being made ready.
  const headers = { 'content-type': 'application/json', connection: 'close', ...more };
  const response = await fetch(`http://127.0.0.1:${port}${path}`, { method: 'POST', headers, body });
  return [response.status, await response.text()];
}

describe('bodies', () => {
  it('answers malformed JSON before authentication, and never logs what it held', async () => {
    const logged = vi.spyOn(log, 'error');
    onTestFinished(() => logged.mockRestore());
    const answers = LISTENERS.map((name) => postText(shop.ports[name], '/api/pos-info', '{"password": hunter2}'));
    expect(await Promise.all(answers)).toEqual([
      [400, '{"error":"Malformed JSON request body"}'],
      [500, '{"error":"Internal server error"}'],
      [500, '{"error":"Internal server error"}'],
    ]);
    expect(logged).toHaveBeenCalledTimes(2);
    expect(inspect(logged.mock.calls, { depth: 5 })).not.toContain('hunter2');
  });

  const ofSize = (bytes: number) => `{${' '.repeat(bytes - 2)}}`;
  const asOwner = async () => ({ authorization: `Bearer ${await shop.owner.token()}` });

  it('gives a ticket before sign-in 300 kB, and someone who is signed in 50 MB', async () => {
    const { server, serverApp } = shop.ports;
    const preLogin = '/api/support-ticket/pre-login';
    const overLimit = Buffer.alloc(52_428_801, ' ');
    expect((await postText(server, preLogin, ofSize(307_200)))[0]).not.toBe(413);
    expect(await postText(server, preLogin, ofSize(307_201))).toEqual([413, '{"error":"Request body is too large."}']);
    for (const port of [server, serverApp]) {
      expect((await postText(port, '/api/orders', ofSize(2_000_000), await asOwner()))[0]).toBe(400);
      const answer = await postText(port, '/api/orders', overLimit, await asOwner());
      expect(answer).toEqual([413, expect.stringContaining('JSON imports are limited to 50mb')]);
    }
    // A busy machine takes its time over 100 MB.
  }, 120_000);

  it.each(LISTENERS)('reads on %s at most 100 kB without a live session, and nothing compressed', async (name) => {
    const { access_token } = await shop.owner.post('/api/auth/refresh').ok();
    await shop.anonymous.withToken(access_token).post('/api/auth/logout').ok();
    const send = (body: string | Buffer<ArrayBuffer>, headers?: object) =>
      postText(shop.ports[name], '/api/auth/login', body, headers);
    expect((await send(ofSize(102_400), { 'content-encoding': 'Identity' }))[0]).toBe(400);

    for (const sender of [{}, { authorization: `Bearer ${access_token}` }]) {
      const refusal = await send(ofSize(102_401), sender);
      expect(refusal[0]).toBe(413);
      for (const [coding, body] of Object.entries({
        gzip: gzipSync('{}'),
        Deflate: deflateSync('{}'),
        br: brotliCompressSync('{}'),
        'gzip, br': brotliCompressSync(gzipSync('{}')),
      })) {
        expect(await send(body, { ...sender, 'content-encoding': coding })).toEqual(refusal);
      }
    }
    expect((await send(gzipSync('{}'), { ...(await asOwner()), 'content-encoding': 'gzip' }))[0]).toBe(400);
  });

  it('refuses a compressed ticket before sign-in, and inflates up to the limit for someone who is signed in', async () => {
    const send = async (path: string, bytes: number, headers: object) =>
      postText(shop.ports.server, path, gzipSync(ofSize(bytes)), { 'content-encoding': 'gzip', ...headers });
    const preLogin = '/api/support-ticket/pre-login';
    expect(await send(preLogin, 2, {})).toEqual([413, '{"error":"Request body is too large."}']);
    expect((await send(preLogin, 307_200, await asOwner()))[0]).toBe(400);
    expect((await send(preLogin, 307_201, await asOwner()))[0]).toBe(413);
    expect((await send('/api/orders', 2_000_000, await asOwner()))[0]).toBe(400);
  });

  it.each(['server', 'serverApp'] as const)(
    'blames a large body on %s on the session that has expired',
    async (name) => {
      const headers = await asOwner();
      clock.advance({ hours: 25 });
      const answer = await postText(shop.ports[name], '/api/orders', ofSize(2_000_000), headers);
      expect(answer).toEqual([413, expect.stringContaining('Your session has ended')]);
    },
  );

  it.each(LISTENERS)("answers a stranger's GET on %s without reading its body", async (name) => {
    const announced = { 'Content-Type': 'application/json', 'Content-Length': '100000' };
    expect((await rawRequest(shop.ports[name], 'GET /api/health', announced)).status).toBe(200);
  });

  it('refuses deep nesting unparsed and in any charset, but not brackets within a text', async () => {
    const nested = (levels: number) => `${'['.repeat(levels)}${']'.repeat(levels)}`;
    const parse = vi.spyOn(JSON, 'parse');
    onTestFinished(() => parse.mockRestore());
    const send = async (body: string | Buffer<ArrayBuffer>, charset = 'utf-8') => {
      const headers = { 'content-type': `application/json; charset=${charset}` };
      return (await postText(shop.ports.server, '/api/orders', body, headers))[0];
    };
    expect([
      await send(nested(256)),
      await send(JSON.stringify([`"${nested(300)}`])),
      await send(nested(257)),
      await send(`["\\\\",${nested(257)}]`),
      // One byte of this letter is a quotation mark, so that read as UTF-8 the brackets would lie within a text.
      await send(Buffer.from(`["\u0422",${nested(257)}]`, 'utf16le'), 'utf-16le'),
      await send(Buffer.from('{}', 'utf16le'), 'utf-16le'),
      await send('{}', 'UTF-7'),
    ]).toEqual([401, 401, 400, 400, 400, 401, 415]);
    expect(parse).not.toHaveBeenCalledWith(nested(257), undefined);
  });
});

describe('headers', () => {
  it('forbids the caching of API answers, refusals included', async () => {
    for (const { headers } of [await shop.owner.get('/api/pos-info'), await shop.anonymous.get('/api/pos-info')]) {
      expect([headers.get('cache-control'), headers.get('etag')]).toEqual(['no-store', null]);
      expect(headers.get('x-content-type-options')).toBe('nosniff');
    }
  });

  it.each([
    ['192.168.1.20:3001', "'self' http://192.168.1.20:3001 ws://192.168.1.20:3001 wss://192.168.1.20:3001"],
    ['[::1]:3001', "'self' http://[::1]:3001 ws://[::1]:3001 wss://[::1]:3001"],
    ['bad_host:3001', "'self'"],
    ['shop; script-src *', "'self'"],
  ])('lets a page reached as %s connect to %s', async (Host, sources) => {
    for (const name of LISTENERS) {
      const { answer } = await rawRequest(shop.ports[name], 'GET /', { Host });
      expect(answer).toContain(`font-src 'self' data:; connect-src ${sources}; frame-ancestors 'none'\r\n`);
    }
  });
});

describe('origins', () => {
  it.each([
    ['http://tablet.local:5173', 200],
    ['https://10.0.0.12', 200],
    ['http://localhost:9', 200],
    ['https://outside.example', 500],
    ['http://10.0.0.12.outside.example', 500],
    ['http://[::1]', 500],
    ['null', 500],
  ])('answers a page of %s with %i on every listener', async (origin, status) => {
    for (const name of LISTENERS) {
      const reply = await shop.on(name).get('/api/health', { origin });
      expect(reply.status).toBe(status);
      expect(reply.headers.get('access-control-allow-origin')).toBe(status === 200 ? origin : null);
    }
  });

  it('answers a preflight ahead of the gate, and lets pages read a renewed token', async () => {
    const reply = await shop.anonymous.call('OPTIONS', '/api/orders', undefined, { origin: 'http://till.local' });
    expect([reply.status, reply.headers.get('access-control-expose-headers')]).toEqual([204, 'X-Renewed-Token']);
  });

  it("admits a tunnel's own origin within thirty seconds of the owner listing it", async () => {
    const visit = async (name: string, headers = {}, relayed: object = { 'cf-ray': '1' }) => {
      const fields = { Host: name, Origin: `https://${name}`, ...relayed, ...headers };
      return (await rawRequest(shop.ports.server, 'GET /api/health', fields)).status;
    };
    expect(await visit('shop.example.net')).toBe(500);
    const hostnames = ['Shop.Example.Net ', 'single', 'bad_host.example', 7];
    writeFileSync(join(getConfigDir(), 'remote-access.json'), JSON.stringify({ hostnames }));
    expect(await visit('shop.example.net')).toBe(500);
    clock.advance({ seconds: 30 });
    expect(await visit('shop.example.net')).toBe(200);
    const refused = [
      visit('shop.example.net', { Host: 'shop.example.net:443' }),
      visit('shop.example.net', { Origin: 'http://shop.example.net' }),
      visit('shop.example.net', {}, {}),
      visit('single'),
      visit('bad_host.example'),
    ];
    expect(await Promise.all(refused)).toEqual([500, 500, 500, 500, 500]);
  });
});

describe('after the answer', () => {
  it('announces the writes that succeeded', async () => {
    const written: string[] = [];
    on('writeAnswered', ({ path }) => written.push(path));
    await shop.anonymous.post('/api/auth/login', {});
    await shop.anonymous.get('/api/auth/setup/status').ok();
    await shop.anonymous.post('/API/auth/logout').ok();
    expect(written).toEqual(['/API/auth/logout']);
  });

  it("records an unexpected failure once, under the client's operation id", async () => {
    const captured = vi.spyOn(diagnostics, 'captureOperationFailure');
    onTestFinished(() => captured.mockRestore());
    const failed: unknown[] = [];
    on('requestFailed', (event) => failed.push(event));
    adapters.mockReturnValueOnce({ eth0: 'no list of addresses' });
    const correlation_id = '123e4567-e89b-42d3-a456-426614174000';
    const reply = await shop.owner.get('/api/pos-info?x=1', { 'x-operation-id': correlation_id });
    expect(reply).toMatchObject({ status: 500, body: { error: 'Internal server error' } });
    expect(failed).toEqual([{ method: 'GET', route: '/api/pos-info', status: 500 }]);

    await withDatabaseMaintenanceLock(() => shop.owner.get('/api/pos-info'));
    expect(captured.mock.calls).toMatchObject([
      [{ capture_point: 'hb.backend.http.unhandled', outcome: 'unknown', correlation_id }],
    ]);
  });
});

it.each([
  ['pos-info', 'server'],
  ['kds-info', 'kds'],
  ['server-app-info', 'serverApp'],
] as const)('%s gives the address of the port that was bound', async (path, listener) => {
  const url = `http://127.0.0.1:${shop.ports[listener]}`;
  const qr = expect.stringMatching(/^data:image\/png;base64,/);
  expect(await shop.owner.get(`/api/${path}`).ok()).toEqual({
    mdns_url: null,
    ip_url: url,
    qr_url: url,
    qr_data_url: qr,
    ips_data: [{ ip: '127.0.0.1', url, qr_data: qr }],
  });
});

it('gives no address of a listener that is switched off', async () => {
  upsertSettings({ kds_enabled: false, server_app_enabled: false });
  expect([await shop.owner.get('/api/kds-info'), await shop.owner.get('/api/server-app-info')]).toMatchObject([
    { status: 403, body: { error: 'KDS is disabled for this business' } },
    { status: 404, body: { error: 'Not found' } },
  ]);
});

it.each(['server', 'kds'] as const)('the %s listener upgrades /kds only, and only while it may', async (name) => {
  const port = shop.ports[name];
  const upgrade = async (path: string) =>
    (await rawRequest(port, `GET ${path}`, { Connection: 'Upgrade', Upgrade: 'websocket' })).answer;
  const client = new WebSocket(`ws://127.0.0.1:${port}/kds?token=x`);
  await once(client, 'open');
  client.terminate();

  const tail = '\r\nConnection: close\r\nContent-Length: 0\r\n\r\n';
  expect(await upgrade('/kds/')).toBe(`HTTP/1.1 404 Not Found${tail}`);
  expect(await withDatabaseMaintenanceLock(() => upgrade('/kds'))).toBe(`HTTP/1.1 503 Service Unavailable${tail}`);
  upsertSettings({ kds_enabled: false });
  expect(await upgrade('/kds')).toBe('HTTP/1.1 404 Not Found\r\n\r\n');
});

it('takes a listener under maintenance for alive, but not a silent or failing one', async () => {
  const portOf = ({ origin }: { origin: string }) => Number(new URL(origin).port);
  const silent = portOf(await startHttpPeer(() => undefined));
  const failing = portOf(await startHttpPeer((_request, res) => void res.writeHead(500).end()));
  expect(await withDatabaseMaintenanceLock(() => probeBackendHealth(shop.ports, 10_000))).toBe(true);
  expect(await probeBackendHealth({ ...shop.ports, kds: failing }, 10_000)).toBe(false);
  expect(await probeBackendHealth({ ...shop.ports, serverApp: silent }, 50)).toBe(false);
});

it('says on each listener that the front end is missing', async () => {
  const pages = await Promise.all(LISTENERS.map((name) => shop.on(name).get('/').ok()));
  expect(pages.map((page) => /<h1>(.*)<\/h1>/.exec(page)?.[1])).toEqual([
    'Mirel – Frontend not built',
    'Mirel KDS – Build not found',
    'Mirel Server App - Build not found',
  ]);
});
