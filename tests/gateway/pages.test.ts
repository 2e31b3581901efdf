import fs, { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import express from 'express';
import { afterAll, expect, it, onTestFinished, vi } from 'vitest';
import { servePages } from '../../src/api/listeners/pages.ts';
import { withDatabaseCopyLock } from '../../src/db/maintenance/admission.ts';
import { listenForTest } from '../support/loopback.ts';
import { useRegister } from '../support/register.ts';
import { rawRequest } from './raw-http.ts';

// A dot-folder, like the one in which a real installation lies.
const resourcesDir = mkdtempSync(join(tmpdir(), '.mirel-resources-'));
for (const file of [
  'secret/index.html',
  'config/pellic-android.apk',
  'frontend-out/index.html',
  'frontend-out/.well-known/app.txt',
  'frontend-out/sw.js',
  'frontend-out/_next/static/chunks/4bd1b696.js',
  'frontend-out/assets/logo-DarkMode.svg',
  'frontend-out/orders/index.html',
  'frontend-out/orders/__next.orders/page.txt',
  'frontend-out/kds-standalone/index.html',
  'frontend-out/server-standalone/index.html',
]) {
  mkdirSync(dirname(join(resourcesDir, file)), { recursive: true });
  writeFileSync(join(resourcesDir, file), file);
}
afterAll(() => rmSync(resourcesDir, { recursive: true }));

const register = useRegister({ host: { resourcesDir }, env: { PELLIC_CONFIG_DIR: join(resourcesDir, 'config') } });

/** Holds more than a connection can. */
function addFilm(folder: string): void {
  const film = join(resourcesDir, 'frontend-out', folder, 'film.mp4');
  mkdirSync(dirname(film), { recursive: true });
  writeFileSync(film, '');
  truncateSync(film, 64 * 1024 * 1024);
}

const bodyAt = async (port: number, path: string) =>
  (await rawRequest(port, `GET ${path}`)).answer.split('\r\n\r\n')[1];

it.each([
  ['server', '/', 'index.html'],
  ['server', '/orders', 'orders/index.html'],
  ['server', '/orders/?id=4', 'orders/index.html'],
  ['server', '/.well-known/app.txt', '.well-known/app.txt'],
  ['server', '/unknown', 'index.html'],
  ['server', '/orders/.', 'index.html'],
  ['server', '/../secret', 'index.html'],
  ['server', '/..%2Fsecret/index.html', 'index.html'],
  ['server', '/%zz', 'index.html'],
  ['kds', '/orders', 'orders/index.html'],
  ['kds', '/../secret', 'kds-standalone/index.html'],
  ['serverApp', '/../secret/index.html', 'server-standalone/index.html'],
  ['serverApp', '/api/staff', 'server-standalone/index.html'],
] as const)('the %s listener answers %s with %s', async (listener, path, file) => {
  expect(await bodyAt(register.ports[listener], path)).toBe(`frontend-out/${file}`);
});

it('leads each kind of device to its own page, and gives no page for an unknown API path or a write', async () => {
  expect((await register.on('kds').get('/')).headers.get('location')).toBe('/kds-standalone');
  expect((await register.on('serverApp').get('/')).headers.get('location')).toBe('/server-standalone');
  expect((await register.anonymous.get('/api/auth/unknown')).status).toBe(404);
  expect((await register.on('serverApp').post('/api/staff')).status).toBe(404);
});

it.each(['server', 'kds', 'serverApp'] as const)('the %s listener never confirms the copy in a browser', async (on) => {
  for (const path of ['/orders', '/unknown', '/sw.js', '/orders/__next.orders/page.txt']) {
    const first = await rawRequest(register.ports[on], `GET ${path}`);
    const tag = /^etag: (.*)\r$/im.exec(first.answer)?.[1];
    // The front end that is put back has the older dates.
    const reload = { 'If-Modified-Since': 'Fri, 01 Jan 2100 00:00:00 GMT', ...(tag && { 'If-None-Match': tag }) };
    const second = await rawRequest(register.ports[on], `GET ${path}`, { 'Cache-Control': 'max-age=0', ...reload });
    expect([path, second.status]).toEqual([path, 200]);
  }
});

it('lets browsers keep only the files that the build has named by their content', async () => {
  const lifetimes = Object.entries({
    '/_next/static/chunks/4bd1b696.js': 'public, max-age=31536000, immutable',
    // A script of another build is answered with a page.
    '/_next/static/chunks/9c2e07af.js': 'no-store',
    '/assets/logo-DarkMode.svg': 'no-store',
    '/sw.js': 'no-store',
    '/orders': 'no-store',
  });
  for (const [path, lifetime] of lifetimes) {
    const { headers } = await register.anonymous.get(path);
    expect([path, headers.get('cache-control')]).toEqual([path, lifetime]);
  }
});

it.each([
  ['win32', 'orders/__next.orders/page.txt'],
  ['linux', 'index.html'],
] as const)('on %s a dotted data file name is answered with %s', async (platform, file) => {
  const app = express();
  const system = vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
  servePages(app, { tag: '[Test]', servingLine: '', missingHeading: '' });
  system.mockRestore();
  const port = await listenForTest(createServer(app));
  expect(await bodyAt(port, '/orders/__next.orders.page.txt?v=1')).toBe(`frontend-out/${file}`);
});

it('hands out the installers that the owner has supplied', async () => {
  const { body, headers } = await register.anonymous.get('/downloads/pellic-android.apk');
  expect(body).toBe('config/pellic-android.apk');
  expect(Object.fromEntries(headers)).toMatchObject({
    'content-type': 'application/vnd.android.package-archive',
    'content-disposition': expect.stringMatching(/^attachment; filename="?pellic-android.apk"?$/),
    'cache-control': 'no-cache',
  });
  expect(await register.anonymous.get('/downloads/latest.yml')).toMatchObject({ status: 404, body: '' });
});

it('closes every file that a client had asked for when it hangs up', async () => {
  // The client does not read it, and so never gets to its second answer.
  addFilm('.');
  const open = vi.spyOn(fs, 'createReadStream');
  const client = connect(register.ports.server, '127.0.0.1');
  client.write('GET /film.mp4 HTTP/1.1\r\nHost: localhost\r\n\r\n'.repeat(2));
  await expect.poll(() => open.mock.results.length).toBe(2);
  client.destroy();
  await expect.poll(() => open.mock.results.map(({ value }) => value.destroyed)).toEqual([true, true]);
});

it('serves ten requests that a client sends in one go, and cuts off a flood before it fills the memory', async () => {
  const open = vi.spyOn(fs, 'createReadStream');
  const send = async (count: number) => {
    open.mockClear();
    const client = connect(register.ports.server, '127.0.0.1');
    const last = 'GET /orders HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n\r\n';
    client.write('GET /orders HTTP/1.1\r\nHost: localhost\r\n\r\n'.repeat(count - 1) + last);
    const answers = await text(client).catch(() => '');
    return { answers: answers.split('HTTP/1.1 200').length - 1, files: open.mock.calls.length };
  };
  expect(await send(10)).toEqual({ answers: 10, files: 10 });
  expect((await send(5000)).files).toBeLessThanOrEqual(10);
});

it.each([
  // Express never ends this refusal once its client has gone.
  ['hangs up', 'serverApp', '/api/unknown', 'If-Match: "x"', 'server-standalone/index.html'],
  ['reads no answer', 'kds', '/api/film.mp4', 'Accept: */*', 'api/film.mp4'],
  ['never sends the rest of its body', 'server', '/api/auth/unknown', 'Content-Length: 9', 'api/auth/unknown'],
] as const)(
  'keeps no backup waiting for a client that asks for no route and %s',
  async (what, on, path, header, file) => {
    addFilm('api');
    const { stat } = fs;
    const slowly = (...args: unknown[]) => void setTimeout(() => Reflect.apply(stat, fs, args), 100);
    const looked = vi.spyOn(fs, 'stat').mockImplementation(slowly);
    onTestFinished(() => looked.mockRestore());

    const client = connect(register.ports[on], '127.0.0.1').pause();
    client.write(`GET ${path} HTTP/1.1\r\nHost: localhost\r\n${header}\r\n\r\n`);
    await expect.poll(() => looked.mock.lastCall?.[0]).toBe(join(resourcesDir, 'frontend-out', file));
    if (what === 'hangs up') client.resetAndDestroy();
    await withDatabaseCopyLock(() => {}, undefined, 1000);
    client.destroy();
  },
);
