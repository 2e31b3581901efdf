import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { openCanvasSurface } from '../../src/platform/raster/canvas-surface.ts';
import { openWindowSurface } from '../../src/platform/raster/window-surface.ts';
import { buildBillDocument } from '../../src/print/documents/bill.ts';
import { billData, contextOf } from '../../src/print/documents/samples.test-support.ts';
import type { PrintWarning } from '../../src/print/text/warnings.ts';
import { printZReport } from '../../src/printers/jobs/z-report.ts';
import { ChromiumRasterRenderer } from '../../src/printers/raster/renderer.ts';
import { destroySharedRasterRenderer, getSharedRasterRenderer } from '../../src/printers/raster/shared-renderer.ts';
import { rasterizePrintDocumentForWebUsb } from '../../src/printers/raster/webusb.ts';
import { fieldsOf } from '../../src/rules/fields.ts';
import { addProduct } from '../support/menu.ts';
import { SAMPLE_CLOSE } from '../support/print-samples.ts';
import { connectPrinter } from '../support/printers.ts';
import { line, placeOrder, sell } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { printOnPaper } from '../support/thermal-paper.ts';
import { HiddenWindow, REQUEST } from './hidden-window.ts';

const ipc = new EventEmitter();
let window: HiddenWindow;
/** What the page does once it has loaded. */
let page: (window: HiddenWindow) => void;

const shop = useShop({
  host: {
    openRasterSurface(events) {
      window = new HiddenWindow(ipc);
      queueMicrotask(() => page(window));
      return openWindowSurface(window, ipc, events);
    },
  },
});

function answerTo(requestId: unknown, widthDots = 1, pixels = new Uint8Array(widthDots).fill(1)) {
  const unit = { unitId: 'u', financial: false, complete: true, bands: [{ widthDots, heightDots: 1, pixels }] };
  return { version: 1, result: { version: 1, requestId, ok: true, unit } };
}

const listening = ({ bridge }: HiddenWindow) => bridge.onRequest(() => {});
const crashing = ({ bridge, webContents }: HiddenWindow) =>
  bridge.onRequest(() => webContents.emit('render-process-gone'));
/** Of the latest row that `painting` drew. */
let drawnIn: unknown;
const painting = ({ bridge }: HiddenWindow) =>
  bridge.onRequest((message) => {
    const { requestId, widthDots, language } = fieldsOf(fieldsOf(message).request);
    drawnIn = language;
    bridge.sendResult(answerTo(requestId, Number(widthDots)));
  });

const WEB_USB_OPTIONS = {
  currency: 'USD',
  currencySymbol: '$',
  trimDecimals: false,
  columns: 32,
  language: 'en',
  locale: 'en-US',
  useUnicode: false,
  arabicShaping: false,
};

afterEach(() => {
  destroySharedRasterRenderer();
  expect(ipc.eventNames()).toEqual([]);
});

describe('the renderer', () => {
  const render = (requestId = 'row') => getSharedRasterRenderer().render({ ...REQUEST, requestId });
  beforeEach(() => {
    vi.useRealTimers();
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    return () => vi.useRealTimers();
  });

  it('answers each request once, and only from its own page', async () => {
    page = listening;
    const answers = Promise.all([render('a'), render('a'), render('b'), render('c'), render('')]);
    await vi.advanceTimersByTimeAsync(0);
    ipc.emit('mirel:raster-result', { sender: {} }, answerTo('c'));
    window.bridge.sendResult({ ...answerTo('c'), version: 2 });
    window.bridge.sendResult(answerTo('b', 8, new Uint8Array(7)));
    window.bridge.sendResult(answerTo('a'));
    await vi.advanceTimersByTimeAsync(15_000);
    expect((await answers).map((answer) => answer.ok || answer.detail)).toEqual([
      true,
      'Duplicate raster request ID',
      'Raster renderer returned an invalid result',
      'Raster rendering timed out',
      'Raster request failed validation',
    ]);
  });

  it.each<[string, typeof page]>([
    ['Raster surface readiness timed out', () => {}],
    ['Raster rendering timed out', listening],
    [
      'Raster surface failed to load (-2): ERR_FAILED',
      ({ webContents }) => webContents.emit('did-fail-load', {}, -2, 'ERR_FAILED'),
    ],
    ['Raster surface was closed', (hidden) => hidden.destroy()],
    ['Raster renderer process exited', crashing],
  ])('starts afresh after "%s"', async (detail, broken) => {
    page = broken;
    const answer = render();
    await vi.advanceTimersByTimeAsync(15_000);
    expect(await answer).toMatchObject({ code: 'render-failed', detail });
    expect(window.isDestroyed()).toBe(true);
    page = painting;
    expect((await render()).ok).toBe(true);
  });

  it('gives a surface less time when the one before it hung', async () => {
    page = listening;
    for (const wait of [15_000, 5000, 5000]) {
      const answer = render();
      await vi.advanceTimersByTimeAsync(wait);
      expect(await answer).toMatchObject({ detail: 'Raster rendering timed out' });
    }
  });

  it('closes its window five minutes after the last request', async () => {
    page = painting;
    const renderer = getSharedRasterRenderer();
    await vi.advanceTimersByTimeAsync(200_000);
    await renderer.render(REQUEST);
    await vi.advanceTimersByTimeAsync(299_999);
    expect(window.isDestroyed()).toBe(false);
    await vi.advanceTimersByTimeAsync(1);
    expect(window.isDestroyed()).toBe(true);
  });

  it('does not keep a guest waiting for images when text can say the same', async () => {
    page = listening;
    const items = [{ productName: 'Kött', quantity: 1, unitPrice: 10, total: 10, addons: [], specialInstructions: '' }];
    const business = { name: 'Corner' };
    const document = buildBillDocument(billData({ order: { items }, business }), contextOf('en'));
    const printed = rasterizePrintDocumentForWebUsb(document, 'classic', 'unknown', {
      ...WEB_USB_OPTIONS,
      locale: 'sv-SE',
    });
    await vi.advanceTimersByTimeAsync(5000);
    const result = await printed;
    expect(result).toMatchObject({ ok: true, rasterSelected: false, rasterFailed: true });
    expect(result.ok && printOnPaper(result.data).text.join('\n')).toMatch(/^Koett +1 /m);
  });

  it('does not wait for a canvas library that cannot load', async () => {
    const missing = () => Promise.reject(new Error('Cannot find native binding'));
    const renderer = new ChromiumRasterRenderer({ openSurface: (events) => openCanvasSurface(events, missing) });
    expect(await renderer.render(REQUEST)).toMatchObject({
      code: 'render-failed',
      detail: 'Raster surface is unavailable',
    });
  });
});

