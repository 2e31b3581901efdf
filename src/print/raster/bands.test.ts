import { describe, expect, it } from 'vitest';
import { storedLogo } from '../../../tests/support/print-samples.ts';
import {
  buildRasterDiagnosticBands,
  encodeGsV0Band,
  encodeMixedPrintParts,
  encodeRasterFeedAndCut,
  encodeWholeReceiptRaster,
  rasterWebUsbPathEnabled,
} from './bands.ts';
import { getLogoRasterBands, parseReceiptLogoData } from './logo.ts';
import { isRasterRenderRequest, isRasterRenderResult } from './messages.ts';
import { ditherGrayscalePixels } from './pixels.ts';

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');
const band = { widthDots: 9, heightDots: 1, pixels: Uint8Array.of(7, 0, 0, 0, 0, 0, 0, 0, 1) };
const unit = { unitId: 'u', financial: false, complete: true, bands: [band] };
const printer = { raster: { enabled: true, widthDots: 9, maxBandHeight: 200, modes: ['mixed' as const] } };

describe('bands', () => {
  it('are encoded between native bytes, before the feed and cut', () => {
    const parts = [{ kind: 'native', bytes: Uint8Array.of(0x41) } as const, { kind: 'raster', unit } as const];
    expect(hex(encodeMixedPrintParts(parts, printer, 'partial'))).toBe('411d7630000200010080801b64051d564200');
  });

  it.each<[() => unknown, string]>([
    [() => encodeGsV0Band({ ...band, heightDots: 201 }), 'Raster band exceeds maximum height of 200'],
    [() => encodeGsV0Band({ ...band, heightDots: 2 }), 'Raster pixels must contain one value per pixel'],
    [() => encodeGsV0Band({ ...band, widthDots: 0.5 }), 'Raster width must be a positive integer'],
    [() => encodeWholeReceiptRaster(unit, printer, 'full'), 'Raster whole-receipt output is not enabled'],
    [
      () => encodeMixedPrintParts([{ kind: 'raster', unit: { ...unit, bands: [] } }], printer, 'full'),
      'Raster unit u is incomplete',
    ],
    [() => encodeRasterFeedAndCut('full', 256), 'Invalid raster feed count'],
    [() => buildRasterDiagnosticBands(8193), 'Invalid diagnostic raster width'],
  ])('are refused when unsound (%#)', (encode, message) => expect(encode).toThrow(message));

  it('reach a browser printer only with a renderer and a sound profile', () => {
    expect(rasterWebUsbPathEnabled(printer, true, 'id')).toBe(true);
    expect(rasterWebUsbPathEnabled(printer, false, 'id')).toBe(false);
    expect(rasterWebUsbPathEnabled({ raster: { ...printer.raster, maxBandHeight: 201 } }, true, 'id')).toBe(false);
  });

  it('of the test pattern never span two of its sections', () => {
    const bands = buildRasterDiagnosticBands(24, 30);
    expect(bands.map(({ heightDots }) => heightDots)).toEqual([30, 18, 30, 18, 24]);
    expect(bands.map((each) => hex(encodeGsV0Band(each)).slice(16, 22))).toEqual([
      '00ff00',
      '00ff00',
      'ff00ff',
      '00ff00',
      'ffffff',
    ]);
  });
});

it('guards requests and results that come from another process', () => {
  const request = {
    version: 1,
    requestId: 'r',
    text: '',
    widthDots: 576,
    maxBandHeight: 200,
    direction: 'ltr',
    style: 'normal',
    financial: false,
    maxLines: 256,
  };
  const layout = (...ratios: number[]) => ({
    kind: 'financial-item',
    columns: ratios.map((widthRatio) => ({ text: '', align: 'left', widthRatio })),
  });
  const bundledFont = { family: 'My Font', dataUrl: 'data:font/woff2;base64,AA==' };
  const faults = [
    { requestId: 'x'.repeat(129) },
    { layout: layout(0.5) },
    { layout: layout(0.5, 0.6) },
    { styles: [] },
    { maxLines: 257 },
    { bundledFont: { ...bundledFont, family: 'a"' } },
    { bundledFont: { ...bundledFont, dataUrl: 'data:font/ttf;base64,AA==' } },
  ];
  expect(isRasterRenderRequest({ ...request, layout: layout(0.5, 0.5), bundledFont })).toBe(true);
  expect(faults.filter((fault) => isRasterRenderRequest({ ...request, ...fault }))).toEqual([]);

  const answers = [
    { ok: true, unit },
    { ok: false, code: 'render-failed', detail: '' },
    { ok: true, unit: { ...unit, bands: [{ ...band, pixels: [...band.pixels] }] } },
    { ok: false, code: 'timeout', detail: '' },
  ];
  expect(answers.map((answer) => isRasterRenderResult({ version: 1, requestId: 'r', ...answer }))).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

describe('the stored logo', () => {
  const logo = (variant: object, key = '384') => ({
    version: 1,
    originalDataUrl: '',
    variants: { [key]: { width: 10, height: 3, dataBase64: 'AAAAAAAA', ...variant } },
  });

  it('must have exactly its form', () => {
    const faulty = [
      ` ${JSON.stringify(logo({}))}`,
      logo({}, '512'),
      logo({ extra: 1 }),
      logo({ height: 4 }),
      logo({ dataBase64: 'AAAA\nAAA' }),
      { ...logo({}), variants: {} },
      { ...logo({}), originalDataUrl: 'x'.repeat(249_990) },
    ];
    expect(parseReceiptLogoData(JSON.stringify(logo({})))).toEqual(logo({}));
    expect(faulty.filter(parseReceiptLogoData)).toEqual([]);
  });

  it('is cut into bands, and gives none where it cannot print', () => {
    const tall = storedLogo(Array.from({ length: 450 }, () => [1]));
    expect(getLogoRasterBands(tall, 432).map(({ heightDots }) => heightDots)).toEqual([200, 200, 50]);
    expect([
      getLogoRasterBands(tall, 0),
      getLogoRasterBands(tall, 640),
      getLogoRasterBands(logo({ dataBase64: 'AAAAAA==' }), 384),
    ]).toEqual([[], [], []]);
  });

  it.each([
    [504, [384, 480, 504, 576], [3, 3, 1, 1]],
    [576, [384, 480, 504, 576], [3, 3, 3, 1]],
  ])('prints in its larger form, of %i dots, where 80 mm paper has room for it', (width, papers, heights) => {
    const wide = { width, height: 1, dataBase64: 'A'.repeat(width / 6) };
    const both = { ...logo({}), variants: { ...logo({}).variants, 576: wide } };
    expect(papers.map((dots) => getLogoRasterBands(both, dots)[0]?.heightDots)).toEqual(heights);
  });

  it('dithers middle grey to a checkerboard', () => {
    expect(ditherGrayscalePixels(new Array(16).fill(128), 4, 4).join('')).toBe('0101101001011010');
  });
});
