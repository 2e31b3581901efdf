/** One-bit images, and their encoding as GS v 0 commands. */
import { type CutMode, concatBytes, cut, feed, GS, justify } from '../escpos/commands.ts';
import { pack1BitPixels } from './pixels.ts';

/** Also the tallest band that a profile or a request may declare: small printers buffer no more. */
export const DEFAULT_RASTER_MAX_BAND_HEIGHT = 200;
export const MAX_RASTER_WIDTH_DOTS = 8192;
/** An image of another width ends before its print head does, and only the printer knows by how much. */
const PRINT_HEAD_DOTS = [384, 432, 480, 512, 576];
const GS_V_0_MODE = 0;
const GS_V_0_LIMIT = 0xffff;

export type RasterMode = 'mixed' | 'whole-receipt';

export interface RasterFont {
  family: string;
  dataUrl: string;
}

export interface RasterCapabilities {
  readonly enabled: boolean;
  readonly widthDots: number;
  /** The width of a line that is not centred, where a template lays it out narrower than the paper. */
  readonly lineDots?: number;
  readonly maxBandHeight: number;
  readonly modes: readonly RasterMode[];
  readonly font?: RasterFont;
  /** The language whose forms Chinese characters take, as they differ between China, Taiwan and Japan. */
  readonly language?: string;
}

export interface RasterBand {
  widthDots: number;
  heightDots: number;
  /** One value a dot, row by row; anything but 0 is ink. */
  pixels: Uint8Array;
  /** What it shows belongs in the middle of the paper. */
  centred?: boolean;
}

/** The image that replaces some token lines. It is encoded whole or not at all. */
export interface RasterSemanticUnit {
  unitId: string;
  financial: boolean;
  complete: boolean;
  bands: RasterBand[];
}

export type PrintPart = { kind: 'native'; bytes: Uint8Array } | { kind: 'raster'; unit: RasterSemanticUnit };

interface RasterPrinter {
  readonly raster: RasterCapabilities;
}

export function isCountUpTo(value: unknown, max = Number.POSITIVE_INFINITY): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= max;
}

export function rasterCapabilityEnabled(capabilities: RasterPrinter | undefined, mode: RasterMode = 'mixed'): boolean {
  const raster = capabilities?.raster;
  return (
    raster?.enabled === true &&
    isCountUpTo(raster.widthDots, MAX_RASTER_WIDTH_DOTS) &&
    isCountUpTo(raster.maxBandHeight, DEFAULT_RASTER_MAX_BAND_HEIGHT) &&
    raster.modes.includes(mode)
  );
}

/** Whether the screens may send raster to a USB printer attached to the browser. Exported for the screens. */
export function rasterWebUsbPathEnabled(
  capabilities: RasterPrinter | undefined,
  rendererAvailable: boolean,
  profileId: string | undefined,
): boolean {
  return rasterCapabilityEnabled(capabilities) && rendererAvailable && Boolean(profileId);
}

export function sliceIntoBands(pixels: Uint8Array, widthDots: number, maxBandHeight: number): RasterBand[] {
  const bands: RasterBand[] = [];
  for (let start = 0; start < pixels.length; start += widthDots * maxBandHeight) {
    const rows = pixels.slice(start, start + widthDots * maxBandHeight);
    bands.push({ widthDots, heightDots: rows.length / widthDots, pixels: rows });
  }
  return bands;
}

function validateRasterBand({ widthDots, heightDots, pixels }: RasterBand, maxBandHeight: number): void {
  if (!isCountUpTo(maxBandHeight, GS_V_0_LIMIT)) throw new Error('Invalid maximum raster band height');
  if (!isCountUpTo(widthDots)) throw new Error('Raster width must be a positive integer');
  if (!isCountUpTo(heightDots)) throw new Error('Raster height must be a positive integer');
  if (heightDots > GS_V_0_LIMIT) throw new Error('Raster height exceeds GS v 0 limit');
  if (heightDots > maxBandHeight) throw new Error(`Raster band exceeds maximum height of ${maxBandHeight}`);
  if (Math.ceil(widthDots / 8) > GS_V_0_LIMIT) throw new Error('Raster width exceeds GS v 0 limit');
  if (pixels.length !== widthDots * heightDots) throw new Error('Raster pixels must contain one value per pixel');
}

