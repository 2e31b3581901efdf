/** As much of Electron as the desktop application uses, with a record of what was asked of it. */
import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { MenuItemConstructorOptions as MenuEntry } from 'electron';
import { vi } from 'vitest';
import { keyFileStorage } from '../../src/platform/key-file-storage.ts';
import type { Json } from '../support/client.ts';

/**
 * With this code failLoad reports the failure but no finished load, as no error page follows.
 */
const LOAD_ABORTED = -3;

/**
 * The token is new on every call, so two documents at the same address can still be told apart.
 */
export const frameAt = (url: string) => ({ url, frameToken: randomUUID(), detached: false });

/** Emits an event that its listeners can cancel, and says whether one did. */
export function isPrevented(emitter: EventEmitter, name: string, ...args: unknown[]): boolean {
  // Listeners run synchronously inside emit, so a listener that cancels only after an await comes
  // too late to count.
  const preventDefault = vi.fn();
  emitter.emit(name, { preventDefault }, ...args);
  return preventDefault.mock.calls.length > 0;
}

const newSession = () =>
  Object.assign(new EventEmitter(), { setDevicePermissionHandler: vi.fn(), webRequest: { onBeforeRequest: vi.fn() } });

/**
 * Plays the web contents of a window. Nothing loads by itself: navigate only starts a document,
 * and a test then calls finishLoad or failLoad to say how it ended.
 */
export class Page extends EventEmitter {
  mainFrame = frameAt('');
  /** The listeners of the document, for messages from the process. */
  inbox = new EventEmitter();
  /**
   * Allows every request until setWindowOpenHandler replaces it. A test can call it directly to
   * see the decision.
   */
  openWindow: (request: { url: string }) => Json = () => ({ action: 'allow' });
  /** Whether the document has a "beforeunload" handler that wants to be asked. */
  holdsWindow = false;
  focus = vi.fn();
  printToPDF = vi.fn(async () => Buffer.from('%PDF'));
  getURL = () => this.mainFrame.url;
  /**
   * Reaches only the listeners of the current document; without any, the message is lost.
   */
  send = (channel: string, ...payload: unknown[]) => this.inbox.emit(channel, { sender: 'the process' }, ...payload);

  constructor(readonly session: ReturnType<typeof newSession>) {
    super();
  }

  setWindowOpenHandler(handler: Page['openWindow']): void {
    this.openWindow = handler;
  }

  /** A new document takes the place of the old one. */
  navigate(url = this.getURL()): void {
    // Emitted before the swap, so listeners still find the old frame and address. Replacing the
    // inbox afterwards cuts off the old document's bridge.
    this.emit('did-start-navigation', { isMainFrame: true, isSameDocument: false });
    this.mainFrame = frameAt(url);
    this.inbox = new EventEmitter();
  }

  finishLoad(): void {
    this.emit('did-navigate', {}, this.getURL(), 200, 'OK');
    this.emit('did-finish-load');
  }

  /** Unless it was cancelled, the error page then loads under the address that failed, without "did-navigate". */
  failLoad(code: number, isMainFrame = true): void {
    this.emit('did-fail-load', {}, code, 'failed', this.getURL(), isMainFrame);
    if (isMainFrame && code !== LOAD_ABORTED) this.emit('did-finish-load');
  }
}

interface Setting {
  dataDir: string;
  isPackaged: boolean;
  hasLock: boolean;
}

/**
 * Each call makes a separate Electron with its own windows, handlers and menu, so launches share
 * no state. The application gets only "exported"; the rest of the result lets a test look inside
 * and steer.
 */
