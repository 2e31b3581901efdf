import { expect, it } from 'vitest';
import { loadCanvasPainter } from '../../src/platform/raster/canvas-painter.ts';
import { buildEscPos } from '../../src/print/escpos/encoder.ts';
import { resolvePrinterContext } from '../../src/print/escpos/profiles.ts';
import { renderClassicReceiptViaDocument } from '../../src/print/layouts/receipt.ts';
import { dateText, timeText } from '../../src/print/layouts/time-text.ts';
import { renderUnsupportedRasterLines } from '../../src/print/raster/line-groups.ts';
import { requestForRasterLine } from '../../src/print/raster/line-requests.ts';
import type { RasterRenderRequest, RasterStyle } from '../../src/print/raster/messages.ts';
import type { PrintWarning } from '../../src/print/text/warnings.ts';
import { SAMPLE_RECEIPT } from '../support/print-samples.ts';
import { printOnPaper } from '../support/thermal-paper.ts';

const paint = await loadCanvasPainter();
const REQUEST: RasterRenderRequest = {
  version: 1,
  requestId: 'r',
  text: '',
  widthDots: 384,
  maxBandHeight: 200,
  direction: 'ltr',
  style: 'normal',
  financial: false,
  maxLines: 256,
};

function dotsOf(text: string, changes: Partial<RasterRenderRequest> = {}): number[] {
  const result = paint({ ...REQUEST, text, ...changes });
  if (!result.ok) throw new Error(result.detail);
  return result.unit.bands.flatMap(({ pixels }) => [...pixels]);
}

const rightEdge = (dots: number[], width = 384) =>
  dots.reduce((edge, dot, at) => (dot ? Math.max(edge, at % width) : edge), -1);

// Missing glyphs all paint as the same box, so two different letters must give different dots.
it.each(['ởữ', 'ңҷ', 'λψ', 'ژے', 'שם', 'कह', 'কহ', 'กฮ', 'աֆ', 'აჰ', '饮飲', 'あカ', '한글', '₸₾', '₹₴', '֏₼', '৳฿'])(
  'has glyphs for %s',
  (pair) => {
    for (const style of ['normal', 'bold'] as const) {
      const [first = [], second = []] = [...pair].map((letter) => dotsOf(letter, { style }));
      const missing = dotsOf('\u{10FFFD}', { style }).join('');
      expect([first.includes(1), second.includes(1)]).toEqual([true, true]);
      expect(new Set([first.join(''), second.join(''), missing]).size).toBe(3);
    }
  },
);

it.each(['έε', 'śs', 'řr'])('keeps the accent of %s on its letter', ([accented = '', plain = '']) => {
  expect(rightEdge(dotsOf(`Ж${accented}`)) - rightEdge(dotsOf(`Ж${plain}`))).toBeLessThan(5);
});

it('keeps the hook of a J at the left edge', () => {
  const inkWidth = (align: 'left' | 'center') => {
    const columns = dotsOf('Jż', { align }).flatMap((dot, at) => (dot ? at % 384 : []));
    return Math.max(...columns) - Math.min(...columns);
  };
  expect(inkWidth('left')).toBeGreaterThanOrEqual(inkWidth('center') - 1);
});

it("draws Chinese characters in the forms of the shop's language", () => {
  const forms = ['zh-CN', 'zh-TW', 'ja-JP'].map((language) => dotsOf('直，骨', { language }).join(''));
  expect(new Set(forms).size).toBe(3);
});

it('joins Arabic letters, and starts them at the left edge', () => {
  const joined = rightEdge(dotsOf('سسسس', { direction: 'rtl' }));
  expect(joined).toBeLessThan(rightEdge(dotsOf([...'سسسس'].join('\u200C'), { direction: 'rtl' })));
  expect(joined).toBeLessThan(192);
});

it('does not reorder an amount that stands beside right-to-left text', () => {
  const columns = [{ text: '', align: 'left' } as const, { text: '-1 212,50', align: 'right' } as const];
  const layout = { kind: 'financial-summary', columns } as const;
  expect(dotsOf('', { layout, direction: 'rtl' })).toEqual(dotsOf('', { layout }));
});

