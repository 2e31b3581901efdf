/** The life of the main window: when it is made, when it is shown, and what an activation does. */
import { BrowserWindow, nativeTheme, type Session } from 'electron';
import { probeBackendHealth } from '../../api/listeners/health-probe.ts';
import { runtime } from '../../app/runtime.ts';
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { envFlag } from '../../platform/environment.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { getPorts } from '../../platform/ports.ts';
import { inDocumentsFolder } from '../file-dialogs.ts';
import { BRIDGE_SCRIPT, isDev } from '../installation.ts';
import { isHealthy, isLeaving, runtimeCondition } from '../recovery/condition.ts';
import { onRendererGone, restartStabilityTimer } from '../recovery/crashes.ts';
import { decideRuntimeActivationAction } from '../recovery/decisions.ts';
import { createFailedWindowRecovery } from '../recovery/failed-window.ts';
import { isFailedWindowDocument, setupWindowLoadRetry } from '../recovery/load-retry.ts';
import { noteWindowLoadFailure, requestRuntimeRelaunchOnce } from '../recovery/relaunch.ts';
import { liveMainWindow, mainPageUrl, sendToPage, windowState } from './current.ts';
import { confineToLocalPages } from './navigation.ts';
import { createMainWindow } from './options.ts';
import {
  beginRendererDocument,
  initWindowReadiness,
  isFullDocumentMainFrameNavigation,
  isRendererReadinessFailSafeShown,
  isWindowRendererReady,
} from './readiness.ts';
import { clearStaleRenderCachesOnVersionChange } from './render-caches.ts';
import { resolveInitialIsDark, resolveThemeMode, resolveTitleBarMode, windowStateOf } from './title-bar.ts';
import { registerUsbDevicePermissions } from './usb-approvals.ts';

let initializationPromise: Promise<void> | undefined;
let activationPending = false;
let isSessionPrepared = false;

export const failedWindowRecovery = createFailedWindowRecovery<BrowserWindow>({
  getMainWindow: () => windowState.mainWindow,
  isAborted: () => isLeaving() || runtime.state === 'stopping',
  isRuntimeHealthy: isHealthy,
  requestRelaunch: requestRuntimeRelaunchOnce,
  createWindow,
});

/** Makes activations wait for this start-up, including one that arrived before the start-up began. */
export function followStartup(startup: Promise<void>): void {
  initializationPromise = startup;
  if (activationPending) activateAfter(startup, '[Lifecycle] Startup failed while activation was pending:');
  activationPending = false;
}

/** Handles a request to show the application: a second launch, a click on the dock, or recovery after a crash. */
export async function handleMainWindowActivation(): Promise<void> {
  const condition = runtimeCondition();
  const action = decideRuntimeActivationAction({ ...condition, hasWindow: liveMainWindow() !== null });
  const { main, kds, serverApp } = condition.services;
  const services = [main ? 'main' : 'no-main', kds ? 'kds' : 'no-kds', serverApp ? 'server-app' : 'no-server-app'];
  log.info(`[Lifecycle] Activation action=${action} state=${condition.state} services=${services.join(',')}`);

  switch (action) {
    case 'show':
      return showIfListenersAnswer();
    case 'create':
      return createWindow();
    case 'wait':
      return activateAfterStartup();
    case 'relaunch':
      requestRuntimeRelaunchOnce(`activation-runtime-unavailable-${condition.state}`);
  }
}

async function showIfListenersAnswer(): Promise<void> {
  const isAnswering = await probeBackendHealth(getPorts());
  if (isLeaving()) return;
  if (isAnswering) showMainWindow();
  else requestRuntimeRelaunchOnce('activation-health-probe-failed');
}

function activateAfterStartup(): void {
  if (!initializationPromise) activationPending = true;
  else activateAfter(initializationPromise, '[Lifecycle] Startup failed while activation was waiting:');
}

function activateAfter(startup: Promise<void>, failureLine: string): void {
  void startup.then(handleMainWindowActivation, (error) => {
    log.error(failureLine, error);
    if (!isLeaving()) requestRuntimeRelaunchOnce('activation-startup-failed');
  });
}

/** True when the window can be seen. One that could not work is repaired instead. */
export function showMainWindow({ bringToFront = true } = {}): boolean {
  const window = liveMainWindow();
  if (isLeaving() || !window) return false;
  if (!isHealthy()) {
    void handleMainWindowActivation();
    return false;
  }
  if (isFailedWindowDocument(window)) {
    failedWindowRecovery.recover(window);
    return false;
  }
  if (!isWindowRendererReady() && !isRendererReadinessFailSafeShown()) return false;
  if (envFlag('MIREL_E2E_HIDDEN_WINDOW')) return true;
  if (!bringToFront && (window.isVisible() || window.isMinimized())) return true;
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
  window.webContents.focus();
  return true;
}

