import type { Server } from 'node:http';
import { WebSocket, type WebSocketServer } from 'ws';
import { isShutdownTimeout, withShutdownTimeout } from '../../platform/shutdown-timeout.ts';
import { errorCode } from '../../rules/errors.ts';
import type { RequestTracking } from '../http/request-tracking.ts';

const ALREADY_CLOSED = ['ERR_SERVER_NOT_RUNNING', 'ERR_SOCKET_CLOSED'];
const GOING_AWAY = 1001;

/** What a running listener holds. */
export interface ServerResources {
  readonly server: Server;
  readonly requests: RequestTracking;
  sockets?: WebSocketServer;
}

/** Closes the listener and its WebSocket server side by side, and reports every failure of the two. */
export async function closeServerResources(resources: ServerResources, label: string, timeoutMs?: number) {
  const outcomes = await Promise.allSettled([
    closeHttpServer(resources, `${label} HTTP`, timeoutMs),
    resources.sockets && closeWebSocketServer(resources.sockets, `${label} WebSocket`, timeoutMs),
  ]);
  const failures = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : []));
  if (failures.length > 0) throw new AggregateError(failures, `${label} shutdown failed`);
}

async function closeHttpServer({ server, requests }: ServerResources, label: string, timeoutMs?: number) {
  const forceClose = () => {
    requests.abort();
    server.closeAllConnections();
  };
  requests.beginClose();
  try {
    // Work is awaited after the close, because a request that is still being read registers its work later.
    const closed = close(server).then(() => requests.drained());
    await withShutdownTimeout(closed, label, forceClose, timeoutMs);
  } catch (error) {
    if (isShutdownTimeout(error)) {
      await withShutdownTimeout(requests.drained(), `${label} handler`, forceClose, timeoutMs).catch((second) => {
        throw new AggregateError([error, second], `${label} shutdown failed`);
      });
    }
    throw error;
  } finally {
    requests.forgetWhenIdle();
  }
}

async function closeWebSocketServer(sockets: WebSocketServer, label: string, timeoutMs?: number): Promise<void> {
  const clients = [...sockets.clients];
  const failures: unknown[] = [];
  const terminateAll = () => {
    for (const client of clients) client.terminate();
  };
  const goodbyes = clients.map((client) => closeClient(client, failures).catch((error) => failures.push(error)));
  await withShutdownTimeout(Promise.all([...goodbyes, close(sockets)]), label, terminateAll, timeoutMs);
  if (failures.length > 0) throw failures[0];
}

function closeClient(client: WebSocket, failures: unknown[]): Promise<unknown> {
  return new Promise((resolve) => {
    if (client.readyState === WebSocket.CLOSED) return resolve(undefined);
    client.once('close', resolve).on('error', (error) => failures.push(error));
    if (client.readyState === WebSocket.OPEN) client.close(GOING_AWAY, 'Server shutting down');
    else client.terminate();
  });
}

function close(server: Server | WebSocketServer): Promise<void> {
  return new Promise((resolve, reject) => {
    server.close((error) => (error && !ALREADY_CLOSED.includes(errorCode(error) ?? '') ? reject(error) : resolve()));
  });
}
