/** Measuring and fitting text in the cells of a monospaced printer font. No operation splits a grapheme cluster. */
import { graphemeSegments } from './graphemes.ts';

export type CellAlignment = 'left' | 'right' | 'center';

type CodePointRanges = readonly (readonly [first: number, last: number])[];

const ZERO_WIDTH_RANGES: CodePointRanges = [
  [0x0000, 0x001f],
  [0x007f, 0x009f],
  [0x0300, 0x036f],
  [0x0610, 0x061a],
  [0x064b, 0x065f],
  [0x0670, 0x0670],
  [0x06d6, 0x06ed],
  [0x200b, 0x200f],
  [0x202a, 0x202e],
  [0x2060, 0x206f],
  [0xfe00, 0xfe0f],
  [0xfeff, 0xfeff],
  [0xe0100, 0xe01ef],
];

const FULL_WIDTH_RANGES: CodePointRanges = [
  [0x1100, 0x115f],
  [0x2329, 0x232a],
  [0x2e80, 0x303e],
  [0x3040, 0xa4cf],
  [0xac00, 0xd7a3],
  [0xf900, 0xfaff],
  [0xfe10, 0xfe19],
  [0xfe30, 0xfe6f],
  [0xff00, 0xff60],
  [0xffe0, 0xffe6],
  [0x1f300, 0x1f64f],
  [0x1f900, 0x1f9ff],
  [0x20000, 0x3fffd],
];

const MARK = /\p{M}/u;
/** Nearly every printed line is plain ASCII, with one cell per character, and does not need the slow segmenter. */
const PRINTABLE_ASCII = /^[ -~]*$/;

function inRanges(character: string, ranges: CodePointRanges): boolean {
  const codePoint = character.codePointAt(0) ?? 0;
  return ranges.some(([first, last]) => codePoint >= first && codePoint <= last);
}

const isZeroWidthCodePoint = (character: string) => inRanges(character, ZERO_WIDTH_RANGES) || MARK.test(character);
const isFullWidthCodePoint = (character: string) => inRanges(character, FULL_WIDTH_RANGES);

function graphemeDisplayWidth(cluster: string): number {
  const visible = [...cluster].filter((character) => !isZeroWidthCodePoint(character));
  if (visible.length === 0) return 0;
  return visible.some(isFullWidthCodePoint) ? 2 : 1;
}

export function displayCellWidth(text: string | null | undefined): number {
  if (!text) return 0;
  if (PRINTABLE_ASCII.test(text)) return text.length;
  return graphemeSegments(text).reduce((cells, cluster) => cells + graphemeDisplayWidth(cluster), 0);
}

/** Pads with spaces. A text that is already too wide comes back unchanged. */
export function padToDisplayCells(text: string, columns: number, alignment: CellAlignment = 'left'): string {
  const padding = Math.max(0, Math.floor(columns) - displayCellWidth(text));
  const before = alignment === 'right' ? padding : alignment === 'center' ? Math.floor(padding / 2) : 0;
  return ' '.repeat(before) + text + ' '.repeat(padding - before);
}

function leadingClusters(clusters: string[], columns: number): string[] {
  let room = Math.max(0, Math.floor(columns));
  const firstOver = clusters.findIndex((cluster) => {
    room -= graphemeDisplayWidth(cluster);
    return room < 0;
  });
  return firstOver < 0 ? clusters : clusters.slice(0, firstOver);
}

export function truncateToDisplayCells(text: string, columns: number): string {
  if (PRINTABLE_ASCII.test(text)) return text.slice(0, Math.max(0, Math.floor(columns)));
  return leadingClusters(graphemeSegments(text), columns).join('');
}

/** Exported for the screens. */
export function truncateToDisplayCellsFromEnd(text: string, columns: number): string {
  return leadingClusters(graphemeSegments(text).reverse(), columns).reverse().join('');
}

/** Cuts to the width, ending in ".." where there is room for the mark and `ellipsis` is on. */
export function truncateCell(text: string, width: number, ellipsis = true): string {
  if (width <= 0) return '';
  if (displayCellWidth(text) <= width) return text;
  return ellipsis && width > 2 ? `${truncateToDisplayCells(text, width - 2)}..` : truncateToDisplayCells(text, width);
}

/** Wraps at white space, which it collapses; only a word wider than the line is broken. Always gives at least one line. */
export function wrapToDisplayCells(text: string | null | undefined, columns: number): string[] {
  const budget = Math.max(1, Math.floor(columns));
  const lines: string[] = [];
  let line = '';
  let used = 0;
  const endLine = () => {
    if (line) lines.push(line);
    [line, used] = ['', 0];
  };
  const append = (part: string, gap: string) => {
    const width = displayCellWidth(part);
    if (used + gap.length + width > budget) endLine();
    used += (line ? gap.length : 0) + width;
    line += line ? gap + part : part;
  };
  for (const word of (text ?? '').split(/\s+/).filter(Boolean)) {
    if (displayCellWidth(word) > budget) {
      endLine();
      for (const cluster of graphemeSegments(word)) append(cluster, '');
    } else append(word, ' ');
  }
  return [...lines, line];
}

/** A word with the blanks before it. A number's groups are one word, and so are the last word and a mark after it. */
const SPACED_WORD = /\s*\S+(?:(?<=\p{Nd})\s(?=\p{Nd})\S+)*(?:\s[^\p{L}\p{Nd}\s]{1,3}$)?/gu;
const INDENT = '  ';

/** Wraps a finished line as the painter wraps drawn text: its blanks are kept, and an indented line stays indented. */
export function wrapLine(text: string, columns: number): string[] {
  if (displayCellWidth(text) <= columns) return [text];
  const indent = text.startsWith(INDENT) ? INDENT : '';
  const rows: string[] = [];
  let row = '';
  for (const [word] of text.trimEnd().matchAll(SPACED_WORD)) {
    if (displayCellWidth(row + word) <= columns) row += word;
    else {
      if (row) rows.push(row);
      const pieces = wrapToDisplayCells(word, columns - indent.length).map((piece) => indent + piece);
      row = pieces.pop() ?? '';
      rows.push(...pieces);
    }
  }
  return [...rows, row];
}

export function fitThermalLine(text: string, columns: number, doubleWidth = false): string {
  return truncateToDisplayCells(text, Math.max(1, doubleWidth ? Math.floor(columns / 2) : columns));
}