/** Makes the window, hidden until its page is ready. */
export function createWindow(): void {
  if (isLeaving()) return;
  if (!isHealthy()) {
    log.error('[Lifecycle] Refusing to create a POS window without a healthy runtime');
    requestRuntimeRelaunchOnce('create-window-without-healthy-runtime');
    return;
  }
  const { platform, versions } = process;
  clearStaleRenderCachesOnVersionChange(host().dataDir, versions.electron);
  // A navigation that ends in a download or in the system's browser leaves the old document in place, and brings no new
  // one that could get ready. By then the user may be at work in another window.
  initWindowReadiness(() => void showMainWindow({ bringToFront: false }));
  beginRendererDocument();

  const canSetOverlay = typeof BrowserWindow.prototype.setTitleBarOverlay === 'function';
  const titleBarMode = resolveTitleBarMode({ platform, version: versions.electron, canSetOverlay });
  const isDark = resolveInitialIsDark(resolveThemeMode(storedTheme()), nativeTheme.shouldUseDarkColors);
  const staysHidden = envFlag('MIREL_E2E_HIDDEN_WINDOW');
  const window = createMainWindow({ bridgeScript: BRIDGE_SCRIPT, platform, isDark, titleBarMode, staysHidden });
  windowState.mainWindow = window;
  windowState.resolvedTitleBarMode = titleBarMode;
  windowState.currentEffectiveIsDark = isDark;

  watchWindow(window);
  watchPage(window);
  prepareSession(window.webContents.session);
  loadPage(window);
}

function storedTheme(): string | null {
  try {
    return getSettingValue('theme_mode');
  } catch {
    return null;
  }
}

function watchWindow(window: BrowserWindow): void {
  const reportState = () => {
    if (window === liveMainWindow()) sendToPage('window-state-changed', windowStateOf(window));
  };
  window.on('maximize', reportState).on('unmaximize', reportState);
  window.on('enter-full-screen', reportState).on('leave-full-screen', reportState);
  window.once('ready-to-show', () => {
    if (isDev && envFlag('MIREL_OPEN_DEVTOOLS')) window.webContents.openDevTools();
  });
  // Other tills and the kitchen depend on this process, so closing its window only hides it.
  window.on('close', (event) => {
    if (runtime.isQuitting) return;
    event.preventDefault();
    hide(window);
  });
  window.on('closed', () => {
    if (windowState.mainWindow === window) windowState.mainWindow = null;
  });
}

/** On macOS, a window that is hidden in full screen leaves a black screen behind. */
function hide(window: BrowserWindow): void {
  if (process.platform !== 'darwin' || !window.isFullScreen()) {
    window.hide();
    return;
  }
  window.once('leave-full-screen', () => window.hide());
  window.setFullScreen(false);
}

function watchPage(window: BrowserWindow): void {
  const page = window.webContents;
  confineToLocalPages(page);
  page.on('did-start-navigation', (details) => {
    if (isFullDocumentMainFrameNavigation(details)) beginRendererDocument();
  });
  page.on('render-process-gone', (_event, { reason }) => onRendererGone(window, reason, () => replaceCrashed(window)));
  page.on('unresponsive', () => log.debug('[Window] Window became unresponsive'));
  page.on('responsive', () => log.debug('[Window] Window became responsive again'));
}

function replaceCrashed(window: BrowserWindow): Promise<void> {
  return failedWindowRecovery.suppressAllClosedQuit(() => {
    window.destroy();
    if (windowState.mainWindow === window) windowState.mainWindow = null;
    return handleMainWindowActivation();
  });
}

/** Every main window has the same session, so its rules are installed once. */
function prepareSession(session: Session): void {
  if (isSessionPrepared) return;
  isSessionPrepared = true;
  registerUsbDevicePermissions(session, new URL(mainPageUrl()).origin);
  session.on('will-download', (_event, download) => {
    download.setSaveDialogOptions({ defaultPath: inDocumentsFolder(download.getFilename()) });
  });
}

function loadPage(window: BrowserWindow): void {
  setupWindowLoadRetry(window, mainPageUrl, {
    onFirstLoad() {
      failedWindowRecovery.markLoadSucceeded();
      noteWindowLoadFailure(undefined);
      restartStabilityTimer();
    },
    onRetryExhausted(failure, retries) {
      const { errorCode, errorDescription, validatedURL } = failure;
      log.error('[Window] Load retry exhaustion:', errorCode, errorDescription, validatedURL, `retries=${retries}`);
      noteWindowLoadFailure(failure);
      failedWindowRecovery.recover(window);
    },
  });
}
