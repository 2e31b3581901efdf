/** Prints as images the lines that the printer cannot show as text. */
import { host } from '../../platform/host.ts';
import { isThermalTextRepresentable, type ThermalCapabilities } from '../../print/escpos/capabilities.ts';
import { buildEscPos } from '../../print/escpos/encoder.ts';
import type { Sheet } from '../../print/layouts/sheet.ts';
import {
  applyTextSizeToRasterInput,
  type RasterFailure,
  renderUnsupportedRasterLines,
} from '../../print/raster/line-groups.ts';
import { dotsForColumns } from '../../print/text/paper-width.ts';
import { physicalColumnsForTextSize } from '../../print/text/text-size.ts';
import type { PrintWarning } from '../../print/text/warnings.ts';
import { errorMessage } from '../../rules/errors.ts';
import type { PaperOptions } from '../paper.ts';
import { getSharedRasterRenderer } from './shared-renderer.ts';

export interface RasterizedDocument {
  data: Buffer;
  warnings: PrintWarning[];
  /** At least one line became an image. */
  rasterSelected: boolean;
  /** Something is missing from `data`. */
  rasterFailed: boolean;
}

type DocumentLines = Pick<Sheet, 'lines'> & Partial<Sheet> & { warnings?: readonly PrintWarning[] };

const isAboutLine = ({ kind }: PrintWarning) => kind === 'line' || kind === 'financial';

export async function rasterizeDocumentLines(
  document: DocumentLines,
  paper: PaperOptions,
  requestPrefix: string,
): Promise<RasterizedDocument> {
  const { capabilities } = paper;
  // The layout's warnings about lines are dropped: they only say what cannot be printed as text.
  const inherited = (document.warnings ?? []).filter((warning) => !isAboutLine(warning));
  const moneyRow = unprintableMoneyRow(document, capabilities);
  let financial = moneyRow !== undefined;
  try {
    await host().whenRasterRendererReady();
    const { lines, groups } = applyTextSizeToRasterInput(
      document.lines,
      document.rasterGroups,
      capabilities.textSize ?? 'normal',
    );
    const renderer = getSharedRasterRenderer();
    const { units, failures } = await renderUnsupportedRasterLines(
      renderer,
      lines,
      withLineWidth(paper),
      requestPrefix,
      groups,
    );
    financial = units.some(({ unit }) => unit.financial) || failures.some((failure) => failure.financial);

    const warnings = [...inherited];
    const { financialLineRanges } = document;
    const options = { ...paper, financialLineRanges, rasterUnits: units, rasterFailures: failures };
    const data = buildEscPos(document.lines, paper.useUnicode, options, warnings);
    warnings.push(...failures.map(warningOf));
    return { data, warnings, rasterSelected: units.length > 0, rasterFailed: warnings.some(isAboutLine) };
  } catch (error) {
    const message = `Raster rendering failed: ${errorMessage(error)}`;
    const warning: PrintWarning = financial
      ? { field: 'financial row', text: moneyRow ?? '', message, kind: 'financial' }
      : { field: 'raster renderer', text: '', message, kind: 'line' };
    return { data: Buffer.alloc(0), warnings: [...inherited, warning], rasterSelected: false, rasterFailed: true };
  }
}

/** Drawn amounts end where those in text do, also where a template is narrower than the paper. */
function withLineWidth({ columns, capabilities }: PaperOptions): ThermalCapabilities {
  const { raster, textSize = 'normal' } = capabilities;
  const lineDots = dotsForColumns(physicalColumnsForTextSize(columns, textSize));
  return { ...capabilities, raster: { ...raster, lineDots: Math.min(lineDots, raster.widthDots) } };
}

function unprintableMoneyRow({ lines, rasterGroups = [] }: DocumentLines, capabilities: ThermalCapabilities) {
  return rasterGroups
    .flatMap(({ sourceLines, lineIndex, lineCount, financialSourceLines, financial }) =>
      (sourceLines ?? lines.slice(lineIndex, lineIndex + lineCount)).filter(
        (_, row) => financialSourceLines?.[row] ?? financial,
      ),
    )
    .find((text) => text && !isThermalTextRepresentable(text, capabilities));
}

function warningOf({ financial, text, code, detail }: RasterFailure): PrintWarning {
  const message = `Raster rendering failed (${code}): ${detail}`;
  return financial
    ? { field: 'financial row', text, message, kind: 'financial' }
    : { field: 'receipt line', text, message, kind: 'line' };
}
