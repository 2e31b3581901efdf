import type { RasterBand } from './bands.ts';
import type { RasterColumn, RasterRenderRequest, RasterRenderResult } from './messages.ts';

/** The part of a 2D canvas that the painter uses: a browser's has it, and so has a Node canvas library's. */
export interface PaintingContext {
  font: string;
  textBaseline: string;
  direction: string;
  textAlign: string;
  fillStyle: unknown;
  measureText(text: string): { width: number };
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
  const LINE_HEIGHT = 32;
  const TEXT_OFFSET = 3;
  const RTL_TEXT = /[\u0590-\u08FF\uFB50-\uFEFF]/;
  const FAMILIES = [
    ['Segoe UI'],
    ['Noto Sans Bengali', 'Nirmala UI', 'Vrinda', 'Bangla Sangam MN'],
    ['Noto Sans Devanagari', 'Kohinoor Devanagari', 'Devanagari Sangam MN'],
    ['Noto Sans Thai', 'Leelawadee UI', 'Thonburi'],
    ['PingFang SC', 'Microsoft YaHei', 'Noto Sans CJK SC'],
    ['PingFang TC', 'Microsoft JhengHei', 'Noto Sans CJK TC', 'Noto Sans TC'],
    ['Noto Sans'],
  ].flat();

  const { requestId, widthDots, financial } = request;
  const styles = request.styles ?? [request.style];
  const scaleX = styles.includes('double-width') ? 2 : 1;
  const scaleY = styles.includes('double-height') ? 2 : 1;
  const gap = Math.max(1, Math.round(widthDots / 48));
  const align = request.align === 'center' ? 'center' : 'left';
  const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);

  function setTextState(context: PaintingContext): void {
    const families = [
      ...(request.bundledFont ? [JSON.stringify(request.bundledFont.family)] : []),
      '-apple-system',
      'BlinkMacSystemFont',
      ...[...FAMILIES, ...fallbackFamilies].map((family) => JSON.stringify(family)),
      'sans-serif',
    ];
    context.font = `${styles.includes('bold') ? 700 : 400} ${styles.includes('font-b') ? 17 : 24}px ${families.join(', ')}`;
    context.textBaseline = 'top';
    context.direction = request.direction;
    context.textAlign = align;
  }

  /** Breaks between grapheme clusters, not at spaces: several of the scripts painted here have none. */
  function wrap(text: string, width: number, measure: (text: string) => number): string[] {
    const lines: string[] = [];
    let line = '';
    for (const { segment } of new Intl.Segmenter(undefined, { granularity: 'grapheme' }).segment(text)) {
      if (line && measure(line + segment) > width) {
        lines.push(line);
        line = '';
      }
      line += segment;
    }
    return [...lines, line];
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

  /** As many values to a line as fit, each line flush with the right edge. */
  function packValues(values: Cell[]): Cell[][] {
    const widthOf = (cells: Cell[]) => sum(cells.map((cell) => cell.width)) + gap * (cells.length - 1);
    const lines: Cell[][] = [];
    for (const value of values) {
      const line = lines.at(-1);
      if (line && widthOf([...line, value]) <= widthDots) line.push(value);
      else lines.push([value]);
    }
    return lines.map((line) =>
      line.map((cell, i) => (i === 0 ? { ...cell, width: cell.width + widthDots - widthOf(line) } : cell)),
    );
  }

  function moneyRow(columns: RasterColumn[], measure: (text: string) => number): Cell[][] {
    const needs = columns.map(({ text }) => Math.ceil(Math.max(1, measure(text))));
    if (needs.slice(1).some((need) => need > widthDots))
      throw new Error('Financial raster column exceeds printable width');
    const [label, ...values] = sizeColumns(columns, needs);
    if (!label) return [];
    if (values.every(({ need, width }) => need <= width)) {
      return wrap(label.text, label.width, measure).map((text, line) => [
        { ...label, text },
        ...values.map((value) => ({ ...value, text: line === 0 ? value.text : '' })),
      ]);
    }
    const stacked = values.map(({ text, need }): Cell => ({ text: text.trim(), align: 'right', width: need }));
    return [
      ...wrap(label.text, widthDots, measure).map((text) => [{ ...label, text, width: widthDots }]),
      ...packValues(stacked.filter(({ text }) => text)),
    ];
  }

  function layOut(context: PaintingContext): Cell[][] {
    const measure = (text: string) => context.measureText(text).width * scaleX;
    if (request.layout) return moneyRow(request.layout.columns, measure);
    return request.text
      .split(/\r?\n/)
      .flatMap((piece) => wrap(piece, widthDots, measure))
      .map((text) => [{ text, align, width: widthDots }]);
  }

  function draw(context: PaintingContext, lines: Cell[][], height: number): void {
    context.scale(scaleX, scaleY);
    context.fillStyle = '#fff';
    context.fillRect(0, 0, widthDots, height);
    context.fillStyle = '#000';
    for (const [row, cells] of lines.entries()) {
      let left = 0;
      for (const cell of cells) {
        const anchor = left + cell.width * { left: 0, center: 0.5, right: 1 }[cell.align];
        context.textAlign = cell.align;
        // Beside an Arabic name, "1 212,50" would otherwise be reordered to "212,50 1".
        context.direction = request.layout && !RTL_TEXT.test(cell.text) ? 'ltr' : request.direction;
        context.fillText(cell.text, anchor / scaleX, row * LINE_HEIGHT + TEXT_OFFSET);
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
    const lines = layOut(context);
    if (lines.length > request.maxLines) {
      throw new Error(
        financial ? 'Financial raster unit exceeds renderer line limit' : 'Raster unit exceeds renderer line limit',
      );
    }
    const height = Math.max(1, lines.length * LINE_HEIGHT * scaleY);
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
