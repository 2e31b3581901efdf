import { log } from '../platform/log.ts';
import { isShutdownTimeout, withShutdownTimeout } from '../platform/shutdown-timeout.ts';

export interface ShutdownStep {
  readonly name: string;
  readonly run: () => unknown;
  /** When this step fails, something may still be using the database, which is then left open. */
  readonly blocksDatabase?: boolean;
  readonly databaseClose?: boolean;
}

/** Runs the steps in turn. A failure is reported at the end; a time-out ends the run at once. */
export async function runShutdownSteps(steps: readonly ShutdownStep[]): Promise<void> {
  const failures: unknown[] = [];
  let databaseBlocked = false;
  for (const { name, run, blocksDatabase, databaseClose } of steps) {
    if (databaseClose && databaseBlocked) continue;
    try {
      await withShutdownTimeout(Promise.resolve().then(run), name);
    } catch (error) {
      log.error(`[Shutdown] ${name} failed:`, error);
      if (isShutdownTimeout(error)) throw error;
      failures.push(error);
      if (blocksDatabase) databaseBlocked = true;
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, 'Shutdown failed');
}
