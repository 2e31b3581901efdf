/** Keeps one socket open: starts it, follows its state, and reconnects it unless WhatsApp has ended the link. */
import { EventEmitter, once } from 'node:events';
import { withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { upsertSetting } from '../../db/settings/settings-store.ts';
import { envFlag } from '../../platform/environment.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { maskPhone, sanitizeLogText } from '../../rules/whatsapp/log-text.ts';
import { phoneOfAddress, rememberLid } from './addresses.ts';
import { ensureAutomationTimer } from './automation/timer.ts';
import { type ConnectionUpdate, type CredentialStore, loadClientLibrary, type Socket, statusCodeOf } from './client.ts';
import { ensureAuthDir, getAuthDir, queueCredentialWrite, scheduleAuthWipe, whenAuthDirIdle } from './credentials.ts';
import { receiveMessages } from './inbound.ts';
import { logFailure, logStep, logWhatsApp, makeClientLibraryLogger, outage } from './log.ts';
import { dropSocket, isActiveSocket, isMessagingOn, service, setLastError, setTimer, stopTimers } from './state.ts';
import { receiveStatusUpdates } from './statuses.ts';
import { after } from './timing.ts';
import { resolveWaWebVersion } from './version.ts';
import { abortable, ignore, inBackground, isCancelled, throwIfCancelled, trackWhatsAppWork } from './work.ts';

const RECONNECT_DELAY_MS = 5000;
const FIRST_QR_PATIENCE_MS = 20_000;
const LOGGED_OUT_STATUS = 401;

/** Emits "update" whenever the state may have changed. */
const updates = new EventEmitter();

const logger = makeClientLibraryLogger();

let whatsappStartAttempt = 0;
let runningStart: { attemptId: number; signal: AbortSignal; task: Promise<void> } | undefined;

/** One start at a time: a second request shares it, and one that follows a cancelled start waits for that to settle. */
export async function startSocket(requestSignal?: AbortSignal): Promise<void> {
  if (envFlag('MIREL_WHATSAPP_SOCKET_DISABLED')) return logSkipped('externally_disabled');
  if (isOfflineMode()) return logSkipped('offline_mode');
  if (runningStart) {
    const { attemptId, signal, task } = runningStart;
    logWhatsApp('info', signal.aborted ? 'socket_start_replacing_cancelled' : 'socket_start_deduplicated', {
      attemptId,
    });
    if (!signal.aborted) return task;
  }
  if (!isMessagingOn() || requestSignal?.aborted) return;
  if (service.socket) return logSkipped('socket_exists');

  const attemptId = ++whatsappStartAttempt;
  const { signal } = service.cancellation;
  service.state = 'connecting';
  const task = whenStartSettled()
    .then(() => attemptStart(attemptId, signal))
    .finally(() => {
      if (runningStart?.attemptId === attemptId) runningStart = undefined;
    });
  runningStart = { attemptId, signal, task };
  return trackWhatsAppWork(task);
}

/** Whether a phone can link the socket now. WhatsApp shows that by offering it a QR code, so this waits for the first. */
export async function isLinkable(signal: AbortSignal): Promise<boolean> {
  const patience = new AbortController();
  const stop = after(FIRST_QR_PATIENCE_MS, () => patience.abort());
  const limit = AbortSignal.any([signal, patience.signal]);
  while (service.state === 'connecting' && !limit.aborted) {
    await once(updates, 'update', { signal: limit }).catch(ignore);
  }
  stop();
  throwIfCancelled(signal);
  return service.state === 'waiting_qr' || service.state === 'waiting_pairing';
}

export async function whenStartSettled(): Promise<void> {
  await runningStart?.task.catch(ignore);
}

function logSkipped(reason: string): void {
  logWhatsApp('info', 'socket_start_skipped', { reason });
}

async function attemptStart(attemptId: number, signal: AbortSignal): Promise<void> {
  try {
    await timed('socket_start_result', { attemptId }, () => startSocketImpl(attemptId, signal));
  } catch (error) {
    if (attemptId === whatsappStartAttempt) {
      dropSocket()?.end();
      service.state = 'disconnected';
      if (!isCancelled(signal) && !isOfflineMode())
        setLastError('WhatsApp connection could not be started.', 'startup_failed');
    }
    throw error;
  }
}

/** A start that is replaced or cancelled just stops: the code that did that has already set the state. */
async function startSocketImpl(attemptId: number, signal: AbortSignal): Promise<void> {
  const isObsolete = () =>
    attemptId !== whatsappStartAttempt || !service.enabled || isCancelled(signal) || isOfflineMode();
  const runSocketPhase = <T>(phase: string, operation: () => T | Promise<T>) =>
    timed('socket_phase', { attemptId, phase }, operation);

  await whenAuthDirIdle();
  if (isObsolete()) return;
  logStep('socket_start', { attemptId });
  ensureAuthDir();

  const version = await runSocketPhase('version_lookup', () => resolveWaWebVersion(signal));
  if (isObsolete()) return;
  const library = await runSocketPhase('client_library_load', () => abortable(loadClientLibrary, signal));
  if (isObsolete()) return;
  const store = await runSocketPhase('auth_load', () =>
    abortable(() => library.openCredentialStore(getAuthDir()), signal),
  );
  if (isObsolete()) return;
  const findSentMessage = (id: string) => service.sentMessageCache.get(id);
  const socket = await runSocketPhase('socket_create', () => store.createSocket({ version, logger, findSentMessage }));
  if (isObsolete()) return socket.end();

  service.socket = socket;
  service.state = 'connecting';
  attachSocketHandlers(socket, store);
  logStep('socket_created', { attemptId, state: service.state });
}

async function timed<T>(event: string, details: object, operation: () => T | Promise<T>): Promise<T> {
  const startedAt = Date.now();
  try {
    const result = await operation();
    logStep(event, { ...details, ok: true, durationMs: Date.now() - startedAt });
    return result;
  } catch (error) {
    logFailure('error', event, error, { ...details, ok: false, durationMs: Date.now() - startedAt });
    throw error;
  }
}

function attachSocketHandlers(socket: Socket, store: CredentialStore): void {
  const whileActive =
    <Event>(handle: (event: Event) => unknown) =>
    (event: Event) => {
      if (isActiveSocket(socket)) handle(event);
    };
  socket.listen({
    connection: whileActive((update) => followConnection(update, socket)),
    credentials: () => queueCredentialWrite(socket, store),
    lidMapping: whileActive(({ lid, pn }) => lid && pn && rememberLid(lid, pn)),
    messages: (messages) => inBackground('inbound_message_failed', receiveMessages(messages, socket)),
    statuses: (updates) => inBackground('status_update_failed', receiveStatusUpdates(updates)),
  });
}

function followConnection({ qr, connection, lastDisconnect }: ConnectionUpdate, socket: Socket): void {
  if (qr) {
    service.lastQr = qr;
    service.lastPairingCode = null;
    service.state = 'waiting_qr';
    logStep('connection_state', { state: service.state });
  }
  if (connection === 'open') onOpened(socket.accountId());
  if (connection === 'close') onClosed(lastDisconnect?.error);
  updates.emit('update');
}

function onOpened(accountId: string | undefined): void {
  service.state = 'connected';
  service.lastQr = null;
  service.lastPairingCode = null;
  setLastError(null);
  outage.end();
  ensureAutomationTimer();
  if (accountId) setConnectedPhone(phoneOfAddress(accountId));
  logWhatsApp('info', 'connection_state', { state: service.state, phone: maskPhone(service.connectedPhone) });
}

function onClosed(error: unknown): void {
  const statusCode = statusCodeOf(error) ?? null;
  const reason = sanitizeLogText(error);
  dropSocket();
  service.state = 'disconnected';
  logWhatsApp(outage.noteFailure(`${statusCode} ${reason}`), 'connection_state', {
    state: 'closed',
    statusCode,
    reason,
  });

  if (statusCode === LOGGED_OUT_STATUS) {
    setConnectedPhone(null);
    setLastError('Logged out. Reconnect to continue.', 'logged_out');
    scheduleAuthWipe();
  } else if (isMessagingOn()) {
    service.state = 'connecting';
    const seconds = RECONNECT_DELAY_MS / 1000;
    setLastError(`Connection closed (${statusCode ?? 'unknown'}), reconnecting in ${seconds}s…`, 'reconnecting');
    logStep('reconnect_scheduled', { delayMs: RECONNECT_DELAY_MS, statusCode });
    setTimer('reconnect', after(RECONNECT_DELAY_MS, reconnect));
  }
}

function reconnect(): void {
  stopTimers('reconnect');
  if (!isMessagingOn()) return;
  logStep('reconnect_attempt');
  inBackground(
    'reconnect_failed',
    startSocket().then(() => logStep('reconnect_started')),
  );
}

function setConnectedPhone(phone: string | null): void {
  service.connectedPhone = phone;
  inBackground(
    'connected_phone_write_failed',
    withDatabaseRequest(() => upsertSetting('whatsapp_connected_phone', phone ?? '')),
  );
}
