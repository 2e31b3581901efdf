/*
 * Covers the path of a text to the paper: splitting into clusters, measuring and wrapping in
 * cells, choosing a direction, enlarging, and neutralising printer commands. The modules are
 * called directly with literal texts, and the expected values fix their edge cases, such as
 * clusters longer than a segmenter piece or widths too small for one character.
 */
import { describe, expect, it } from 'vitest';
import { resolveScopeDirection, withDirectionMarks } from './direction.ts';
import {
  displayCellWidth,
  fitThermalLine,
  padToDisplayCells,
  truncateToDisplayCells,
  truncateToDisplayCellsFromEnd,
  wrapToDisplayCells,
} from './display-cells.ts';
import { fallbackGraphemeSegments, graphemeSegments } from './graphemes.ts';
import { columnsForConfiguredPrinter } from './paper-width.ts';
import { layoutStyledUnit } from './styled-unit.ts';
import { applyTextSizeToLine } from './text-size.ts';
import { safePrinterText } from './tokens.ts';
import { makeFinancialPrintRefusalMessage } from './warnings.ts';

describe('display cells', () => {
  it('keeps the clusters of a long text whole, wherever they stand in it', () => {
    // The lead slides the emoji and flags across the end of the first 256-unit piece. The "e" with
    // 600 marks is longer than a piece, so the size must double to 512 and then 1024 before that
    // cluster comes out whole.
    for (let lead = 240; lead < 260; lead++) {
      const clusters = [...'a'.repeat(lead), '👍🏽', '🇩🇪', '🇫🇷', `e${'\u0301'.repeat(600)}`, 'z'];
      expect(graphemeSegments(clusters.join(''))).toEqual(clusters);
    }
  });

  // Width is counted per cluster, not per code point: a family of three joined emoji takes 2
  // cells, and a keycap of three code points takes 1. The rocket and the cup count as 1 each
  // because they lie outside the full-width ranges.
  it.each([
    ['e\u0301', 1],
    ['\u0301\t\n\u200F', 0],
    ['中한Ａ', 6],
    ['ｶ\u303F\u061C', 3],
    ['🇩🇪🇫🇷', 2],
    ['👍🏽👨‍👩‍👧', 4],
    ['🚀☕1\uFE0F\u20E3', 3],
  ])('measures %j as %i', (text, cells) => expect(displayCellWidth(text)).toBe(cells));

  it('cuts and pads by whole clusters', () => {
    expect(truncateToDisplayCells('中中中', 5)).toBe('中中');
    // A zero-width cluster uses no room, so it still fits in 0 columns; the "e" after it does not.
    expect(truncateToDisplayCells('\u200Be\u0301', 0)).toBe('\u200B');
    expect(truncateToDisplayCellsFromEnd('abcde\u0301', 2)).toBe('de\u0301');
    expect(padToDisplayCells('ab', 7, 'center')).toBe('  ab   ');
    expect(padToDisplayCells('中', 4, 'right')).toBe('  中');
    // Half of one column rounds down to 0 and is raised to 1, so one character survives.
    expect(fitThermalLine('abc', 1, true)).toBe('a');
  });

  // The tail of a broken word stays open for the next one: "ij" and "k" share a line of 4. A
  // no-break space still separates words here, and a width of 0 counts as 1, which puts each wide
  // character on its own line.
  it.each([
    ['  ', 4, ['']],
    ['abcdefghij k', 4, ['abcd', 'efgh', 'ij k']],
    ['a bcdef', 4, ['a', 'bcde', 'f']],
    ['abc\u00A0de', 4, ['abc', 'de']],
    ['中中', 0, ['中', '中']],
  ])('wraps %j at %i', (text, columns, lines) => expect(wrapToDisplayCells(text, columns)).toEqual(lines));

  it('finds clusters without a segmenter', () => {
    const clusters = ['क्षि', 'น้ำ', '🇩🇪', '🇫🇷', '👍🏽', '👨‍👩‍👧', 'a', 'e\u0301'];
    expect(fallbackGraphemeSegments(clusters.join(''))).toEqual(clusters);
  });

  it('takes columns from the configured width, else from the paper size', () => {
    // "cols-49" is above the limit of 48, "COLS-40" has the wrong case and the number 42 is no
    // string, so these fall back to the paper size, as plain "80mm" does.
    const widths = ['cols-36', 'cols-49', 'COLS-40', '58mm-36', '80mm', 42];
    expect(widths.map((width) => columnsForConfiguredPrinter(width, 80))).toEqual([36, 42, 42, 36, 42, 42]);
    expect(columnsForConfiguredPrinter('80mm', 58)).toBe(32);
  });
});

