import { runInNewContext } from 'node:vm';
import { expect, it } from 'vitest';
import type { RasterColumn, RasterRenderRequest } from './messages.ts';
import { type PaintingCanvas, paintRasterRequest } from './painter.ts';

/** Paints on a canvas whose every character is 10 dots wide, and lists what was drawn as "text@anchor,baseline". */
function paint(changes: Partial<RasterRenderRequest>, painter = paintRasterRequest) {
  const drawn: string[] = [];
  const canvas: PaintingCanvas = {
    width: 0,
    height: 0,
    getContext: () => ({
      font: '',
      textBaseline: '',
      direction: '',
      textAlign: '',
      fillStyle: '',
      measureText: (text) => ({ width: text.length * 10 }),
      fillText: (text, x, y) => text && drawn.push(`${text}@${x},${y}`),
      fillRect() {},
      scale() {},
      getImageData: (_x, _y, width, height) => ({ data: new Uint8Array(width * height * 4).fill(128).fill(127, 0, 4) }),
    }),
  };
  const request = {
    version: 1,
    requestId: 'r',
    text: '',
    widthDots: 576,
    maxBandHeight: 200,
    direction: 'ltr',
    style: 'normal',
    financial: false,
    maxLines: 4,
  } as const;
  return { drawn, result: painter({ ...request, ...changes }, () => canvas) };
}

function row(texts: string[], ratios: number[] = []): Partial<RasterRenderRequest> {
  const columns = texts.map(
    (text, i): RasterColumn => ({ text, align: i === texts.length - 1 ? 'right' : 'left', widthRatio: ratios[i] }),
  );
  return { financial: true, layout: { kind: 'financial-item', columns } };
}

const a = (length: number) => 'a'.repeat(length);

it.each<[Partial<RasterRenderRequest>, string[]]>([
  [{ text: 'x\r\ny', align: 'center' }, ['x@288,24', 'y@288,56']],
  [{ text: `${a(27)}e\u0301`, style: 'double-width' }, [`${a(27)}@0,24`, 'e\u0301@0,56']],
  [row([`${a(42)} a`, '1']), [`${a(42)}@0,24`, '1@576,24', 'a@0,56']],
  [row([`  + ${a(30)} ${a(30)}`, '1']), [`  + ${a(30)}@0,24`, '1@576,24', `  ${a(30)}@0,56`]],
  [row([a(43), '1']), [`${a(43)}@0,24`, '1@576,56']],
  [row(['Tea', '2', '1']), ['Tea@0,24', '2@399,24', '1@576,24']],
  [row([`${a(36)} aaaa`, a(20)], [0.7, 0.3]), [`${a(36)}@0,24`, `${a(20)}@576,24`, 'aaaa@0,56']],
  [row([a(20), '22', a(50)]), [`${a(20)}@0,24`, '22@20,56', `${a(50)}@576,56`]],
])('places text and columns (%#)', (request, drawn) => expect(paint(request).drawn).toEqual(drawn));

it.each([
  ['Tè ai frutti di bosco', 'Tè ai|frutti di|bosco'],
  ['  + Schlagobers', '  +|  Schlagob|  ers'],
  ['Tot: 118,45 €', 'Tot:|118,45 €'],
  ['Tot: 1 212,50 ₸', 'Tot:|1 212,50 ₸'],
  ['Tot: 12\u00A0сом.', 'Tot:|12\u00A0сом.'],
  ['Tea....-₹450.00', 'Tea....|-₹450.00'],
  ['مجموع:١٬١١٨٫٤٥', 'مجموع:|١٬١١٨٫٤٥'],
  ['INV-20261226-0001', 'INV-|20261226-|0001'],
  ['1x น้ำส้มมะนาว', '1x น้ำส้ม|มะนาว'],
  ['注: 珍珠奶茶大杯少冰', '注: 珍珠奶茶大杯少|冰'],
  ['ホイップ多め抹茶（大）', 'ホイップ多め|抹茶（大）'],
  ['123456789012', '1234567890|12'],
  ['5/10\u00A020:35:06', '5/10|20:35:06'],
  ['\u2066Delivery address: \u200Fشارع 12\u2069', '\u2066Delivery|\u2066address:|\u200Fشارع 12\u2069'],
])('wraps %j between words, and within a number only when nothing else fits', (text, lines) => {
  const { drawn } = paint({ text, widthDots: 100 });
  expect(drawn.map((line) => line.replace(/@.*/, '')).join('|')).toBe(lines);
});

it.each([
  ['Tea', ['Tea@0,24', `${'.'.repeat(12)}@156,24`, '4.50@200,24']],
  ['Green tea with mint', ['Green tea with@0,24', '.@156,24', '4.50@200,24', '  mint@0,56']],
  [a(18), [`${a(18)}@0,24`, `${'.'.repeat(15)}@156,56`, '4.50@200,56']],
])('leads from %s to its price with dots', (name, drawn) => {
  const { layout } = row([name, '4.50']);
  expect(paint({ widthDots: 200, layout: layout && { ...layout, dotLeader: true } }).drawn).toEqual(drawn);
});

it('wraps a heading as plain text when one of its columns is wider than the paper', () => {
  const texts = ['Item', 'Qty Rate Tax', 'Sum'];
  const { drawn } = paint({ ...row(texts), text: texts.join(' '), financial: false, widthDots: 100 });
  expect(drawn).toEqual(['Item Qty@0,24', 'Rate Tax@0,56', 'Sum@0,88']);
});

it('cuts the painting into bands, black below the threshold', () => {
  const { result } = paint({ text: '1\n2\n3\n4', styles: ['bold', 'double-height'] });
  const bands = result.ok ? result.unit.bands : [];
  expect(bands.map(({ heightDots, pixels }) => [heightDots, pixels.lastIndexOf(1)])).toEqual([
    [200, 0],
    [56, -1],
  ]);
});

it.each([
  [row(['x', a(58)]), 'Financial raster column exceeds printable width'],
  [row([a(300), '1']), 'Financial raster unit exceeds renderer line limit'],
  [{ text: '\n\n\n\n' }, 'Raster unit exceeds renderer line limit'],
])('answers a failure instead of throwing (%#)', (request, detail) => {
  expect(paint(request).result).toEqual({ version: 1, requestId: 'r', ok: false, code: 'render-failed', detail });
});

it('works from its source text alone, as the hidden page carries it', () => {
  expect(paint(row(['Tea', '1']), runInNewContext(`(${paintRasterRequest})`)).drawn).toEqual(['Tea@0,24', '1@576,24']);
});
