import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { openSqlite } from '../../src/platform/sqlite.ts';
import { DAY_MS } from '../../src/rules/durations.ts';
import type { Json } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { emptyFolder } from '../support/process.ts';
import { line, placeOrder } from '../support/sale.ts';
import { loadDesktop, settle, startDesktop } from './desktop.ts';
import { type FakeElectron, isPrevented } from './electron-stand-in.ts';

/**
 * Marks a process that was started by a relaunch. If it is already among the arguments, a further
 * relaunch passes it on once and does not add a second.
 */
const ATTEMPT_FLAG = '--mirel-runtime-relaunch-attempt';
/**
 * The first entry is the executable and is dropped on a relaunch, so these two become '--kiosk'
 * followed by the flag.
 */
const argv = ['mirel', '--kiosk'];

/**
 * A replaced window stays in the list as a destroyed one, so only the last entry is sure to be the
 * current one. Throwing here also spares each caller a check for undefined.
 */
function newest(electron: FakeElectron) {
  const window = electron.windows.at(-1);
  if (!window) throw new Error('No window has been made');
  return window;
}

/** The capture points in the failure log that the ended process left behind. */
function capturedIn(dataDir: string): unknown[] {
  const db = openSqlite(join(dataDir, 'mirel.db'));
  // The ->> operator yields plain text without JSON quotes, and pluck turns each row into its
  // single value, so the result compares directly with an array of strings in the order of
  // insertion.
  const points = db
    .prepare("SELECT metadata_json ->> 'capture_point' FROM local_diagnostics ORDER BY id")
    .pluck()
    .all();
  db.close();
  return points;
}

describe('start and quit', () => {
  it('leaves with 0 and opens nothing when another instance has the lock', async () => {
    const { electron, dataDir } = await loadDesktop({ hasLock: false });
    electron.becomeReady();
    expect(await electron.exitCode).toBe(0);
    // The exit code alone would not show that the start has stopped, so work still pending gets
    // time to create the file before it is looked for.
    await settle();
    expect(existsSync(join(dataDir, 'mirel.db'))).toBe(false);
  });

  it('says why it cannot start, and leaves with 1', async () => {
    const dataDir = emptyFolder();
    // SQLite refuses a file that does not begin with its own header, so the start fails at the
    // database and never reaches a window.
    writeFileSync(join(dataDir, 'mirel.db'), 'This is no database, though it is long enough to be read as one.');
    const { electron } = await loadDesktop({ dataDir });
    electron.becomeReady();
    expect(await electron.exitCode).toBe(1);
    expect(electron.dialog.showErrorBox).toHaveBeenCalledWith('Initialization Error', expect.any(String));
    expect(electron.windows).toEqual([]);
  });

  it('records a start that failed after the database had opened', async () => {
    // The port is not a number, which fails the start later than a broken database does. The row
    // read below could not exist if the database had not been open by then.
    const { electron, dataDir } = await loadDesktop({ env: { KDS_PORT: 'no port' } });
    electron.becomeReady();
    expect(await electron.exitCode).toBe(1);
    expect(capturedIn(dataDir)).toEqual(['hb.desktop.startup.failure']);
  });

  it.each([
    ['gnome_libsecret', true],
    ['basic_text', false],
  ])('trusts the Linux key store %s with the tokens of outside accounts: %s', async (backend, isProtected) => {
    const { electron } = await startDesktop();
    // The backend is replaced after the start, so hasProtectedKeyStore has to ask for it when
    // called. With basic_text there is no real key store behind the encryption, hence false.
    Object.assign(electron.safeStorage, { getSelectedStorageBackend: () => backend });
    const { hasProtectedKeyStore } = await import('../../src/platform/secure-file.ts');
    expect(hasProtectedKeyStore()).toBe(isProtected);
  });

  it('makes one sandboxed window for early activations, and shuts down before the tray’s quit ends it', async () => {
    const { electron, sql } = await loadDesktop({ isPackaged: false });
    // Must be set before the window is made, because the overlay colours expected below are part
    // of its construction options.
    electron.nativeTheme.shouldUseDarkColors = true;
    // The wait is set up before anything can load, or the event could pass unheard.
    const opened = electron.next('load');
    electron.app.emit('activate');
    electron.becomeReady();
    await settle();
    // This second request arrives after the early activate and the normal start. All three must
    // end in the same window, which the count below confirms.
    electron.app.emit('second-instance');
    expect((await opened).options).toMatchObject({
      show: false,
      titleBarOverlay: { color: '#0f0f0f', symbolColor: '#fafafa', height: 40 },
      webPreferences: { sandbox: true, contextIsolation: true, nodeIntegration: false },
    });
    await settle();
    expect(electron.windows).toHaveLength(1);
    expect(electron.Menu.installed?.item('Developer')).toBeDefined();

    const [tray] = electron.trays;
    // The menu is taken from the latest setContextMenu call. Without a tray the optional chaining
    // would skip the click, and the wait for the exit code would then fail the test.
    tray?.setContextMenu.mock.lastCall?.[0].item('Quit').click();
    expect(electron.app.quit).not.toHaveBeenCalled();
    // The click itself does not call app.quit; the shutdown proceeds once 100 ms of fake time have
    // passed.
    vi.advanceTimersByTime(100);
    expect(await electron.exitCode).toBe(0);
    expect(tray?.destroy).toHaveBeenCalledOnce();
    // A closed database throws on any query, so this shows that the shutdown reached the database
    // before the process ended.
    expect(() => sql('SELECT 1').get()).toThrow();
  });

  it('quits although a page asks to be kept', async () => {
    const { electron, window } = await startDesktop();
    // A quit that only asked the window to close would be stopped by the page, so the window has
    // to end up destroyed.
    window.webContents.holdsWindow = true;
    electron.app.quit();
    expect(await electron.exitCode).toBe(0);
    expect(window.isDestroyed()).toBe(true);
  });

  it('keeps the native menu and stays alive without a window on macOS', async () => {
    // Electron sets process.mas in a Mac App Store build, where the store handles updates. The
    // bridge returns no menu entries because the native menu is installed.
    const { electron, window, bridge } = await startDesktop({ process: { platform: 'darwin', mas: true } });
    expect(await bridge.getApplicationMenu()).toEqual({ entries: [] });
    expect(await bridge.getUpdateStatus()).toMatchObject({ status: 'store-managed' });
    expect(electron.Menu.installed?.item('Help').submenu.items).toMatchObject([{ label: 'Open Logs Folder' }]);

    window.destroy();
    // The destroyed window stays in the list, so the one made by this activation brings the length
    // to 2.
    electron.app.emit('activate');
    expect(electron.app.quit).not.toHaveBeenCalled();
    expect(electron.windows).toHaveLength(2);
  });
});

