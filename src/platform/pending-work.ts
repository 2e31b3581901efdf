/** Work that is under way, which a shutdown or a deletion must wait for. */
export class PendingWork {
  readonly #running = new Set<Promise<unknown>>();

  /** Returns the same promise. The caller must still handle its failure. */
  track<T>(work: Promise<T>): Promise<T> {
    const forget = () => this.#running.delete(work);
    this.#running.add(work);
    work.then(forget, forget);
    return work;
  }

  /** Also waits for work that begins meanwhile. Never rejects. */
  async idle(): Promise<void> {
    while (this.#running.size > 0) await Promise.allSettled(this.#running);
  }
}
