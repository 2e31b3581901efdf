/** The tray keeps the application within reach while its window is hidden. */
import { join } from 'node:path';
import { app, Menu, nativeImage, Tray } from 'electron';
import { runtime } from '../app/runtime.ts';
import { host } from '../platform/host.ts';
import { log } from '../platform/log.ts';
import { quit } from './recovery/condition.ts';
import { destroyMainWindow } from './windows/current.ts';
import { showMainWindow } from './windows/main-window.ts';

/** Quitting while the tray's menu is still open can hang a Linux desktop's indicator host. */
const MENU_CLOSE_MS = 100;

let tray: Tray | undefined;

/** Never throws: the application runs without a tray when there can be none. */
export function createTray(): void {
  const isLinux = process.platform === 'linux';
  const show = () => void showMainWindow();
  try {
    tray = new Tray(isLinux ? loadIcon('icon-512.png', 22) : loadIcon('icon.png', 16));
    tray.setToolTip('Pellic');
    tray.setContextMenu(
      Menu.buildFromTemplate([
        { label: isLinux ? 'Show' : 'Open Mirel', click: show },
        { type: 'separator' },
        { label: 'Quit', click: isLinux ? quitOnceMenuHasClosed : quit },
      ]),
    );
    if (isLinux) {
      tray.on('click', show);
      log.debug('[Tray] Linux tray created');
    } else {
      tray.on('double-click', show);
    }
  } catch {
    log.debug(isLinux ? '[Tray] Linux icon not found, skipping tray' : '[Tray] Icon not found, skipping tray');
  }
}

export function destroyTray(): void {
  const taken = tray;
  tray = undefined;
  taken?.destroy();
}

function loadIcon(fileName: string, size: number) {
  const image = nativeImage.createFromPath(join(host().resourcesDir, 'assets', fileName));
  // A missing file gives an empty image, and that an invisible tray.
  if (image.isEmpty()) throw new Error(`${fileName} is missing`);
  return image.resize({ width: size, height: size });
}

function quitOnceMenuHasClosed(): void {
  runtime.isQuitting = true;
  setTimeout(() => {
    destroyMainWindow();
    destroyTray();
    app.quit();
  }, MENU_CLOSE_MS);
}
