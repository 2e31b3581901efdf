/** Everything that waits goes through here, so that it can be cancelled and the shutdown can wait for it. */

import { PendingWork } from '../../platform/pending-work.ts';
import { SHUTDOWN_TIMEOUT_MS, withShutdownTimeout } from '../../platform/shutdown-timeout.ts';
import { CodedError } from '../../rules/errors.ts';
import { logFailure } from './log.ts';
import { isWhatsAppTerminal, service } from './state.ts';
import { after } from './timing.ts';

const inFlightWhatsAppWork = new PendingWork();

export function ignore(): void {}

function createWhatsAppAbortError(): CodedError {
  return new CodedError('ERR_SHUTDOWN_ABORTED', 'WhatsApp work cancelled during shutdown');
}

/** The service's current signal, combined with the caller's. */
export function workSignal(callerSignal?: AbortSignal): AbortSignal {
  const { signal } = service.cancellation;
  return callerSignal ? AbortSignal.any([signal, callerSignal]) : signal;
}

export function isCancelled(signal: AbortSignal): boolean {
  return signal.aborted || isWhatsAppTerminal();
}

export function throwIfCancelled(signal: AbortSignal): void {
  if (isCancelled(signal)) throw createWhatsAppAbortError();
}

export function trackWhatsAppWork<T>(operation: Promise<T>): Promise<T> {
  return inFlightWhatsAppWork.track(operation);
}

/** Tracks work that nobody waits for, and logs its failure under this event. */
export function inBackground(failureEvent: string, operation: Promise<unknown>): void {
  trackWhatsAppWork(operation).catch((error: unknown) => logFailure('error', failureEvent, error));
}

/** Waits for the tracked work, also for what is started meanwhile. */
export function waitForWhatsAppWork(): Promise<void> {
  return withShutdownTimeout(inFlightWhatsAppWork.idle(), 'WhatsApp', () => {
    service.terminalCleanup = true;
    cancelWhatsAppSocket();
  });
}

/** Ending the socket is the only way to cut its calls short. An aborted request alone must never close it. */
function cancelWhatsAppSocket(): void {
  if (isWhatsAppTerminal()) service.socket?.end();
}

/** The operation's outcome, unless the signal aborts first. A stopping service first waits a while for it to end. */
export async function abortable<T>(start: () => Promise<T>, signal: AbortSignal): Promise<T> {
  if (signal.aborted) throw createWhatsAppAbortError();
  const operation = trackWhatsAppWork(start());
  await settledOrAborted(operation, signal);
  if (!signal.aborted) return operation;

  cancelWhatsAppSocket();
  if (isWhatsAppTerminal()) {
    const patience = new AbortController();
    const stop = after(SHUTDOWN_TIMEOUT_MS, () => patience.abort());
    await settledOrAborted(operation, patience.signal);
    stop();
  }
  throw createWhatsAppAbortError();
}

export async function abortableDelay(ms: number, signal: AbortSignal): Promise<void> {
  let stop = ignore;
  const elapsed = new Promise<void>((resolve) => {
    stop = after(ms, resolve);
  });
  await settledOrAborted(elapsed, signal);
  stop();
  if (signal.aborted) throw createWhatsAppAbortError();
}

/** Completes with the first of the two, and never fails. */
export function settledOrAborted(operation: Promise<unknown>, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const finish = () => {
      signal.removeEventListener('abort', finish);
      resolve();
    };
    signal.addEventListener('abort', finish);
    operation.then(finish, finish);
    if (signal.aborted) finish();
  });
}
