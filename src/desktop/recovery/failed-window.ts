import { log } from '../../platform/log.ts';

interface Destroyable {
  isDestroyed(): boolean;
  destroy(): void;
}

interface Lifecycle<Window> {
  getMainWindow(): Window | null;
  isAborted(): boolean;
  isRuntimeHealthy(): boolean;
  requestRelaunch(reason: string): unknown;
  createWindow(): void;
}

export function shouldQuitOnAllWindowsClosed(platform: string, isReplacingWindow: boolean): boolean {
  return platform !== 'darwin' && !isReplacingWindow;
}

/** A main window that cannot load is replaced once. If it fails again before any page loads, the process relaunches. */
export function createFailedWindowRecovery<Window extends Destroyable>(lifecycle: Lifecycle<Window>) {
  let wasAttempted = false;
  let isReplacing = false;

  /** Destroying the last window would otherwise quit the application half-way through its replacement. */
  function suppressAllClosedQuit<T>(work: () => T): T {
    const wasReplacing = isReplacing;
    isReplacing = true;
    try {
      return work();
    } finally {
      isReplacing = wasReplacing;
    }
  }

  function replace(window: Window): void {
    wasAttempted = true;
    try {
      suppressAllClosedQuit(() => {
        // Destroy the old window first: the new one uses the same name to save its size and position.
        if (!window.isDestroyed()) window.destroy();
        lifecycle.createWindow();
      });
    } catch (error) {
      log.error('[Window] Window recreation failed:', error);
      lifecycle.requestRelaunch('window-load-recovery-create-failed');
    }
  }

  return {
    suppressAllClosedQuit,
    isReplacingWindow: () => isReplacing,
    markLoadSucceeded(): void {
      wasAttempted = false;
    },
    recover(window: Window): void {
      if (lifecycle.isAborted() || window !== lifecycle.getMainWindow()) return;
      if (!lifecycle.isRuntimeHealthy()) lifecycle.requestRelaunch('window-load-retry-exhausted');
      else if (wasAttempted) lifecycle.requestRelaunch('window-load-recovery-failed');
      else replace(window);
    },
  };
}
