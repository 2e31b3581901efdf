import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { buildBillDocument } from '../../src/print/documents/bill.ts';
import { buildKotDocument } from '../../src/print/documents/kitchen-ticket.ts';
import { billData, contextOf } from '../../src/print/documents/samples.test-support.ts';
import type { Json } from '../support/client.ts';
import { runBridgeScript, startDesktop } from './desktop.ts';
import { frameAt, isPrevented } from './electron-stand-in.ts';

const NONCE = '3f2504e0-4f89-41d3-9a0c-0305e82c3301';

describe('trust', () => {
  it('refuses every channel to every sender but the main window’s own loopback page', async () => {
    const { electron, window, getPorts } = await startDesktop();
    const port = getPorts().server;
    const home = `http://localhost:${port}/`;
    const main = window.webContents;
    const other = new electron.BrowserWindow({}).webContents;
    const showing = (url: string, sender = main) => {
      sender.mainFrame = frameAt(url);
      return { sender, senderFrame: sender.mainFrame };
    };
    const strangers = {
      'another frame': () => ({ ...showing(home), senderFrame: frameAt(home) }),
      'a detached frame': () => ({ ...showing(home), senderFrame: { ...main.mainFrame, detached: true } }),
      'a frame that is gone': () => ({ ...showing(home), senderFrame: null }),
      'a frame elsewhere': () => ({ ...showing(home), senderFrame: { ...main.mainFrame, url: 'http://a.invalid/' } }),
      'a pop-up': () => showing(home, other),
      'the kitchen port': () => showing(`http://localhost:${getPorts().kds}/kds`),
      https: () => showing(`https://localhost:${port}/`),
      'the LAN address': () => showing(`http://192.168.1.20:${port}/`),
      'a user name': () => showing(`http://me@localhost:${port}/`),
    };
    const writes = ['set-theme-effective', 'updates:set-auto-check', 'updates:set-beta-channel', 'restart-and-install'];

    for (const [who, event] of Object.entries(strangers)) {
      for (const [channel, handler] of electron.handlers) {
        const refusal = { ...(writes.includes(channel) && { success: false }), error: 'Unauthorized sender' };
        expect(await handler(event(), true), `${channel} from ${who}`).toEqual(refusal);
      }
    }
    expect(electron.dialog.showOpenDialog).not.toHaveBeenCalled();
    expect(electron.windows).toHaveLength(2);
    for (const host of ['localhost', '127.0.0.1', '[::1]']) {
      const answer = electron.handlers.get('get-status')?.(showing(`http://${host}:${port}/pos`));
      expect(answer).toMatchObject({ server: 'running', port });
    }

    const register = (event: Json, nonce = NONCE) => electron.ipcMain.emit('window-document', event, nonce) && event;
    expect(
      [
        register(showing('about:blank')),
        register(showing('about:blank', other)),
        register(strangers['the LAN address']()),
        register(strangers['another frame']()),
        register(showing(home), NONCE.replace('-41d3', '-11d3')),
      ].map(({ returnValue }) => returnValue.error),
    ).toEqual([
      undefined,
      'Unauthorized sender',
      'Unauthorized sender',
      'Invalid document registration',
      'Invalid document nonce',
    ]);
  });

  it('offers the page every registered channel but the WhatsApp status, and no other', async () => {
    const { electron, bridge } = await startDesktop();
    const channels = [...electron.handlers.keys()];
    for (const channel of channels) electron.handlers.set(channel, () => channel);
    const methods = Object.keys(bridge).filter((name) => name !== 'platform' && !name.startsWith('on'));

    const reached = await Promise.all(methods.map((name) => bridge[name]()));

    expect(reached).toHaveLength(35);
    expect([...reached, 'whatsapp-get-status'].sort()).toEqual(channels.sort());
  });
});

