import { once } from 'node:events';
import { createServer as createHttpServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createTcpServer, type Server, type Socket } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { onTestFinished, vi } from 'vitest';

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

/** A network printer: every connection that sends bytes is one job. */
export async function startTcpPrinter() {
  const jobs: Buffer[] = [];
  const server = createTcpServer((socket) => {
    buffer(socket).then(
      (job) => job.length > 0 && jobs.push(job),
      () => {},
    );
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
