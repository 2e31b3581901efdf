/** The one long-lived connection to the admin service: heartbeats go out over it, commands and flags come in. */

import { type RawData, WebSocket } from 'ws';
import { log } from '../../platform/log.ts';
import { backoffMs } from '../../rules/backoff.ts';
import { isPlaceholderHost, RELAY_PATH, relayEndpoint } from '../../rules/cloud/addresses.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { errorMessage } from '../../rules/errors.ts';
import { type Fields, fieldsOf, parseJson, textOrUndefined } from '../../rules/fields.ts';
import { admittedUnlessHalted, runBackground, runRepeatedly } from './background.ts';
import { answerCommand } from './commands/run.ts';
import { applyFeatures, buildHeartbeatPayload, HEARTBEAT_INTERVAL_MS } from './heartbeat.ts';
import { isHttpFallbackActive, startHttpFallback, stopHttpFallback } from './http-fallback.ts';
import { REQUEST_TIMEOUT_MS, unreachableServer } from './network.ts';
import { markError, markHeartbeat, syncingConfig } from './settings.ts';
import { buildSignedHeaders } from './signed-request.ts';
import { type CloudConfig, isHalted, link } from './state.ts';

const PING_INTERVAL_MS = 25_000;
const RECONNECT_BACKOFF = { firstMs: 2000, maxMs: MINUTE_MS };
const FAILURES_BEFORE_FALLBACK = 5;

let relaySocket: WebSocket | undefined;
/** The timers of the open connection, or the one reconnect while there is none. */
let timers: NodeJS.Timeout[] = [];
let relayReconnectAttempts = 0;

/** Opens the relay if the configuration asks for one and none is open or opening. */
export function connectRelay(): void {
  const config = relayConfig();
  if (!config || relaySocket) return;
  try {
    relaySocket = openSocket(config);
  } catch (error) {
    log.warn('[CloudSync] relay connect failed', errorMessage(error));
    scheduleRelayReconnect();
  }
}

/** Ends the connection without a closing handshake. It reports no close, so nothing reconnects. */
export function teardownRelay(): void {
  const socket = relaySocket;
  forgetConnection();
  socket
    ?.removeAllListeners()
    .on('error', () => {})
    .terminate();
  relayReconnectAttempts = 0;
  link.relayMode = 'disconnected';
}

function relayConfig(): CloudConfig | null {
  const config = link.settings;
  return !isHalted() && config?.api_key && (config.sync_enabled || config.command_polling_enabled) ? config : null;
}

function openSocket(config: CloudConfig): WebSocket {
  const url = relayEndpoint(config.server_url);
  if (isPlaceholderHost(url)) throw unreachableServer(url).cause;
  // The signature covers `RELAY_PATH` alone, even when the server's address has a base path.
  const headers = buildSignedHeaders(config, 'GET', RELAY_PATH, '');
  const socket = new WebSocket(url, { headers, handshakeTimeout: REQUEST_TIMEOUT_MS });
  return socket
    .on('open', () => onRelayOpen(socket, config))
    .on('message', onRelayMessage)
    .on('close', onRelayClosed)
    .on('error', (error) => log.warn('[CloudSync] relay error', error.message));
}

function onRelayOpen(socket: WebSocket, { sync_enabled }: CloudConfig): void {
  if (isHalted()) {
    teardownRelay();
    return;
  }
  relayReconnectAttempts = 0;
  link.relayMode = 'websocket';
  stopHttpFallback();
  timers.push(keepPinging(socket));
  if (sync_enabled) timers.push(runRepeatedly(sendRelayHeartbeat, 'relay heartbeat', HEARTBEAT_INTERVAL_MS));
  markHeartbeat();
  log.info('[CloudSync] relay connected');
}

function keepPinging(socket: WebSocket): NodeJS.Timeout {
  let relayAwaitingPong = false;
  socket.on('pong', () => {
    relayAwaitingPong = false;
  });
  const ping = () => {
    if (socket.readyState !== WebSocket.OPEN) return;
    if (relayAwaitingPong) {
      log.warn('[CloudSync] relay missed pong, reconnecting');
      socket.terminate();
    } else {
      relayAwaitingPong = true;
      socket.ping();
    }
  };
  return setInterval(ping, PING_INTERVAL_MS).unref();
}

function sendRelayHeartbeat(): Promise<void> {
  return admittedUnlessHalted(() => {
    const config = syncingConfig();
    try {
      if (config && sendFrame({ type: 'heartbeat', ...buildHeartbeatPayload(config) })) markHeartbeat();
    } catch (error) {
      markError(error);
    }
  });
}

function onRelayMessage(data: RawData): void {
  if (isHalted()) return;
  const frame = fieldsOf(parseJson(data.toString()));
  if (frame.type === 'heartbeat_ack') applyFeatures(frame.features);
  if (frame.type === 'command' && frame.id && frame.cmd) runBackground(executeRelayCommand(frame), 'relay command');
}

/** A result whose connection has closed is lost; the service asks again. */
function executeRelayCommand({ id, cmd, payload }: Fields): Promise<void> {
  const command = { id, type: cmd, payload, correlation_id: textOrUndefined(fieldsOf(payload).correlation_id) };
  return admittedUnlessHalted(() => sendFrame({ type: 'result', id, ...answerCommand(command) }));
}

function sendFrame(frame: Fields): boolean {
  if (relaySocket?.readyState !== WebSocket.OPEN) return false;
  relaySocket.send(JSON.stringify(frame));
  return true;
}

function onRelayClosed(): void {
  forgetConnection();
  link.relayMode = isHttpFallbackActive() ? 'http_fallback' : 'disconnected';
  scheduleRelayReconnect();
  markError('relay connection closed');
}

/** The delay varies by up to 20% either way, so that tills do not all reconnect at once after an outage. */
function scheduleRelayReconnect(): void {
  const config = relayConfig();
  if (!config) return;
  relayReconnectAttempts += 1;
  if (relayReconnectAttempts >= FAILURES_BEFORE_FALLBACK) startHttpFallback(config);
  const waitMs = backoffMs(RECONNECT_BACKOFF, relayReconnectAttempts) * (0.8 + Math.random() * 0.4);
  forgetConnection();
  timers.push(setTimeout(connectRelay, waitMs).unref());
}

function forgetConnection(): void {
  for (const timer of timers) clearTimeout(timer);
  timers = [];
  relaySocket = undefined;
}
