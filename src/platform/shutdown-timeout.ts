import { CodedError, errorCode } from '../rules/errors.ts';

/** Bounds every shutdown step, every listener's close and every service's own stop work. */
export const SHUTDOWN_TIMEOUT_MS = 10_000;

/** The operation's result, unless the time runs out first: then `forceClose` runs and the time-out is raised. */
export function withShutdownTimeout<T>(
  operation: Promise<T>,
  label: string,
  forceClose: () => void = () => {},
  timeoutMs = SHUTDOWN_TIMEOUT_MS,
): Promise<T> {
  let timer: NodeJS.Timeout;
  const expiry = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => {
      const timeout = new CodedError('ERR_SHUTDOWN_TIMEOUT', `${label} shutdown timed out after ${timeoutMs}ms`);
      try {
        forceClose();
        reject(timeout);
      } catch (error) {
        reject(new AggregateError([timeout, error], `${label} forced shutdown failed`));
      }
    }, timeoutMs);
  });
  return Promise.race([operation, expiry]).finally(() => clearTimeout(timer));
}

export function isShutdownTimeout(error: unknown): boolean {
  if (errorCode(error) === 'ERR_SHUTDOWN_TIMEOUT') return true;
  return error instanceof AggregateError && error.errors.some(isShutdownTimeout);
}

/** The error for a start that was cancelled by a shutdown. */
export function createShutdownCancellationError(label: string): CodedError {
  return new CodedError('ERR_SHUTDOWN_ABORTED', `${label} startup cancelled during shutdown`);
}
