import { once } from 'node:events';
import { createServer as createHttpServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createTcpServer, type Server, type Socket } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { onTestFinished, vi } from 'vitest';

const PRINTING_MS = 20;

/** Listens on a free loopback port until the current test ends. */
export async function listenForTest(server: Server): Promise<number> {
  const sockets = new Set<Socket>();
  server.on('connection', (socket) => sockets.add(socket));
  onTestFinished(() => {
    for (const socket of sockets) socket.destroy();
    server.close();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  if (typeof address !== 'object' || !address) throw new Error('The server has no port');
  return address.port;
}

/**
 * A network printer. Every connection that sends bytes is one job. As real ones do, it takes one connection at a time,
 * closes it when the job is on paper, and drops whoever comes before that.
 */
export async function startTcpPrinter() {
  const jobs: Buffer[] = [];
  let isPrinting = false;
  const server = createTcpServer({ allowHalfOpen: true }, (socket) => {
    if (isPrinting) return socket.on('error', () => {}).resetAndDestroy();
    isPrinting = true;
    const received: Buffer[] = [];
    return socket
      .on('error', () => {})
      .on('close', () => {
        isPrinting = false;
      })
      .on('data', (bytes) => received.push(bytes))
      .on('end', () => {
        if (received.length > 0) jobs.push(Buffer.concat(received));
        setTimeout(() => socket.end(), PRINTING_MS);
      });
  });
  let taken = 0;
  return {
    port: await listenForTest(server),
    jobs,
    /** The oldest job that the test has not taken yet, once it has arrived. */
    async nextJob(): Promise<Buffer> {
      const job = await vi.waitUntil(() => jobs[taken], { timeout: 10_000, interval: 10 });
      taken += 1;
      return job;
    },
  };
}

export interface PeerRequest {
  method: string;
  url: URL;
  headers: IncomingMessage['headers'];
  body: Buffer;
}

/** An outside HTTP service. What `answer` returns is sent as JSON; it may use the response itself instead. */
export async function startHttpPeer(answer: (request: PeerRequest, res: ServerResponse) => unknown) {
  const requests: PeerRequest[] = [];
  const server = createHttpServer(async (req, res) => {
    const url = new URL(req.url ?? '/', `http://${req.headers.host}`);
    const body = await buffer(req).catch(() => Buffer.alloc(0));
    const request = { method: req.method ?? 'GET', url, headers: req.headers, body };
    requests.push(request);
    const json = await answer(request, res);
    if (json !== undefined && !res.headersSent)
      res.setHeader('content-type', 'application/json').end(JSON.stringify(json));
  });
  return { origin: `http://127.0.0.1:${await listenForTest(server)}`, requests };
}