const CAIRO = { locale: 'ar-EG', timezone: 'UTC' };
const DATE = dateText('2026-12-26 17:05:06', CAIRO);
const TIME = timeText('2026-12-26 17:05:06', CAIRO);

it.each([
  [`${DATE} ${TIME}`, ['2026/12/26', 'م\u200E 5:05:06']],
  [`التاريخ: ${DATE}`, [':التاريخ', '2026/12/26']],
  [`Date: ${DATE}`, ['Date:', '2026/12/26']],
  [`Date: ${DATE} ${TIME}`, ['Date:', '2026/12/26', 'م\u200E 5:05:06']],
  ['تاریخ: 1405/10/5 20:35:06', [':تاریخ', '1405/10/5', '20:35:06']],
  ['Delivery address: شارع', ['Delivery', 'address: شارع']],
  ['Address: التحرير 12 شقة 45', ['Address: التحرير', '45 شقة\u200E 12']],
])('keeps the order of %j where it wraps', (text, fromLeftToRight) => {
  const raster = { enabled: true, widthDots: 384, maxBandHeight: 200, modes: ['mixed' as const] };
  const controlLine = `{DOUBLE_HEIGHT}{DOUBLE_WIDTH}${text}`;
  const request = requestForRasterLine({ lineIndex: 0, controlLine, financial: false }, raster, 'test');
  const expected = dotsOf(fromLeftToRight.join('\n'), { styles: ['double-height', 'double-width'] });
  expect(dotsOf(request?.text ?? '', { ...request }).join('') === expected.join('')).toBe(true);
});

// Between two empty lines nothing can be cut off, so there the text has all of its dots.
it.each(['Й É', 'น้ำ ที่ปั๊ ฎูฐุ', 'र्कैं ट्टू', 'Ẩ Ễ Ặ gjy', 'أإيٍ جِ', '1x ปั๊ Ễ جِ 饮'])(
  'keeps every mark above and below %s',
  (text) => {
    const sizes: RasterStyle[][] = [['normal'], ['bold'], ['font-b'], ['bold', 'double-height', 'double-width']];
    for (const styles of sizes) {
      const inkOf = (lines: string) => dotsOf(lines, { styles, widthDots: 576 }).filter(Boolean).length;
      expect(inkOf(text), styles.join()).toBe(inkOf(`\n${text}\n`));
    }
  },
);

it.each([
  ['PAGATO: Contanti (Totale:', '118,45 €)'],
  ['भुगतान हो चुका: नकद (कुल:', '₹2,250.00)'],
  ['ОПЛАЧЕНО: Картой (Итого:', '6 062,50 ₸)'],
])('moves the whole amount after %j to the next line', (label, amount) => {
  const inBold = (text: string) => dotsOf(text, { style: 'bold' }).join('');
  expect(inBold(`${label} ${amount}`) === inBold(`${label}\n${amount}`)).toBe(true);
});

it('says so when a bundled font is no font', () => {
  const bundledFont = { family: 'Broken', dataUrl: 'data:font/woff2;base64,AAAA' };
  expect(paint({ ...REQUEST, bundledFont })).toMatchObject({ ok: false, code: 'font-unavailable' });
});

it('prints a receipt in other scripts with its amounts at the right edge', async () => {
  const printer = resolvePrinterContext({});
  const items = ['Чай', 'قهوة', 'ชาเย็น'].map((product_name) => ({ product_name, quantity: 1, total: 12.5 }));
  const { lines, rasterGroups } = renderClassicReceiptViaDocument(
    { ...SAMPLE_RECEIPT, order: { ...SAMPLE_RECEIPT.order, items } },
    printer,
  );
  const renderer = { render: async (request: RasterRenderRequest) => paint(request) };
  const { units, failures } = await renderUnsupportedRasterLines(
    renderer,
    lines,
    printer.capabilities,
    'receipt',
    rasterGroups,
  );
  const warnings: PrintWarning[] = [];
  const { images } = printOnPaper(
    buildEscPos(lines, false, { ...printer, rasterUnits: units, rasterFailures: failures }, warnings),
  );
  expect([failures, warnings]).toEqual([[], []]);
  // The heading and the three items.
  expect(images.map((rows) => rightEdge(rows.flat(), 504) >= 500)).toEqual([true, true, true, true]);
});
