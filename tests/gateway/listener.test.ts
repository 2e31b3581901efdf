import { once } from 'node:events';
import { type RequestListener, Server } from 'node:http';
import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import express from 'express';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getHttpRequestSignal } from '../../src/api/http/request-tracking.ts';
import { type Handler, router } from '../../src/api/http/router.ts';
import { Listener } from '../../src/api/listeners/listener.ts';
import { getServerPort } from '../../src/platform/ports.ts';
import { isShutdownTimeout } from '../../src/platform/shutdown-timeout.ts';

beforeEach(() => void vi.stubEnv('PORT', '0'));
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function listenerOf(app: RequestListener = express()) {
  return new Listener({ name: 'server', label: 'Main server', tag: '[Server]', createApp: () => app });
}

/** A listener with one request in its handler, on a keep-alive connection. The handler ends when the test says so. */
async function startBusy() {
  let finish = () => {};
  let signal: AbortSignal | undefined;
  const handler: Handler = (req) => {
    signal = getHttpRequestSignal(req);
    return new Promise((resolve) => {
      finish = () => resolve({ done: true });
    });
  };
  const listener = listenerOf(express().use(router([['GET', '/', handler]]).middleware));
  await listener.start();
  const client = connect(getServerPort(), '127.0.0.1');
  client.write('GET / HTTP/1.1\r\nHost: localhost\r\n\r\n');
  return { listener, client, signal: await vi.waitUntil(() => signal, 10_000), finish: () => finish() };
}

it.each([
  ['EADDRINUSE', 10, 'after 10 attempts starting from 3001. Set PORT to a port that is free'],
  ['EACCES', 10, 'after 10 attempts starting from 3001. Set PORT to a port that this user may open'],
  ['EMFILE', 1, 'refused'],
])('gives up on %s after %i ports', async (code, attempts, message) => {
  vi.stubEnv('PORT', '');
  const listen = vi.spyOn(Server.prototype, 'listen').mockImplementation(function (this: Server) {
    setImmediate(() => this.emit('error', Object.assign(new Error('refused'), { code })));
    return this;
  });
  await expect(listenerOf().start()).rejects.toThrow(message);
  expect(listen.mock.calls.map(([port]) => port)).toEqual(Array.from({ length: attempts }, (_, n) => 3001 + n));
});

it.each(['abc', '-1', '70000'])('names the variable that sets the port %s', async (port) => {
  vi.stubEnv('PORT', port);
  await expect(listenerOf().start()).rejects.toThrow(`PORT is "${port}", which is no port. Set it`);
});

it('cancels a start that a stop overtakes, leaves nothing bound, and can start again', async () => {
  const listen = vi.spyOn(Server.prototype, 'listen');
  const listener = listenerOf();
  const started = listener.start();
  expect(listener.isRunning).toBe(true);
  const stopped = listener.stop();
  expect([listener.isRunning, listener.stop() === stopped]).toEqual([false, true]);
  await expect(started).rejects.toMatchObject({
    code: 'ERR_SHUTDOWN_ABORTED',
    message: 'Main server startup cancelled during shutdown',
  });
  await stopped;

  await listener.start();
  expect(listen.mock.contexts).toMatchObject([{ listening: false }, { listening: true }]);
  await listener.stop();
});

it('answers the running request, then ends its connection and one that never spoke', async () => {
  const { listener, client, finish } = await startBusy();
  const silent = connect(getServerPort(), '127.0.0.1');
  await once(silent, 'connect');
  // Connections are accepted in order, so this answer shows that the silent one has been.
  await fetch(`http://127.0.0.1:${getServerPort()}/other`);
  const stopped = listener.stop();
  finish();
  // A polling till asks again the moment it has its answer.
  client.once('data', () => client.write('GET /other HTTP/1.1\r\nHost: localhost\r\n\r\n')).on('error', () => {});
  const received: string[] = [];
  client.on('data', (chunk) => received.push(String(chunk)));
  await Promise.all([stopped, new Promise((resolve) => client.once('close', resolve)), text(silent)]);
  expect(received.join('')).toMatch(/^HTTP\/1.1 200 OK.*\{"done":true\}$/s);
});

it('waits for a handler whose client has gone, aborts it when the time is up, and reports the time-out', async () => {
  const { listener, client, signal, finish } = await startBusy();
  client.destroy();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const outcome = listener.stop().catch((error) => error);
  await vi.advanceTimersByTimeAsync(9999);
  expect(signal.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(signal.aborted).toBe(true);
  finish();

  const error = await outcome;
  expect(error.message).toBe('Main server shutdown failed');
  expect(error.errors).toMatchObject([{ message: 'Main server HTTP shutdown timed out after 10000ms' }]);
  expect(isShutdownTimeout(error)).toBe(true);
});
