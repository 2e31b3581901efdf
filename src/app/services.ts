import { localBackup } from '../backup/local/service.ts';
import { shutdownCloudLink, startCloudLink } from '../links/cloud/service.ts';
import { googleDrive } from '../links/drive/service.ts';
import { supportRemote } from '../links/support/remote/tunnel.ts';
import { supportSnapshotSender } from '../links/support/snapshot/sender.ts';
import { supportTicketSender } from '../links/support/tickets/sender.ts';
import { stopTelegram } from '../links/telegram/notices.ts';
import { telegramSender } from '../links/telegram/sender.ts';
import { stopPostHog } from '../links/telemetry/analytics/client.ts';
import { syncPostHogIdentity } from '../links/telemetry/analytics/events.ts';
import { telemetry } from '../links/telemetry/service.ts';
import { startWalletCardSync, stopWalletCardSync } from '../links/wallet-card/sync.ts';
import * as whatsApp from '../links/whatsapp/lifecycle.ts';
import { destroySharedRasterRenderer } from '../printers/raster/shared-renderer.ts';
import { initPrinter } from '../printers/targets.ts';
import { diagnosticsService } from '../shop/diagnostics/delivery.ts';
import { startScheduledOrderSweep, stopScheduledOrderSweep } from '../shop/floor/release-sweep.ts';

/** Something that runs beside the requests. Both operations are idempotent, and `stop` is safe without a start. */
export interface Service {
  /** Arms the service's timers. Only the printer's start is awaited. */
  start?(): unknown;
  stop?(): unknown;
  /** Told at the moment a shutdown is requested, long before the service's own turn to stop. */
  onShutdownRequested?(): void;
}

/** Started once the main listener is bound, and stopped, without waiting, just before it closes. */
export const LISTENER_COMPANIONS = [
  'scheduled orders',
  'wallet cards',
  'support snapshot',
  'remote support',
  'support Telegram',
] as const;

/** Started after the main listener. Each is a step of the shutdown, under this name and in this order. */
export const BACKGROUND_SERVICES = [
  'cloud sync',
  'telemetry',
  'diagnostics',
  'posthog',
  'Google Drive',
  'local backup',
  'Telegram',
  'support Telegram',
] as const;

/** The last three have places of their own in `register.ts` and `shutdown.ts`. */
export type ServiceName =
  | (typeof LISTENER_COMPANIONS)[number]
  | (typeof BACKGROUND_SERVICES)[number]
  | 'WhatsApp'
  | 'printer'
  | 'raster surface';

/** One row a service. The lists above give the order, so the order of the rows means nothing. */
export const SERVICES: Readonly<Partial<Record<ServiceName, Service>>> = {
  'cloud sync': { start: startCloudLink, stop: shutdownCloudLink },
  telemetry,
  posthog: { start: syncPostHogIdentity, stop: () => stopPostHog() },
  diagnostics: diagnosticsService,
  'Google Drive': googleDrive,
  'local backup': localBackup,
  'scheduled orders': { start: startScheduledOrderSweep, stop: stopScheduledOrderSweep },

  printer: { start: initPrinter },
  'raster surface': { stop: destroySharedRasterRenderer },

  Telegram: { start: () => telegramSender.start(), stop: stopTelegram },
  'support Telegram': supportTicketSender,
  'support snapshot': supportSnapshotSender,
  'remote support': supportRemote,
  'wallet cards': { start: startWalletCardSync, stop: stopWalletCardSync },
  WhatsApp: { start: whatsApp.initFromDb, stop: whatsApp.shutdown, onShutdownRequested: whatsApp.requestShutdown },
};
