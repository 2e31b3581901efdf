/** On Windows and Linux the page draws the menu's labels in its title bar, and the real submenus pop up below them. */
import { type BrowserWindow, Menu, type MenuItem } from 'electron';
import { errorMessage } from '../../rules/errors.ts';
import { isFiniteNumber, trimmedText } from '../../rules/fields.ts';
import { type Channel, SUCCESS } from './channel.ts';

const WHOLE_MENU_KEYS = ['hamburger', 'all', 'root'];
const UNKNOWN_ENTRY = { error: 'Unknown menu entry' };
const NO_SUBMENU = { error: 'Menu entry has no submenu' };

const isNative = () => process.platform === 'darwin';
const opensSubmenu = (item: MenuItem) => item.type !== 'separator' && Boolean(item.submenu);

export const menuChannels: readonly Channel[] = [
  ['get-application-menu', () => ({ entries: isNative() ? [] : listApplicationMenuEntries() })],
  ['open-application-menu', ([key, x, y], window) => openApplicationMenuSubmenu(window, key, x, y)],
];

/** A key is the item's index among all top-level items, including those that are not listed. */
function listApplicationMenuEntries() {
  return (Menu.getApplicationMenu()?.items ?? []).flatMap((item, index) => {
    const label = trimmedText(item.label);
    return label && opensSubmenu(item) ? [{ key: String(index), label }] : [];
  });
}

function openApplicationMenuSubmenu(window: BrowserWindow, key: unknown, x: unknown, y: unknown) {
  if (isNative()) return { error: 'Application menu is native on macOS' };
  const menu = Menu.getApplicationMenu();
  if (!menu) return { error: 'Application menu unavailable' };
  if (typeof key !== 'string') return UNKNOWN_ENTRY;
  // With a negative position, Electron would open the menu at the mouse pointer.
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || x < 0 || y < 0) return { error: 'Invalid menu position' };
  try {
    const chosen = menuFor(key, menu);
    if ('error' in chosen) return chosen;
    chosen.popup({ window, x: Math.round(x), y: Math.round(y) });
    return SUCCESS;
  } catch (error) {
    return { error: errorMessage(error) || 'Menu popup failed' };
  }
}

function menuFor(key: string, menu: Menu): Menu | { error: string } {
  if (WHOLE_MENU_KEYS.includes(key)) return menu;
  const [, overflow, digits] = /^(overflow:)?(\d+)$/.exec(key) ?? [];
  const index = Number(digits);
  const item = menu.items[index];
  if (!item) return UNKNOWN_ENTRY;
  if (!overflow) return item.submenu ?? NO_SUBMENU;
  const rest = menu.items.slice(index).filter(opensSubmenu);
  return rest.length > 0 ? Menu.buildFromTemplate(rest.map(({ label, submenu }) => ({ label, submenu }))) : NO_SUBMENU;
}
