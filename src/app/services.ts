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
import { stopDiagnostics } from '../shop/diagnostics/delivery.ts';
import { startScheduledOrderSweep, stopScheduledOrderSweep } from '../shop/scheduling/release-sweep.ts';

/** Something that runs beside the requests. Both operations are idempotent, and `stop` is safe without a start. */
export interface Service {
  /** Arms the service's timers. Only the printer's start is awaited. */
  start(): unknown;
  stop(): unknown;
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
  'posthog',
  'Google Drive',
  'local backup',
  'Telegram',
  'support Telegram',
] as const;

export type ListedService = (typeof LISTENER_COMPANIONS)[number] | (typeof BACKGROUND_SERVICES)[number];

/** The three named here have places of their own in `register.ts` and `shutdown.ts`. */
interface Services extends Record<ListedService, Service> {
  WhatsApp: Service & {
    /** Called as soon as a shutdown is requested, before `stop`. */
    onShutdownRequested(): void;
  };
  printer: Pick<Service, 'start'>;
  'raster surface': Pick<Service, 'stop'>;
}

export const SERVICES: Readonly<Services> = {
  'scheduled orders': { start: startScheduledOrderSweep, stop: stopScheduledOrderSweep },
  'wallet cards': { start: startWalletCardSync, stop: stopWalletCardSync },
  'support snapshot': supportSnapshotSender,
  'remote support': supportRemote,
  'support Telegram': supportTicketSender,

  // The link starts the delivery of diagnostics with its own timers, so the two end together.
  'cloud sync': { start: startCloudLink, stop: () => Promise.all([stopDiagnostics(), shutdownCloudLink()]) },
  telemetry,
  posthog: { start: syncPostHogIdentity, stop: () => stopPostHog() },
  'Google Drive': googleDrive,
  'local backup': localBackup,
  Telegram: { start: () => telegramSender.start(), stop: stopTelegram },

  WhatsApp: { start: whatsApp.initFromDb, stop: whatsApp.shutdown, onShutdownRequested: whatsApp.requestShutdown },
  printer: { start: initPrinter },
  'raster surface': { stop: destroySharedRasterRenderer },
};
