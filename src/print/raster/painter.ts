import type { RasterBand } from './bands.ts';
import type { RasterColumn, RasterLineLayout, RasterRenderRequest, RasterRenderResult } from './messages.ts';

/** The part of a 2D canvas that the painter uses: a browser's has it, and so has a Node canvas library's. */
export interface PaintingContext {
  font: string;
  textBaseline: string;
  direction: string;
  textAlign: string;
  fillStyle: unknown;
  measureText(text: string): {
    width: number;
    actualBoundingBoxAscent?: number;
    actualBoundingBoxDescent?: number;
    actualBoundingBoxLeft?: number;
  };
  fillText(text: string, x: number, y: number): void;
  fillRect(x: number, y: number, width: number, height: number): void;
  scale(x: number, y: number): void;
  getImageData(x: number, y: number, width: number, height: number): { data: ArrayLike<number> };
}

export interface PaintingCanvas {
  width: number;
  height: number;
  getContext(kind: '2d', options: { alpha: false }): PaintingContext | null;
}

interface Cell {
  text: string;
  align: 'left' | 'center' | 'right';
  width: number;
}

interface PlacedLine {
  cells: Cell[];
  /** Like `bottom`, in dots from the top of the image, before any doubling of the height. */
  baseline: number;
  bottom: number;
}

/**
 * Paints one validated request into 1-bit bands, one canvas pixel to a dot. Never throws.
 *
 * The hidden raster page carries this function as source text, so it must use nothing outside its own body: that is why its
 * parts are nested in it. `fallbackFamilies` is for a canvas that does not search the system's fonts by itself.
 */
