/** Starts and stops whatever the link does by itself, as its settings allow. */
import { log } from '../../platform/log.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { pauseDiagnosticsDelivery, reloadDiagnosticsDelivery } from '../../shop/diagnostics/delivery.ts';
import { isCloudDeletionBlocking } from '../../shop/settings/cloud-deletion.ts';
import { runRepeatedly } from './background.ts';
import { abortCommandPoll } from './commands/polling.ts';
import { stopHttpFallback } from './http-fallback.ts';
import { eventOutbox } from './order-events.ts';
import { connectRelay, teardownRelay } from './relay.ts';
import { loadSettings } from './settings.ts';
import { type CloudConfig, isHalted, link } from './state.ts';
import { ticketOutbox } from './ticket-push.ts';

const OUTBOX_INTERVAL_MS = 15_000;

let outboxTimers: NodeJS.Timeout[] = [];

/** Call it whenever a setting of the link may have changed. */
export function reloadCloudLink(): void {
  if (isHalted()) return;
  stopCloudLink();
  if (isOfflineMode()) return;
  // A store whose data has been deleted must not be given a new identity.
  link.settings = loadSettings(false);
  if (!link.settings || isCloudDeletionBlocking(link.settings.cloud_deletion_status)) return;
  link.settings = loadSettings();
  if (link.settings) begin(link.settings);
}

/** Ends every timer and the relay. Pushes that are under way run to their end. */
export function stopCloudLink(): void {
  for (const timer of outboxTimers) clearInterval(timer);
  outboxTimers = [];
  clearTimeout(link.autoRegisterTimer);
  link.autoRegisterTimer = undefined;
  pauseDiagnosticsDelivery();
  stopHttpFallback();
  abortCommandPoll();
  teardownRelay();
}

function begin(config: CloudConfig): void {
  if (config.sync_enabled && config.api_key) {
    outboxTimers = [
      runRepeatedly(() => eventOutbox.flush(), 'outbox flush', OUTBOX_INTERVAL_MS),
      runRepeatedly(() => ticketOutbox.flush(), 'support outbox flush', OUTBOX_INTERVAL_MS),
    ];
  }
  reloadDiagnosticsDelivery();
  connectRelay();
  if (config.api_key || config.cloud_registration_status !== 'unregistered') {
    log.info('[CloudSync] started', {
      server: config.server_url,
      sync: config.sync_enabled,
      commands: config.command_polling_enabled,
      registered: config.api_key !== '',
    });
  }
}
