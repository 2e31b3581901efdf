/** The receipt logo as the settings store it, already reduced to printer dots. */
import { isRecord } from '../../rules/fields.ts';
import { DEFAULT_RASTER_MAX_BAND_HEIGHT, isCountUpTo, type RasterBand, sliceIntoBands } from './bands.ts';
import { placePixels, shrinkPixels, unpack1BitPixels } from './pixels.ts';

/** One budget for the source image and the variants together. */
export const MAX_LOGO_RASTER_JSON_LENGTH = 250_000;
const MAX_LOGO_WIDTH_DOTS = 576;
const MAX_LOGO_HEIGHT_DOTS = 65_535;
/** Up to this width, paper gets the logo that is made for 58 mm. */
const NARROW_PAPER_DOTS = 480;

interface ReceiptLogoVariant {
  width: number;
  height: number;
  /** The packed rows. */
  dataBase64: string;
}

export interface ReceiptLogoRaster {
  version: 1;
  originalDataUrl: string;
  /** By the printer width, in dots, that each was made for. */
  variants: { 384?: ReceiptLogoVariant; 576?: ReceiptLogoVariant };
}

const packedLength = (width: number, height: number) => Math.ceil(width / 8) * height;

function hasExactly(value: unknown, ...keys: string[]): value is Record<string, unknown> {
  return isRecord(value) && Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key));
}

function isVariant(printerWidth: string, variant: unknown): boolean {
  if (!['384', '576'].includes(printerWidth) || !hasExactly(variant, 'width', 'height', 'dataBase64')) return false;
  const { width, height, dataBase64 } = variant;
  return (
    isCountUpTo(width, Number(printerWidth)) &&
    isCountUpTo(height, MAX_LOGO_HEIGHT_DOTS) &&
    typeof dataBase64 === 'string' &&
    dataBase64.length === 4 * Math.ceil(packedLength(width, height) / 3) &&
    /^[A-Za-z0-9+/]*={0,2}$/.test(dataBase64)
  );
}

function isReceiptLogoRaster(value: unknown): value is ReceiptLogoRaster {
  if (!hasExactly(value, 'version', 'originalDataUrl', 'variants') || !isRecord(value.variants)) return false;
  const variants = Object.entries(value.variants);
  return (
    value.version === 1 &&
    typeof value.originalDataUrl === 'string' &&
    variants.length > 0 &&
    variants.every(([printerWidth, variant]) => isVariant(printerWidth, variant)) &&
    JSON.stringify(value).length <= MAX_LOGO_RASTER_JSON_LENGTH
  );
}

/** Takes the stored text or its parsed form. */
export function parseReceiptLogoData(value: unknown): ReceiptLogoRaster | null {
  if (typeof value !== 'string') return isReceiptLogoRaster(value) ? value : null;
  if (value.length > MAX_LOGO_RASTER_JSON_LENGTH || !value.startsWith('{')) return null;
  try {
    return parseReceiptLogoData(JSON.parse(value));
  } catch {
    return null;
  }
}

/** The logo centred on a printer's width. Whatever is wrong gives no bands: a receipt prints without its logo. */
export function getLogoRasterBands(
  storedLogoData: unknown,
  targetWidthDots: number,
  maxBandHeight = DEFAULT_RASTER_MAX_BAND_HEIGHT,
): RasterBand[] {
  if (!isCountUpTo(targetWidthDots, MAX_LOGO_WIDTH_DOTS) || !isCountUpTo(maxBandHeight, MAX_LOGO_HEIGHT_DOTS))
    return [];
  const { 384: narrow, 576: wide } = parseReceiptLogoData(storedLogoData)?.variants ?? {};
  const fitsWide = wide && targetWidthDots > NARROW_PAPER_DOTS && wide.width <= targetWidthDots;
  const variant = fitsWide ? wide : (narrow ?? wide);
  if (!variant) return [];
  const { width, height } = variant;
  const packed = Uint8Array.from(atob(variant.dataBase64), (character) => character.charCodeAt(0));
  if (packed.length !== packedLength(width, height)) return [];
  // Some logos are stored for wider paper only.
  const fit = width > targetWidthDots ? shrinkPixels : placePixels;
  const pixels = fit(unpack1BitPixels(packed, width, height), width, height, targetWidthDots);
  return sliceIntoBands(pixels, targetWidthDots, maxBandHeight);
}
