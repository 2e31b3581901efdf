/** The protocol of the kitchen screens. They sign in by message, because an upgrade skips the HTTP middleware. */
import type { IncomingMessage } from 'node:http';
import type { RawData, WebSocket, WebSocketServer } from 'ws';
import {
  isDatabaseMaintenanceActive,
  registerDatabaseMaintenanceStartListener,
} from '../../db/maintenance/admission.ts';
import { log } from '../../platform/log.ts';
import { type Fields, fieldsOf, parseJson } from '../../rules/fields.ts';
import { groupBy } from '../../rules/lists.ts';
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

function admit(socket: WebSocket, { socket: { remoteAddress } }: IncomingMessage): void {
  const isCrowded = isFull();
  logTraffic('New client connection');
  const client: KdsClient = {
    socket,
    address: remoteAddress,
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
    logTraffic('Client disconnected');
    forgetClient(client);
  });
  if (isCrowded) makeRoom();
  send(client, { type: 'connected', message: 'Connected to Mirel KDS', timestamp: new Date().toISOString() });
}

/**
 * Ends a connection from the address with the most that have not signed in, so that one device keeps no screen out. Chance
 * picks which: if it were always the oldest, many screens that return together would push each other out for ever.
 */
function makeRoom(): void {
  const byAddress = [...groupBy(strangers(), ({ address }) => address).values()];
  const most = Math.max(...byAddress.map(({ length }) => length));
  const candidates = byAddress.filter(({ length }) => length === most).flat();
  const chosen = candidates[Math.floor(Math.random() * candidates.length)];
  if (!chosen) return;
  forgetClient(chosen);
  chosen.socket.close(TRY_AGAIN_LATER, 'KDS connection capacity reached');
}

function isFull(): boolean {
  return clients.size >= MAX_KDS_CLIENTS || strangers().length >= MAX_UNAUTHENTICATED_KDS_CLIENTS;
}

function strangers(): KdsClient[] {
  return [...clients].filter(({ token }) => token === null);
}

/** A device that connects without end would fill the log file, so these lines stay out of it while all places are taken. */
function logTraffic(line: string): void {
  log[isFull() ? 'debug' : 'info'](`[KDS] ${line}`);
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
