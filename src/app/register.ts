import { kitchenListener } from '../api/listeners/kitchen.ts';
import { mainListener } from '../api/listeners/main.ts';
import { serverAppListener } from '../api/listeners/server-app.ts';
import { removeLeftovers } from '../backup/leftovers.ts';
import { closeDatabase } from '../db/connection.ts';
import { initDatabase } from '../db/open.ts';
import { assertSettingsReadable } from '../db/settings/settings-store.ts';
import { cleanupStaging } from '../links/drive/backups/staging.ts';
import { envFlag } from '../platform/environment.ts';
import { leaveWindowsConsole, log } from '../platform/log.ts';
import { startMdns } from '../platform/mdns.ts';
import { getPorts, type Ports } from '../platform/ports.ts';
import { createShutdownCancellationError } from '../platform/shutdown-timeout.ts';
import { checkTaxPackUpdatesOnStartup } from '../shop/tax/updates.ts';
import { runtime } from './runtime.ts';
import { BACKGROUND_SERVICES, LISTENER_COMPANIONS, SERVICES } from './services.ts';
import { isShutdownRequested, requestShutdown, runCleanup } from './shutdown.ts';
import { fillTempIndexes } from './temp-indexes.ts';
import { wire } from './wire.ts';

const TAX_PACK_CHECK_DELAY_MS = 5000;

/** Thrown when the start-up finds, between two steps, that a shutdown has been requested. */
export const STARTUP_OVERTAKEN = createShutdownCancellationError('Standalone server');

/** The start-up sequence, with or without a window. Set the host first. The shutdown stops whatever this started. */
export async function startRegister(): Promise<Ports> {
  const mayUseNetwork = !envFlag('MIREL_E2E_SKIP_OPTIONAL_NETWORK');
  runtime.state = 'starting';
  log.info('[Lifecycle] Runtime is starting');
  checkForShutdown();

  log.debug('[Mirel] Initializing...');
  wire();
  await step('[Mirel] Initializing database...', openDatabase);
  await step('[Mirel] Starting local server...', startServer);
  for (const name of BACKGROUND_SERVICES) SERVICES[name].start();
  await step('[Mirel] Starting KDS server on port 3002...', () => kitchenListener.start());
  await step('[Mirel] Starting Server App on port 3003...', () => serverAppListener.start());
  if (mayUseNetwork) await step('[Mirel] Starting mDNS advertisement...', startMdns);
  await step('[Mirel] Initializing printer...', () => SERVICES.printer.start());

  // Nothing below waits, so no quit or activation can come between these steps.
  runtime.shell?.registerBridge();
  runtime.state = 'ready';
  log.info('[Lifecycle] Runtime is ready');
  runtime.shell?.open();
  if (mayUseNetwork) setTimeout(checkTaxPackUpdatesOnStartup, TAX_PACK_CHECK_DELAY_MS).unref();
  log.debug('[Mirel] Ready!');
  leaveWindowsConsole();
  return getPorts();
}

/** Runs the whole shutdown and leaves the process alive. */
export function stopRegister(): Promise<void> {
  requestShutdown();
  return runCleanup();
}

async function step(announcement: string, action: () => unknown): Promise<void> {
  log.debug(announcement);
  await action();
  checkForShutdown();
}

function checkForShutdown(): void {
  if (isShutdownRequested()) throw STARTUP_OVERTAKEN;
}

/** A shop can sell from a damaged file, but no listener or service can run without the settings. */
function openDatabase(): void {
  initDatabase(true, false, { tidyUp: removeLeftovers });
  try {
    assertSettingsReadable();
  } catch (error) {
    closeDatabase();
    throw error;
  }
  // Drive's files are tidied up separately, because the database tells which snapshot is still to be uploaded.
  cleanupStaging(0);
  fillTempIndexes();
}

/** The register must start even when one of the services that start with the main listener fails. */
async function startServer(): Promise<void> {
  await mainListener.start();
  for (const name of ['WhatsApp', ...LISTENER_COMPANIONS] as const) {
    try {
      SERVICES[name].start();
    } catch (error) {
      log.error(`[Server] ${name} startup initialization failed:`, error);
    }
  }
}
