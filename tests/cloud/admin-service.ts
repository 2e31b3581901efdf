/*
 * Plays the remote admin server for a test: HTTP and WebSocket share one loopback port, and
 * requests are answered from a handler table. Requests, sockets and frames land in live arrays
 * that the test reads through the returned object. Signature failures are gathered along the way
 * and compared with an empty list when the test finishes, so the service has to be started inside
 * a running test. Call switchOn before command, which waits for a relay socket.
 */
import { createHash, createHmac } from 'node:crypto';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { reloadCloudLink, stopCloudLink } from '../../src/links/cloud/activity.ts';
import { waitForBackgroundWork } from '../../src/links/cloud/background.ts';
import { type SettingChanges, writeCloudSettings } from '../../src/links/cloud/settings.ts';
import { link } from '../../src/links/cloud/state.ts';
import type { Json } from '../support/client.ts';
import { until } from '../support/clock.ts';
import { listenForTest } from '../support/loopback.ts';

export const API_KEY = 'key-of-the-corner-cafe';

interface Call {
  route: string;
  body: Json;
  headers: IncomingHttpHeaders;
}

/** `[status, body]`. A route without a handler answers 200 with an empty object. */
type Handler = (body: Json) => [number, unknown] | Promise<[number, unknown]>;

const UNSIGNED = /^\/api\/(pos\/register|cloud-data\/)/;

/**
 * Rebuilds the signature from the raw body text, since parsing and re-serialising could change the
 * bytes. A missing header becomes the text "undefined" and gives false instead of throwing.
 */
function isSigned(method: string, path: string, headers: IncomingHttpHeaders, body: string): boolean {
  const hash = createHash('sha256').update(body).digest('hex');
  const base = `${method}\n${path}\n${headers['x-mirel-timestamp']}\n${headers['x-mirel-nonce']}\n${hash}`;
  return (
    headers.authorization === `Bearer ${API_KEY}` &&
    /^pos_[0-9a-f]{40}$/.test(String(headers['x-mirel-pos-hash'])) &&
    headers['x-mirel-body-sha256'] === hash &&
    headers['x-mirel-signature'] === `sha256=${createHmac('sha256', API_KEY).update(base).digest('hex')}`
  );
}

/** The admin service on loopback. It checks every signature itself, and a bad one fails the test. */
export async function startAdminService(handlers: Record<string, Handler> = {}) {
  const calls: Call[] = [];
  const forged: string[] = [];
  // The open flag is read at each handshake, so changing it leaves existing sockets alone. Refused
  // attempts count in handshakes but add no socket.
  const relay = { open: true, handshakes: 0, sockets: [] as WebSocket[], frames: [] as Json[] };

  const server = createServer(async (req, res) => {
    const { method = '', url = '', headers } = req;
    const raw = await text(req);
    if (!UNSIGNED.test(url) && !isSigned(method, url, headers, raw)) forged.push(url);
    const call = { route: `${method} ${url}`, body: raw ? JSON.parse(raw) : undefined, headers };
    calls.push(call);
    // The handler is looked up per request and without the query string, so a test can add or
    // delete one midway. The recorded route keeps its query, and callsTo compares it whole.
    const [status, answer] = (await handlers[`${method} ${url.split('?')[0]}`]?.(call.body)) ?? [200, {}];
    res.writeHead(status).end(JSON.stringify(answer));
  });
  // With autoPong off, pings from the link stay unanswered, which lets a test provoke a missed
  // pong.
  new WebSocketServer({
    server,
    autoPong: false,
    verifyClient({ req }, done) {
      relay.handshakes += 1;
      if (!isSigned('GET', '/api/pos/relay', req.headers, '')) forged.push('relay');
      done(relay.open);
    },
  }).on('connection', (socket) => {
    relay.sockets.push(socket);
    socket.on('message', (data) => relay.frames.push(JSON.parse(data.toString())));
  });

  const origin = `http://127.0.0.1:${await listenForTest(server)}`;
  // Waiting comes first, so that requests still under way are checked before the list of forged
  // ones is compared.
  onTestFinished(async () => {
    await waitForBackgroundWork();
    stopCloudLink();
    link.settings = null;
    expect(forged).toEqual([]);
  });

  let commands = 0;
  return {
    origin,
    handlers,
    calls,
    relay,
    callsTo: (route: string) => calls.filter((call) => call.route === route),

    /** No route switches the link on, so the settings are written as a registration would have left them. */
    async switchOn(changes: SettingChanges = {}): Promise<void> {
      writeCloudSettings({
        cloud_server_url: origin,
        cloud_api_key: API_KEY,
        cloud_registration_status: 'registered',
        cloud_services_disabled_by_user: false,
        ...changes,
      });
      reloadCloudLink();
      await waitForBackgroundWork();
    },

    /** Sends a command over the relay and gives its result frame. */
    async command(cmd: string, payload?: unknown): Promise<Json> {
      commands += 1;
      const id = `command-${commands}`;
      // After a reconnect the earlier sockets are dead, so the newest one is used. Heartbeats
      // arrive in the same frame list, hence the match by id.
      (await until(() => relay.sockets.at(-1))).send(JSON.stringify({ type: 'command', id, cmd, payload }));
      return until(() => relay.frames.find((frame) => frame.id === id));
    },
  };
}
