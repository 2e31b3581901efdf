/** The raster renderer's requests and results, and the guards that check them when they come from another process. */
import { isOneOf, isRecord } from '../../rules/fields.ts';
import type { TextDirection } from '../text/direction.ts';
import {
  DEFAULT_RASTER_MAX_BAND_HEIGHT,
  isCountUpTo,
  MAX_RASTER_WIDTH_DOTS,
  type RasterBand,
  type RasterFont,
  type RasterSemanticUnit,
} from './bands.ts';

export const MAX_RASTER_LINES = 256;
const MAX_TEXT_LENGTH = 16_000;
const MAX_FONT_DATA_URL_LENGTH = 4_000_000;

const RASTER_STYLES = ['normal', 'bold', 'double-height', 'double-width', 'font-b'] as const;
const FAILURE_CODES = ['invalid-request', 'font-unavailable', 'render-failed'] as const;

export type RasterStyle = (typeof RASTER_STYLES)[number];
export type RasterFailureCode = (typeof FAILURE_CODES)[number];

export interface RasterColumn {
  text: string;
  align: 'left' | 'right';
  /** The column's share of the printable width. */
  widthRatio?: number;
}

/** A money row, or the heading of such rows, in two or three columns that keep their places in any font. */
export interface RasterLineLayout {
  kind: 'financial-item' | 'financial-summary';
  columns: RasterColumn[];
  /** As on a menu: dots lead from the first column to the second, and the first column's further lines are indented. */
  dotLeader?: boolean;
}

export interface RasterRenderRequest {
  version: 1;
  requestId: string;
  text: string;
  widthDots: number;
  maxBandHeight: number;
  direction: TextDirection;
  /** Whose forms Chinese characters take. */
  language?: string;
  align?: 'left' | 'center';
  /** Painted instead of `text`. */
  layout?: RasterLineLayout;
  /** The dominant style; `styles` holds all of them. */
  style: RasterStyle;
  styles?: RasterStyle[];
  financial: boolean;
  maxLines: number;
  bundledFont?: RasterFont;
}

export type RasterRenderResult =
  | { version: 1; requestId: string; ok: true; unit: RasterSemanticUnit }
  | { version: 1; requestId: string; ok: false; code: RasterFailureCode; detail: string };

const isText = (value: unknown, maxLength: number): value is string =>
  typeof value === 'string' && value.length <= maxLength;
const isStyle = (value: unknown) => isOneOf(RASTER_STYLES, value);

function isRasterBand(value: unknown): value is RasterBand {
  return (
    isRecord(value) &&
    isCountUpTo(value.widthDots) &&
    isCountUpTo(value.heightDots) &&
    value.pixels instanceof Uint8Array &&
    value.pixels.length === value.widthDots * value.heightDots
  );
}

function isRasterSemanticUnit(value: unknown): value is RasterSemanticUnit {
  return (
    isRecord(value) &&
    typeof value.unitId === 'string' &&
    typeof value.financial === 'boolean' &&
    typeof value.complete === 'boolean' &&
    Array.isArray(value.bands) &&
    value.bands.every(isRasterBand)
  );
}

function isColumn(value: unknown): value is RasterColumn {
  if (!isRecord(value)) return false;
  const { text, align, widthRatio = 1 } = value;
  const isShare = typeof widthRatio === 'number' && widthRatio > 0 && widthRatio <= 1;
  return isText(text, MAX_TEXT_LENGTH) && isOneOf(['left', 'right'], align) && isShare;
}

function isLayout(value: unknown): boolean {
  if (!isRecord(value) || !isOneOf(['financial-item', 'financial-summary'], value.kind)) return false;
  const { columns } = value;
  return (
    Array.isArray(columns) &&
    isOneOf([2, 3], columns.length) &&
    columns.every(isColumn) &&
    isOneOf([undefined, true, false], value.dotLeader) &&
    columns.reduce((sum, column) => sum + (column.widthRatio ?? 0), 0) <= 1.000001
  );
}

function isBundledFontDataUrl(value: unknown): boolean {
  return (
    isText(value, MAX_FONT_DATA_URL_LENGTH) &&
    /^data:font\/(?:woff2?|truetype|opentype);base64,[A-Za-z0-9+/]+={0,2}$/.test(value)
  );
}

function isFont(value: unknown): boolean {
  return (
    isRecord(value) && isText(value.family, 64) && /^[\w -]+$/.test(value.family) && isBundledFontDataUrl(value.dataUrl)
  );
}

export function isRasterRenderRequest(value: unknown): value is RasterRenderRequest {
  if (!isRecord(value)) return false;
  const { requestId, layout, styles, bundledFont } = value;
  return (
    value.version === 1 &&
    isText(requestId, 128) &&
    requestId !== '' &&
    isText(value.text, MAX_TEXT_LENGTH) &&
    isCountUpTo(value.widthDots, MAX_RASTER_WIDTH_DOTS) &&
    isCountUpTo(value.maxBandHeight, DEFAULT_RASTER_MAX_BAND_HEIGHT) &&
    isOneOf(['ltr', 'rtl'], value.direction) &&
    isOneOf(['undefined', 'string'], typeof value.language) &&
    isOneOf([undefined, 'left', 'center'], value.align) &&
    (layout === undefined || isLayout(layout)) &&
    isStyle(value.style) &&
    (styles === undefined || (Array.isArray(styles) && isCountUpTo(styles.length, 4) && styles.every(isStyle))) &&
    typeof value.financial === 'boolean' &&
    isCountUpTo(value.maxLines, MAX_RASTER_LINES) &&
    (bundledFont === undefined || isFont(bundledFont))
  );
}

export function isRasterRenderResult(value: unknown): value is RasterRenderResult {
  if (!isRecord(value) || value.version !== 1 || typeof value.requestId !== 'string') return false;
  if (value.ok === true) return isRasterSemanticUnit(value.unit);
  return value.ok === false && isOneOf(FAILURE_CODES, value.code) && typeof value.detail === 'string';
}
