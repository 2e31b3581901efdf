import { replacementSignal } from '../db/connection.ts';
import { isDatabaseMaintenanceActive } from '../db/maintenance/admission.ts';

interface SenderPlan {
  readonly tickMs: number;
  readonly firstRunMs: number;
  /** One run. The signal aborts when the sender is stopped or the database is replaced. */
  flush(stopping: AbortSignal): Promise<void>;
  onRunFailed(error: unknown): void;
}

/** Runs a delivery on a tick and on request, never two at once. None of its timers keeps the process alive. */
export class BackgroundSender {
  #tick?: NodeJS.Timeout;
  #delayedRun?: NodeJS.Timeout;
  #running?: Promise<void>;
  #currentRun?: AbortController;
  #isStopped = false;

  constructor(private readonly plan: SenderPlan) {}

  start(): void {
    if (this.#tick) return;
    this.#isStopped = false;
    this.#tick = setInterval(() => this.runOnce(), this.plan.tickMs).unref();
    this.kickAfter(this.plan.firstRunMs);
  }

  /** Aborts the request in flight and waits for its run to end. */
  async stop(): Promise<void> {
    clearInterval(this.#tick);
    clearTimeout(this.#delayedRun);
    this.#tick = undefined;
    this.#isStopped = true;
    this.#currentRun?.abort();
    await this.#running;
  }

  /** Asks for a run on the next turn of the event loop. */
  kick(): void {
    if (this.#tick) setImmediate(() => this.runOnce());
  }

  /** Asks for a run after the delay, in place of any earlier delayed one. */
  kickAfter(delayMs: number): void {
    if (!this.#tick) return;
    clearTimeout(this.#delayedRun);
    this.#delayedRun = setTimeout(() => this.runOnce(), delayMs).unref();
  }

  /**
   * Joins the run in progress, if there is one. During a backup or restore no run starts; the next tick tries again.
   */
  async runOnce(): Promise<void> {
    if (!this.#isStopped && !isDatabaseMaintenanceActive()) this.#running ??= this.#run();
    await this.#running;
  }

  #run(): Promise<void> {
    const run = new AbortController();
    const abandon = () => run.abort();
    const replaced = replacementSignal();
    replaced.addEventListener('abort', abandon);
    this.#currentRun = run;
    return this.plan
      .flush(run.signal)
      .catch(this.plan.onRunFailed)
      .finally(() => {
        replaced.removeEventListener('abort', abandon);
        this.#running = undefined;
      });
  }
}
