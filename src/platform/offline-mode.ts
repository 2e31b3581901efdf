import { envFlag } from './environment.ts';
import { log } from './log.ts';
import { seam } from './seam.ts';

export const OFFLINE_MODE_SETTING = 'offline_mode';

export class OfflineModeError extends Error {
  readonly code = 'offline_mode';

  constructor(feature: string) {
    super(`${feature} is unavailable while Offline mode is on`);
    this.name = 'OfflineModeError';
  }
}

/** Reads the stored setting. It is a seam because this layer may not import the database. */
export const storedOfflineMode = seam<() => string | null>('the offline-mode setting');

const listeners = new Set<() => void>();
let untilSwitchOn = new AbortController();

export function isOfflineMode(): boolean {
  if (envFlag('MIREL_MATRIX_OFFLINE')) return true;
  try {
    return storedOfflineMode.get()() === 'true';
  } catch {
    // The database is not open yet, or no longer.
    return false;
  }
}

export function assertOnlineAllowed(feature: string): void {
  if (isOfflineMode()) throw new OfflineModeError(feature);
}

/** A signal that aborts at the moment offline mode is switched on, or has aborted if it is on. */
export function getOfflineModeAbortSignal(): AbortSignal {
  return isOfflineMode() ? AbortSignal.abort(new OfflineModeError('Network request')) : untilSwitchOn.signal;
}

export function onOfflineModeEnabled(listener: () => void): void {
  listeners.add(listener);
}

/** Ends whatever is in flight. Call it once the switch-on has been stored. */
export function notifyOfflineModeEnabled(): void {
  untilSwitchOn.abort(new OfflineModeError('Network request'));
  untilSwitchOn = new AbortController();
  for (const listener of listeners) {
    try {
      listener();
    } catch (error) {
      log.error('[OfflineMode] Listener failed:', error);
    }
  }
}

/** Whether a request failed only because its sender is stopping or the shop went offline. That counts as no attempt. */
export function wasInterrupted(error: unknown, stopping: AbortSignal): boolean {
  return stopping.aborted || error instanceof OfflineModeError || isOfflineMode();
}