describe('activation', () => {
  it('brings the window back during a backup, and repaints it after sleep', async () => {
    const { electron, window, bridge } = await startDesktop();
    const { withDatabaseMaintenanceLock } = await import('../../src/db/maintenance/admission.ts');
    await bridge.windowReady({ epoch: (await bridge.getStatus()).titleBarEpoch });
    // Closing only hides the window here, which is why the same object can emit 'show' again
    // below.
    window.close();

    // The lock is held until the callback ends, and the callback waits for 'show'. If showing the
    // window needed the database, neither could finish. The listener is attached after the emit,
    // so 'show' must also come later than that call.
    await withDatabaseMaintenanceLock(async () => {
      electron.app.emit('second-instance');
      await once(window, 'show');
    });
    electron.powerMonitor.emit('resume');
    vi.advanceTimersByTime(1000);
    // The window grows by one pixel and shrinks back, which forces a repaint and leaves its size
    // as it was.
    expect(window.setSize.mock.calls.join(' ')).toBe('1401,900 1400,900');
  });

  it('stays where it is when a link has opened outside, also when its page never confirms its controls', async () => {
    const { window } = await startDesktop();
    // No windowReady is sent, so the window is shown by the time limit and not by the page. That
    // accounts for the single focus call.
    vi.advanceTimersByTime(10_000);
    expect([window.isVisible(), window.focus.mock.calls.length]).toEqual([true, 1]);

    // A main-frame navigation announces itself before will-navigate is prevented. It must not
    // start a new wait for the page, since that would take the focus again from the browser that
    // has just opened.
    window.webContents.emit('did-start-navigation', { isMainFrame: true, isSameDocument: false });
    expect(isPrevented(window.webContents, 'will-navigate', 'https://example.com/')).toBe(true);
    vi.advanceTimersByTime(10_000);
    expect(window.focus).toHaveBeenCalledOnce();
  });

  it('leaves full screen before it hides on macOS', async () => {
    const { window } = await startDesktop({ process: { platform: 'darwin' } });
    const events: string[] = [];
    for (const name of ['leave-full-screen', 'hide']) window.on(name, () => events.push(name));
    window.setFullScreen(true);
    window.close();
    // Both events have come by the time close returns. Pushing the names into one array checks
    // their order and not only that each occurred.
    expect(events).toEqual(['leave-full-screen', 'hide']);
  });

  it('releases after sleep the orders that fell due meanwhile', async () => {
    const { electron, setUpShop, sql } = await startDesktop();
    const { waitForDatabaseRequests } = await import('../../src/db/maintenance/admission.ts');
    const { stopScheduledOrderSweep } = await import('../../src/shop/scheduling/release-sweep.ts');
    // With the periodic sweep stopped, only the resume can release the order, so the cause found
    // in the audit log is certain.
    stopScheduledOrderSweep();
    const owner = await setUpShop();
    const bun = await addProduct(owner, { name: 'Bun', price: 4 });
    // The order is placed for a future day and then moved in the table to one second ago. It thus
    // falls due without the clock moving, as it would during sleep.
    const inTwoDays = new Date(Date.now() + 2 * DAY_MS).toISOString().slice(0, 10);
    await placeOrder(owner, [line(bun)], { scheduled_for: `${inTwoDays}T12:00` });
    sql('UPDATE orders SET scheduled_for = ?').run(new Date(Date.now() - 1000).toISOString());

    electron.powerMonitor.emit('resume');
    await waitForDatabaseRequests();
    const releases = sql(
      "SELECT details_json ->> 'trigger' AS cause FROM order_audit_log WHERE action = 'order_released'",
    );
    expect(releases.all()).toEqual([{ cause: 'resume' }]);
  });

  it('relaunches when a listener does not answer', async () => {
    // The flag is present from the beginning, yet a relaunch is still allowed, because this
    // process did become ready. The next test has the same arguments without a finished start, and
    // there the app gives up.
    const { electron } = await startDesktop({ process: { argv: [...argv, ATTEMPT_FLAG] } });
    const { setBoundPort } = await import('../../src/platform/ports.ts');
    // Points the check at a port other than the one the KDS listener really has, so the listener
    // seems not to answer.
    setBoundPort('kds', 1);
    electron.app.emit('activate');
    expect(await electron.exitCode).toBe(0);
    expect(electron.app.relaunch.mock.calls).toEqual([[{ args: ['--kiosk', ATTEMPT_FLAG] }]]);
  });

  it('gives up with a dialog when a relaunched process fails before it was ready', async () => {
    const { electron } = await loadDesktop({ process: { argv: [...argv, ATTEMPT_FLAG] } });
    const { runtime } = await import('../../src/app/runtime.ts');
    // The process carries the flag and has not been ready, so another relaunch could repeat for
    // ever. It asks with a dialog and leaves instead.
    runtime.state = 'failed';
    electron.app.emit('activate');

    expect(await electron.exitCode).toBe(0);
    // Each call is an array of arguments, so this takes the first argument of exactly the first
    // two dialogs.
    const [[stuck], [thanks]]: Json = electron.dialog.showMessageBox.mock.calls;
    expect(stuck.detail).toContain('Reason: activation-runtime-unavailable-failed\nServer: stopped | KDS: stopped');
    expect(thanks.message).toMatch(/^Diagnostic captured/);
    expect(electron.app.relaunch).not.toHaveBeenCalled();
  });
});

