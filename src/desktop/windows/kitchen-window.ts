import type { BrowserWindow } from 'electron';
import { getLocalIP } from '../../platform/lan-addresses.ts';
import { log } from '../../platform/log.ts';
import { getKdsPort } from '../../platform/ports.ts';
import { parseUrl } from '../../rules/allowed-urls.ts';
import { errorMessage } from '../../rules/errors.ts';
import { windowState } from './current.ts';
import { createKdsWindow } from './options.ts';
import { themeName } from './title-bar.ts';

let kitchenWindow: BrowserWindow | undefined;

/** Where other devices of the shop find the kitchen display. */
export function getKdsInfo() {
  const localIP = getLocalIP();
  const port = getKdsPort();
  return { url: `http://${localIP}:${port}/kds`, wsUrl: `ws://${localIP}:${port}/kds`, localIP, port };
}

/** There is at most one, and it stays on the kitchen listener. */
export function openKdsWindow(): void {
  if (kitchenWindow && !kitchenWindow.isDestroyed()) {
    kitchenWindow.focus();
    return;
  }
  const address = new URL(getKdsInfo().url);
  // The window has no bridge, so this is how it learns its palette.
  address.searchParams.set('theme', themeName(windowState.currentEffectiveIsDark));

  kitchenWindow = createKdsWindow();
  kitchenWindow.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  kitchenWindow.webContents.on('will-navigate', (event, url) => {
    if (parseUrl(url)?.origin !== address.origin) event.preventDefault();
  });
  kitchenWindow
    .loadURL(address.href)
    .catch((error) => log.warn('[Window] The kitchen display did not load:', errorMessage(error)));
}