export function paintRasterRequest(
  request: RasterRenderRequest,
  createCanvas: () => PaintingCanvas,
  fallbackFamilies: readonly string[] = [],
): RasterRenderResult {
  const ABOVE_BASELINE = 24;
  const BELOW_BASELINE = 8;
  const INDENT = '  ';
  /** With its separators, its minus and its currency or percent sign: "-₹1,250.00", "1 212,50 €". */
  const NUMBER =
    /(?:(?<![\p{L}\p{Nd}])[-−+])?\p{Sc}?\p{Nd}+(?:[.,'’٫٬]\p{Nd}+|\s\p{Nd}{3}(?!\p{Nd}))*(?:\s?[\p{Sc}%])?/gu;
  const ENDS_IN_BLANK = /[^\S\u00A0\u202F]$/;
  const OPENING_BRACKET = /\p{Ps}/u;
  const SCRIPT_WITHOUT_BLANKS = /^[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}]/u;
  const RTL_TEXT = /[\u0590-\u08FF\uFB50-\uFEFF]/;
  const CHINESE = ['PingFang SC', 'Microsoft YaHei', 'Noto Sans CJK SC'];
  const TAIWANESE = ['PingFang TC', 'Microsoft JhengHei', 'Noto Sans CJK TC', 'Noto Sans TC'];
  const JAPANESE = ['Hiragino Sans', 'Yu Gothic', 'Noto Sans CJK JP'];
  const { language = '' } = request;
  const FAMILIES = [
    // Ahead of the Chinese fonts, which have some accented Latin and Greek letters only in parts.
    ['Segoe UI', 'Noto Sans'],
    ['Noto Sans Bengali', 'Nirmala UI', 'Vrinda', 'Bangla Sangam MN'],
    ['Noto Sans Devanagari', 'Kohinoor Devanagari', 'Devanagari Sangam MN'],
    ['Noto Sans Thai', 'Leelawadee UI', 'Thonburi'],
    // Each of these has nearly all Chinese characters, in the forms that its own readers expect.
    language.startsWith('ja') ? JAPANESE : [],
    /^zh-(?:TW|HK|MO)/i.test(language) ? TAIWANESE : [],
    CHINESE,
    TAIWANESE,
  ].flat();

  const { requestId, widthDots, financial } = request;
  const styles = request.styles ?? [request.style];
  const scaleX = styles.includes('double-width') ? 2 : 1;
  const scaleY = styles.includes('double-height') ? 2 : 1;
  const gap = Math.max(1, Math.round(widthDots / 48));
  const align = request.align === 'center' ? 'center' : 'left';
  const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
  /** An indented text stays indented where it wraps. */
  const indentOf = (text: string) => (text.startsWith(INDENT) ? INDENT : '');

  function setTextState(context: PaintingContext): void {
    const families = [
      ...(request.bundledFont ? [JSON.stringify(request.bundledFont.family)] : []),
      '-apple-system',
      'BlinkMacSystemFont',
      ...[...FAMILIES, ...fallbackFamilies].map((family) => JSON.stringify(family)),
      'sans-serif',
    ];
    context.font = `${styles.includes('bold') ? 700 : 400} ${styles.includes('font-b') ? 17 : 24}px ${families.join(', ')}`;
    // Any other baseline depends on which of the families is the first that is installed.
    context.textBaseline = 'alphabetic';
    context.direction = request.direction;
    context.textAlign = align;
  }

  /**
   * The end of each grapheme cluster, with the cost of a break there: 0 between words, 1 after a no-break blank, 2 in a
   * word, 3 in a number.
   */
  function breaksIn(text: string): { at: number; cost: number }[] {
    // The segmenter's own records are not kept: each holds a copy of the whole text.
    const segments = (granularity: 'grapheme' | 'word') =>
      Array.from(new Intl.Segmenter(undefined, { granularity }).segment(text), ({ segment, index }) => ({
        segment,
        index,
      }));
    const wordStarts = new Set(
      segments('word').flatMap(({ segment, index }) => (SCRIPT_WITHOUT_BLANKS.test(segment) ? [index] : [])),
    );
    const numbers = [...text.matchAll(NUMBER)];
    return segments('grapheme').map(({ segment, index }) => {
      const at = index + segment.length;
      if (numbers.some((number) => at > number.index && at < number.index + number[0].length)) return { at, cost: 3 };
      const beforeWord = wordStarts.has(at) && !OPENING_BRACKET.test(segment);
      if (at === text.length || ENDS_IN_BLANK.test(segment) || beforeWord) return { at, cost: 0 };
      return { at, cost: /\s$/.test(segment) ? 1 : 2 };
    });
  }

  /**
   * Each line ends at the last of the cheapest breaks that fit. A cluster wider than the line gets its own line. Where a
   * break cuts a part that is marked to be drawn left to right, the next line opens with the same mark; but not once the
   * right-to-left value after a label has begun, whose numbers would otherwise change places.
   */
  function wrap(text: string, width: number, measure: (text: string) => number, indent: string): string[] {
    if (measure(text) <= width) return [text];
    const breaks = breaksIn(text);
    const lines: string[] = [];
    let isolates = '';
    const lineOf = (start: number, end: number) => ((start > 0 ? indent : '') + text.slice(start, end)).trimEnd();
    for (let start = 0; start < text.length; ) {
      let best: { at: number; cost: number } | undefined;
      for (const candidate of breaks.filter(({ at }) => at > start)) {
        const line = lineOf(start, candidate.at);
        if (!line) continue;
        if (best && measure(line) > width) break;
        if (!best || candidate.cost <= best.cost) best = candidate;
      }
      const end = best?.at ?? text.length;
      const line = isolates + lineOf(start, end);
      lines.push(line);
      const unclosed = line.split('\u2066').length - line.split('\u2069').length;
      const valueHasBegun = text.slice(0, end + 1).includes('\u200F');
      isolates = valueHasBegun ? '' : '\u2066'.repeat(Math.max(0, unclosed));
      start = end;
    }
    return lines;
  }

  function wordsOf(text: string): string[] {
    const ends = breaksIn(text).flatMap(({ at, cost }) => (cost === 0 ? [at] : []));
    return ends.map((end, i) => text.slice(ends[i - 1], end).trim());
  }

  function startingWidths(columns: RasterColumn[], needs: number[], available: number): number[] {
    const valueWidths = columns.slice(1).map(({ widthRatio = 0 }, i) => {
      if (columns.every((column) => column.widthRatio)) return Math.max(1, Math.round(available * widthRatio));
      const [least, most] = columns.length === 2 ? [0.25, 0.45] : i === 0 ? [0.08, 0.2] : [0.22, 0.4];
      return Math.min(Math.max((needs[i + 1] ?? 0) + gap, Math.floor(available * least)), Math.floor(available * most));
    });
    return [Math.max(1, available - sum(valueWidths)), ...valueWidths];
  }

  /** A value that is short of room takes it from the other value first, and then from the label. */
  function sizeColumns(columns: RasterColumn[], needs: number[]) {
    const available = Math.max(1, widthDots - gap * (columns.length - 1));
    const widths = startingWidths(columns, needs, available);
    const sized = columns.map((column, i) => ({ ...column, need: needs[i] ?? 1, width: widths[i] ?? 1 }));
    const [labels, values] = [sized.slice(0, 1), sized.slice(1)];
    for (const column of values.toReversed()) {
      for (const donor of [...values.filter((other) => other !== column), ...labels]) {
        const keeps = labels.includes(donor)
          ? Math.max(1, Math.min(donor.need, Math.floor(available * 0.25)))
          : donor.need;
        const taken = Math.max(0, Math.min(column.need - column.width, donor.width - keeps));
        donor.width -= taken;
        column.width += taken;
      }
    }
    return sized;
  }

  /** Puts as many values on a line as fit. The last is aligned right, so that it is not read as part of a quantity. */
  function packValues(values: Cell[]): Cell[][] {
    const widthOf = (cells: Cell[]) => sum(cells.map((cell) => cell.width)) + gap * (cells.length - 1);
    const lines: Cell[][] = [];
    for (const value of values) {
      const line = lines.at(-1);
      if (line && widthOf([...line, value]) <= widthDots) line.push(value);
      else lines.push([value]);
    }
    return lines.map((line) =>
      line.map((cell, i) =>
        i === line.length - 1 ? { ...cell, width: cell.width + widthDots - widthOf(line) } : cell,
      ),
    );
  }

  /** Fills the room between a line's label, if it has one, and its value. */
  function withDots(cells: Cell[], measure: (text: string) => number): Cell[] {
    const fitted = cells.map((cell) => ({ ...cell, width: measure(cell.text) }));
    const width = widthDots - sum(fitted.map((cell) => cell.width + gap));
    const text = '.'.repeat(Math.max(0, Math.floor(width / measure('.'))));
    return fitted.toSpliced(-1, 0, { text, align: 'right', width });
  }

  /** The values move under the label when they, or one of its words, are too wide for their columns. */
  function moneyRow({ columns, dotLeader }: RasterLineLayout, measure: (text: string) => number): Cell[][] {
    const needs = columns.map(({ text }) => Math.ceil(Math.max(1, measure(text))));
    if (needs.slice(1).some((need) => need > widthDots)) {
      if (financial) throw new Error('Financial raster column exceeds printable width');
      return textRow(measure);
    }
    const [label, ...values] = sizeColumns(columns, needs);
    if (!label) return [];
    const indent = dotLeader ? INDENT : indentOf(label.text);
    const valueLine = (cells: Cell[]) => (dotLeader ? withDots(cells, measure) : cells);
    const labelFits =
      label.need <= label.width ||
      wordsOf(label.text).every((word, i) => measure(i > 0 ? indent + word : word) <= label.width);
    if (labelFits && values.every(({ need, width }) => need <= width)) {
      return wrap(label.text, label.width, measure, indent).map((text, line) =>
        line === 0 ? valueLine([{ ...label, text }, ...values]) : [{ ...label, text }],
      );
    }
    const stacked = values.map(({ text, need }): Cell => ({ text: text.trim(), align: 'right', width: need }));
    return [
      ...wrap(label.text, widthDots, measure, indent).map((text) => [{ ...label, text, width: widthDots }]),
      ...packValues(stacked.filter(({ text }) => text)).map(valueLine),
    ];
  }

  function textRow(measure: (text: string) => number): Cell[][] {
    return request.text
      .split(/\r?\n/)
      .flatMap((piece) => wrap(piece, widthDots, measure, indentOf(piece)))
      .map((text) => [{ text, align, width: widthDots }]);
  }

  function layOut(context: PaintingContext): Cell[][] {
    const measure = (text: string) => context.measureText(text).width * scaleX;
    return request.layout ? moneyRow(request.layout, measure) : textRow(measure);
  }

  /** A line grows when its marks need more room, as the stacked ones of Vietnamese, Thai and Arabic do. */
  function placeLines(context: PaintingContext, lines: Cell[][]): PlacedLine[] {
    // Fonts round their marks to whole dots, so at double height one may reach half a dot further than it does here.
    const spare = (scaleY - 1) / 2;
    let bottom = 0;
    return lines.map((cells) => {
      const inks = cells.map(({ text }) => context.measureText(text));
      const above = Math.max(ABOVE_BASELINE, ...inks.map((ink) => (ink.actualBoundingBoxAscent ?? 0) + spare));
      const below = Math.max(BELOW_BASELINE, ...inks.map((ink) => (ink.actualBoundingBoxDescent ?? 0) + spare));
      const baseline = bottom + Math.ceil(above);
      bottom = baseline + Math.ceil(below);
      return { cells, baseline, bottom };
    });
  }

  function draw(context: PaintingContext, lines: PlacedLine[], height: number): void {
    context.scale(scaleX, scaleY);
    context.fillStyle = '#fff';
    context.fillRect(0, 0, widthDots, height);
    context.fillStyle = '#000';
    for (const { cells, baseline } of lines) {
      let left = 0;
      for (const cell of cells) {
        const anchor = left + cell.width * { left: 0, center: 0.5, right: 1 }[cell.align];
        context.textAlign = cell.align;
        // Beside or under Arabic text, "1 212,50" would otherwise be reordered to "212,50 1".
        context.direction = RTL_TEXT.test(cell.text) ? request.direction : 'ltr';
        // Some letters, such as "J", reach to the left of where they begin.
        const reach = anchor === 0 ? Math.max(0, context.measureText(cell.text).actualBoundingBoxLeft ?? 0) : 0;
        context.fillText(cell.text, anchor / scaleX + reach, baseline);
        left += cell.width + gap;
      }
    }
  }

  function readBands(context: PaintingContext, height: number): RasterBand[] {
    const { data } = context.getImageData(0, 0, widthDots, height);
    const bands: RasterBand[] = [];
    for (let top = 0; top < height; top += request.maxBandHeight) {
      const heightDots = Math.min(request.maxBandHeight, height - top);
      const pixels = new Uint8Array(widthDots * heightDots);
      for (let at = 0; at < pixels.length; at++) pixels[at] = (data[(top * widthDots + at) * 4] ?? 255) < 128 ? 1 : 0;
      bands.push({ widthDots, heightDots, pixels });
    }
    return bands;
  }

  try {
    const canvas = createCanvas();
    const context = canvas.getContext('2d', { alpha: false });
    if (!context) throw new Error('Canvas 2D context is unavailable');
    setTextState(context);
    if (typeof Intl.Segmenter !== 'function') throw new Error('Grapheme segmentation is unavailable');
    const lines = placeLines(context, layOut(context));
    if (lines.length > request.maxLines) {
      throw new Error(
        financial ? 'Financial raster unit exceeds renderer line limit' : 'Raster unit exceeds renderer line limit',
      );
    }
    const height = Math.max(1, (lines.at(-1)?.bottom ?? 0) * scaleY);
    canvas.width = widthDots;
    canvas.height = height;
    // Resizing a canvas resets its state.
    setTextState(context);
    draw(context, lines, height);
    const unit = { unitId: requestId, financial, complete: true, bands: readBands(context, height) };
    return { version: 1, requestId, ok: true, unit };
  } catch (error) {
    const detail = error instanceof Error ? error.message : String(error);
    return { version: 1, requestId, ok: false, code: 'render-failed', detail };
  }
}