describe('recovery', () => {
  it('retries a load ten times, replaces the window once, then relaunches', async () => {
    const { electron, window } = await startDesktop({ process: { argv } });
    const fail = (code = -102, isMainFrame = true) => newest(electron).webContents.failLoad(code, isMainFrame);
    // A cancelled load and a failure outside the main frame schedule no retry. The third failure
    // does, but the page then finishes loading and the retry is dropped, so after 2000 ms there is
    // still just the first loadURL call.
    fail(-3);
    fail(-102, false);
    fail();
    window.webContents.finishLoad();
    vi.advanceTimersByTime(2000);
    expect(window.loadURL).toHaveBeenCalledOnce();

    // Each delay is 375 times 1.5 to the power of the index, rounded down and capped at 2000:
    // 562.5 gives 562, 843.75 gives 843, and 2847 gives 2000. Counts start at 1 because the first
    // load is included, so ten retries make 11 calls.
    for (const [index, delay] of [375, 562, 843, 1265, 1898, 2000, 2000, 2000, 2000, 2000].entries()) {
      fail();
      vi.advanceTimersByTime(delay - 1);
      expect(window.loadURL).toHaveBeenCalledTimes(index + 1);
      vi.advanceTimersByTime(1);
      expect(window.loadURL).toHaveBeenCalledTimes(index + 2);
    }
    // The eleventh failure in a row replaces the window. Destroying the old one must not be taken
    // for the last window closing, so app.quit stays uncalled.
    fail();
    expect(electron.windows.map((each) => each.isDestroyed())).toEqual([true, false]);
    expect(electron.app.quit).not.toHaveBeenCalled();

    // An error that is not retried is found when the window is to be shown.
    fail(-324);
    vi.advanceTimersByTime(10_000);
    expect(await electron.exitCode).toBe(0);
    expect(electron.app.relaunch.mock.calls).toEqual([[{ args: ['--kiosk', ATTEMPT_FLAG] }]]);
  });

  it('shows a window whose page arrived after a failure, or whose next load was only cancelled', async () => {
    const { electron, window } = await startDesktop();
    window.webContents.failLoad(-102);
    vi.advanceTimersByTime(375);
    // The retry succeeds here. The cancelled load and the subframe failure that follow must not
    // mark the page as failed again, or the window would be replaced at the time limit and not
    // shown.
    window.webContents.finishLoad();
    window.webContents.failLoad(-3);
    window.webContents.failLoad(-102, false);
    vi.advanceTimersByTime(10_000);
    expect([electron.windows.length, window.isVisible()]).toEqual([1, true]);
  });

  it('starts the file of an AppImage itself, once the instance lock is free', async () => {
    const image = join(emptyFolder(), 'Mirel.AppImage');
    // The script writes its arguments to a temporary name and renames it, so the awaited file is
    // complete as soon as it exists. The mode makes it executable.
    writeFileSync(image, '#!/bin/sh\necho "$@" > "$0.started.tmp" && mv "$0.started.tmp" "$0.started"\n', {
      mode: 0o700,
    });
    const { electron } = await startDesktop({ env: { APPIMAGE: image }, process: { argv } });
    // Checks at the moment of release that the image has not started yet. A new process started
    // earlier could find the lock taken and leave at once.
    electron.app.releaseSingleInstanceLock.mockImplementation(() => expect(existsSync(`${image}.started`)).toBe(false));
    electron.app.emit('child-process-gone', {}, { type: 'GPU', reason: 'crashed' });
    expect(await electron.exitCode).toBe(0);
    expect(electron.app.releaseSingleInstanceLock).toHaveBeenCalledOnce();
    // The image runs as a real process, which fake time does not move along.
    vi.useRealTimers();
    await vi.waitFor(() => expect(existsSync(`${image}.started`)).toBe(true), 10_000);
    expect(readFileSync(`${image}.started`, 'utf8')).toBe(`--kiosk --disable-gpu ${ATTEMPT_FLAG}\n`);
    // Electron's helper may not mount the image.
    expect(electron.app.relaunch).not.toHaveBeenCalled();
  });

  it('replaces a crashed page, and gives up the GPU when it crashes again within half a minute', async () => {
    const { electron, dataDir } = await startDesktop({ process: { argv } });
    // Takes the newest window each time, since a crash replaces it, and counts the uptime from the
    // moment its page has loaded.
    async function crashAfter(uptime: number, reason = 'crashed') {
      const page = newest(electron).webContents;
      page.finishLoad();
      vi.advanceTimersByTime(uptime);
      page.emit('render-process-gone', {}, { reason });
      await settle();
    }
    // A clean exit replaces nothing. The next two crashes each add a window, because 30,000 ms is
    // already outside the half minute, so one window becomes three. The crash at 29,999 ms is
    // inside it and leads to the relaunch.
    await crashAfter(0, 'clean-exit');
    await crashAfter(0);
    await crashAfter(30_000);
    expect(electron.windows).toHaveLength(3);
    expect(electron.app.quit).not.toHaveBeenCalled();

    await crashAfter(29_999);
    expect(await electron.exitCode).toBe(0);
    expect(electron.app.relaunch.mock.calls).toEqual([[{ args: ['--kiosk', '--disable-gpu', ATTEMPT_FLAG] }]]);
    expect(capturedIn(dataDir)).toEqual(Array(3).fill('hb.desktop.renderer.process_gone'));
  });

  it('relaunches once, without the GPU, when its process dies', async () => {
    // An unpackaged app is started as Electron plus a folder, so the relaunch must name the
    // executable and turn '.' into the full working directory.
    const { electron, dataDir } = await startDesktop({ isPackaged: false, process: { argv: ['electron', '.'] } });
    const gone = (type: string, reason: string) => electron.app.emit('child-process-gone', {}, { type, reason });
    const { runtime } = await import('../../src/app/runtime.ts');
    // Neither a clean GPU exit nor a crash of another helper changes the state. The two GPU
    // crashes that follow must lead to a single relaunch.
    gone('GPU', 'clean-exit');
    gone('Utility', 'crashed');
    expect(runtime.state).toBe('ready');
    gone('GPU', 'crashed');
    gone('GPU', 'crashed');

    await electron.exitCode;
    expect(electron.app.relaunch.mock.calls).toEqual([
      [{ execPath: process.execPath, args: [process.cwd(), '--disable-gpu', ATTEMPT_FLAG] }],
    ]);
    expect(capturedIn(dataDir)).toEqual(Array(2).fill('hb.desktop.child.process_gone'));
  });

  it.each([
    ['44.1.0', false],
    ['45.0.0\n', true],
  ])('finds the render caches of version %j and keeps them: %s', async (previous, isKept) => {
    const dataDir = emptyFolder();
    mkdirSync(join(dataDir, 'GPUCache'));
    writeFileSync(join(dataDir, '.runtime-version'), previous);
    await startDesktop({ dataDir });
    expect(existsSync(join(dataDir, 'GPUCache'))).toBe(isKept);
    expect(readFileSync(join(dataDir, '.runtime-version'), 'utf8')).toBe('45.0.0');
  });
});

