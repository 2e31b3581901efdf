import { accessSync, constants, existsSync, mkdirSync, rmSync, unlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import manifest from '../../package.json' with { type: 'json' };
import { errorCode } from '../rules/errors.ts';
import { printToPdfWithChromium } from './chromium-pdf.ts';
import { envText } from './environment.ts';
import { patiently } from './held-files.ts';
import type { Host } from './host.ts';
import { acquireFileLock } from './instance-lock.ts';
import { keyFileStorage } from './key-file-storage.ts';
import { packageRoot } from './package-root.ts';
import { openCanvasSurface } from './raster/canvas-surface.ts';
import { StartupError } from './startup-error.ts';

/** The host of `node dist/server.js`. Its data folder is not the desktop's: neither can decrypt the other's secrets. */
export function createWindowlessHost(restoreFile?: string): Host {
  const dataDir = resolve(envText('MIREL_E2E_USER_DATA_DIR') ?? join(homedir(), '.config', 'mirel-server'));
  prepareDataFolder(dataDir);
  return {
    name: manifest.name,
    version: manifest.version,
    isInstalled: true,
    isPackaged: false,
    isDesktopShell: false,
    isMacAppStoreBuild: false,
    isMicrosoftStoreBuild: false,
    dataDir,
    documentsDir: null,
    resourcesDir: packageRoot(),
    secureStorage: keyFileStorage(join(dataDir, 'secure-storage.key')),
    systemLocale: () => ({ locale: null, region: null }),
    acquireInstanceLock: () => acquireFileLock(join(dataDir, 'instance.lock')),
    // Straight to the console: a sign-in address has no place in the log file.
    openExternal: async (url) => console.log(`Open this address in a browser: ${url}`),
    // The file named on the command line replaces the open dialog.
    chooseRestoreFile: async () => (restoreFile ? resolve(restoreFile) : null),
    showErrorBox: (title, message) => console.error(`${title}\n${message}`),
    whenRasterRendererReady: async () => {},
    openRasterSurface: openCanvasSurface,
    printToPdf: printToPdfWithChromium,
  };
}

function prepareDataFolder(path: string): void {
  try {
    mkdirSync(path, { recursive: true, mode: 0o700 });
    accessSync(path, constants.R_OK | constants.W_OK | constants.X_OK);
  } catch (cause) {
    throw new StartupError(
      `Cannot use the data folder ${path} (${errorCode(cause)}). Make it a folder that this user may read and write, or name another in MIREL_E2E_USER_DATA_DIR.`,
      { cause },
    );
  }
  if (process.platform === 'win32') assertDeletionsWork(path);
}

/**
 * On Windows, `rmSync` of Node 23 to 24.13.0 deletes nothing below a folder with an umlaut in its name, and reports success.
 * A replaced database would then come back.
 */
function assertDeletionsWork(folder: string): void {
  const probe = join(folder, `.mirel-deletion-${process.pid}`);
  writeFileSync(probe, '');
  patiently(() => rmSync(probe, { force: true }));
  if (!existsSync(probe)) return;
  unlinkSync(probe);
  throw new StartupError(
    `Node ${process.versions.node} cannot delete files in ${folder}. Install Node 24.13.1 or a later Node 24, and start again.`,
  );
}
