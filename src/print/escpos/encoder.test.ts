import { describe, expect, it } from 'vitest';
import { printOnPaper } from '../../../tests/support/thermal-paper.ts';
import type { PrintWarning } from '../text/warnings.ts';
import { GENERIC_THERMAL_CAPABILITIES as ASCII, LATIN_THERMAL_CAPABILITIES as LATIN } from './capabilities.ts';
import { appendCashDrawerPulse, buildEscPos, type EscPosBuildOptions } from './encoder.ts';
import { escPosToText } from './preview.ts';
import { resolvePrinterContext } from './profiles.ts';

const RESET = '1b4500 1b2100 1b6100';
const PLAIN = '1b6100 1b2100';
const hex = (text: string) => text.replaceAll(' ', '');

function encode(lines: string[], options: EscPosBuildOptions, useUnicode = false) {
  const warnings: PrintWarning[] = [];
  const data = buildEscPos(lines, useUnicode, options, warnings);
  return { data, warnings, paper: printOnPaper(data) };
}

describe('bytes', () => {
  it.each<[string[], EscPosBuildOptions, string]>([
    [['{INIT}', ''], { capabilities: LATIN }, `1b40 ${RESET} 1b7400 ${PLAIN} 0a`],
    [['{INIT}', ' {FEED} ', '{CUT}'], {}, `1b40 ${RESET} 1b6405 1b6405 1d5600`],
    [['{CUT}'], { cutMode: 'partial' }, '1b6405 1d564200'],
    [['{FEED}x\u001B'], {}, `${PLAIN} 78 0a`],
    [['{STORE_NAME}{CENTER}{BOLD}A{/BOLD}{/CENTER}'], {}, '1b6101 1b2108 1b4501 41 0a'],
    [['{FONT_B}{CENTER}{DOUBLE_HEIGHT}{DOUBLE_WIDTH}A{/CENTER}'], {}, '1b6100 1b2131 41 0a'],
    [['ø', 'ü'], { capabilities: LATIN }, `${PLAIN} 1b7402 9b 0a ${PLAIN} 1b7400 81 0a`],
    [['€1', 'Š€'], { capabilities: LATIN }, `${PLAIN} 1b7413 d531 0a ${PLAIN} 1b7410 8a80 0a`],
    [['{RAW_BYTES:HVYA}'], {}, `${RESET} 1d5600 ${RESET}`],
  ])('encodes %j', (lines, options, expected) => {
    expect(buildEscPos(lines, false, options).toString('hex')).toBe(hex(expected));
  });

  it('appends the drawer pulse', () => {
    expect(appendCashDrawerPulse(Uint8Array.of(1)).toString('hex')).toBe('011b700019fa');
  });
});

describe('text', () => {
  it.each<[string, EscPosBuildOptions, string]>([
    ['Grüße E£ 5 ₹1', { capabilities: ASCII }, 'Gruesse EGP 5 Rs1'],
    ['Grüße ₹1', { capabilities: LATIN }, 'Grüße Rs1'],
    ['سلام 12', { capabilities: ASCII, arabicShaping: true }, 'سلام 12'],
    ['{ÇUT}', { capabilities: ASCII }, '{CUT}'],
    ['{RAW_BYTES:HVYA} x', {}, '{RAW_BYTES:HVYA} x'],
  ])('prints %j', (line, options, text) => {
    expect(encode(['{INIT}', line], options).paper).toMatchObject({ text: [text], cuts: 0 });
  });

  it('prints accents on an Xprinter, which starts in Chinese', () => {
    const data = buildEscPos(['{INIT}', 'Crème brûlée'], false, resolvePrinterContext({ name: 'XP-V330M' }));
    expect(printOnPaper(data, { startsInChinese: true }).text).toEqual(['Crème brûlée']);
    expect(escPosToText(data)).toBe('Crème brûlée');
  });

  it('keeps currency signs in the legacy Unicode mode, which capabilities switch off', () => {
    expect(encode(['₹1'], {}, true).paper.text).toEqual(['₹1']);
    expect(encode(['₹1'], { capabilities: ASCII }, true).paper.text).toEqual(['Rs1']);
  });

  it.each<[string, number, string[], EscPosBuildOptions?]>([
    ['Faktura raqami: INV-20261226-0001', 32, ['Faktura raqami:', 'INV-20261226-0001']],
    ['رقم الفاتورة: INV-20261226-0001', 30, ['رقم الفاتورة:', 'INV-20261226-0001'], { arabicShaping: true }],
    ['2x  Grüner Tee (Klein)', 12, ['2x  Grüner', 'Tee (Klein)'], { capabilities: LATIN }],
    ['  Note: no nuts, no milk', 12, ['  Note: no', '  nuts, no', '  milk']],
    ['Tel. +44 20 7946 0018', 18, ['Tel.', '+44 20 7946 0018']],
    ['-- Hot drinks --', 13, ['-- Hot', 'drinks --']],
    ['To abcdefghijkl', 10, ['To', 'abcdefghij', 'kl']],
    ['Tea   ', 5, ['Tea  ']],
  ])('wraps %j to %i columns', (line, columns, rows, options) => {
    expect(encode(['{INIT}', line], { columns, ...options }).paper.text).toEqual(rows);
  });

  it('keeps the style of a line on each of its rows, but gives up double width before it wraps', () => {
    const line = (cells: number) => `{CENTER}{BOLD}{DOUBLE_HEIGHT}{DOUBLE_WIDTH}${'x'.repeat(cells)}{/CENTER}`;
    const { paper } = encode([21, 30, 50].map(line), { columns: 42 });
    const style = { centred: true, bold: true, doubleHeight: true };
    expect(paper.lines).toEqual([
      { ...style, text: 'x'.repeat(21), doubleWidth: true },
      ...[30, 42, 8].map((cells) => ({ ...style, text: 'x'.repeat(cells), doubleWidth: false })),
    ]);
  });

  it('leaves out what it cannot print, and says why', () => {
    const { paper, warnings } = encode(['{STORE_NAME}سلام', ' αβ ', 'Š©', 'ok'], { capabilities: LATIN });
    expect(paper.text).toEqual(['ok']);
    expect(warnings.map(({ field, kind }) => `${field}/${kind}`)).toEqual([
      'store name/line',
      'receipt line/line',
      'receipt line/line',
    ]);
    expect(warnings[0]?.message).toMatch(/^Store name was not printed because it contains Persian\/Arabic script/);
    expect(warnings[1]?.message).toBe('Receipt line was not printed because it contains unsupported characters: αβ');
  });

  it.each<[string, EscPosBuildOptions]>([
    ['{FINANCIAL}Чай 1.00', {}],
    ['Чай 1.00', { financialLineRanges: [{ lineIndex: 0, lineCount: 1 }] }],
    ['{FINANCIAL}Müsli 1.00', { columns: 10 }],
  ])('refuses the job when the money line %j cannot print whole', (line, options) => {
    const { data, warnings } = encode([line, 'é', 'ok'], options);
    expect(data).toHaveLength(0);
    expect(warnings.map(({ kind }) => kind)).toEqual(['financial', 'line']);
  });
});

