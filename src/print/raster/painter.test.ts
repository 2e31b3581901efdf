import { runInNewContext } from 'node:vm';
import { expect, it } from 'vitest';
import type { RasterColumn, RasterRenderRequest } from './messages.ts';
import { type PaintingCanvas, paintRasterRequest } from './painter.ts';

/** Paints on a canvas whose every character is 10 dots wide, and lists what was drawn as "text@anchor,top". */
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
  [{ text: 'x\r\ny', align: 'center' }, ['x@288,3', 'y@288,35']],
  [{ text: `${a(27)}e\u0301`, style: 'double-width' }, [`${a(27)}@0,3`, 'e\u0301@0,35']],
  [row([a(43), '1']), [`${a(42)}@0,3`, '1@576,3', 'a@0,35']],
  [row(['Tea', '2', '1']), ['Tea@0,3', '2@399,3', '1@576,3']],
  [row([a(40), a(20)], [0.7, 0.3]), [`${a(36)}@0,3`, `${a(20)}@576,3`, 'aaaa@0,35']],
  [row([a(20), '22', a(50)]), [`${a(20)}@0,3`, '22@64,35', `${a(50)}@576,35`]],
])('places text and columns (%#)', (request, drawn) => expect(paint(request).drawn).toEqual(drawn));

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
  [row([a(200), '1']), 'Financial raster unit exceeds renderer line limit'],
  [{ text: '\n\n\n\n' }, 'Raster unit exceeds renderer line limit'],
])('answers a failure instead of throwing (%#)', (request, detail) => {
  expect(paint(request).result).toEqual({ version: 1, requestId: 'r', ok: false, code: 'render-failed', detail });
});

it('works from its source text alone, as the hidden page carries it', () => {
  expect(paint(row(['Tea', '1']), runInNewContext(`(${paintRasterRequest})`)).drawn).toEqual(['Tea@0,3', '1@576,3']);
});
