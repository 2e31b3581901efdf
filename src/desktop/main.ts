/** The register as a desktop application. All of this runs before Electron can report that it is ready. */
import { join } from 'node:path';
import { app } from 'electron';
import { claimProcess, exitAfterCleanup, initialize } from '../app/process.ts';
import { runtime } from '../app/runtime.ts';
import { hasCleanupFinished, requestShutdown } from '../app/shutdown.ts';
import { host, setHost } from '../platform/host.ts';
import { log } from '../platform/log.ts';
import { registerIpcHandlers } from './bridge/handlers.ts';
import { createElectronHost } from './electron-host.ts';
import { createMenu } from './menu.ts';
import { registerChildProcessCrashTelemetry } from './recovery/crashes.ts';
import { shouldQuitOnAllWindowsClosed } from './recovery/failed-window.ts';
import { registerPowerMonitorRecovery } from './recovery/power-resume.ts';
import { relaunchAttemptGuard } from './recovery/relaunch.ts';
import { createTray, destroyTray } from './tray.ts';
import { startUpdates } from './updates/control.ts';
import { destroyMainWindow, liveMainWindow } from './windows/current.ts';
import {
  createWindow,
  failedWindowRecovery,
  followStartup,
  handleMainWindowActivation,
} from './windows/main-window.ts';

if (process.platform === 'win32') app.commandLine.appendSwitch('disable-gpu-sandbox');
setHost(createElectronHost());
runtime.shell = { registerBridge, open, destroyTray, exit: (code) => app.exit(code) };

if (claimProcess(join(host().dataDir, 'logs'))) {
  app.on('second-instance', onSecondInstance);
  app.on('activate', () => void handleMainWindowActivation());
  app.on('window-all-closed', onAllWindowsClosed);
  app.on('before-quit', requestShutdown);
  app.on('web-contents-created', (_event, page) => page.on('will-prevent-unload', onPageHoldsWindow));
  app.on('will-quit', onWillQuit);
  void app.whenReady().then(() => followStartup(initialize()));
} else {
  app.quit();
  app.exit(0);
}

function registerBridge(): void {
  log.debug('[Mirel] Registering IPC handlers...');
  registerIpcHandlers();
}

function open(): void {
  relaunchAttemptGuard.markRuntimeRecovered();
  log.debug('[Mirel] Creating window...');
  createWindow();
  registerPowerMonitorRecovery();
  registerChildProcessCrashTelemetry();
  createTray();
  createMenu();
  startUpdates();
}

function onSecondInstance(): void {
  void handleMainWindowActivation();
  const window = liveMainWindow();
  window?.focus();
  if (window && process.platform === 'linux') {
    // Most window managers there refuse a plain request for the focus.
    window.setAlwaysOnTop(true);
    window.setAlwaysOnTop(false);
    app.focus();
  }
}

function onAllWindowsClosed(): void {
  if (shouldQuitOnAllWindowsClosed(process.platform, failedWindowRecovery.isReplacingWindow())) app.quit();
}

/** A page that asks whether to leave it would cancel the quit, of which the rest of the register already knows. */
function onPageHoldsWindow(event: Electron.Event): void {
  if (runtime.isQuitting) event.preventDefault();
}

/** The quit is held back until the shutdown has run, unless someone, such as the installer, has run it already. */
function onWillQuit(event: Electron.Event): void {
  if (hasCleanupFinished()) {
    destroyMainWindow();
    return;
  }
  event.preventDefault();
  void exitAfterCleanup('quit', destroyMainWindow);
}
