import { BrowserWindow, type BrowserWindowConstructorOptions as WindowOptions } from 'electron';
import { type TitleBarMode, titleBarOverlay } from './title-bar.ts';

/** Centres the 12-pixel window buttons in the title bar. */
const MAC_TRAFFIC_LIGHT_POSITION = { x: 16, y: 14 };
const KITCHEN_TITLE = 'Pellic - Kitchen Display';

export const ISOLATED = { contextIsolation: true, nodeIntegration: false } as const;

interface MainWindowLook {
  bridgeScript: string;
  platform: string;
  isDark: boolean;
  titleBarMode: TitleBarMode;
  /** The window will never be shown, so its timers must not be slowed as a hidden window's are. */
  staysHidden: boolean;
}

export function createMainWindow(look: MainWindowLook): BrowserWindow {
  const isMac = look.platform === 'darwin';
  return new BrowserWindow({
    name: 'mirel-main',
    windowStatePersistence: true,
    title: 'Pellic',
    width: 1400,
    height: 900,
    minWidth: 1024,
    minHeight: 768,
    show: false,
    titleBarStyle: isMac ? 'hiddenInset' : 'hidden',
    ...(isMac && { trafficLightPosition: MAC_TRAFFIC_LIGHT_POSITION }),
    ...(look.titleBarMode === 'native-overlay' && { titleBarOverlay: titleBarOverlay(look.isDark) }),
    webPreferences: { ...ISOLATED, sandbox: true, preload: look.bridgeScript, backgroundThrottling: !look.staysHidden },
  });
}

export function getPopupWindowOptions(isBlank: boolean): WindowOptions {
  const look = isBlank
    ? { width: 800, height: 600, title: 'Print Receipt' }
    : { width: 1280, height: 800, title: KITCHEN_TITLE };
  return { ...look, autoHideMenuBar: isBlank, webPreferences: ISOLATED };
}

export function createKdsWindow(): BrowserWindow {
  return new BrowserWindow({ width: 1200, height: 800, title: KITCHEN_TITLE, webPreferences: ISOLATED });
}
