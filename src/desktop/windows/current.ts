/** The one main window, which is replaced after a crash or a failed load, and how it looks. */
import type { BrowserWindow } from 'electron';
import { getServerPort } from '../../platform/ports.ts';
import type { MenuMessage } from '../preload/menu-messages.ts';
import type { TitleBarMode } from './title-bar.ts';

interface WindowState {
  mainWindow: BrowserWindow | null;
  resolvedTitleBarMode: TitleBarMode;
  /** Set from the stored theme for each new window; after that only the page changes it. */
  currentEffectiveIsDark: boolean;
}

export const windowState: WindowState = {
  mainWindow: null,
  resolvedTitleBarMode: 'native-overlay',
  currentEffectiveIsDark: false,
};

export const mainPageUrl = () => `http://localhost:${getServerPort()}`;

export function liveMainWindow(): BrowserWindow | null {
  return windowState.mainWindow?.isDestroyed() ? null : windowState.mainWindow;
}

export function destroyMainWindow(): void {
  liveMainWindow()?.destroy();
}

export function sendToPage(channel: MenuMessage | 'update-status' | 'window-state-changed', ...payload: unknown[]) {
  try {
    liveMainWindow()?.webContents.send(channel, ...payload);
  } catch {
    // The page can be gone while its window still exists. The next page asks for the state itself.
  }
}
