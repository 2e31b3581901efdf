/** How a wait can end early, and the error for each case. */
interface WaitLimits {
  signal?: AbortSignal;
  cancelled?: () => Error;
  timeoutMs?: number;
  timedOut?: () => Error;
}

/** Callers that wait for one condition and are let go together, in the order in which they came. */
export class WaitingRoom {
  readonly #waiters = new Set<() => void>();

  /** `proceed` runs synchronously at the release, before anything else can change the condition. */
  wait<T>(proceed: () => T | PromiseLike<T>, { signal, cancelled, timeoutMs, timedOut }: WaitLimits): Promise<T> {
    return new Promise((resolve, reject) => {
      const leave = () => {
        this.#waiters.delete(release);
        signal?.removeEventListener('abort', cancel);
        clearTimeout(timer);
      };
      const fail = (error: unknown) => {
        leave();
        reject(error);
      };
      const release = () => {
        leave();
        try {
          resolve(proceed());
        } catch (error) {
          reject(error);
        }
      };
      const cancel = () => fail(cancelled?.());
      const timer = timeoutMs === undefined ? undefined : setTimeout(() => fail(timedOut?.()), timeoutMs);

      this.#waiters.add(release);
      if (signal?.aborted) cancel();
      else signal?.addEventListener('abort', cancel);
    });
  }

  releaseAll(): void {
    for (const release of [...this.#waiters]) release();
  }
}
