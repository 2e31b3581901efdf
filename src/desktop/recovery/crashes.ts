/** What follows when the page's process, or another of Electron's, dies. */
import { app, type BrowserWindow, dialog } from 'electron';
import { log } from '../../platform/log.ts';
import { captureOperationFailure } from '../../shop/diagnostics/capture.ts';
import { windowState } from '../windows/current.ts';
import { isLeaving } from './condition.ts';
import { requestRelaunchWithoutGpu, requestRuntimeRelaunchOnce } from './relaunch.ts';

/** After this many crashes with no stable period between them, the graphics driver is assumed to be the cause. */
const GPU_FALLBACK_CRASH_THRESHOLD = 2;
const RENDERER_STABILITY_RESET_MS = 30_000;

/**
 * One count for the whole process, not one per window, so crashes of different windows add up.
 */
let consecutiveRendererCrashes = 0;
let rendererStabilityResetTimer: NodeJS.Timeout | undefined;

export function restartStabilityTimer(): void {
  clearTimeout(rendererStabilityResetTimer);
  // Only a full 30 seconds since the latest restart of the timer clears the count. After one crash
  // and such a quiet period, the next crash counts as the first again.
  rendererStabilityResetTimer = setTimeout(() => {
    consecutiveRendererCrashes = 0;
  }, RENDERER_STABILITY_RESET_MS);
}

export function onRendererGone(window: BrowserWindow, reason: string, replaceWindow: () => Promise<void>): void {
  log.error('[Window] Renderer process gone:', reason);
  if (reason === 'clean-exit') return;
  // Stopped so that the count is not cleared while the crash is being dealt with.
  clearTimeout(rendererStabilityResetTimer);
  if (!isLeaving()) countRendererCrash();
  // A crash in any window passed here has been counted by now, but only the main window is
  // announced and replaced.
  if (window !== windowState.mainWindow) return;

  dialog
    .showMessageBox({
      type: 'error',
      title: 'App Crashed',
      message: 'The app crashed and will restart.',
      detail: `Reason: ${reason}`,
      buttons: ['OK'],
    })
    // The window may have been replaced while the box was open.
    .then(() => (window === windowState.mainWindow ? replaceWindow() : undefined))
    .catch((error) => {
      log.error('[Window] Renderer crash recovery failed:', error);
      // If the box or the replacement fails, the whole process is relaunched instead, except
      // during a quit, which a relaunch would undo.
      if (!isLeaving()) requestRuntimeRelaunchOnce('renderer-crash-recovery-failed');
    });
}

function countRendererCrash(): void {
  // Raised before the comparison: the first crash gives 1 and stops below, the second gives 2 and
  // requests the relaunch.
  consecutiveRendererCrashes += 1;
  captureOperationFailure({ capture_point: 'hb.desktop.renderer.process_gone', outcome: 'unknown' });
  if (consecutiveRendererCrashes < GPU_FALLBACK_CRASH_THRESHOLD) return;
  log.error('[Window] Repeated renderer crashes — requesting relaunch with hardware acceleration disabled.');
  requestRelaunchWithoutGpu('renderer-repeated-crash-gpu-fallback');
}

export function registerChildProcessCrashTelemetry(): void {
  app.on('child-process-gone', (_event, { type, reason, exitCode, systemErrorCode }) => {
    const systemError = systemErrorCode === undefined ? '' : `systemErrorCode=${systemErrorCode}`;
    log.error('[Process] Child process gone:', type, reason, exitCode, systemError);
    // Clean exits and deaths during a quit are logged above but not captured as failures.
    if (reason === 'clean-exit' || isLeaving()) return;
    captureOperationFailure({ capture_point: 'hb.desktop.child.process_gone', outcome: 'unknown' });
    // Other child processes are only reported. For the GPU process a single crash is enough, with
    // no count as for the page.
    if (type !== 'GPU') return;
    clearTimeout(rendererStabilityResetTimer);
    log.error('[Process] GPU process crashed — requesting relaunch with hardware acceleration disabled.');
    requestRelaunchWithoutGpu('gpu-process-crashed');
  });
}
