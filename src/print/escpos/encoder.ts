/** Token lines to ESC/POS bytes. Printer commands enter a job only here, through raw-bytes lines and through raster units. */
import iconv from 'iconv-lite';
import { encodeRasterUnits, rasterCapabilityEnabled } from '../raster/bands.ts';
import type { RasterFailure, RasterUnitPlacement } from '../raster/line-groups.ts';
import { applyTextSizeToLines, physicalColumnsForTextSize } from '../text/text-size.ts';
import { rawBytesOf } from '../text/tokens.ts';
import type { PrintWarning } from '../text/warnings.ts';
import { mergeThermalCapabilities, selectThermalCodePage, type ThermalCapabilities } from './capabilities.ts';
import { escPosCodePageId, type ThermalCodePage } from './code-pages.ts';
import {
  type CutMode,
  concatBytes,
  cut,
  DRAWER_PULSE,
  emphasize,
  feed,
  INITIALISE,
  justify,
  LEAVE_CHINESE,
  LINE_FEED,
  printMode,
  STYLE_RESET,
  selectCodePage,
} from './commands.ts';
import { coversLine, type LineRange, liesWithin, overlap } from './line-ranges.ts';
import { prepareTextLine, type TextLine, type TextPrinter } from './text-line.ts';

/** Lines that carry money, besides those marked "{FINANCIAL}". */
export type FinancialLineRange = LineRange;

export interface EscPosBuildOptions {
  capabilities?: ThermalCapabilities;
  /** Layout columns. Without them no line is fitted. */
  columns?: number;
  arabicShaping?: boolean;
  cutMode?: CutMode;
  rasterUnits?: readonly RasterUnitPlacement[];
  rasterFailures?: readonly RasterFailure[];
  financialLineRanges?: readonly FinancialLineRange[];
}

interface BoundRasterUnits {
  /** The bands to send, by the first line that they replace. */
  images: Map<number, Uint8Array>;
  /** Lines that do not print as text: an image replaces them, or should have. */
  claimed: LineRange[];
  moneyRowFailed: boolean;
}

function bindRasterUnits(
  placements: readonly RasterUnitPlacement[],
  documentLength: number,
  capabilities: ThermalCapabilities,
  warnings: PrintWarning[] | undefined,
): BoundRasterUnits {
  const bound: BoundRasterUnits = { images: new Map(), claimed: [], moneyRowFailed: false };
  for (const { lineIndex, lineCount = 1, unit } of placements) {
    const range = { lineIndex, lineCount };
    const fail = (message: string) => {
      bound.moneyRowFailed ||= unit.financial;
      const [field, kind] = unit.financial
        ? (['financial row', 'financial'] as const)
        : (['receipt line', 'line'] as const);
      warnings?.push({ field, text: unit.unitId, message, kind });
    };
    const sharesStart = placements.filter((other) => other.lineIndex === lineIndex).length > 1;
    if (!liesWithin(range, documentLength)) fail('Raster unit line range is outside the print document');
    else if (sharesStart || bound.claimed.some((earlier) => overlap(earlier, range))) {
      fail('Multiple raster units share one line index');
    } else {
      bound.claimed.push(range);
      try {
        if (!rasterCapabilityEnabled(capabilities))
          throw new Error('Raster output is not enabled for this printer profile');
        bound.images.set(lineIndex, encodeRasterUnits([unit], capabilities));
      } catch (error) {
        if (!warnings || !(error instanceof Error)) throw error;
        fail(error.message);
      }
    }
  }
  return bound;
}

/** Collects a job's bytes and remembers the one piece of printer state that outlives a line: the code page. */
class JobWriter {
  readonly parts: ArrayLike<number>[] = [];
  readonly #printer: TextPrinter;
  #codePage: ThermalCodePage;

  constructor(printer: TextPrinter) {
    this.#printer = printer;
    this.#codePage = printer.capabilities.encoding.preferredCodePage;
  }

