/** The last resort: shut down and start a new process. If that has been tried already, tell the user and exit. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { app, dialog } from 'electron';
import { getRuntimeServices, runtime } from '../../app/runtime.ts';
import { runCleanup } from '../../app/shutdown.ts';
import { envText } from '../../platform/environment.ts';
import { log } from '../../platform/log.ts';
import { captureOperationFailure } from '../../shop/diagnostics/capture.ts';
import { mainPageUrl } from '../windows/current.ts';
import { serviceState } from './condition.ts';
import {
  createRelaunchAttemptGuard,
  createRelaunchGate,
  RUNTIME_RELAUNCH_ATTEMPT_FLAG,
  relaunchArguments,
} from './decisions.ts';
import type { LoadFailure } from './load-retry.ts';

/**
 * Turns a relaunch request into an orderly exit. The request marks the runtime as stopping, then
 * the attempt guard decides between cleanup with a new process and a dialog with cleanup and a
 * plain exit. Both ways end in the same leaving step. Two module variables carry what was noted
 * beforehand: the last load failure for the dialog, and the GPU choice for the new arguments.
 */
const STUCK_MESSAGE =
  'Pellic could not recover automatically. This usually means another program (antivirus, firewall, or a leftover ' +
  'Pellic process) is blocking its local server.\n\nPlease quit and reopen the app. If this keeps happening, sending ' +
  'a diagnostic report helps us fix it — it contains no order, customer, or business data.';

let lastWindowLoadFailure: LoadFailure | undefined;
let shouldDisableGpuOnRelaunch = false;

/**
 * Variables do not outlive the process, so the guard learns of an earlier relaunch from the
 * command line.
 */
export const relaunchAttemptGuard = createRelaunchAttemptGuard(process.argv.includes(RUNTIME_RELAUNCH_ATTEMPT_FLAG));
export const requestRuntimeRelaunchOnce = createRelaunchGate(requestRuntimeRelaunch);

/**
 * The choice is stored before the request because the arguments are put together only after
 * cleanup. Nothing sets it back.
 */
export function requestRelaunchWithoutGpu(reason: string): void {
  shouldDisableGpuOnRelaunch = true;
  requestRuntimeRelaunchOnce(reason);
}

/**
 * Passing undefined forgets the failure, and the dialog then leaves out its load error and URL.
 */
export function noteWindowLoadFailure(failure: LoadFailure | undefined): void {
  lastWindowLoadFailure = failure;
}

async function requestRuntimeRelaunch(reason: string): Promise<void> {
  // Both are set before the first await, so code that runs during the dialog or the cleanup
  // already finds the application quitting.
  runtime.state = 'stopping';
  runtime.isQuitting = true;
  log.error(`[Lifecycle] Runtime recovery relaunch requested: ${reason}`);
  if (envText('MIREL_E2E_PID_FILE')) log.debug('[Native E2E] runtime relaunch requested');

  if (relaunchAttemptGuard.hasExhaustedAttempt()) {
    log.error(`[Lifecycle] Runtime already relaunched once and failed again (${reason}); not relaunching again.`);
    // Before the shutdown, which closes the store that the dialog's report goes to.
    await showRuntimeStuckDialog(reason).catch((error) => log.error('[Lifecycle] Runtime-stuck dialog failed:', error));
    await leave('[Lifecycle] Exit after runtime-stuck dialog failed:');
  } else {
    await leave('[Lifecycle] Runtime relaunch failed after cleanup:', performAppRelaunch);
  }
}

/**
 * Cleanup has to come first, because `app.exit()` skips Electron's quit events. Its failure does
 * not stop the exit, while a failure in `beforeExit` turns exit code 0 into 1.
 */
async function leave(failureLine: string, beforeExit?: () => Promise<void>): Promise<void> {
  await runCleanup().catch((error) => {
    log.error('[Lifecycle] Runtime recovery cleanup failed; proceeding anyway:', error);
  });
  try {
    await beforeExit?.();
    app.exit(0);
  } catch (error) {
    log.error(failureLine, error);
    app.exit(1);
  }
}

/**
 * `app.relaunch()` only books a new instance for when this one exits, so the caller must still
 * exit.
 */
async function performAppRelaunch(): Promise<void> {
  log.info('[Lifecycle] Runtime cleanup finished; relaunching Mirel');
  const isUnpackaged = process.defaultApp === true || !app.isPackaged;
  const args = relaunchArguments({
    args: process.argv.slice(1),
    isUnpackaged,
    workingFolder: process.cwd(),
    disableGpu: shouldDisableGpuOnRelaunch,
    hasSwitch: (name) => app.commandLine.hasSwitch(name),
  });
  const image = envText('APPIMAGE');
  if (isUnpackaged) app.relaunch({ execPath: process.execPath, args });
  else if (image) await startImage(image, args);
  else app.relaunch({ args });
}

/**
 * An AppImage runs from a mount that is gone when this process has ended, so its file is started anew. The helper with
 * which Electron would do that has no right to mount it, so this process does, and hands over the instance lock.
 */
async function startImage(image: string, args: string[]): Promise<void> {
  // This process is still alive while the new one starts, and the new one would otherwise find the
  // lock taken.
  app.releaseSingleInstanceLock();
  // An image that cannot be started rejects here, and `leave` then exits with 1. Being detached
  // and without shared streams, the child can outlive this process.
  await once(spawn(image, args, { detached: true, stdio: 'ignore' }), 'spawn');
}

async function showRuntimeStuckDialog(reason: string): Promise<void> {
  const { response } = await dialog.showMessageBox({
    type: 'error',
    title: 'Pellic needs to restart',
    message: STUCK_MESSAGE,
    detail: stuckDetailLines(reason).join('\n'),
    buttons: ['Send Diagnostic Report', 'Quit'],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  });
  // Button 0 sends the report. Escape gives `cancelId`, which is 1, and so counts as Quit.
  if (response !== 0) return;
  captureOperationFailure({ capture_point: 'hb.desktop.runtime.relaunch_exhausted', outcome: 'unknown' });
  await dialog.showMessageBox({
    type: 'info',
    title: 'Pellic',
    message: 'Diagnostic captured. If sharing is enabled and this device is online, it will be sent automatically.',
    buttons: ['Quit'],
  });
}

/**
 * Called before cleanup, so the service states are those from before the shutdown.
 */
function stuckDetailLines(reason: string): string[] {
  const { main, kds, serverApp } = getRuntimeServices();
  const failure = lastWindowLoadFailure;
  return [
    `Reason: ${reason}`,
    `Server: ${serviceState(main)} | KDS: ${serviceState(kds)} | Server App: ${serviceState(serverApp)}`,
    ...(failure
      ? [
          `Load error: ${failure.errorDescription} (${failure.errorCode})`,
          `URL: ${failure.validatedURL || mainPageUrl()}`,
        ]
      : []),
    `Platform: ${process.platform} | Mirel: ${app.getVersion()}`,
  ];
}
