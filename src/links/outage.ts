import type { log } from '../platform/log.ts';

const MAX_CAUSES = 20;

/**
 * What has failed since a service last answered. Links try again for as long as it takes, and if each attempt wrote a
 * line, the log would soon hold nothing else. So a cause is written once, and what repeats goes to the debug level, which
 * only the console shows.
 */
export class Outage {
  readonly #causes = new Set<string>();
  #isRepeating = false;

  /** Nothing new is known, so that even the steps of an attempt are not worth a line. */
  get isRepeating(): boolean {
    return this.#isRepeating;
  }

  /** Gives the level at which to log the failure. */
  noteFailure(cause: string): keyof typeof log {
    this.#isRepeating = this.#causes.has(cause) || this.#causes.size >= MAX_CAUSES;
    if (this.#isRepeating) return 'debug';
    this.#causes.add(cause);
    return 'warn';
  }

  /** Call it whenever the service has answered. Gives whether that ends an outage. */
  end(): boolean {
    const wasOut = this.#causes.size > 0;
    this.#causes.clear();
    this.#isRepeating = false;
    return wasOut;
  }
}
