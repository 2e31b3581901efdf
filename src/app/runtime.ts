import { kitchenListener } from '../api/listeners/kitchen.ts';
import { mainListener } from '../api/listeners/main.ts';
import { serverAppListener } from '../api/listeners/server-app.ts';

export type RuntimeState = 'starting' | 'ready' | 'failed' | 'stopping';

/** The desktop's own steps in the start-up and the shutdown. Without a window there are none. */
export interface Shell {
  /** Runs before the runtime is ready, so that the first window's first message finds its handler. */
  registerBridge(): void;
  /** Runs once the runtime is ready: the window, the tray, the menu and the updater. */
  open(): void;
  destroyTray(): void;
  /** Ends the process at once. */
  exit(code: number): void;
}

interface Runtime {
  state: RuntimeState;
  /** The process is quitting. */
  isQuitting: boolean;
  /** The start-up failed, and not because a shutdown interrupted it. A later quit then exits with 1. */
  startupFailure: boolean;
  /** The installer ends the process, so no quit or signal may. */
  isInstallingUpdate: boolean;
  shell?: Shell;
}

export const runtime: Runtime = {
  state: 'starting',
  isQuitting: false,
  startupFailure: false,
  isInstallingUpdate: false,
};

export function getRuntimeServices() {
  return { main: mainListener.isRunning, kds: kitchenListener.isRunning, serverApp: serverAppListener.isRunning };
}
