import { once } from 'node:events';
import express, { type Response } from 'express';
import { expect, it, onTestFinished } from 'vitest';
import { databaseMaintenanceMiddleware } from '../../src/api/http/database-admission.ts';
import {
  getActiveDatabaseRequestsCount,
  waitForDatabaseRequests,
  withDatabaseMaintenanceLock,
} from '../../src/db/maintenance/admission.ts';

/** Sends one request to a handler that does not answer, and gives the response that it holds open. */
async function holdRequest(path: string, signal?: AbortSignal): Promise<Response> {
  const app = express().use('/api', databaseMaintenanceMiddleware);
  const held = new Promise<Response>((resolve) => app.use((_req, res) => resolve(res)));
  const server = app.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  const address = server.address();
  fetch(`http://127.0.0.1:${typeof address === 'object' && address?.port}${path}`, { signal }).catch(() => {});
  return held;
}

it('makes a backup wait for a response that is still open', async () => {
  const res = await holdRequest('/api/orders');
  const backup = withDatabaseMaintenanceLock(() => res.writableFinished);
  setImmediate(() => res.end());
  expect(await backup).toBe(true);
});

it('stops counting a request whose client has gone', async () => {
  const client = new AbortController();
  await holdRequest('/api/orders', client.signal);
  expect(getActiveDatabaseRequestsCount()).toBe(1);
  client.abort();
  await waitForDatabaseRequests(5000);
});

it.each(['/API/DB/DOWNLOAD/?x=1', '/index.html'])('does not count %s', async (path) => {
  await holdRequest(path);
  expect(getActiveDatabaseRequestsCount()).toBe(0);
});
