import type { IncomingMessage, Server } from 'node:http';
import { WebSocketServer } from 'ws';
import { isDatabaseMaintenanceActive } from '../../db/maintenance/admission.ts';
import { isKdsEnabled } from '../../db/settings/switches.ts';
import { log } from '../../platform/log.ts';
import { setupKdsWebSocket } from '../kitchen-socket/protocol.ts';

const NOT_FOUND = 'HTTP/1.1 404 Not Found\r\nConnection: close\r\nContent-Length: 0\r\n\r\n';
const UNDER_MAINTENANCE = 'HTTP/1.1 503 Service Unavailable\r\nConnection: close\r\nContent-Length: 0\r\n\r\n';
const SWITCHED_OFF = 'HTTP/1.1 404 Not Found\r\n\r\n';

const SOCKET_OPTIONS = {
  noServer: true,
  // A larger message closes the socket with 1009 before it is read. The largest real one holds a token.
  maxPayload: 64 * 1024,
  // One message for each turn of the event loop, so that a flood of small ones cannot hold up the tills.
  allowSynchronousEvents: false,
  // A sleeping tablet never answers a close. Its connection is then cut, which a shutdown would otherwise wait for.
  closeTimeout: 1000,
};

/** Serves the kitchen WebSocket at `/kds` on this listener. */
export function attachKitchenSocket(server: Server, failureLine: string): WebSocketServer {
  const sockets = new WebSocketServer(SOCKET_OPTIONS);
  setupKdsWebSocket(sockets);

  server.on('upgrade', (req, socket, head) => {
    // Node no longer handles this socket's errors, so a client's reset would be an uncaught error.
    socket.on('error', () => socket.destroy());
    try {
      const refusal = refusalOf(req);
      if (refusal) socket.end(refusal, () => socket.destroy());
      else sockets.handleUpgrade(req, socket, head, (client) => sockets.emit('connection', client, req));
    } catch (error) {
      log.error(failureLine, error);
      socket.destroy();
    }
  });
  return sockets;
}

function refusalOf({ url = '' }: IncomingMessage): string | undefined {
  if (url.split('?')[0] !== '/kds') return NOT_FOUND;
  if (isDatabaseMaintenanceActive()) return UNDER_MAINTENANCE;
  return isKdsEnabled() ? undefined : SWITCHED_OFF;
}