export function createElectron({ dataDir, isPackaged, hasLock }: Setting) {
  const windows: BrowserWindow[] = [];
  const sharedSession = newSession();
  const handlers = new Map<string, (event: unknown, ...args: unknown[]) => unknown>();
  const trays: Tray[] = [];
  const popups: { labels: unknown[]; x: number; y: number }[] = [];
  const events = new EventEmitter();
  // Waits for the next occurrence only, so it has to be called before the step that causes the
  // event.
  const next = (name: string) => new Promise<Json>((resolve) => events.once(name, resolve));
  const ready = next('ready');
  const keyring = keyFileStorage(join(dataDir, 'keyring'));
  // The list of windows also keeps destroyed ones, so anything about open windows must go through
  // this filter.
  const liveWindows = () => windows.filter((window) => !window.isDestroyed());
  let isReady = false;
  let isQuitting = false;

  const app = Object.assign(new EventEmitter(), {
    isPackaged,
    commandLine: { appendSwitch: vi.fn(), hasSwitch: () => false },
    getName: () => 'mirel',
    getVersion: () => '2.4.7',
    getAppPath: () => process.cwd(),
    // Every name becomes a folder under the data folder: "logs" gives dataDir/logs.
    getPath: (name: string) => join(dataDir, name),
    setPath: vi.fn(),
    getLocale: () => 'en-US',
    getLocaleCountryCode: () => 'US',
    // False makes this launch the second instance, which did not get the lock.
    requestSingleInstanceLock: () => hasLock,
    releaseSingleInstanceLock: vi.fn(),
    whenReady: () => ready,
    focus: vi.fn(),
    relaunch: vi.fn(),
    // Ends nothing, so the caller's code runs on after it. The code is passed to whoever waits for
    // "exit".
    exit: (code: number) => events.emit('exit', code),
    quit: vi.fn(() => {
      // The order is "before-quit", closing the windows, "will-quit", exit. A window that refuses
      // to close, or a cancelled "will-quit", stops the sequence and the application stays alive.
      app.emit('before-quit');
      isQuitting = true;
      for (const window of liveWindows()) window.close();
      // Reset even when a window stayed open, so that closing it later reports "window-all-closed"
      // again.
      isQuitting = false;
      if (liveWindows().length === 0 && !isPrevented(app, 'will-quit')) app.exit(0);
    }),
  });

  class BrowserWindow extends EventEmitter {
    static fromWebContents = (page: Page) => liveWindows().find((window) => window.page === page) ?? null;
    /** For a test that looks at the page of a window that is gone. */
    readonly page: Page;
    readonly state = { visible: false, destroyed: false, maximized: false, fullScreen: false };
    focus = vi.fn();
    setSize = vi.fn();
    setAlwaysOnTop = vi.fn();
    setBackgroundColor = vi.fn();
    /**
     * Starts the document and announces the window under "load", which startDesktop waits for. The
     * page has not finished loading at that point.
     */
    loadURL = vi.fn(async (url: string) => {
      this.webContents.navigate(url);
      events.emit('load', this);
    });

    constructor(readonly options: Json) {
      super();
      if (!isReady) throw new Error('Cannot create BrowserWindow before app is ready');
      // Only live windows count, so a name is free again once its window is destroyed.
      if (options.name && liveWindows().some((window) => window.options.name === options.name)) {
        throw new Error(`Window name '${options.name}' is already in use`);
      }
      // A window with a partition gets a session of its own, even if another window names the same
      // partition; the others share one.
      this.page = new Page(options.webPreferences?.partition ? newSession() : sharedSession);
      windows.push(this);
      // Comes after the window is listed, so a listener can already find it with fromWebContents.
      app.emit('web-contents-created', {}, this.page);
    }

    get webContents(): Page {
      // Using the contents of a destroyed window throws, which exposes code that holds on to a
      // window too long.
      this.assertAlive();
      return this.page;
    }

    setTitleBarOverlay(): void {}
    getSize = () => [1400, 900];
    isDestroyed = () => this.state.destroyed;
    isVisible = () => this.state.visible;
    isMinimized = () => false;
    isMaximized = () => this.state.maximized;
    isFullScreen = () => this.state.fullScreen;
    show = () => this.change({ visible: true }, 'show');
    hide = () => this.change({ visible: false }, 'hide');
    maximize = () => this.change({ maximized: true }, 'maximize');
    unmaximize = () => this.change({ maximized: false }, 'unmaximize');
    setFullScreen = (fullScreen: boolean) =>
      this.change({ fullScreen }, `${fullScreen ? 'enter' : 'leave'}-full-screen`);

    close(): void {
      if (isPrevented(this, 'close')) return;
      // In "will-prevent-unload" cancelling means the reverse of "close": it overrides the page's
      // objection and lets the window go. With holdsWindow set and no listener that cancels, the
      // window stays open.
      if (!this.page.holdsWindow || isPrevented(this.page, 'will-prevent-unload')) this.destroy();
    }

    destroy(): void {
      // Skips the "close" event, so nothing can object. The state changes first, so listeners of
      // "closed" already see a destroyed window, and a second call throws.
      this.change({ destroyed: true, visible: false }, 'closed');
      // While quitting, quit itself decides what follows the last window, so the event is left
      // out.
      if (!isQuitting && liveWindows().length === 0) app.emit('window-all-closed');
    }

    private change(changes: object, event: string): void {
      this.assertAlive();
      Object.assign(this.state, changes);
      this.emit(event);
    }

    private assertAlive(): void {
      if (this.state.destroyed) throw new TypeError('Object has been destroyed');
    }
  }

  // Declared inside createElectron, so the installed menu belongs to one launch.
  class Menu {
    static installed: Menu | null = null;
    static getApplicationMenu = () => Menu.installed;
    static buildFromTemplate = (template: MenuEntry[]): Menu => new Menu(template);
    static setApplicationMenu(menu: Menu): void {
      Menu.installed = menu;
    }

    readonly items: Json[];

    constructor(template: MenuEntry[]) {
      // Nested templates become menus too, so a test can walk down with
      // item(...).submenu.item(...).
      this.items = template.map((entry) => ({
        ...entry,
        submenu: Array.isArray(entry.submenu) ? new Menu(entry.submenu) : entry.submenu,
      }));
    }

    item = (label: string) => this.items.find((item) => item.label === label);
    /**
     * Records what would be shown and where, and returns at once; an entry without a label is
     * listed as undefined.
     */
    popup = ({ x, y }: Json) => popups.push({ labels: this.items.map((item) => item.label), x, y });
  }

  class Tray extends EventEmitter {
    setToolTip = vi.fn();
    setContextMenu = vi.fn<(menu: Menu) => void>();
    destroy = vi.fn();

    constructor() {
      super();
      trays.push(this);
    }
  }

  const ipcMain = Object.assign(new EventEmitter(), {
    handle(channel: string, handler: (event: unknown, ...args: unknown[]) => unknown): void {
      // A channel can have one handler, so registering it twice shows up as an error instead of
      // replacing the first.
      if (handlers.has(channel)) throw new Error(`A second handler for ${channel}`);
      handlers.set(channel, handler);
    },
  });

  const exported = {
    app,
    BrowserWindow,
    Menu,
    Tray,
    ipcMain,
    dialog: {
      showMessageBox: vi.fn(async (_options: Json) => ({ response: 0 })),
      showOpenDialog: vi.fn(async (): Promise<Json> => ({ canceled: true, filePaths: [] })),
      showSaveDialog: vi.fn(async (_options: Json) => ({ canceled: true, filePath: '' })),
      showErrorBox: vi.fn(),
    },
    nativeImage: { createFromPath: (path: string) => ({ isEmpty: () => !existsSync(path), resize: () => ({}) }) },
    nativeTheme: { shouldUseDarkColors: false },
    powerMonitor: new EventEmitter(),
    safeStorage: { ...keyring, isEncryptionAvailable: () => isReady && keyring.isEncryptionAvailable() },
    shell: { openExternal: vi.fn(async (_url: string) => {}), showItemInFolder: vi.fn() },
  };

  function becomeReady(): void {
    // Set before the event, because code that waits for whenReady creates windows, which the
    // constructor refuses until then.
    isReady = true;
    events.emit('ready');
  }

  // The exit code is awaited from the start, so it settles with the first exit, however early, and
  // ignores later ones.
  return { ...exported, exported, windows, trays, popups, handlers, next, becomeReady, exitCode: next('exit') };
}

export type FakeElectron = ReturnType<typeof createElectron>;
