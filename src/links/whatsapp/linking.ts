/** The owner's commands: switching messaging on and off, and linking and unlinking the account. */
import { now } from '../../db/timestamps.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { stripPhoneDigits } from '../../rules/customers/phones.ts';
import { saveSettings } from '../../shop/settings/values.ts';
import { ensureAutomationTimer } from './automation/timer.ts';
import { isLinkable, startSocket, whenStartSettled } from './connection.ts';
import { hasCredentials, scheduleAuthWipe } from './credentials.ts';
import { outage } from './log.ts';
import { refusal, SHUTTING_DOWN, sendFailed } from './send-request.ts';
import {
  dropSocket,
  forgetAutomationHolds,
  isActiveSocket,
  isWhatsAppTerminal,
  service,
  setLastError,
  stopTimers,
} from './state.ts';
import { abortable, abortableDelay, inBackground, workSignal } from './work.ts';

const PAIRING_WAIT_MS = 1500;

const OFFLINE = 'Offline mode is on.';
const CANCELLED = 'WhatsApp request cancelled.';

type Outcome = { ok: true; code?: string } | { ok: false; error: string };

function outcome(error?: string): Outcome {
  return error ? { ok: false, error } : { ok: true };
}

/** Restores a link that is still stored. Without one, nothing is contacted until the owner connects. */
export function enable(userId: string): Outcome {
  if (service.shutdownRequested) return outcome(SHUTTING_DOWN.error);
  saveSettings({
    whatsapp_enabled: true,
    whatsapp_activated_by_user_id: userId,
    whatsapp_activated_at: now(),
    whatsapp_disclosure_version_acknowledged: '1',
  });
  service.enabled = true;
  setLastError(null);
  resume();
  if (hasCredentials()) inBackground('auto_restore_failed', startSocket());
  return outcome();
}

export function disable(): void {
  saveSettings({ whatsapp_enabled: false, whatsapp_connected_phone: '' });
  service.enabled = false;
  unlink();
  service.cooldownUntil = null;
  stopTimers('cooldown');
}

/** Logs the device out. Messaging stays on, so the next connect or start begins a new pairing. */
export function disconnect(): void {
  service.shuttingDown = true;
  service.socket?.logOut();
  unlink();
  saveSettings({ whatsapp_connected_phone: '' });
}

function unlink(): void {
  service.shuttingDown = true;
  service.cancellation.abort();
  dropSocket()?.end();
  stopTimers('reconnect', 'automation');
  forgetAutomationHolds();
  service.state = 'disconnected';
  service.connectedPhone = null;
  setLastError(null);
  scheduleAuthWipe();
}

function resume(): void {
  service.shuttingDown = false;
  outage.end();
  if (service.cancellation.signal.aborted) service.cancellation = new AbortController();
  ensureAutomationTimer();
}

/** The QR text comes later, with an update of the connection. */
export function connectWithQr(requestSignal?: AbortSignal): Promise<Outcome> {
  return connecting(requestSignal, async (signal) => {
    service.lastQr = null;
    service.lastPairingCode = null;
    const interruption = () => (isOfflineMode() ? OFFLINE : signal.aborted ? CANCELLED : undefined);
    try {
      await abortable(() => startSocket(signal), signal);
    } catch (error) {
      if (requestSignal?.aborted || isWhatsAppTerminal() || !interruption()) throw error;
      await whenStartSettled();
    }
    return outcome(interruption());
  });
}

export function connectWithPairingCode(phoneE164: string, requestSignal?: AbortSignal): Promise<Outcome> {
  return connecting(requestSignal, (signal) =>
    requestPairingCode(phoneE164, signal).catch((error: unknown) =>
      outcome(sendFailed(error, 'Failed to request pairing code.').error),
    ),
  );
}

async function requestPairingCode(phoneE164: string, signal: AbortSignal): Promise<Outcome> {
  const notReady = outcome('Socket not ready, try again.');
  if (!service.socket) {
    await abortable(() => startSocket(signal), signal);
    await abortableDelay(PAIRING_WAIT_MS, signal);
  }
  const isReady = await isLinkable(signal);
  const { socket } = service;
  if (!socket || !isReady) return notReady;
  const code = await abortable(() => socket.requestPairingCode(stripPhoneDigits(phoneE164)), signal);
  if (!isActiveSocket(socket)) return notReady;
  service.lastPairingCode = code;
  service.state = 'waiting_pairing';
  return { ok: true, code };
}

async function connecting(requestSignal: AbortSignal | undefined, connect: (signal: AbortSignal) => Promise<Outcome>) {
  if (!service.enabled) return outcome(refusal('feature_off').error);
  if (isOfflineMode()) return outcome(OFFLINE);
  if (service.shutdownRequested) return outcome(SHUTTING_DOWN.error);
  resume();
  const signal = workSignal(requestSignal);
  return signal.aborted ? outcome(CANCELLED) : connect(signal);
}