  initialise(): void {
    this.parts.push(INITIALISE);
    if (this.#printer.capabilities.encoding.startsInChinese) this.parts.push(LEAVE_CHINESE);
    this.parts.push(STYLE_RESET);
    if (this.#codePage !== 'ascii') this.parts.push(selectCodePage(escPosCodePageId(this.#codePage)));
  }

  unstyled(bytes: Uint8Array): void {
    this.parts.push(STYLE_RESET, bytes, STYLE_RESET);
  }

  text({ text, centred, bold, doubleHeight, doubleWidth, fontB }: TextLine): void {
    const mode = (doubleWidth ? 0x20 : 0) | (doubleHeight ? 0x10 : 0) | (bold ? 0x08 : 0) | (fontB ? 0x01 : 0);
    this.parts.push(justify(centred), printMode(mode));
    const codePage = this.#printer.legacyUnicode ? null : selectThermalCodePage(text, this.#printer.capabilities);
    if (codePage && codePage !== this.#codePage) {
      this.parts.push(selectCodePage(escPosCodePageId(codePage)));
      this.#codePage = codePage;
    }
    if (bold) this.parts.push(emphasize(true));
    this.parts.push(iconv.encode(text, codePage ?? 'utf8'), [LINE_FEED]);
  }
}

function textPrinter(
  useUnicode: boolean,
  { capabilities, arabicShaping, columns = 0 }: EscPosBuildOptions,
): TextPrinter {
  return {
    capabilities: mergeThermalCapabilities(capabilities, arabicShaping),
    legacyUnicode: useUnicode && !capabilities,
    physicalColumns:
      Number.isInteger(columns) && columns > 0
        ? physicalColumnsForTextSize(columns, capabilities?.textSize ?? 'normal')
        : Number.POSITIVE_INFINITY,
  };
}

/**
 * Encodes one job. A line that cannot print is left out with a warning; when it carries money the result is empty, so that
 * no receipt ever goes out with an amount missing.
 */
export function buildEscPos(
  tokenLines: readonly string[],
  useUnicode = false,
  options: EscPosBuildOptions = {},
  warnings?: PrintWarning[],
): Buffer {
  const { rasterUnits = [], rasterFailures = [], financialLineRanges = [] } = options;
  const printer = textPrinter(useUnicode, options);
  const lines = applyTextSizeToLines(tokenLines, printer.capabilities.textSize ?? 'normal');
  const raster = bindRasterUnits(rasterUnits, lines.length, printer.capabilities, warnings);
  if (raster.moneyRowFailed || rasterFailures.some((failure) => failure.financial)) return Buffer.alloc(0);

  const job = new JobWriter(printer);
  let moneyRowFailed = false;
  for (const [index, line] of lines.entries()) {
    const image = raster.images.get(index);
    if (coversLine(rasterFailures, index) || (!image && coversLine(raster.claimed, index))) continue;
    const rawBytes = rawBytesOf(line);
    if (image) job.unstyled(image);
    else if (rawBytes !== null) job.unstyled(Buffer.from(rawBytes, 'base64'));
    else if (line.trim() === '{INIT}') job.initialise();
    else if (line.trim() === '{FEED}') job.parts.push(feed());
    else if (line.trim() === '{CUT}') job.parts.push(feed(), cut(options.cutMode));
    else {
      const prepared = prepareTextLine(line, coversLine(financialLineRanges, index), printer);
      if ('message' in prepared) {
        warnings?.push(prepared);
        moneyRowFailed ||= prepared.kind === 'financial';
      } else {
        for (const row of prepared) job.text(row);
      }
    }
  }
  return moneyRowFailed ? Buffer.alloc(0) : Buffer.from(concatBytes(job.parts));
}

export function appendCashDrawerPulse(bytes: Uint8Array): Buffer {
  return Buffer.from(concatBytes([bytes, DRAWER_PULSE]));
}
