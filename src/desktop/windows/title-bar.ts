/** The main window's title bar: who draws its buttons, in which colours, and what they do. */
import type { BrowserWindow } from 'electron';
import { isThemeMode, type ThemeMode } from '../../shop/settings/preferences.ts';

/** The system draws the caption buttons over the page, or the page draws its own. */
export type TitleBarMode = 'native-overlay' | 'html-fallback';

const TITLE_BAR_HEIGHT = 40;
const TITLE_BAR_OVERLAY_COLORS = {
  light: { color: '#ffffff', symbolColor: '#0a0a0a' },
  dark: { color: '#0f0f0f', symbolColor: '#fafafa' },
};

const MIN_OVERLAY_MAJOR_VERSION = 33;
const NUMBER = '(?:0|[1-9]\\d*)';
const PRERELEASE_PART = `(?:${NUMBER}|\\d*[a-z-][\\da-z-]*)`;
const SEMANTIC_VERSION = new RegExp(
  `^(${NUMBER})\\.${NUMBER}\\.${NUMBER}(?:-${PRERELEASE_PART}(?:\\.${PRERELEASE_PART})*)?(?:\\+[\\da-z-]+(?:\\.[\\da-z-]+)*)?$`,
  'i',
);

export function resolveTitleBarMode(probe: {
  platform: string;
  version: string;
  canSetOverlay: boolean;
}): TitleBarMode {
  if (probe.platform === 'darwin') return 'native-overlay';
  if (probe.platform !== 'win32' && probe.platform !== 'linux') return 'html-fallback';
  const major = Number(SEMANTIC_VERSION.exec(probe.version)?.[1]);
  return major >= MIN_OVERLAY_MAJOR_VERSION && probe.canSetOverlay ? 'native-overlay' : 'html-fallback';
}

export const themeName = (isDark: boolean) => (isDark ? 'dark' : 'light');

export function resolveThemeMode(value: unknown): ThemeMode {
  return isThemeMode(value) ? value : 'system';
}

export function resolveInitialIsDark(mode: ThemeMode, systemPrefersDark: boolean): boolean {
  return mode === 'dark' || (mode === 'system' && systemPrefersDark);
}

export const resolveTitleBarOverlayColors = (isDark: boolean) => TITLE_BAR_OVERLAY_COLORS[themeName(isDark)];
const supportsTitleBarOverlay = (platform: string) => platform === 'darwin' || platform === 'win32';

export function titleBarOverlay(isDark: boolean) {
  return { ...resolveTitleBarOverlayColors(isDark), height: TITLE_BAR_HEIGHT };
}

/** False when the overlay keeps its colours. On Linux they cannot change after the window is created. */
export function applyTitleBarOverlayTheme(window: BrowserWindow, isDark: boolean, platform: string): boolean {
  if (!supportsTitleBarOverlay(platform)) return false;
  try {
    window.setTitleBarOverlay(titleBarOverlay(isDark));
    return true;
  } catch {
    return false;
  }
}

export function windowStateOf(window: BrowserWindow) {
  return { isMaximized: window.isMaximized(), isFullScreen: window.isFullScreen() };
}

export function applyWindowControlAction(window: BrowserWindow, action: unknown) {
  if (action === 'minimize') window.minimize();
  else if (action === 'toggle-maximize') toggleMaximize(window);
  else if (action === 'close') window.close();
  else return { error: 'Unsupported window action' };
  return { success: true };
}

function toggleMaximize(window: BrowserWindow): void {
  if (window.isFullScreen()) window.setFullScreen(false);
  else if (window.isMaximized()) window.unmaximize();
  else window.maximize();
}