it('asks once for a USB printer, and after a restart remembers only one with a serial number', async () => {
  const { electron, window, dataDir } = await startDesktop();
  const { registerUsbDevicePermissions } = await import('../../src/desktop/windows/usb-approvals.ts');
  const session: Json = window.webContents.session;
  const pos = window.webContents.getURL();
  const { showMessageBox } = electron.dialog;
  const plain = { deviceId: 'p', vendorId: 1208, productId: 514 };
  const numbered = { ...plain, deviceId: 'n', serialNumber: 'A1', productName: 'T80', manufacturerName: 'Acme' };
  // Resolves with what the app passes to the callback: the id of the approved device, or undefined
  // for a refusal.
  const select = (device: object, origin = pos) =>
    new Promise((answer) => {
      session.emit('select-usb-device', { preventDefault() {} }, { frame: { origin }, deviceList: [device] }, answer);
    });
  // Uses the handler registered last, so after the second registration below it asks the new one.
  const mayUse = (device: object, origin = pos) =>
    session.setDevicePermissionHandler.mock.lastCall[0]({ deviceType: 'usb', origin, device });

  showMessageBox.mockResolvedValueOnce({ response: 1 });
  expect([await select(plain), await select(plain, 'http://other.invalid'), mayUse(plain)]).toEqual([
    undefined,
    undefined,
    false,
  ]);
  expect([await select(plain), await select(plain), await select(numbered)]).toEqual(['p', 'p', 'n']);
  // A device without a name is described by its ids in hexadecimal: 1208 is 04b8 and 514 is 0202.
  expect(showMessageBox.mock.calls.map(([box]) => box.detail)).toEqual([
    'USB device 04b8:0202',
    'USB device 04b8:0202',
    'T80 (Acme)',
  ]);
  expect([mayUse(plain), mayUse(plain, 'http://other.invalid')]).toEqual([true, false]);
  expect(readFileSync(join(dataDir, 'usb-printer-approvals.json'), 'utf8')).toBe('["1208:514:A1"]');

  // Registering again acts as the restart: approvals held in memory are gone and the saved file is
  // read. The numbered printer is recognised by vendor, product and serial number, although its
  // deviceId has changed.
  registerUsbDevicePermissions(session, pos);
  expect([mayUse(plain), mayUse({ ...numbered, deviceId: 'new' })]).toEqual([false, true]);
});
