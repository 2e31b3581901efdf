import { replacementBoundary } from '../../backup/boundary/boundary.ts';
import { SHUTDOWN_TIMEOUT_MS } from '../../platform/shutdown-timeout.ts';
import { classifyDriveError, createDriveShutdownError, fail } from './errors.ts';

export interface QueueOptions {
  readonly allowDuringStop?: boolean;
  readonly allowDuringRestore?: boolean;
  readonly jobId?: string;
}

interface Entry {
  readonly controller: AbortController;
  readonly jobId: string | undefined;
}

/** All work that talks to Google runs here, one operation at a time and in the order of the calls. */
class OperationQueue {
  /** Waiting or executing, each with its outcome. */
  readonly #entries = new Map<Entry, Promise<unknown>>();
  #executing: Entry | undefined;
  #operationTail: Promise<unknown> = Promise.resolve();
  #stopPromise: Promise<void> | undefined;
  /** True while a stop waits for work, and forever if that wait timed out. The queue cannot reopen while it is true. */
  #stopUnsettled = false;

  get operationRunning(): boolean {
    return this.#executing !== undefined;
  }

  get isBusy(): boolean {
    return this.operationRunning || [...this.#entries.keys()].some(({ jobId }) => jobId);
  }

  get isIdle(): boolean {
    return this.#entries.size === 0;
  }

  get stopping(): boolean {
    return this.#stopPromise !== undefined;
  }

  queueOperation<T>(operation: (signal: AbortSignal) => Promise<T>, options: QueueOptions = {}): Promise<T> {
    return new Promise((resolve, reject) => {
      const entry = { controller: new AbortController(), jobId: options.jobId };
      const outcome = this.#operationTail
        .then(() => {
          this.#admit(entry, options);
          this.#executing = entry;
          return operation(entry.controller.signal);
        })
        .finally(() => {
          this.#executing = undefined;
          this.#entries.delete(entry);
        });
      this.#entries.set(entry, outcome);
      this.#operationTail = outcome.then(resolve, reject);
    });
  }

  throwIfStopping(signal: AbortSignal): void {
    if (signal.aborted || this.stopping) throw createDriveShutdownError('Google Drive operation');
  }

  /** False when the job does not run in this process. */
  abortJob(jobId: string): boolean {
    const entry = [...this.#entries.keys()].find((candidate) => candidate.jobId === jobId);
    entry?.controller.abort();
    return entry !== undefined;
  }

  abortQueuedDriveOperations(): void {
    for (const { controller } of this.#entries.keys()) controller.abort();
  }

  /** Resolves with the failures once no work is left, including work that is queued meanwhile. */
  async drained(): Promise<unknown[]> {
    const failures: unknown[] = [];
    while (!this.isIdle) {
      const outcomes = await Promise.allSettled(this.#entries.values());
      failures.push(...outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : [])));
    }
    return failures;
  }

  stop(): Promise<void> {
    this.#stopPromise ??= this.#endWork();
    return this.#stopPromise;
  }

  /** Takes work again after a stop. False when it may not. */
  reopen(): boolean {
    if (this.#stopUnsettled) return false;
    this.#stopPromise = undefined;
    return true;
  }

  #admit({ controller }: Entry, { allowDuringRestore, allowDuringStop }: QueueOptions): void {
    if (!allowDuringRestore && replacementBoundary.restoreInvalidationActive()) fail('conflict');
    if (controller.signal.aborted || (this.stopping && !allowDuringStop)) {
      throw createDriveShutdownError('Google Drive operation');
    }
  }

  async #endWork(): Promise<void> {
    if (this.isIdle) return;
    this.#stopUnsettled = true;
    this.abortQueuedDriveOperations();
    let timer: NodeJS.Timeout | undefined;
    const expiry = new Promise<undefined>((resolve) => {
      timer = setTimeout(() => resolve(undefined), SHUTDOWN_TIMEOUT_MS);
    });
    const failures = await Promise.race([this.drained(), expiry]);
    clearTimeout(timer);
    if (!failures) {
      this.abortQueuedDriveOperations();
      throw createDriveShutdownError('Google Drive shutdown', true);
    }
    this.#stopUnsettled = false;
    if (failures.every((failure) => classifyDriveError(failure).code === 'cancelled')) return;
    throw failures.length === 1 ? failures[0] : new AggregateError(failures, 'Google Drive work failed');
  }
}

export const driveQueue = new OperationQueue();
