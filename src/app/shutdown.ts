/*
 * Shuts the process down in two phases: a request, which fires the abort signal and cancels HTTP
 * work, and a cleanup, which runs the ordered steps with the database last. The cleanup makes the
 * request itself if nobody has. The signal, the cleanup promise and the finished flag are never
 * reset, so a shutdown can be neither undone nor repeated in the same process.
 */
import { cancelHttpShutdownWork, waitForHttpShutdownWork } from '../api/http/request-tracking.ts';
import { kitchenListener } from '../api/listeners/kitchen.ts';
import { mainListener } from '../api/listeners/main.ts';
import { serverAppListener } from '../api/listeners/server-app.ts';
import { closeDatabase } from '../db/connection.ts';
import { beginDatabaseShutdown, waitForDatabaseRequests } from '../db/maintenance/admission.ts';
import { log } from '../platform/log.ts';
import { stopMdns } from '../platform/mdns.ts';
import { stopReaders } from '../reads/pool.ts';
import { finishTickets } from '../shop/scheduling/release-sweep.ts';
import { runtime } from './runtime.ts';
import { BACKGROUND_SERVICES, LISTENER_COMPANIONS, type ListedService, SERVICES } from './services.ts';
import { runShutdownSteps, type ShutdownStep } from './shutdown-steps.ts';

/**
 * Being async turns a synchronous throw from `stop` into a rejection, which the `catch` in
 * `stopServer` relies on.
 */
const stopService = async (name: ListedService) => SERVICES[name].stop();

const usingDatabase = (name: string, run: () => unknown): ShutdownStep => ({ name, run, blocksDatabase: true });

/**
 * The order matters, because the database must outlast its users. If 'KDS server' fails, for
 * example, the later steps still run but 'database' is skipped; a time-out in any step ends the
 * run there.
 */
const SHUTDOWN_STEPS: readonly ShutdownStep[] = [
  { name: 'tray', run: () => runtime.shell?.destroyTray() },
  { name: 'raster surface', run: () => SERVICES['raster surface'].stop() },
  // Stopped before the main listener, to which it forwards its calls.
  usingDatabase('Server App', () => serverAppListener.stop()),
  usingDatabase('Main server', stopServer),
  usingDatabase('KDS server', () => kitchenListener.stop()),
  ...BACKGROUND_SERVICES.map((name) => usingDatabase(name, () => stopService(name))),
  usingDatabase('WhatsApp', () => SERVICES.WhatsApp.stop()),
  { name: 'Bonjour', run: stopMdns },
  usingDatabase('HTTP handler cleanup', () => waitForHttpShutdownWork()),
  { name: 'kitchen tickets', run: finishTickets },
  usingDatabase('long reads', stopReaders),
  usingDatabase('database admission', beginDatabaseShutdown),
  usingDatabase('database requests', () => waitForDatabaseRequests()),
  { name: 'database', run: closeDatabase, databaseClose: true },
];

const shutdown = new AbortController();
let cleanup: Promise<void> | undefined;
let isCleanupOver = false;

/** Fires at the moment a shutdown is requested. */
export const shutdownSignal = shutdown.signal;

export function isShutdownRequested(): boolean {
  return shutdownSignal.aborted;
}

/** True once the shutdown has ended, whether it succeeded or failed. */
export function hasCleanupFinished(): boolean {
  return isCleanupOver;
}

/** Tells all running work to stop. Nothing is closed until `runCleanup`. */
export function requestShutdown(): void {
  beginShutdown();
  runtime.isQuitting = true;
  runtime.state = 'stopping';
}

/** Runs the shutdown only once, however often it is called. */
export function runCleanup(): Promise<void> {
  if (!cleanup) {
    // This leaves `runtime` alone, so a failed start-up keeps the state 'failed' while it cleans
    // up.
    beginShutdown();
    cleanup = cleanUp();
  }
  // A failed cleanup is not retried: later callers get the same rejected promise.
  return cleanup;
}

function beginShutdown(): void {
  if (!isShutdownRequested()) {
    shutdown.abort();
    // Told once, and after the abort, so `isShutdownRequested` is already true by then.
    SERVICES.WhatsApp.onShutdownRequested();
  }
  cancelHttpShutdownWork();
}

async function cleanUp(): Promise<void> {
  log.info('[Lifecycle] Cleanup started');
  log.debug('[Mirel] Running cleanup...');
  try {
    await runShutdownSteps(SHUTDOWN_STEPS);
  } catch (error) {
    log.error('[Lifecycle] Cleanup failed:', error);
    log.debug('[Mirel] Cleanup failed:', error);
    throw error;
  } finally {
    // Set before the promise settles, so whoever awaits the cleanup finds it true, even after a
    // failure.
    isCleanupOver = true;
  }
  log.info('[Lifecycle] Cleanup completed');
  log.debug('[Mirel] Goodbye!');
}

function stopServer(): Promise<void> {
  for (const name of LISTENER_COMPANIONS) {
    // Not awaited, and a failure is only logged. 'support Telegram' is stopped again by its own
    // step, which needs `stop` to be idempotent.
    stopService(name).catch((error) => log.error(`[Server] Could not stop ${name}:`, error));
  }
  return mainListener.stop();
}