it('shows the window when its document reports ready, or after ten silent seconds', async () => {
  const { electron, window, bridge } = await startDesktop();
  const { titleBarEpoch: epoch } = await bridge.getStatus();
  const stale = { success: false, error: 'Stale or invalid readiness report' };
  expect(await bridge.windowReady({ epoch: epoch - 1 })).toEqual(stale);
  expect(window.isVisible()).toBe(false);
  expect(await bridge.windowReady({ epoch, documentNonce: NONCE })).toEqual({ success: true });
  expect(window.isVisible()).toBe(true);

  await bridge.windowAction('close');
  expect(window.state).toMatchObject({ visible: false, destroyed: false });
  window.webContents.navigate();
  const reloaded = runBridgeScript(electron, window.webContents).desktopBridge;
  expect(await bridge.windowReady({ epoch: epoch + 1 })).toEqual({ error: 'Unauthorized sender' });
  expect(await reloaded.windowReady({ epoch })).toEqual(stale);
  window.webContents.emit('did-start-navigation', { isMainFrame: true, isSameDocument: true });
  expect(await reloaded.getStatus()).toMatchObject({ titleBarEpoch: epoch + 1 });

  vi.advanceTimersByTime(9999);
  expect(window.isVisible()).toBe(false);
  vi.advanceTimersByTime(1);
  expect(window.isVisible()).toBe(true);
});

it('masks secrets and writes only the two display settings', async () => {
  const { bridge, sql } = await startDesktop();
  const stored = { cloud_device_secret: 'abcdefgh', cloud_api_key: '', wallet_card_key: 'k-1', cloud_last_error: 'x' };
  for (const row of Object.entries(stored)) sql('REPLACE INTO settings (key, value) VALUES (?, ?)').run(...row);

  const attempts = [
    ['theme_mode', 'dark', undefined],
    ['theme_mode', 'Light', 'Invalid theme_mode value'],
    ['theme_mode', 'x'.repeat(10_001), 'Invalid setting value'],
    ['orders_layout', 'grid', 'orders_layout must be "split" or "cards"'],
    ['wallet_card_key', '', 'Setting not allowed via IPC'],
  ];
  for (const [key, value, error] of attempts) {
    expect(await bridge.setSetting(key, value)).toEqual({ success: !error, error });
  }
  expect(await bridge.getSettings()).toMatchObject({
    theme_mode: 'dark',
    cloud_device_secret: '****efgh',
    cloud_api_key: '',
    wallet_card_key: '****',
    cloud_last_error: 'Cloud service request failed',
  });
});

it('controls the window, and opens one kitchen window in the page’s theme', async () => {
  const { electron, window, bridge } = await startDesktop();
  const states: unknown[] = [];
  window.setFullScreen(true);
  bridge.onWindowStateChanged((state: unknown) => states.push(state));
  await bridge.windowAction('toggle-maximize');
  await bridge.windowAction('toggle-maximize');
  expect(await bridge.windowAction('restore')).toEqual({ error: 'Unsupported window action' });
  expect(states).toEqual([false, true].map((isMaximized) => ({ isMaximized, isFullScreen: false })));

  expect(await bridge.setThemeEffective('true')).toEqual({ success: false, error: 'isDark must be boolean' });
  await bridge.setThemeEffective(true);
  expect(window.setBackgroundColor.mock.calls).toEqual([['#0f0f0f']]);

  const opened = electron.next('load');
  await bridge.openKdsWindow();
  await bridge.openKdsWindow();
  const kitchen = await opened;
  const { url } = await bridge.getKdsInfo();
  expect(electron.windows).toHaveLength(2);
  expect(kitchen.options.webPreferences.preload).toBeUndefined();
  expect(kitchen.webContents.getURL()).toBe(`${url}?theme=dark`);
  const targets = [`${url}/board`, window.webContents.getURL(), 'nonsense'];
  expect(targets.map((to) => isPrevented(kitchen.webContents, 'will-navigate', to))).toEqual([false, true, true]);
  kitchen.close();
  await bridge.openKdsWindow();
  expect(electron.windows).toHaveLength(3);
});

