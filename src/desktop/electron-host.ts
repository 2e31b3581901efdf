/*
 * Builds the `Host` through which the rest of the program reaches Electron: folders, dialogs,
 * locale, instance lock and printing surfaces. The data folder is settled first, and plain values
 * such as the version are read once, while the calls wrapped in functions reach Electron only when
 * used.
 */
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { app, BrowserWindow, dialog, ipcMain, safeStorage, shell } from 'electron';
import { envText } from '../platform/environment.ts';
import type { Host } from '../platform/host.ts';
import { openWindowSurface, rasterWindowOptions } from '../platform/raster/window-surface.ts';
import { chooseDatabaseFile } from './file-dialogs.ts';
import { isMasBuild, RASTER_BRIDGE_SCRIPT } from './installation.ts';
import { printToPdfInWindow } from './windows/pdf-window.ts';

const LINUX_NAME = 'mirel-desktop';

export function createElectronHost(): Host {
  // This must precede `app.getName()` below, because on Linux it may change the name that call
  // returns.
  const dataDir = settleDataFolder();
  return {
    name: app.getName(),
    version: app.getVersion(),
    isInstalled: app.isPackaged,
    isPackaged: app.isPackaged,
    isDesktopShell: true,
    isMacAppStoreBuild: isMasBuild,
    isMicrosoftStoreBuild: process.windowsStore === true,
    dataDir,
    // A getter, so the folder is looked up at each read, and one that was out of reach earlier can
    // still be found.
    get documentsDir() {
      return documentsFolder();
    },
    resourcesDir: app.isPackaged ? process.resourcesPath : app.getAppPath(),
    secureStorage: safeStorage,
    // An empty answer from Electron becomes null.
    systemLocale: () => ({ locale: app.getLocale() || null, region: app.getLocaleCountryCode() || null }),
    acquireInstanceLock: () => app.requestSingleInstanceLock(),
    openExternal: (url) => shell.openExternal(url),
    chooseRestoreFile: chooseDatabaseFile,
    showErrorBox: (title, message) => dialog.showErrorBox(title, message),
    whenRasterRendererReady: () => app.whenReady(),
    openRasterSurface: (events) =>
      openWindowSurface(new BrowserWindow(rasterWindowOptions(RASTER_BRIDGE_SCRIPT)), ipcMain, events),
    printToPdf: printToPdfInWindow,
  };
}

/** Electron's instance lock depends on this folder, so it is set first. */
function settleDataFolder(): string {
  let folder = envText('MIREL_E2E_USER_DATA_DIR');
  if (!folder && process.platform === 'linux') {
    app.setName(LINUX_NAME);
    folder = join(homedir(), '.config', LINUX_NAME);
  }
  // A relative folder is made absolute, as `setPath` requires. The mode applies only to folders
  // created here; an existing one keeps its own.
  const dataDir = resolve(folder ?? app.getPath('userData'));
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  if (folder) app.setPath('userData', dataDir);
  return dataDir;
}

/** Electron throws when the account has none, as with a redirected folder that is out of reach. */
function documentsFolder(): string | null {
  try {
    return app.getPath('documents');
  } catch {
    return null;
  }
}
