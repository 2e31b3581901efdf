import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import express, { type RequestHandler, type Response } from 'express';
import { expect, it } from 'vitest';
import { databaseMaintenanceMiddleware } from '../../src/api/http/database-admission.ts';
import { getActiveDatabaseRequestsCount, withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { listenForTest } from '../support/loopback.ts';

async function serve(handler: RequestHandler): Promise<number> {
  const server = createServer(express().use(express.json()).use('/api', databaseMaintenanceMiddleware).use(handler));
  return listenForTest(server);
}

/** Sends one request to a handler that does not answer, and gives the response that it holds open. */
function holdRequest(path: string, init?: RequestInit): Promise<Response> {
  return new Promise((resolve, reject) => {
    serve((_req, res) => resolve(res)).then(
      (port) => void fetch(`http://127.0.0.1:${port}${path}`, init).catch(() => {}),
      reject,
    );
  });
}

it('makes a backup wait for a response that is still open', async () => {
  const res = await holdRequest('/api/orders');
  const backup = withDatabaseMaintenanceLock(() => res.writableEnded);
  setImmediate(() => res.end());
  expect(await backup).toBe(true);
});

it('stops counting a request that has been answered, though its client never reads the answer', async () => {
  const answered: string[] = [];
  const port = await serve((req, res) => {
    res.end(Buffer.alloc(32 * 1024 * 1024));
    answered.push(req.url);
  });
  // The second answer waits for the end of the first.
  const phone = connect(port, '127.0.0.1').pause();
  phone.write(['/api/orders', '/api/tables'].map((path) => `GET ${path} HTTP/1.1\r\nHost: a\r\n\r\n`).join(''));
  await expect.poll(() => answered).toEqual(['/api/orders', '/api/tables']);
  expect(getActiveDatabaseRequestsCount()).toBe(0);
  phone.destroy();
});

it('counts a request whose client has gone until its handler, which may still write, has answered', async () => {
  const client = new AbortController();
  const res = await holdRequest('/api/orders', { signal: client.signal });
  client.abort();
  await once(res, 'close');
  expect(getActiveDatabaseRequestsCount()).toBe(1);
  res.json({ saved: true });
  expect(getActiveDatabaseRequestsCount()).toBe(0);
});

it('counts a request with a compressed body until its handler has answered', async () => {
  const headers = { 'content-type': 'application/json', 'content-encoding': 'gzip' };
  const res = await holdRequest('/api/orders', { method: 'POST', headers, body: gzipSync('{}') });
  await delay(50);
  expect(getActiveDatabaseRequestsCount()).toBe(1);
  res.end();
});

it.each(['/API/DB/DOWNLOAD/?x=1', '/index.html'])('does not count %s', async (path) => {
  await holdRequest(path);
  expect(getActiveDatabaseRequestsCount()).toBe(0);
});
