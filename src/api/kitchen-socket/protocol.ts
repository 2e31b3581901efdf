/** The protocol of the kitchen screens. They sign in by message, because an upgrade skips the HTTP middleware. */
import type { RawData, WebSocket, WebSocketServer } from 'ws';
import {
  isDatabaseMaintenanceActive,
  registerDatabaseMaintenanceStartListener,
} from '../../db/maintenance/admission.ts';
import { log } from '../../platform/log.ts';
import { type Fields, fieldsOf, parseJson } from '../../rules/fields.ts';
import { handleAuth } from './authentication.ts';
import {
  clients,
  closeAllClients,
  closeKdsClient,
  forgetClient,
  isOpen,
  type KdsClient,
  REASONS,
  send,
  TRY_AGAIN_LATER,
} from './clients.ts';
import { holdHeartbeat } from './heartbeat.ts';
import { handleStatusUpdate } from './status-update.ts';

const KDS_AUTH_TIMEOUT_MS = 5000;
const MAX_KDS_CLIENTS = 100;
const MAX_UNAUTHENTICATED_KDS_CLIENTS = 25;

const PARSE_ERROR = '[KDS] Message parse error:';

export function setupKdsWebSocket(sockets: WebSocketServer): void {
  const unregister = registerDatabaseMaintenanceStartListener(() => closeAllClients(REASONS.maintenance));
  sockets.on('connection', admit).once('close', unregister).once('close', holdHeartbeat());
  log.info('[KDS] WebSocket server setup complete');
}

function admit(socket: WebSocket): void {
  const unauthenticated = [...clients].filter(({ token }) => token === null).length;
  if (clients.size >= MAX_KDS_CLIENTS || unauthenticated >= MAX_UNAUTHENTICATED_KDS_CLIENTS) {
    // Without a listener, a malformed frame from it would be an uncaught error.
    socket.on('error', () => {});
    socket.close(TRY_AGAIN_LATER, 'KDS connection capacity reached');
    return;
  }

  log.info('[KDS] New client connection');
  const client: KdsClient = {
    socket,
    authTimeout: setTimeout(() => closeKdsClient(client, REASONS.signInFirst), KDS_AUTH_TIMEOUT_MS).unref(),
    token: null,
    isAlive: true,
    hasSentGarbage: false,
    lastScopeKey: null,
    lastExpiredVoidMarker: null,
    firstDayFrom: null,
  };
  clients.add(client);
  socket.on('message', (frame) => isOpen(client) && handleMessage(client, frame));
  socket.on('error', (error) => clients.has(client) && log.error('[KDS] Client error:', error));
  socket.on('pong', () => {
    client.isAlive = true;
  });
  socket.on('close', () => {
    log.info('[KDS] Client disconnected');
    forgetClient(client);
  });
  send(client, { type: 'connected', message: 'Connected to Mirel KDS', timestamp: new Date().toISOString() });
}

function handleMessage(client: KdsClient, frame: RawData): void {
  try {
    const message = parseJson(frame.toString());
    if (message === undefined || message === null) logGarbage(client);
    else dispatch(client, fieldsOf(message));
  } catch (error) {
    log.error(PARSE_ERROR, error);
  }
}

/** The parser's own error would quote the frame, which may hold a token. */
function logGarbage(client: KdsClient): void {
  if (!client.hasSentGarbage) log.error(PARSE_ERROR, 'the frame holds no JSON message');
  client.hasSentGarbage = true;
}

function dispatch(client: KdsClient, message: Fields): void {
  if (isDatabaseMaintenanceActive()) closeKdsClient(client, REASONS.maintenance);
  else if (message.type === 'auth') handleAuth(client, message.token);
  else if (client.token === null) closeKdsClient(client, REASONS.signInFirst);
  else if (message.type === 'status_update') handleStatusUpdate(client, message);
  else if (message.type === 'ping') send(client, { type: 'pong', timestamp: new Date().toISOString() });
  else send(client, { type: 'error', message: 'Unknown message type' });
}
