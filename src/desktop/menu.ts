/*
 * Builds the application menu from one template, shaped by platform and kind of build. Many
 * entries only send a message to the page, which does the work. Others use Electron's built-in
 * roles, or act here in the main process, such as quitting, showing the About box or revealing the
 * log file.
 */
import { app, dialog, Menu, type MenuItemConstructorOptions as MenuEntry, shell } from 'electron';
import { getLocalIP } from '../platform/lan-addresses.ts';
import { logFilePath } from '../platform/log.ts';
import { MDNS_HOST } from '../platform/mdns.ts';
import { getPorts } from '../platform/ports.ts';
import { isDev, isStoreBuild } from './installation.ts';
import type { MenuMessage } from './preload/menu-messages.ts';
import { quit } from './recovery/condition.ts';
import { checkForUpdates } from './updates/control.ts';
import { liveMainWindow, sendToPage } from './windows/current.ts';
import { showMainWindow } from './windows/main-window.ts';

const SEPARATOR: MenuEntry = { type: 'separator' };

/** An entry that acts in the page, which decides what the message means. */
function sending(label: string, message: MenuMessage, accelerator?: string): MenuEntry {
  // Without an accelerator the field is undefined and the entry simply has no shortcut. The
  // message is sent at the click, so it goes to whatever page is current then.
  return { label, accelerator, click: () => sendToPage(message) };
}

/**
 * Electron supplies the label and the behaviour of a role, so these entries need no click handler.
 */
const roles = (...names: MenuEntry['role'][]): MenuEntry[] => names.map((role) => ({ role }));
/**
 * Returns a list in both cases, so the caller can spread it: a false condition adds no entry and
 * leaves no gap. The entries are built even when they are dropped, so building them must have no
 * side effects.
 */
const when = (condition: boolean, ...entries: MenuEntry[]) => (condition ? entries : []);
const menu = (label: string, submenu: MenuEntry[]): MenuEntry => ({ label, submenu });

export function createMenu(): void {
  Menu.setApplicationMenu(Menu.buildFromTemplate(menuTemplate(process.platform === 'darwin')));
}

/**
 * On a Mac the application's own menu comes first and holds About and Quit; elsewhere About moves
 * to Help. Cmd+Q belongs to that Quit entry, which is why Exit under File has no shortcut on a
 * Mac. Both entries call `quit` instead of using Electron's role, because the quitting flag must
 * be set before the windows are asked to close. Store builds get no update check, since the store
 * delivers their updates, and the Developer menu appears only in development.
 */
function menuTemplate(isMac: boolean): MenuEntry[] {
  return [
    ...when(
      isMac,
      menu(app.getName(), [
        { label: `About ${app.getName()}`, click: showAbout },
        SEPARATOR,
        ...roles('services'),
        SEPARATOR,
        ...roles('hide', 'hideOthers', 'unhide'),
        SEPARATOR,
        { label: 'Quit', accelerator: 'Cmd+Q', click: quit },
      ]),
    ),
    menu('File', [
      sending('New Order', 'new-order', 'CmdOrCtrl+N'),
      sending('Quick Search', 'quick-search', 'CmdOrCtrl+K'),
      SEPARATOR,
      sending('Backup Database', 'backup-database'),
      sending('Restore Backup', 'menu-restore-from-file'),
      SEPARATOR,
      sending('Database Health Check', 'menu-db-health-check'),
      sending('Initialize Database', 'menu-db-initialize'),
      sending('Master PIN…', 'menu-master-pin'),
      SEPARATOR,
      { label: 'Exit', accelerator: isMac ? undefined : 'CmdOrCtrl+Q', click: quit },
    ]),
    menu('Edit', [...roles('undo', 'redo'), SEPARATOR, ...roles('cut', 'copy', 'paste', 'selectAll')]),
    menu('View', [
      sending('POS', 'go-pos', 'CmdOrCtrl+1'),
      sending('Dashboard', 'go-dashboard', 'CmdOrCtrl+2'),
      sending('Orders', 'go-orders', 'CmdOrCtrl+3'),
      sending('Kitchen Display', 'go-kds', 'CmdOrCtrl+4'),
      sending('Tables', 'go-tables', 'CmdOrCtrl+5'),
      sending('Catalog', 'go-products', 'CmdOrCtrl+6'),
      sending('Inventory', 'go-inventory', 'CmdOrCtrl+7'),
      sending('Customers', 'go-customers', 'CmdOrCtrl+8'),
      sending('Staff', 'go-staff', 'CmdOrCtrl+9'),
    ]),
    menu('Orders', [sending('View All Orders', 'view-orders', 'CmdOrCtrl+O')]),
    menu('Reports', [
      sending('Daily Summary', 'report-daily'),
      sending('Sales Report', 'report-sales'),
      sending('X Report', 'report-x'),
      sending('Z Report', 'report-z'),
    ]),
    menu('Settings', [
      sending('Business Settings', 'settings-business'),
      sending('Tax Settings', 'settings-tax'),
      sending('Printer Setup', 'settings-printer'),
      sending('Kitchen Stations', 'settings-kitchen'),
    ]),
    menu('Window', [
      { label: 'Pellic', click: () => void showMainWindow() },
      SEPARATOR,
      ...roles('minimize'),
      ...when(isMac, ...roles('zoom'), SEPARATOR, ...roles('front')),
    ]),
    menu('Help', [
      ...when(!isMac, { label: 'About Mirel', click: showAbout }),
      ...when(!isStoreBuild, { label: 'Check for Updates', click: checkForUpdates }),
      { label: 'Open Logs Folder', click: revealLogFile },
    ]),
    ...when(
      isDev,
      menu('Developer', [
        { label: 'Toggle DevTools', accelerator: 'F12', click: () => liveMainWindow()?.webContents.toggleDevTools() },
        { label: 'Reload', accelerator: 'CmdOrCtrl+R', click: () => liveMainWindow()?.webContents.reload() },
      ]),
    ),
  ];
}

function revealLogFile(): void {
  const path = logFilePath();
  // Without a log file path the click does nothing.
  if (path) shell.showItemInFolder(path);
}

function showAbout(): void {
  // Ports and address are read each time the box opens, so it shows the values of that moment.
  const { server, kds, serverApp } = getPorts();
  const address = getLocalIP();
  // The `.local` names depend on mDNS, which some devices on a network cannot resolve, so the
  // kitchen display and the server app are also listed by IP address. The empty strings become
  // blank lines once joined.
  const detail = [
    `Version: ${app.getVersion()}`,
    `Electron: ${process.versions.electron}`,
    `Node: ${process.versions.node}`,
    '',
    'A self-hosted, offline-first Point of Sale system.',
    'Your data stays yours.',
    '',
    `POS URL: http://${MDNS_HOST}.local:${server}`,
    `KDS URL: http://${MDNS_HOST}.local:${kds}`,
    `Server App URL: http://${MDNS_HOST}.local:${serverApp}`,
    '',
    `KDS IP fallback: http://${address}:${kds}`,
    `Server App IP fallback: http://${address}:${serverApp}`,
  ].join('\n');
  // The box has a single purpose, to be read, so its answer is not awaited.
  void dialog.showMessageBox({ type: 'info', title: 'About Mirel', message: 'Pellic', detail });
}
