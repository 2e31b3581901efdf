import { withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { log } from '../../platform/log.ts';
import { PendingWork } from '../../platform/pending-work.ts';
import { errorCode, errorMessage } from '../../rules/errors.ts';
import { cloudLink } from './links.ts';

const shutdown = new AbortController();
const running = new PendingWork();

/** Fires when the shutdown reaches the diagnostics. */
export const shutdownSignal = shutdown.signal;

/** While the register shuts down or the owner's cloud data is being deleted, nothing is recorded or sent. */
export function isSuspended(): boolean {
  return shutdownSignal.aborted || cloudLink.get().isDeletionInProgress();
}

/** Runs work after the caller has returned, so outside its transaction. It also waits for maintenance to end. */
export function admitted(work: () => unknown): Promise<void> {
  return withDatabaseRequest(async () => {
    if (!isSuspended()) await work();
  }, shutdownSignal);
}

/** Runs work in the background. A failure is only logged. */
export function runBackground(work: Promise<unknown>, label: string): void {
  const settled = work.catch((error) => {
    if (shutdownSignal.aborted || errorCode(error) === 'ERR_SHUTDOWN_ABORTED') return;
    log.warn(`[CloudSync] ${label} failed`, errorMessage(error));
  });
  running.track(settled);
}

export function beginDiagnosticsShutdown(): void {
  shutdown.abort();
}

/** Settles when no capture, flush or consent exchange is under way any more. */
export function waitForDiagnostics(): Promise<void> {
  return running.idle();
}
