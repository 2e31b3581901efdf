/**
 * The POS page's only access to the main process. It runs in the page's sandbox, before the page's own scripts, and is
 * built into one file because nothing can be loaded there. The names are the contract with the front end.
 */
import { contextBridge, ipcRenderer } from 'electron';
import { MENU_MESSAGES } from './menu-messages.ts';

type Callback = (value: unknown) => void;

/**
 * Made anew for each document, because this script runs again on every load. A reload therefore
 * reports under a different nonce than the document before it.
 */
const documentNonce = crypto.randomUUID();
/**
 * Arguments pass through unchecked and typed as unknown, so checking them is left to the handlers
 * in the main process.
 */
const invoke = (channel: string, ...args: unknown[]): Promise<unknown> => ipcRenderer.invoke(channel, ...args);

/** The callback never sees the event, whose sender would open every channel to the page. */
function listen(channel: string, callback: Callback): () => void {
  // Each call makes its own handler, and the remover must pass this same function:
  // `removeListener` would not find the bare callback.
  const handler = (_event: unknown, payload: unknown) => callback(payload);
  ipcRenderer.on(channel, handler);
  // `void` drops the return value, which is `ipcRenderer` itself and must not reach the page.
  return () => void ipcRenderer.removeListener(channel, handler);
}

function onMenuAction(callback: Callback): () => void {
  // Listens on one channel per menu message and passes on the channel's name in place of a
  // payload, so choosing New Order calls back with `new-order`.
  const removers = MENU_MESSAGES.map((channel) => listen(channel, () => callback(channel)));
  return () => {
    for (const remove of removers) remove();
  };
}

// The synchronous call blocks until the main process replies. The nonce is therefore announced
// before any script of the page can call `windowReady`. The main process has to answer this
// channel, or the page would stay blocked.
ipcRenderer.sendSync('window-document', documentNonce);

contextBridge.exposeInMainWorld('desktopBridge', {
  platform: process.platform,

  backupDatabase: (pin: unknown) => invoke('backup-database', pin),
  restoreBackup: (pin: unknown, backupPath: unknown) => invoke('restore-backup', pin, backupPath),
  pickRestoreFile: () => invoke('pick-restore-file'),
  dbHealthCheck: () => invoke('db-health-check'),
  dbApplySafeFixes: (pin: unknown, findingIds: unknown) => invoke('db-apply-safe-fixes', pin, findingIds),
  // Sends one object, unlike its neighbours, which send their values one by one; the handler has
  // to unpack it accordingly.
  dbInitialize: (pin: unknown, confirmationPhrase: unknown) => invoke('db-initialize', { pin, confirmationPhrase }),
  getMasterPinStatus: () => invoke('master-pin-status'),

  getSettings: () => invoke('get-settings'),
  setSetting: (key: unknown, value: unknown) => invoke('set-setting', key, value),
  getKdsInfo: () => invoke('get-kds-info'),
  openKdsWindow: () => invoke('open-kds-window'),
  getAppInfo: () => invoke('get-app-info'),
  getLogTail: () => invoke('get-log-tail'),
  reportRendererError: (report: unknown) => invoke('report-renderer-error', report),
  getPostHogBootstrap: () => invoke('get-posthog-bootstrap'),
  getStatus: () => invoke('get-status'),
  openWhatsAppShare: (url: unknown) => invoke('whatsapp-open-share', url),

  // The nonce comes after the spread, so a `documentNonce` in the payload is overwritten. A
  // payload of `{ epoch: 3 }` arrives with both fields, and a missing one arrives with the nonce
  // alone.
  windowReady: (payload?: object) => invoke('window-ready', { ...payload, documentNonce }),
  windowAction: (action: unknown) => invoke('window-action', action),
  getWindowState: () => invoke('get-window-state'),
  setThemeEffective: (isDark: unknown) => invoke('set-theme-effective', isDark),
  getApplicationMenu: () => invoke('get-application-menu'),
  openApplicationMenu: (key: unknown, x: unknown, y: unknown) => invoke('open-application-menu', key, x, y),

  getPrinters: () => invoke('get-printers'),
  rasterizePrintDocument: (request: unknown) => invoke('rasterize-print-document', request),
  rasterizeKotDocument: (request: unknown) => invoke('rasterize-kot-document', request),
  saveHtmlAsPdf: (request: unknown) => invoke('save-html-as-pdf', request),

  getUpdateStatus: () => invoke('get-update-status'),
  getBetaChannel: () => invoke('updates:get-beta-channel'),
  setBetaChannel: (enabled: unknown) => invoke('updates:set-beta-channel', enabled),
  checkForUpdates: () => invoke('check-for-updates'),
  downloadUpdate: () => invoke('download-update'),
  getAutoUpdateCheck: () => invoke('updates:get-auto-check'),
  setAutoUpdateCheck: (enabled: unknown) => invoke('updates:set-auto-check', enabled),
  restartAndInstall: (pin: unknown) => invoke('restart-and-install', pin),

  // Each subscription returns its own remover. Without calling it, a page that subscribes again
  // gets every message twice.
  onWindowStateChanged: (callback: Callback) => listen('window-state-changed', callback),
  onUpdateStatus: (callback: Callback) => listen('update-status', callback),
  onMenuAction,
});