it('keeps the main window on local pages and hands only web links to the browser', async () => {
  const { electron, window, bridge } = await startDesktop();
  const page = window.webContents;
  const targets = [`${page.getURL()}/orders`, 'https://example.invalid/a', 'file:///etc/passwd'];

  expect(targets.map((url) => isPrevented(page, 'will-navigate', url))).toEqual([false, true, true]);
  expect(targets.map((url) => page.openWindow({ url }).action)).toEqual(['allow', 'deny', 'deny']);
  expect(page.openWindow({ url: 'about:blank' }).overrideBrowserWindowOptions.title).toBe('Print Receipt');
  expect(await bridge.openWhatsAppShare(targets[1])).toEqual({ success: false, error: 'Invalid WhatsApp share URL' });
  expect(await bridge.openWhatsAppShare('https://wa.me/15550100')).toEqual({ success: true });
  expect(electron.shell.openExternal.mock.calls.flat()).toEqual([targets[1], targets[1], 'https://wa.me/15550100']);
});

it('answers for the application and its links', async () => {
  const { electron, window, bridge } = await startDesktop();
  const event = { sender: window.webContents, senderFrame: window.webContents.mainFrame };

  expect(await bridge.getAppInfo()).toMatchObject({ name: 'mirel', version: '2.4.7', shell: '45.0.0' });
  expect((await bridge.getLogTail()).text).toContain('[IPC] Handlers registered');
  expect(await bridge.getPrinters()).toEqual([]);
  expect(await bridge.getPostHogBootstrap()).toMatchObject({ enabled: false });
  expect(await electron.handlers.get('whatsapp-get-status')?.(event)).toMatchObject({ enabled: false });
});

it('pops up the real menu, whose entries reach the page', async () => {
  const { electron, bridge } = await startDesktop();
  const { entries } = await bridge.getApplicationMenu();
  expect(entries.map(({ key, label }: Json) => key + label).join()).toBe(
    '0File,1Edit,2View,3Orders,4Reports,5Settings,6Window,7Help',
  );

  await bridge.openApplicationMenu('03', 10.5, 0);
  await bridge.openApplicationMenu('overflow:5', 1, 2);
  for (const key of [3, '8', 'overflow:8', 'overflow:', 'overflow:-1', '1.0']) {
    expect(await bridge.openApplicationMenu(key, 0, 0)).toEqual({ error: 'Unknown menu entry' });
  }
  expect(await bridge.openApplicationMenu('all', -1, 0)).toEqual({ error: 'Invalid menu position' });
  expect(electron.popups).toEqual([
    { labels: ['View All Orders'], x: 11, y: 0 },
    { labels: ['Settings', 'Window', 'Help'], x: 1, y: 2 },
  ]);

  const [kept, removed] = [vi.fn(), vi.fn()];
  bridge.onMenuAction(kept);
  bridge.onMenuAction(removed)();
  for (const label of ['File', 'View', 'Orders', 'Reports', 'Settings']) {
    for (const item of electron.Menu.installed?.item(label).submenu.items ?? []) {
      if (item.label !== 'Exit') item.click?.();
    }
  }
  expect(new Set(kept.mock.calls.flat()).size).toBe(25);
  expect(removed).not.toHaveBeenCalled();
});

