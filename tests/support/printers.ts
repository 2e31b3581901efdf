import { once } from 'node:events';
import { connect, createServer } from 'node:net';
import { Worker } from 'node:worker_threads';
import { onTestFinished } from 'vitest';
import type { Client, Json } from './client.ts';
import { listenForTest, startTcpPrinter } from './loopback.ts';
import { printOnPaper } from './thermal-paper.ts';

type Changes = Record<string, unknown>;

/** Stores a network printer on loopback unless told otherwise. The first one is the default. */
export async function addPrinter(owner: Client, changes: Changes = {}): Promise<Json> {
  const printer = { name: 'Front', connection_type: 'network', ip_address: '127.0.0.1', ...changes };
  return (await owner.post('/api/printers', printer).ok()).printer;
}

/** A stored printer with a device behind it, until the test ends. */
export async function connectPrinter(owner: Client, changes: Changes = {}) {
  const device = await startTcpPrinter();
  const { id } = await addPrinter(owner, { port: device.port, ...changes });
  return { ...device, id: String(id), nextPaper: async () => printOnPaper(await device.nextJob()) };
}

/** The port of a printer that is switched off: nothing answers there, not even with a refusal. */
export async function switchedOffPort(): Promise<number> {
  // A thread that listens and then stands still. The system accepts a few connections for it, and ignores all others.
  const device = new Worker(
    `const { parentPort } = require('node:worker_threads');
     const server = require('node:net').createServer().listen({ port: 0, host: '127.0.0.1', backlog: 1 }, () => {
       parentPort.postMessage(server.address().port);
       Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
     });`,
    { eval: true },
  );
  const [port] = await once(device, 'message');
  const callers = Array.from({ length: 8 }, () => connect(port, '127.0.0.1').on('error', () => {}));
  onTestFinished(async () => {
    for (const caller of callers) caller.destroy();
    await device.terminate();
  });
  await once(callers[0] ?? device, 'connect');
  return port;
}

/** A port that refuses connections. */
export async function closedPort(): Promise<number> {
  const server = createServer();
  const port = await listenForTest(server);
  await once(server.close(), 'close');
  return port;
}