describe('printing', () => {
  const print = (what: string, body: object) => shop.owner.post(`/api/printers/print-${what}`, body);

  it('refuses a receipt whose money row cannot be drawn, and prints it once the surface is back', async () => {
    upsertSettings({ business_name: 'Café Müller', business_address: '¡Hola!' });
    const printer = await connectPrinter(shop.owner);
    const { bill } = await sell(shop.owner, [line(await addProduct(shop.owner, { name: 'Борщ' }))]);
    page = crashing;
    const refused = await print('bill', { billId: bill.id });
    expect(refused).toMatchObject({ status: 502, body: { stage: 'prepare', failure_class: 'unsupported' } });
    expect(refused.body.error).toMatch(/^Receipt not printed.*Борщ.*Raster renderer process exited/);
    expect((await print('menu', {})).body.error).toBe('Menu raster rendering failed');
    const preview = await print('bill', { billId: bill.id, preview: true }).ok();
    expect(preview).toMatchObject({ text: expect.stringMatching(/^ +Café Müller.*Борщ/s), warnings: [] });

    page = painting;
    expect(await print('bill', { billId: bill.id }).ok()).toEqual({ success: true, warnings: [] });
    expect((await printer.nextPaper()).images.length).toBeGreaterThanOrEqual(2);
    expect(printer.jobs).toHaveLength(1);
  });

  it.each([
    ['TR', 'tr', 'tr'],
    ['HU', 'en', 'hu-HU'],
    ['CH', 'fr', 'fr'],
    ['JP', 'en', 'ja-JP'],
    ['CH', 'en', undefined],
    ['AL', 'sq', undefined],
    ['US', 'en', undefined],
  ])(
    'draws "Köfte" for a shop in %s that is run in "%s", or else writes "Koefte" (%s)',
    async (country, language, expected) => {
      upsertSettings({ country, language, business_name: 'Corner' });
      const printer = await connectPrinter(shop.owner);
      const order = await placeOrder(shop.owner, [line(await addProduct(shop.owner, { name: 'Köfte' }))]);
      page = painting;
      drawnIn = undefined;
      await print('payment-ticket', { orderId: order.id }).ok();
      const { text } = await printer.nextPaper();
      expect([drawnIn, text.join('\n').includes('1x Koefte')]).toEqual([expected, !expected]);
    },
  );

  it('spells letters and currency signs that cannot be drawn, and refuses no paper for them', async () => {
    upsertSettings({ country: 'FI', currency: 'EUR', business_name: 'Köz' });
    const printer = await connectPrinter(shop.owner);
    const { order, bill } = await sell(shop.owner, [line(await addProduct(shop.owner, { name: 'Köfte' }))]);
    const preview = await print('bill', { billId: bill.id, preview: true }).ok();
    expect(preview).toMatchObject({ text: expect.stringMatching(/^Köfte +1 +€5,00$/m), warnings: [] });
    page = crashing;
    expect(await print('bill', { billId: bill.id }).ok()).toEqual({ success: true, warnings: [] });
    expect((await printer.nextPaper()).text.join('\n')).toMatch(/^Koez\n.*^Koefte +1 +EUR5,00\n/ms);
    expect(await print('menu', {}).ok()).toMatchObject({ warnings: [] });
    expect((await printer.nextPaper()).text.join('\n')).toMatch(/^Koefte\.+5,00 EUR$/m);
    expect(await print('delivery-slip', { orderId: order.id }).ok()).toEqual({ success: true, warnings: [] });
    expect((await printer.nextPaper()).text.join('\n')).toMatch(/^PAID: Cash \(Total: 5,00 EUR\)$/m);
  });

  it('prints a receipt without its store name, and says so, when only that cannot be drawn', async () => {
    const printer = await connectPrinter(shop.owner);
    const { bill } = await sell(shop.owner, [line(await addProduct(shop.owner))]);
    page = crashing;
    const { warnings } = await print('bill', { billId: bill.id }).ok();
    expect(warnings).toMatchObject([
      { field: 'store name' },
      { message: expect.stringMatching(/^Raster rendering failed \(render-failed\)/) },
    ]);
    expect((await printer.nextPaper()).text.join('\n')).toMatch(/TOTAL +\$5\.00/);
  });

  it('draws the foreign rows of a Z report, and refuses it only when a money row cannot be drawn', async () => {
    const printer = await connectPrinter(shop.owner);
    const closeOf = (name: string, closed_by_name: string) =>
      printZReport({ ...SAMPLE_CLOSE, items_sold: [{ name, quantity: 1, total_cents: 500 }], closed_by_name });
    page = painting;
    expect(await closeOf('Борщ', 'Анна')).not.toHaveProperty('warnings');
    const paper = await printer.nextPaper();
    expect([paper.images.length, paper.drawerPulses]).toEqual([3, 1]);
    expect(paper.text.join('\n')).toMatch(/Cash x3 +\$1,234\.50.*Items sold\n\s*=+\nCASH CHECK.*\$1,281\.50/s);

    page = crashing;
    destroySharedRasterRenderer();
    const { ok, warnings = [] } = await closeOf('Tea', 'Анна');
    expect([ok, ...new Set(warnings.map(({ text }) => text))]).toEqual([true, 'Corner Café', 'Closed by: Анна']);
    expect((await printer.nextPaper()).text.join('\n')).toMatch(/Tea x1 +\$5\.00/);
    const refused = await closeOf('Борщ', 'Ann');
    expect(refused).toMatchObject({ ok: false, failureClass: 'unsupported' });
    expect(refused.detail).toMatch(/^Receipt not printed.*Борщ.*Raster renderer process exited/);
    expect(printer.jobs).toHaveLength(2);

    page = painting;
    upsertSettings({ country: 'SE', business_name: 'Corner' });
    await closeOf('Köttbullar', 'Ann');
    expect((await printer.nextPaper()).images).toHaveLength(1);
    page = crashing;
    destroySharedRasterRenderer();
    await closeOf('Köttbullar', 'Ann');
    expect((await printer.nextPaper()).text.join('\n')).toMatch(/Koettbullar x1 +\S*5[.,]00/);
  });

  it('draws the foreign names on a payment ticket, which prints without them when they cannot be drawn', async () => {
    upsertSettings({ business_name: 'Corner' });
    const printer = await connectPrinter(shop.owner);
    const order = await placeOrder(shop.owner, [line(await addProduct(shop.owner, { name: 'Борщ' }))]);
    page = painting;
    expect(await print('payment-ticket', { orderId: order.id }).ok()).toEqual({ success: true, warnings: [] });
    const drawn = await printer.nextPaper();
    expect([drawn.images.length, drawn.text.join('\n')]).toEqual([1, expect.not.stringContaining('[UNSUPPORTED]')]);

    page = crashing;
    destroySharedRasterRenderer();
    const { warnings } = await print('payment-ticket', { orderId: order.id }).ok();
    expect(warnings.map(({ text }: PrintWarning) => text)).toContain('1x Борщ $5.00');
    expect((await printer.nextPaper()).text.join('\n')).toMatch(/1x \[UNSUPPORTED\] +\$5\.00/);
  });

  it("draws a screen's bill for the till's own printer, or refuses it", async () => {
    const document = buildBillDocument(billData(), contextOf('en'));
    const options = { ...WEB_USB_OPTIONS, currency: 'KGS', currencySymbol: 'сом' };
    page = crashing;
    expect(await rasterizePrintDocumentForWebUsb(document, 'compact', 'unknown', options)).toEqual({
      ok: false,
      error: expect.stringMatching(/^Receipt not printed/),
    });
    page = painting;
    const result = await rasterizePrintDocumentForWebUsb(document, 'classic', 'unknown', options);
    expect(result).toMatchObject({ ok: true, rasterSelected: true, rasterFailed: false });
    expect(result.ok && printOnPaper(result.data).images[0]?.[0]?.length).toBe(384);
  });
});