describe('raster units', () => {
  const capabilities = {
    ...ASCII,
    raster: { enabled: true, widthDots: 8, maxBandHeight: 200, modes: ['mixed' as const] },
  };
  const at = (lineIndex: number, lineCount = 1, financial = false, widthDots = 8) => {
    const bands = [{ widthDots, heightDots: 1, pixels: new Uint8Array(widthDots).fill(1) }];
    return { lineIndex, lineCount, unit: { unitId: 'u', financial, complete: true, bands } };
  };
  const lines = ['a', 'b', '{RAW_BYTES:HVYA}'];

  it('stand in for their lines', () => {
    const { data } = encode(lines, { capabilities, rasterUnits: [at(1, 2)] });
    expect(data.toString('hex')).toBe(hex(`${PLAIN} 61 0a ${RESET} 1d763000 0100 0100 ff ${RESET}`));
  });

  it.each<[EscPosBuildOptions, string[], string]>([
    [{ rasterUnits: [at(2, 2)] }, ['a', 'b'], 'Raster unit line range is outside the print document'],
    [{ rasterUnits: [at(0), at(0)] }, ['a', 'b'], 'Multiple raster units share one line index'],
    [{ rasterUnits: [at(0, 2), at(1)] }, [], 'Multiple raster units share one line index'],
    [{ rasterUnits: [at(0, 1, false, 16)] }, ['b'], 'Raster width 16 does not match profile width 8'],
    [{ rasterUnits: [at(0)], capabilities: ASCII }, ['b'], 'Raster output is not enabled for this printer profile'],
  ])('that cannot be placed give a warning, or refuse the job when they carry money (%#)', (options, text, message) => {
    const { paper, warnings } = encode(lines, { capabilities, ...options });
    expect([paper.text, warnings[0]?.message]).toEqual([text, message]);
    const rasterUnits = options.rasterUnits?.map((placed) => ({
      ...placed,
      unit: { ...placed.unit, financial: true },
    }));
    expect(encode(lines, { capabilities, ...options, rasterUnits }).data).toHaveLength(0);
  });

  it('leaves out the lines of a failed group, and everything when it carries money', () => {
    const failure = {
      lineIndex: 0,
      lineCount: 1,
      text: '',
      financial: false,
      code: 'render-failed',
      detail: '',
    } as const;
    expect(encode(lines, { rasterFailures: [failure] }).paper.text).toEqual(['b']);
    expect(encode(lines, { rasterFailures: [{ ...failure, financial: true }] }).data).toHaveLength(0);
  });

  it('throws where there is no list to warn in', () => {
    expect(() => buildEscPos(lines, false, { rasterUnits: [at(0)] })).toThrow('Raster output is not enabled');
  });
});

it.each([
  ['1b40 1b7402 436166 1b4501 82 0d0a 1b6405 1d564200', 'Café'],
  ['61 0a 1b6402 1d763000 0200 0100 0a41 62 0a', 'a\n\n\nb'],
  ['1b7410 8a99e981 1b7413 d5 1b40 e282ac 1b', 'Š™é\uFFFD€€'],
])('previews %s as text', (bytes, text) => expect(escPosToText(Buffer.from(hex(bytes), 'hex'))).toBe(text));
