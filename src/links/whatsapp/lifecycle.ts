/** Start-up, the pause for offline mode, and the shutdown. None of them unpairs the till. */
import { getSettingValue, isSettingTrue } from '../../db/settings/settings-store.ts';
import { maskPhone } from '../../rules/whatsapp/log-text.ts';
import { ensureAutomationTimer } from './automation/timer.ts';
import { startSocket } from './connection.ts';
import { hasCredentials, readLinkedPhone } from './credentials.ts';
import { logFailure, logWhatsApp } from './log.ts';
import { sweepUnacknowledgedMessages } from './messages.ts';
import { dropSocket, service, stopTimers } from './state.ts';
import { ignore, waitForWhatsAppWork } from './work.ts';

let whatsappShutdownPromise: Promise<void> | undefined;

/** Runs at the start, and again whenever offline mode is switched off. */
export function initFromDb(): void {
  service.connectedPhone =
    readLinkedPhone() || service.connectedPhone || getSettingValue('whatsapp_connected_phone') || null;
  service.enabled = isSettingTrue('whatsapp_enabled');
  logWhatsApp('info', 'startup_init', {
    enabled: service.enabled,
    hasCredentials: hasCredentials(),
    connectedPhone: maskPhone(service.connectedPhone),
  });
  try {
    // No send survives a restart. Stored times are whole seconds, so the cut-off lies past the present one.
    sweepUnacknowledgedMessages(service.startupSweepDone ? undefined : Date.now() + 1000);
    service.startupSweepDone = true;
  } catch (error) {
    logFailure('warn', 'ack_sweep_failed', error);
  }
  ensureAutomationTimer();
  // A start that fails says so in the status and the log.
  if (service.enabled) startSocket().catch(ignore);
}

export function suspendForOfflineMode(): void {
  service.cancellation.abort();
  if (!service.shutdownRequested) service.cancellation = new AbortController();
  stopTimers('reconnect');
  dropSocket()?.end();
  service.state = 'disconnected';
}

export function requestShutdown(): void {
  if (service.shutdownRequested) return;
  service.shutdownRequested = true;
  service.shuttingDown = true;
  service.cancellation.abort();
  stopTimers('cooldown', 'reconnect', 'automation');
  service.socket?.end();
}

/** Completes when all work has settled, so that the database may close; fails when that takes too long. */
export function shutdown(): Promise<void> {
  requestShutdown();
  whatsappShutdownPromise ??= waitForWhatsAppWork().then(() => void dropSocket());
  return whatsappShutdownPromise;
}
