/** Where drawn text lands on the paper, with the system's own fonts. */
import { expect, it } from 'vitest';
import { loadCanvasPainter } from '../../src/platform/raster/canvas-painter.ts';
import { resolvePrinterContext } from '../../src/print/escpos/profiles.ts';
import { renderMenuViaDocument } from '../../src/print/layouts/menu.ts';
import {
  renderClassicReceiptViaDocument,
  renderCompactReceiptViaDocument,
  renderPluginReceipt,
} from '../../src/print/layouts/receipt.ts';
import type { Sheet } from '../../src/print/layouts/sheet.ts';
import { renderUnsupportedRasterLines } from '../../src/print/raster/line-groups.ts';
import type { RasterRenderRequest } from '../../src/print/raster/messages.ts';
import { packTemplate, SAMPLE_BILL, SAMPLE_BUSINESS, SAMPLE_ORDER } from '../support/print-samples.ts';

const paint = await loadCanvasPainter();

/** The ink in each column of dots, from the left edge of the paper. */
function inkAcross(request: RasterRenderRequest): number[] {
  const result = paint(request);
  if (!result.ok) throw new Error(result.detail);
  const ink = new Array<number>(request.widthDots).fill(0);
  for (const [at, dot] of result.unit.bands.flatMap(({ pixels }) => [...pixels]).entries()) {
    ink[at % ink.length] = (ink[at % ink.length] ?? 0) + dot;
  }
  return ink;
}

/** The ink of a left-to-right text that has the line to itself, up to its last dot. */
function inkAlone(request: RasterRenderRequest, text: string): number[] {
  const ink = inkAcross({ ...request, text, direction: 'ltr' });
  return ink.slice(0, ink.findLastIndex(Boolean));
}

/** The first and last dot of each stretch of ink that is more than a blank away from the next. */
function stretchesOf(request: RasterRenderRequest): { left: number; right: number }[] {
  const marks = inkAcross(request).map((dots) => (dots ? 'x' : ' '));
  return [...marks.join('').matchAll(/x(?: {0,10}x)*/g)].map(({ 0: stretch, index }) => ({
    left: index,
    right: index + stretch.length - 1,
  }));
}

/** Lays a document out for the default printer, and gives a way to find what was drawn by a piece of its text. */
async function draw(
  paper_width: string,
  layOut: (printer: ReturnType<typeof resolvePrinterContext>) => Pick<Sheet, 'lines' | 'rasterGroups'>,
) {
  const printer = resolvePrinterContext({ paper_width });
  const { lines, rasterGroups } = layOut(printer);
  const requests: RasterRenderRequest[] = [];
  async function render(request: RasterRenderRequest) {
    requests.push(request);
    return paint(request);
  }
  await renderUnsupportedRasterLines({ render }, lines, printer.capabilities, 'test', rasterGroups);
  return (piece: string) =>
    requests.find(({ text }) => text.replaceAll('\u00A0', ' ').includes(piece)) ?? expect.fail(`${piece} is not drawn`);
}

const receiptOf = (product_name: string, changes: object = {}) => ({
  order: { ...SAMPLE_ORDER, items: [{ product_name, quantity: 2, total: 12.5 }] },
  bill: { ...SAMPLE_BILL, bill_number: '20261226-0001' },
  business: { ...SAMPLE_BUSINESS, ...changes },
});

