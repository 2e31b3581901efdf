import { createServer, type IncomingHttpHeaders } from 'node:http';
import { json } from 'node:stream/consumers';
import { vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Json } from '../support/client.ts';
import { listenForTest } from '../support/loopback.ts';

export const SID = '11111111-2222-4333-8444-555555555555';
export const PATIENCE = { timeout: 10_000, interval: 5 };

/** The far side of the tunnel: takes pairings and the connection, and makes requests as the console would. */
export async function startSupportConsole() {
  const cloud = {
    pairingStatus: 200,
    upgradeStatus: 101,
    pairings: [] as Json[],
    upgrades: [] as { path?: string; headers: IncomingHttpHeaders }[],
    frames: [] as Json[],
  };
  let till: WebSocket | undefined;
  const server = createServer(async (req, res) => {
    cloud.pairings.push(await json(req));
    res.writeHead(cloud.pairingStatus).end('{"label":"Corner till"}');
  });
  new WebSocketServer({
    server,
    verifyClient: ({ req }, done) => {
      cloud.upgrades.push({ path: req.url, headers: req.headers });
      done(cloud.upgradeStatus === 101, cloud.upgradeStatus);
    },
  }).on('connection', (socket) => {
    till = socket.on('message', (data) => cloud.frames.push(JSON.parse(String(data))));
  });

  const send = (frame: unknown) => till?.send(JSON.stringify(frame));
  const frame = (matches: (frame: Json) => boolean, from = 0) =>
    vi.waitUntil(() => cloud.frames.slice(from).find(matches), PATIENCE);

  function open(changes: object = {}) {
    const from = cloud.frames.length;
    send({ t: 'open', sid: SID, staff: ' Sam \n Support ', expires_at: '2026-03-10T17:00:00Z', ...changes });
    return frame(({ t }) => t.startsWith('open'), from);
  }

  let lastId = 0;
  async function request(method: string, url: string, body?: unknown, changes: object = {}) {
    const id = ++lastId;
    const b64 = body && Buffer.from(typeof body === 'string' ? body : JSON.stringify(body)).toString('base64');
    send({ t: 'req', id, sid: SID, method, url, b64, headers: { 'Content-Type': 'application/json' }, ...changes });
    const last = await frame((seen) => seen.id === String(id) && ['end', 'fail'].includes(seen.t));
    const frames = cloud.frames.filter((seen) => seen.id === String(id));
    const pieces = frames.filter(({ t }) => t === 'data').map((data) => Buffer.from(data.b64, 'base64'));
    const text = Buffer.concat(pieces).toString();
    const isJson = frames[0].headers?.['content-type']?.includes('json');
    return {
      status: frames[0].status,
      failure: last.error,
      head: frames[0],
      pieces,
      body: isJson ? JSON.parse(text) : text,
    };
  }

  return Object.assign(cloud, {
    origin: `http://127.0.0.1:${await listenForTest(server)}`,
    send,
    hangUp: () => till?.terminate(),
    frame,
    open,
    request,
  });
}
