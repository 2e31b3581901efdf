/** The state of the running process, as input for `decisions.ts`. */
import { app } from 'electron';
import { getRuntimeServices, runtime } from '../../app/runtime.ts';
import { isShutdownRequested } from '../../app/shutdown.ts';
import { isRuntimeHealthy, type RuntimeCondition } from './decisions.ts';

export const isLeaving = () => runtime.isQuitting || isShutdownRequested();

export function runtimeCondition(): RuntimeCondition {
  return { state: runtime.state, services: getRuntimeServices(), shutdownRequested: isLeaving() };
}

export const isHealthy = () => isRuntimeHealthy(runtimeCondition());

export const serviceState = (isRunning: boolean) => (isRunning ? 'running' : 'stopped');

/** The flag comes first, or the main window would answer the quit by hiding. */
export function quit(): void {
  runtime.isQuitting = true;
  app.quit();
}
