import { expect, it } from 'vitest';
import { resolvePrinterContext } from '../escpos/profiles.ts';
import {
  applyTextSizeToRasterInput,
  type RasterGroup,
  type RasterRenderer,
  renderUnsupportedRasterLines,
} from './line-groups.ts';
import { isRasterRenderRequest, type RasterRenderRequest } from './messages.ts';

const { capabilities } = resolvePrinterContext({});

/** Its renderer fails on "сбой" and returns no bands for "пусто". */
async function render(lines: readonly string[], groups?: readonly RasterGroup[]) {
  const requests: RasterRenderRequest[] = [];
  const renderer: RasterRenderer = {
    async render(request) {
      requests.push(request);
      if (request.text === 'сбой') throw new Error('Raster rendering timed out');
      const bands = request.text === 'пусто' ? [] : [{ widthDots: 1, heightDots: 1, pixels: Uint8Array.of(1) }];
      return {
        version: 1,
        requestId: request.requestId,
        ok: true,
        unit: { unitId: '', financial: false, complete: true, bands },
      };
    },
  };
  const { units, failures } = await renderUnsupportedRasterLines(renderer, lines, capabilities, 'kot', groups);
  expect(requests.every(isRasterRenderRequest)).toBe(true);
  const placed = units.map(({ lineIndex, lineCount, unit }) => [unit.unitId, lineIndex, lineCount, unit.bands.length]);
  return { requests, placed, failures };
}

const group = (groupId: string, lineIndex: number, lineCount: number, more?: Partial<RasterGroup>) => ({
  groupId,
  lineIndex,
  lineCount,
  ...more,
});

it('draws a kitchen item with its add-ons, and leaves printable lines as text', async () => {
  const lines = [
    '{CENTER}{BOLD}سلام{/BOLD}{/CENTER}',
    'Müsli',
    '{DOUBLE_HEIGHT}{BOLD}1x Tea',
    '  + Мёд',
    '{FEED}',
    '========',
  ];
  const { placed, requests } = await render(lines);
  expect(placed).toEqual([
    ['line-0', 0, 1, 1],
    ['kot-item-2', 2, 3, 2],
  ]);
  expect(requests).toMatchObject([
    { text: 'سلام', direction: 'rtl', align: 'center', style: 'bold' },
    { text: '1x Tea', direction: 'ltr', style: 'double-height', styles: ['bold', 'double-height'] },
    { text: '  + Мёд', align: 'left', style: 'normal' },
  ]);
});

it('draws source rows in the style of their control lines, also when enlarged', async () => {
  const lines = ['{BOLD}Чай {FONT_B}{/BOLD}', 'more', 'B'];
  const rows = {
    sourceLines: ['Чай {FONT_B}', 'B'],
    sourceControlLines: [lines[0] ?? '', 'B'],
    financialSourceLines: [true, false],
  };
  expect((await render(lines, [group('g', 0, 3, rows)])).requests).toMatchObject([
    { styles: ['bold'], financial: true },
    { financial: false },
  ]);
  const large = applyTextSizeToRasterInput(lines, [group('g', 0, 3, rows)], 'large');
  expect((await render(large.lines, large.groups)).requests.map(({ style }) => style)).toEqual([
    'double-height',
    'double-height',
  ]);
});

it('never gives two documents the same request id', async () => {
  const jobs = await Promise.all([render(['Чай']), render(['Чай'])]);
  expect(new Set(jobs.map(({ requests }) => requests[0]?.requestId)).size).toBe(2);
});

it.each<[string[], unknown[]]>([
  [['{RAW_BYTES:AA==}', 'Кафе'], [['head', 1, 1, 1]]],
  [
    ['Кафе', '{DOUBLE_HEIGHT}--------{/DOUBLE_HEIGHT}', '7'],
    [
      ['head-0', 0, 1, 1],
      ['head-2', 2, 1, 1],
    ],
  ],
])('leaves the logo and the rules to the printer in a group that is drawn (%#)', async (lines, placed) => {
  expect((await render(lines, [group('head', 0, lines.length)])).placed).toEqual(placed);
});

it.each<[string[], RasterGroup[], number[], string]>([
  [
    ['Чай', 'x', 'сбой'],
    [group('g', 0, 1), group('g', 2, 1, { financial: true })],
    [0, 2],
    'Raster rendering timed out',
  ],
  [['пусто'], [group('g', 0, 1, { financial: true })], [0], 'Raster renderer returned an incomplete semantic unit'],
  [['a'], [group('g', 0, 2, { financial: true })], [0], 'Raster semantic group range is outside the print document'],
  [
    ['a', 'b'],
    [group('g', 0, 2, { financial: true }), group('h', 1, 1, { financial: true })],
    [0, 1],
    'Raster semantic groups overlap in the print document',
  ],
  [
    ['a', 'b'],
    [group('g', 0, 2, { financial: true, sourceLines: ['Чай'], sourceControlLines: ['b'] })],
    [0],
    'Raster semantic source rows do not map to physical print lines',
  ],
])('fails a group as a whole (%#)', async (lines, groups, starts, detail) => {
  const { placed, failures } = await render(lines, groups);
  expect(placed).toEqual([]);
  expect(failures).toMatchObject(starts.map((lineIndex) => ({ lineIndex, detail, financial: true })));
});