it.each([
  ['ru', 'Позиция', 'Щи'],
  ['ar', 'الصنف', 'قهوة'],
  ['th', 'รายการ', 'น้ำ'],
  ['hi', 'आइटम', 'चाय'],
  ['zh', '数量', '咖啡'],
  ['en', 'Qty', 'Caffè'],
])('puts the %s headings over their columns', async (language, heading, name) => {
  const layouts: ((...args: Parameters<typeof renderClassicReceiptViaDocument>) => Sheet)[] = [
    renderClassicReceiptViaDocument,
    renderCompactReceiptViaDocument,
  ];
  if (language !== 'en') layouts.push((records, options) => renderPluginReceipt(records, packTemplate(), options));
  for (const layOut of layouts) {
    for (const width of ['cols-32', 'cols-42']) {
      const drawn = await draw(width, (printer) => layOut(receiptOf(name), { ...printer, language }));
      const [above = [], below = []] = [heading, name].map((text) =>
        stretchesOf(drawn(text)).map(({ left, right }, column) => (column < 2 ? left : right)),
      );
      expect(above.map((edge, column) => Math.abs(edge - (below[column] ?? 0)) <= 4)).toEqual([true, true, true]);
    }
  }
});

it.each(['ar', 'fa', 'ur'])('keeps the order of a number beside a label in %s', async (language) => {
  const records = receiptOf('Tea', { phone: '+966 11 234 5678', customer_phone: '+966112345678' });
  const drawn = await draw('cols-42', (printer) => renderCompactReceiptViaDocument(records, { ...printer, language }));
  for (const value of ['20261226-0001', '+966112345678', '+966 11 234 5678']) {
    // The value ends the line, so it stands at the left edge, just as it would on its own.
    const alone = inkAlone(drawn(value), value);
    expect(inkAcross(drawn(value)).slice(0, alone.length), value).toEqual(alone);
  }
});

it('keeps an Arabic date in one piece after an English label', async () => {
  const records = receiptOf('Tea', { country: 'EG', currency: 'EGP' });
  const drawn = await draw('cols-42', (printer) => renderCompactReceiptViaDocument(records, printer));
  const request = drawn('Date: ');
  expect(request.text).toMatch(/[صم]/);
  const label = inkAlone(request, 'Date:');
  expect(inkAcross(request).slice(0, label.length)).toEqual(label);
  // The day belongs at the right end of the date, so no digit of it follows the label.
  const [line, withoutDay] = [request.text, request.text.replace(/\d+/, '')].map((text) =>
    inkAcross({ ...request, text }).slice(0, label.length + 100),
  );
  expect(line).toEqual(withoutDay);
});

function drawMenu(price: string, names: string[], details: string[] = []) {
  const text = (value: string) => ({ text: value, direction: 'ltr' as const });
  const products = names.map((name) => ({ name: text(name), price, details: details.map(text) }));
  const menu = { businessName: text('Cup'), printedAt: '', sections: [{ name: null, products }], itemCount: 3 };
  return draw('cols-32', (printer) => renderMenuViaDocument(menu, printer));
}

it('leads to every price of a menu with dots, and ends it at the right edge', async () => {
  const drawn = await drawMenu('₹450.00', ['चाय', 'मसाला चाय अदरक और इलायची के साथ बड़ी', 'قهوة']);
  const [first, ...others] = ['चाय', 'मसाला', 'قهوة'].map((word) => inkAcross(drawn(word)).slice(-90));
  expect(first?.slice(-4).some(Boolean)).toBe(true);
  expect(others).toEqual([first, first]);
  // Without dots, half of the paper between a short name and its price would be white.
  expect(
    inkAcross(drawn('चाय'))
      .map((dots) => (dots ? 'x' : ' '))
      .join(''),
  ).not.toMatch(/ {20}/);
});

it('keeps the order of an amount and of its sign in the Arabic text of a menu', async () => {
  const drawn = await drawMenu('\u200F١١٨٫٤٥\u00A0E£', ['Tea'], ['حليب ١٠ E£', 'سكر (1\u00A0212,50)']);
  const price = drawn('Tea').layout?.columns[1]?.text ?? '';
  for (const [request, value] of [
    [{ ...drawn('Tea'), layout: undefined, text: price }, 'E£'],
    [drawn('حليب'), 'E£'],
    [drawn('سكر'), '(1\u00A0212,50)'],
  ] as const) {
    const alone = inkAlone(request, value);
    expect(inkAcross(request).slice(0, alone.length), request.text).toEqual(alone);
  }
});
