import { once } from 'node:events';
import { createServer } from 'node:net';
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

/** A port that refuses connections. */
export async function closedPort(): Promise<number> {
  const server = createServer();
  const port = await listenForTest(server);
  await once(server.close(), 'close');
  return port;
}