export function encodeGsV0Band(band: RasterBand, maxBandHeight = DEFAULT_RASTER_MAX_BAND_HEIGHT): Uint8Array {
  validateRasterBand(band, maxBandHeight);
  const lowHigh = (value: number) => [value & 0xff, value >> 8];
  return concatBytes([
    [GS, 0x76, 0x30, GS_V_0_MODE],
    lowHigh(Math.ceil(band.widthDots / 8)),
    lowHigh(band.heightDots),
    pack1BitPixels(band.pixels, band.widthDots, band.heightDots),
  ]);
}

/** Native lines are centred by the printer too, so that drawn ones stay in line with them. */
export function encodeBand(band: RasterBand, maxBandHeight: number): Uint8Array {
  const command = encodeGsV0Band(band, maxBandHeight);
  const isPlaced = !band.centred || PRINT_HEAD_DOTS.includes(band.widthDots);
  return isPlaced ? command : concatBytes([justify(true), command, justify(false)]);
}

export function encodeRasterUnits(
  units: readonly RasterSemanticUnit[],
  capabilities: RasterPrinter,
  mode: RasterMode = 'mixed',
): Uint8Array {
  if (!rasterCapabilityEnabled(capabilities, mode)) {
    throw new Error(`Raster ${mode} output is not enabled for this printer profile`);
  }
  const { widthDots, maxBandHeight } = capabilities.raster;
  const commands = units.flatMap((unit) => {
    if (!unit.complete || unit.bands.length === 0) {
      throw new Error(
        unit.financial ? 'Financial raster unit is incomplete' : `Raster unit ${unit.unitId} is incomplete`,
      );
    }
    return unit.bands.map((band) => {
      if (band.widthDots !== widthDots) {
        throw new Error(`Raster width ${band.widthDots} does not match profile width ${widthDots}`);
      }
      return encodeBand(band, maxBandHeight);
    });
  });
  return concatBytes(commands);
}

export function encodeRasterFeedAndCut(cutMode?: CutMode, feedLines = 5): Uint8Array {
  if (feedLines !== 0 && !isCountUpTo(feedLines, 255)) throw new Error('Invalid raster feed count');
  return concatBytes([feed(feedLines), cut(cutMode)]);
}

/** Exported for tests; the register does not call it. */
export function encodeWholeReceiptRaster(
  unit: RasterSemanticUnit,
  capabilities: RasterPrinter,
  cutMode: CutMode,
): Uint8Array {
  return concatBytes([encodeRasterUnits([unit], capabilities, 'whole-receipt'), encodeRasterFeedAndCut(cutMode)]);
}

/** Exported for tests; the register does not call it. */
export function encodeMixedPrintParts(
  parts: readonly PrintPart[],
  capabilities: RasterPrinter,
  cutMode: CutMode,
): Uint8Array {
  return concatBytes([
    ...parts.map((part) => (part.kind === 'native' ? part.bytes : encodeRasterUnits([part.unit], capabilities))),
    encodeRasterFeedAndCut(cutMode),
  ]);
}

/** For the test page: a bar that shows the margins, a checkerboard, and solid black that shows dead dots. */
export function buildRasterDiagnosticBands(
  widthDots: number,
  maxBandHeight = DEFAULT_RASTER_MAX_BAND_HEIGHT,
): RasterBand[] {
  if (!isCountUpTo(widthDots, MAX_RASTER_WIDTH_DOTS)) throw new Error('Invalid diagnostic raster width');
  if (!isCountUpTo(maxBandHeight, DEFAULT_RASTER_MAX_BAND_HEIGHT))
    throw new Error('Invalid diagnostic raster band height');
  const section = (rows: number, isBlack: (x: number, y: number) => boolean) => {
    const pixels = new Uint8Array(widthDots * rows).map((_, at) =>
      Number(isBlack(at % widthDots, Math.floor(at / widthDots))),
    );
    return sliceIntoBands(pixels, widthDots, maxBandHeight);
  };
  return [
    ...section(48, (x) => x >= 8 && x < widthDots - 8),
    ...section(48, (x, y) => (Math.floor(x / 8) + Math.floor(y / 8)) % 2 === 0),
    ...section(24, () => true),
  ];
}
