import { startInDatabase, withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { log } from '../../platform/log.ts';
import { PendingWork } from '../../platform/pending-work.ts';
import { errorCode, errorMessage } from '../../rules/errors.ts';
import { isHalted, isShuttingDown, link } from './state.ts';

const backgroundPromises = new PendingWork();

/** Runs the operation once the database is free of maintenance. The shutdown and the signal end the wait. */
export function admitted<T>(operation: () => T | Promise<T>, signal?: AbortSignal): Promise<T> {
  return withDatabaseRequest(operation, orShutdown(signal));
}

/** `admitted`, for a request to the service. Maintenance does not wait for its answer. */
export function admittedUntilFirstWait<T>(operation: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  return startInDatabase(operation, orShutdown(signal));
}

function orShutdown(signal?: AbortSignal): AbortSignal {
  const shutdown = link.shutdownController.signal;
  return signal ? AbortSignal.any([shutdown, signal]) : shutdown;
}

/** `admitted`, for work that is simply dropped once a deletion or the shutdown has begun. */
export function admittedUnlessHalted(operation: () => unknown): Promise<void> {
  return admitted(async () => {
    if (!isHalted()) await operation();
  });
}

/** Lets work run on without its caller. The shutdown waits for it, and a failure goes no further than here. */
export function runBackground(work: Promise<unknown>, label: string, onError?: (error: unknown) => void): void {
  const handled = work
    .catch((error) => {
      if (isShuttingDown() || errorCode(error) === 'ERR_SHUTDOWN_ABORTED') return;
      if (onError) onError(error);
      else log.warn(`[CloudSync] ${label} failed`, errorMessage(error));
    })
    .catch((error) => log.warn(`[CloudSync] ${label} failure handling failed`, errorMessage(error)));
  backgroundPromises.track(handled);
}

/** Starts the work now and again after every period, until the timer is cleared. */
export function runRepeatedly(work: () => Promise<unknown>, label: string, periodMs: number): NodeJS.Timeout {
  const run = () => runBackground(work(), label);
  run();
  return setInterval(run, periodMs).unref();
}

export function waitForBackgroundWork(): Promise<void> {
  return backgroundPromises.idle();
}
