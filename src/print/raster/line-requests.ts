/** From one token line to the request that paints it. */
import { withDirectionMarks } from '../text/direction.ts';
import { stripTokens, tokensIn } from '../text/tokens.ts';
import type { RasterCapabilities } from './bands.ts';
import { MAX_RASTER_LINES, type RasterLineLayout, type RasterRenderRequest, type RasterStyle } from './messages.ts';

export interface RasterRow {
  lineIndex: number;
  /** The token line whose tokens give the row its style and place. */
  controlLine: string;
  /** What to paint, where the token line holds a cut or padded form of it. */
  sourceText?: string;
  layout?: RasterLineLayout;
  financial: boolean;
}

const STYLE_TOKENS: readonly [RasterStyle, string][] = [
  ['bold', '{BOLD}'],
  ['double-height', '{DOUBLE_HEIGHT}'],
  ['double-width', '{DOUBLE_WIDTH}'],
  ['font-b', '{FONT_B}'],
];
const STYLE_PRECEDENCE: readonly RasterStyle[] = ['double-height', 'double-width', 'font-b', 'bold'];
const RTL_TEXT = /[\u0590-\u08FF\uFB50-\uFEFF]/;

/** Part of every id, so that documents printed together never share one and a late answer matches no new request. */
let requestsMade = 0;

const without = (line: string, start: number, length: number) => line.slice(0, start) + line.slice(start + length);

/** The line with the row's own text taken out, so that only the layout's tokens decide the style. */
function controlMetadataLine(line: string, sourceText = ''): string {
  if (!sourceText) return line;
  for (let at = line.indexOf(sourceText); at >= 0; at = line.indexOf(sourceText, at + 1)) {
    const brace = line.lastIndexOf('{', at);
    const insideToken = brace >= 0 && brace < at && line.indexOf('}', brace) >= at;
    if (!insideToken) return without(line, at, sourceText.length);
  }
  return tokensIn(sourceText).reduce(
    (rest, token) => (rest.includes(token) ? without(rest, rest.lastIndexOf(token), token.length) : rest),
    line,
  );
}

function withMarkedColumns(layout: RasterLineLayout): RasterLineLayout {
  return { ...layout, columns: layout.columns.map((column) => ({ ...column, text: withDirectionMarks(column.text) })) };
}

/** Null for a printer control, which has nothing to paint. */
export function requestForRasterLine(
  row: RasterRow,
  raster: RasterCapabilities,
  requestPrefix: string,
): RasterRenderRequest | null {
  const metadata = controlMetadataLine(row.controlLine, row.sourceText);
  if (/\{(?:INIT|CUT|FEED)\}/.test(metadata)) return null;
  const text = (row.sourceText ?? stripTokens(row.controlLine)) || ' ';
  const align = metadata.includes('{CENTER}') && metadata.includes('{/CENTER}') ? 'center' : 'left';
  const styles = STYLE_TOKENS.filter(([, token]) => metadata.includes(token)).map(([style]) => style);
  return {
    version: 1,
    requestId: `${requestPrefix}-${row.lineIndex}-${++requestsMade}`,
    text: withDirectionMarks(text),
    widthDots: (align === 'left' && raster.lineDots) || raster.widthDots,
    maxBandHeight: raster.maxBandHeight,
    direction: RTL_TEXT.test(text) ? 'rtl' : 'ltr',
    language: raster.language,
    align,
    ...(row.layout && { layout: withMarkedColumns(row.layout) }),
    style: STYLE_PRECEDENCE.find((style) => styles.includes(style)) ?? 'normal',
    ...(styles.length > 0 && { styles }),
    financial: row.financial,
    maxLines: MAX_RASTER_LINES,
    ...(raster.font && { bundledFont: raster.font }),
  };
}
