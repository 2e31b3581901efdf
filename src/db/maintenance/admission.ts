import { log } from '../../platform/log.ts';
import { SHUTDOWN_TIMEOUT_MS } from '../../platform/shutdown-timeout.ts';
import { CodedError } from '../../rules/errors.ts';
import { Refusal } from '../../rules/refusal.ts';
import {
  assertDatabaseAccessOpen,
  closeDatabaseAccess,
  isDatabaseAccessClosed,
  replacementSignal,
} from '../connection.ts';
import { WaitingRoom } from './waiting-room.ts';

/**
 * Backups, restores and resets never overlap each other or other work on the database. Work is counted while it runs;
 * a holder of the maintenance lock closes admission, waits for the count to reach zero, runs, and reopens admission.
 */

const MAINTENANCE_DRAIN_TIMEOUT_MS = SHUTDOWN_TIMEOUT_MS;

let activeRequests = 0;
let maintenanceActive = false;
/** Holders that are queued or running. */
let maintenancePending = 0;
/** Completes when the last queued holder has finished. It never fails. */
let maintenanceTail: Promise<unknown> = Promise.resolve();

const shutdown = new AbortController();
const startListeners = new Set<() => unknown>();
const endListeners = new Set<() => unknown>();
const rewriteListeners = new Set<() => Promise<void>>();

const drainWaiters = new WaitingRoom();
const requestWaiters = new WaitingRoom();
const idleWaiters = new WaitingRoom();

/** Counts as one active request until every hold on it has been released. */
export class DatabaseAdmissionReservation {
  #refCount = 1;

  /** Counts immediately, even during maintenance: the caller has decided that the work is admitted. */
  constructor() {
    activeRequests += 1;
  }

  /** Adds a hold, unless the reservation has already been released. */
  retain(): boolean {
    if (this.isReleased()) return false;
    this.#refCount += 1;
    return true;
  }

  isReleased(): boolean {
    return this.#refCount === 0;
  }

  release(): void {
    if (this.isReleased()) return;
    this.#refCount -= 1;
    if (!this.isReleased()) return;
    activeRequests -= 1;
    releaseWaiters();
  }

  /** Ends every hold, also that of the listener which forwarded the request and only waits for its answer. */
  releaseAll(): void {
    while (!this.isReleased()) this.release();
  }
}

export function isDatabaseMaintenanceActive(): boolean {
  return maintenanceActive;
}

export function getActiveDatabaseRequestsCount(): number {
  return activeRequests;
}

/** Admits work that does not come over HTTP. During maintenance it is held back, and the signal can then cancel it. */
export async function withDatabaseRequest<T>(operation: () => T | PromiseLike<T>, signal?: AbortSignal): Promise<T> {
  if (signal?.aborted) throw new CodedError('ERR_SHUTDOWN_ABORTED', 'Database access is closed during shutdown');
  assertDatabaseAccessOpen();
  if (!maintenanceActive) return runCounted(operation);
  return requestWaiters.wait(
    () => {
      assertDatabaseAccessOpen();
      return runCounted(operation);
    },
    { signal, cancelled: maintenanceCancelled },
  );
}

/** `withDatabaseRequest` for work that needs the database only until its first wait. Maintenance does not wait for the rest. */
export async function startInDatabase<T>(operation: () => T | PromiseLike<T>, signal?: AbortSignal): Promise<T> {
  const { outcome } = await withDatabaseRequest(() => ({ outcome: operation() }), signal);
  return outcome;
}

/** Runs one synchronous step on the database. */
export type DatabaseStep = <T>(step: () => T | PromiseLike<T>) => Promise<T>;

/**
 * The way back into the database for work that waits for something outside without an admission. Take it before the first
 * wait. A backup only delays a step; after a restore, an import or a reset every step is refused, because the rows, ids and
 * keys that the work has read mean something else by then.
 */
export function bindToDatabase(signal?: AbortSignal): DatabaseStep {
  const replaced = replacementSignal();
  return (step) =>
    withDatabaseRequest(() => {
      if (replaced.aborted) throw new Refusal(503, 'The database was replaced meanwhile');
      return step();
    }, signal);
}

/** Counts the work synchronously, so that a lock taken right after this call waits for it. */
function runCounted<T>(operation: () => T | PromiseLike<T>): Promise<T> {
  const reservation = new DatabaseAdmissionReservation();
  return Promise.resolve()
    .then(() => operation())
    .finally(() => reservation.release());
}

/**
 * Runs the operation alone on the database, after all earlier holders. Its signal aborts when the caller's signal does,
 * and at shutdown. Never call this from counted work: the lock would wait for its own caller.
 */
export function withDatabaseMaintenanceLock<T>(
  operation: (signal: AbortSignal) => T | PromiseLike<T>,
  callerSignal?: AbortSignal,
  timeoutMs?: number,
): Promise<T> {
  const rewrite = async (signal: AbortSignal) => {
    for (const listener of rewriteListeners) await listener();
    throwIfDatabaseMaintenanceAborted(signal);
    return operation(signal);
  };
  return withDatabaseCopyLock(rewrite, callerSignal, timeoutMs);
}

