import { setTimeout as sleep } from 'node:timers/promises';
import type { Cafe } from './cafe.ts';
import { Client, RefusedRequest } from './client.ts';
import { Till } from './till.ts';

const PAUSE_MS = 10;

export interface Waits {
  /** For one request, until it had been carried out. */
  longestWaitMs: number;
  /** For any answer, also a 503. */
  longestSilenceMs: number;
}

/** Repeats a request that the register has not taken, and notes how long that took. */
class PatientClient extends Client {
  readonly waits: Waits = { longestWaitMs: 0, longestSilenceMs: 0 };

  override async send(...request: Parameters<Client['send']>): Promise<Buffer> {
    const { waits } = this;
    const start = performance.now();
    for (; ; await sleep(PAUSE_MS)) {
      const sentAt = performance.now();
      try {
        return await super.send(...request);
      } catch (error) {
        if (!wasNotTaken(error)) throw error;
      } finally {
        waits.longestSilenceMs = Math.max(waits.longestSilenceMs, performance.now() - sentAt);
        waits.longestWaitMs = Math.max(waits.longestWaitMs, performance.now() - start);
      }
    }
  }
}

/** A register that was blocked for seconds closes its idle connections before it reads from them. */
function wasNotTaken(error: unknown): boolean {
  if (error instanceof RefusedRequest) return error.status === 503;
  return error instanceof Error && 'code' in error && error.code === 'ECONNRESET';
}

/** A till sells, with hardly a pause, for as long as the job runs. A shift must be open. */
export async function sellDuring<T>(owner: Client, cafe: Cafe, job: () => Promise<T>): Promise<Waits & { result: T }> {
  const client = new PatientClient(owner.port, owner.token);
  const till = new Till(client, cafe);
  let isRunning = true;
  const sell = async () => {
    do {
      await till.sellAndServe(1);
      await sleep(PAUSE_MS);
    } while (isRunning);
  };
  const [, result] = await Promise.all([
    sell(),
    job().finally(() => {
      isRunning = false;
    }),
  ]);
  return { ...client.waits, result };
}
