/*
 * Starts the register as a child process and judges it by its sockets, log lines, exit codes and
 * files on disk. The first test is one long story in which each stage relies on the one before: a
 * start on a taken port, a second start on the same folder, sign-ins, a stop in the middle of a
 * write, and a restart that must find the data and sessions as they were left. The second test
 * sets off two stray errors in a fresh process and asks whether it still answers.
 */
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { request } from 'node:http';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { listenForTest } from '../support/loopback.ts';
import { emptyFolder, launch } from '../support/process.ts';
import { emailOf, PASSWORD, setupRequest } from '../support/shop.ts';

const CREDENTIALS = { email: emailOf('owner'), password: PASSWORD };

vi.setConfig({ testTimeout: 120_000 });

it('runs from an empty folder, finishes a write when told to stop, and remembers it and a sign-out', async () => {
  const dataDir = emptyFolder();
  const busyPort = await listenForTest(createServer());
  const pidFile = join(dataDir, 'pid');
  const first = launch(dataDir, { PORT: String(busyPort), NODE_ENV: 'test', MIREL_E2E_PID_FILE: pidFile });
  const { main, kitchen, serverApp } = await first.ready();
  await first.says(`[Server] Port ${busyPort} in use (EADDRINUSE), trying ${busyPort + 1}`);
  for (const listener of [main, kitchen, serverApp]) await listener.get('/api/health').ok();
  // Whatever the main listener says of this image, it is the main listener that says it.
  const [direct, forwarded] = await Promise.all([main, serverApp].map((client) => client.get('/api/products/1/image')));
  expect([forwarded?.status, forwarded?.body]).toEqual([direct?.status, direct?.body]);

  const second = launch(dataDir);
  await second.says('[Lock] Another instance is already running. Quitting.');
  expect([await second.exitCode, readFileSync(pidFile, 'utf8')]).toEqual([0, String(first.child.pid)]);

  await main.post('/api/auth/setup/initialize', setupRequest()).ok();
  const signIn = async () => (await serverApp.post('/api/auth/login', CREDENTIALS).ok()).access_token;
  // Two sessions of one owner: the second is signed out here, the first carries the write and must
  // still work after the restart.
  const [token, signedOut] = [await signIn(), await signIn()];
  await serverApp.withToken(signedOut).post('/api/auth/logout').ok();

  const screen = new WebSocket(`${main.origin.replace('http', 'ws')}/kds`);
  await once(screen, 'open');
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json', expect: '100-continue' };
  const write = request(`${main.origin}/api/settings/business_name`, { method: 'PUT', headers });
  // With `Expect: 100-continue` the server answers the headers before the body is sent. Waiting
  // for that puts the write in progress, still without its body, when SIGTERM arrives.
  await once(write, 'continue');

  first.child.kill('SIGTERM');
  // The closed socket shows that the shutdown has begun, so the body sent below arrives during it.
  const [code, reason] = await once(screen, 'close');
  expect([code, String(reason)]).toEqual([1001, 'Server shutting down']);
  first.child.kill('SIGINT');
  const [answer] = await once(write.end(JSON.stringify({ value: 'Last Orders' })), 'response');
  expect([answer.resume().statusCode, await first.exitCode]).toEqual([200, 0]);
  // SQLite removes its write-ahead log when the last connection closes cleanly, so a file left
  // here would mean the database was not closed properly.
  expect(existsSync(join(dataDir, 'mirel.db-wal'))).toBe(false);
  expect(readFileSync(join(dataDir, 'logs', 'main.log'), 'utf8')).toContain('[DB] Database closed');

  const again = (await launch(dataDir).ready()).main;
  expect(JSON.stringify(await again.withToken(token).get('/api/settings/business_name').ok())).toContain('Last Orders');
  expect((await again.withToken(signedOut).get('/api/pos-info')).status).toBe(401);
});

it('outlives an uncaught exception and an unhandled rejection', async () => {
  // One signal causes both faults. The rejected promise has no handler, and the error thrown out
  // of the signal listener becomes an uncaught exception.
  const fault = 'process.on("SIGUSR2", () => { Promise.reject(new Error("lost")); throw new Error("stray"); })';
  const register = launch(emptyFolder(), {}, ['--import', `data:text/javascript,${fault}`]);
  const { main } = await register.ready();
  register.child.kill('SIGUSR2');
  await register.says('[Mirel] Uncaught exception: Error: stray');
  await register.says('[Mirel] Unhandled rejection: Error: lost');
  await main.get('/api/health').ok();
});
