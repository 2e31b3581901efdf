/** The one main window, which is replaced after a crash or a failed load, and how it looks. */
import type { BrowserWindow } from 'electron';
import { getServerPort } from '../../platform/ports.ts';
import type { MenuMessage } from '../preload/menu-messages.ts';
import type { TitleBarMode } from './title-bar.ts';

interface Current {
  mainWindow: BrowserWindow | null;
  titleBarMode: TitleBarMode;
  /** Set from the stored theme for each new window; after that only the page changes it. */
  isDark: boolean;
}

export const current: Current = { mainWindow: null, titleBarMode: 'native-overlay', isDark: false };

export const mainPageUrl = () => `http://localhost:${getServerPort()}`;

export function liveMainWindow(): BrowserWindow | null {
  return current.mainWindow?.isDestroyed() ? null : current.mainWindow;
}

export function destroyMainWindow(): void {
  liveMainWindow()?.destroy();
}

export function sendToPage(channel: MenuMessage | 'update-status' | 'window-state-changed', ...payload: unknown[]) {
  try {
    liveMainWindow()?.webContents.send(channel, ...payload);
  } catch {
    // The page can be gone while its window still stands. The next one asks for the state itself.
  }
}