it('does not hang over a very long right-to-left text, such as the name of a customer', () => {
  // One word of 400,000 letters and 200,000 words of one letter strain the search for a value
  // after the last right-to-left letter in opposite ways. The boolean comparison keeps the huge
  // text out of a failure report.
  for (const text of ['ا'.repeat(400_000), `${'ا '.repeat(200_000)}\u2028`]) {
    expect(withDirectionMarks(text) === text).toBe(true);
  }
});

it('keeps identifiers and figures left-to-right in a right-to-left document', () => {
  const direction = (text: string) => resolveScopeDirection('value', 'rtl', text);
  const islands = ['ORD-2026-7', '+98 21 555 0100', 'WWW.cafe.ir', 'a.b@cafe.ir', '12.5%', "€1'234.50", 'USD 12'];
  // Each misses one condition: no digit, four words where three are allowed, 65 characters where
  // 64 are allowed, right-to-left letters, or no text.
  const words = ['Latte', 'one two three 4', `A${'1'.repeat(64)}`, 'میز 4', ''];
  expect(islands.filter((text) => direction(text) !== 'ltr')).toEqual([]);
  expect(words.filter((text) => direction(text) !== 'rtl')).toEqual([]);
  expect(resolveScopeDirection('block', 'rtl', 'ORD-1')).toBe('rtl');
});

// The numbers are the multiplier, the lines and the warnings. Double width leaves 16 of the 32
// columns: 20 characters fit once it is dropped, with one warning, while eight words need 39 and
// must also wrap, with two.
it.each([
  [{ primary: 'x'.repeat(16) }, 2, 1, 0],
  [{ primary: 'x'.repeat(20) }, 1, 1, 1],
  [{ primary: 'word '.repeat(8) }, 1, 2, 2],
  [{ primary: 'sixsix', secondary: 'eighteig' }, 2, 1, 0],
  [{ primary: 'eighteig', secondary: 'eighteig' }, 2, 2, 0],
])('gives up double width before it wraps %j', (label, multiplier, lines, warnings) => {
  const unit = layoutStyledUnit({ field: 'banner', label, widthMultiplier: 2 }, { logicalColumns: 32 });
  expect([unit.widthMultiplier, unit.lines.length, unit.warnings.length]).toEqual([multiplier, lines, warnings]);
});

it('enlarges a line once, behind its markers, and leaves controls alone', () => {
  const enlarged = applyTextSizeToLine('{FINANCIAL}{CENTER}{FONT_B}x{/FONT_B}{/CENTER}', 'extra_large');
  expect(enlarged).toBe('{FINANCIAL}{CENTER}{DOUBLE_HEIGHT}{DOUBLE_WIDTH}x{/CENTER}{/DOUBLE_WIDTH}{/DOUBLE_HEIGHT}');
  // The enlarged line is fed in again, since a second pass must not add its tokens twice.
  for (const line of [enlarged, '{CUT}', ' ', '{RAW_BYTES:AA==}']) {
    expect(applyTextSizeToLine(line, 'extra_large')).toBe(line);
  }
});

it.each([
  ['Flat 2\r\n14 Main St', 'Flat 2 14 Main St'],
  ['{C\u001BUT}{/BOLD}', '{ CUT }{ /BOLD }'],
  ['{ÇUT}{FËËD}', '{ ÇUT }{ FËËD }'],
  ['{RAW_BYTËS:AA==}', '{ RAW_BYTËS:AA==}'],
  ['Table {name}', 'Table {name}'],
])('makes %j printer-safe', (text, safe) => expect(safePrinterText(text)).toBe(safe));

// The financial row is quoted although it comes second, with its line break shown as a slash.
it('names the row and the cause in a refusal', () => {
  const message = makeFinancialPrintRefusalMessage([
    { field: 'receipt line', text: 'other', message: '', kind: 'line' },
    { field: 'financial row', text: ' Чай \n  2 ', message: 'Raster rendering failed: gone', kind: 'financial' },
  ]);
  expect(message).toContain('unsupported printer text: Чай / 2. The printer');
  expect(message).toContain('as an image failed (Raster rendering failed: gone). Nothing');
  expect(makeFinancialPrintRefusalMessage([])).toContain(
    'printer text. The printer cannot print these characters as text, and no image',
  );
});