describe('documents', () => {
  it('saves a PDF from a window that can fetch nothing, and leaves neither window nor staged file', async () => {
    const { electron, bridge, dataDir } = await startDesktop();
    const { showSaveDialog } = electron.dialog;
    const path = join(dataDir, 'menu.pdf');
    expect(await bridge.saveHtmlAsPdf({ html: '' })).toEqual({ success: false, error: 'Invalid PDF request' });
    expect(await bridge.saveHtmlAsPdf({ html: '<p>', defaultFileName: ' Menü (Sommer) ' })).toMatchObject({
      canceled: true,
    });
    expect(showSaveDialog.mock.lastCall?.[0].defaultPath).toBe(join(dataDir, 'documents', 'Men- -Sommer-.pdf'));

    const opened = electron.next('load');
    showSaveDialog.mockResolvedValue({ canceled: false, filePath: path });
    expect(await bridge.saveHtmlAsPdf({ html: '<p>', pageSize: 'Letter' })).toEqual({ success: true, path });

    const { options, page: webContents, state } = await opened;
    const [filter] = webContents.session.webRequest.onBeforeRequest.mock.lastCall;
    const urls = [webContents.getURL(), 'data:image/png;base64,', 'file:///etc/passwd', 'https://example.invalid/'];
    expect(urls.map((url) => filter({ url }, ({ cancel }: Json) => cancel))).toEqual([false, false, true, true]);
    expect(options.webPreferences).toMatchObject({ javascript: false, sandbox: true });
    expect(webContents.printToPDF).toHaveBeenCalledWith(expect.objectContaining({ pageSize: 'Letter' }));
    expect([readFileSync(path, 'utf8'), state.destroyed]).toEqual(['%PDF', true]);
    expect(readdirSync(join(dataDir, 'pdf-staging'))).toEqual([]);
  });

  it('offers a download under its own name in the documents folder', async () => {
    const { window, dataDir } = await startDesktop();
    const download = { getFilename: () => 'sales.xlsx', setSaveDialogOptions: vi.fn() };
    window.webContents.session.emit('will-download', {}, download);
    expect(download.setSaveDialogOptions.mock.calls).toEqual([
      [{ defaultPath: join(dataDir, 'documents', 'sales.xlsx') }],
    ]);
  });

  it('checks raster requests, and has the hidden window paint what the printer cannot spell', async () => {
    const { electron, bridge } = await startDesktop();
    const options = { columns: 48, language: 'en', locale: 'en-US', useUnicode: false, arabicShaping: false };
    const money = { ...options, currency: 'USD', currencySymbol: '$', trimDecimals: false };
    const profileId = 'unknown';
    const bill = { document: buildBillDocument(billData(), contextOf('en')), template: 'compact', profileId };
    const ticket = { document: buildKotDocument({ stationName: 'ครัว', items: [] }, contextOf('en')), profileId };
    const refusals = [
      bridge.rasterizePrintDocument({ ...bill, template: 'modern', options: money }),
      bridge.rasterizePrintDocument({ ...bill, options }),
      bridge.rasterizeKotDocument({ ...bill, options }),
      bridge.rasterizeKotDocument({ ...ticket, options: { ...options, columns: 49 } }),
      bridge.rasterizeKotDocument({ ...ticket, options: { ...options, timezone: 0 } }),
    ];
    expect((await Promise.all(refusals)).map(({ error }) => error)).toEqual([
      'Invalid raster document request',
      'Invalid raster document options',
      'Invalid raster KOT request',
      'Invalid raster KOT options',
      'Invalid raster KOT options',
    ]);

    const painted: string[] = [];
    void electron.next('load').then(({ webContents }) => {
      const page = runBridgeScript(electron, webContents, 'raster-window').__mirelRaster;
      page.onRequest(({ request: { requestId, text } }: Json) => {
        painted.push(text);
        page.sendResult({
          version: 1,
          result: { version: 1, requestId, ok: false, code: 'render-failed', detail: 'x' },
        });
      });
    });
    expect(await bridge.rasterizeKotDocument({ ...ticket, options })).toMatchObject({ ok: true, rasterFailed: true });
    expect(painted).toContain('KITCHEN ORDER TICKET');
    const receipt = await bridge.rasterizePrintDocument({ ...bill, options: money });
    expect(Buffer.from(receipt.data).toString('latin1')).toContain('10.00');
  });
});
