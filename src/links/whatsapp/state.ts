/** The one record of the WhatsApp service. None of it survives a restart. */
import { isOfflineMode } from '../../platform/offline-mode.ts';
import type { MessageContent, Socket, StatusUpdate } from './client.ts';
import type { StopTimer } from './timing.ts';

type ConnectionState = 'disconnected' | 'connecting' | 'waiting_qr' | 'waiting_pairing' | 'connected';
type ErrorReason = 'logged_out' | 'reconnecting' | 'startup_failed' | 'rate_limited';
type TimerName = 'cooldown' | 'reconnect' | 'automation';

export interface RecentBody {
  readonly body: string;
  readonly at: number;
}

class WhatsAppServiceState {
  enabled = false;
  /** The messages that an earlier process left pending have been failed. */
  startupSweepDone = false;
  /** Set by a disable, a disconnect and the shutdown; cleared by an enable and a connect. */
  shuttingDown = false;
  /** Final for the process. */
  shutdownRequested = false;
  /** The shutdown ran out of time, so cancelled work must no longer write. */
  terminalCleanup = false;
  /** Cancels all the service's work. */
  cancellation = new AbortController();

  socket: Socket | null = null;
  state: ConnectionState = 'disconnected';
  lastQr: string | null = null;
  lastPairingCode: string | null = null;
  connectedPhone: string | null = null;
  lastError: string | null = null;
  lastErrorReason: ErrorReason | null = null;
  /** ISO time. */
  cooldownUntil: string | null = null;
  readonly timers = new Map<TimerName, StopTimer>();

  readonly lastSendByPhone = new Map<string, number>();
  readonly recentBodies = new Map<string, RecentBody[]>();
  readonly sentMessageCache = new Map<string, MessageContent>();
  /** By message id, the latest status updates that matched no row. */
  readonly unmatchedStatuses = new Map<string, StatusUpdate[]>();
  readonly lidToPhoneMap = new Map<string, string>();

  readonly inFlightNthVisitKeys = new Set<string>();
  readonly sweepRecipientCooldownUntil = new Map<string, number>();
}

export const service = new WhatsAppServiceState();

export function getStatus() {
  const { enabled, state, connectedPhone, lastError, lastErrorReason, cooldownUntil, lastQr, lastPairingCode } =
    service;
  return {
    enabled,
    state,
    connectedPhone,
    lastError,
    lastErrorReason,
    cooldownUntil,
    offlineMode: isOfflineMode(),
    ...(lastQr && { qr: lastQr }),
    ...(lastPairingCode && { pairingCode: lastPairingCode }),
  };
}

export function isWhatsAppTerminal(): boolean {
  return service.shuttingDown || service.terminalCleanup;
}

export function isMessagingOn(): boolean {
  return service.enabled && !isWhatsAppTerminal();
}

/** A socket that was ended no longer changes the connection's state or the credentials. */
export function isActiveSocket(socket: Socket): boolean {
  return !isWhatsAppTerminal() && service.socket === socket;
}

export function connectedSocket(): Socket | null {
  return service.state === 'connected' ? service.socket : null;
}

/** Lets go of the socket, which from here on is stale, and of what it offered for pairing. */
export function dropSocket(): Socket | null {
  const { socket } = service;
  service.socket = null;
  service.lastQr = null;
  service.lastPairingCode = null;
  return socket;
}

export function setLastError(message: string | null, reason: ErrorReason | null = null): void {
  service.lastError = message;
  service.lastErrorReason = reason;
}

/** Takes the place of the earlier timer of this name. */
export function setTimer(name: TimerName, stop: StopTimer): void {
  stopTimers(name);
  service.timers.set(name, stop);
}

export function stopTimers(...names: TimerName[]): void {
  for (const name of names) {
    service.timers.get(name)?.();
    service.timers.delete(name);
  }
}

/** Lets the automation try again the recipients that it was skipping. */
export function forgetAutomationHolds(): void {
  service.sweepRecipientCooldownUntil.clear();
  service.inFlightNthVisitKeys.clear();
}

/** Sets an entry, and drops the one that was inserted first once the map is over its cap. */
export function setBounded<Value>(map: Map<string, Value>, key: string, value: Value, cap: number): void {
  map.set(key, value);
  const [oldest] = map.keys();
  if (map.size > cap && oldest !== undefined) map.delete(oldest);
}
