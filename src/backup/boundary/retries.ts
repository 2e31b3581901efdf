const RESTORE_RECOVERY_RETRY_DELAYS_MS = [1000, 5000, 30_000];

/** The timer of the boundary's recovery: one retry at a time, and three in all until it is reset. */
export class RecoveryRetries {
  #timer: NodeJS.Timeout | undefined;
  #used = 0;

  schedule(retry: () => void): void {
    const delay = RESTORE_RECOVERY_RETRY_DELAYS_MS[this.#used];
    if (this.#timer || delay === undefined) return;
    this.#used += 1;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      retry();
    }, delay).unref();
  }

  cancel(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  reset(): void {
    this.cancel();
    this.#used = 0;
  }
}