/** The same lock for an operation that only copies the database. Long reads, which are not counted, go on beside it. */
export function withDatabaseCopyLock<T>(
  operation: (signal: AbortSignal) => T | PromiseLike<T>,
  callerSignal?: AbortSignal,
  timeoutMs = MAINTENANCE_DRAIN_TIMEOUT_MS,
): Promise<T> {
  const signal = callerSignal ? AbortSignal.any([shutdown.signal, callerSignal]) : shutdown.signal;
  if (signal.aborted) return Promise.reject(maintenanceCancelled());

  return new Promise((resolve, reject) => {
    const cancelWhileQueued = () => reject(maintenanceCancelled());
    signal.addEventListener('abort', cancelWhileQueued);
    maintenancePending += 1;
    maintenanceTail = maintenanceTail
      .then(() => {
        signal.removeEventListener('abort', cancelWhileQueued);
        return hold(operation, signal, timeoutMs);
      })
      .finally(() => {
        maintenancePending -= 1;
        releaseWaiters();
      })
      .then(resolve, reject);
  });
}

async function hold<T>(operation: (signal: AbortSignal) => T | PromiseLike<T>, signal: AbortSignal, timeoutMs: number) {
  throwIfDatabaseMaintenanceAborted(signal);
  maintenanceActive = true;
  try {
    notify(startListeners, '[DB] Maintenance listener failed:');
    if (activeRequests > 0) await drain(signal, timeoutMs);
    throwIfDatabaseMaintenanceAborted(signal);
    return await operation(signal);
  } finally {
    maintenanceActive = false;
    notify(endListeners, '[DB] Maintenance end listener failed:');
  }
}

function drain(signal: AbortSignal, timeoutMs: number): Promise<void> {
  const timedOut = () =>
    new CodedError(
      'ERR_MAINTENANCE_DRAIN_TIMEOUT',
      `Database maintenance timed out after ${timeoutMs}ms waiting for active requests to drain`,
    );
  return drainWaiters.wait(() => {}, { signal, cancelled: maintenanceCancelled, timeoutMs, timedOut });
}

/** For a maintenance operation to call between its steps. */
export function throwIfDatabaseMaintenanceAborted(signal?: AbortSignal): void {
  if (signal?.aborted) throw maintenanceCancelled();
}

function maintenanceCancelled(): CodedError {
  return new CodedError('ERR_SHUTDOWN_ABORTED', 'Database maintenance cancelled during shutdown');
}

/** The listener runs when a holder has closed admission, before the drain. Gives the function that removes it. */
export function registerDatabaseMaintenanceStartListener(listener: () => unknown): () => void {
  startListeners.add(listener);
  return () => void startListeners.delete(listener);
}

/** The listener runs when a holder that had started has ended, in success or failure. */
export function registerDatabaseMaintenanceEndListener(listener: () => unknown): () => void {
  endListeners.add(listener);
  return () => void endListeners.delete(listener);
}

/** The listener is awaited after the drain, before a holder that may rewrite or replace the file begins its work. */
export function registerDatabaseRewriteListener(listener: () => Promise<void>): void {
  rewriteListeners.add(listener);
}

function notify(listeners: Iterable<() => unknown>, failureLine: string): void {
  const report = (error: unknown) => log.error(failureLine, error);
  for (const listener of listeners) {
    try {
      Promise.resolve(listener()).catch(report);
    } catch (error) {
      report(error);
    }
  }
}

/** Refuses all new work and cancels maintenance, for the rest of the process's life. */
export function beginDatabaseShutdown(): void {
  closeDatabaseAccess();
  shutdown.abort();
}

/** Waits until nothing runs and no holder is queued. Only during shutdown is the wait bounded by default. */
export async function waitForDatabaseRequests(
  timeoutMs = isDatabaseAccessClosed() ? SHUTDOWN_TIMEOUT_MS : undefined,
): Promise<void> {
  if (isIdle()) return;
  const timedOut = () =>
    new CodedError('ERR_SHUTDOWN_TIMEOUT', `Database shutdown timed out after ${SHUTDOWN_TIMEOUT_MS}ms`);
  await idleWaiters.wait(() => {}, { timeoutMs, timedOut });
}

function isIdle(): boolean {
  return activeRequests === 0 && maintenancePending === 0;
}

function releaseWaiters(): void {
  if (activeRequests === 0) drainWaiters.releaseAll();
  // Also while a request runs on that maintenance gave up waiting for: it may itself be waiting for one of these.
  if (maintenancePending === 0) requestWaiters.releaseAll();
  // Checked again, because the work that was just admitted is already counted.
  if (isIdle()) idleWaiters.releaseAll();
}
