import { log } from '../../platform/log.ts';
import { isThermalTextRepresentable, textAsSent } from '../../print/escpos/capabilities.ts';
import { plainBlanks } from '../../print/layouts/money-text.ts';
import { rasterCapabilityEnabled } from '../../print/raster/bands.ts';
import { stripTokens } from '../../print/text/tokens.ts';
import type { PrintWarning } from '../../print/text/warnings.ts';
import { nativePaper, type PaperOptions } from '../paper.ts';
import { type RasterizedDocument, rasterizeDocumentLines } from '../raster/raster-pass.ts';
import type { Printout } from './job.ts';

/** A pack template brings its own `columns`. */
type Layout = (paper: PaperOptions) => Parameters<typeof rasterizeDocumentLines>[0] & { columns?: number };

/** For each kind of job, the passes whose warnings are returned when no line had to be drawn. */
const WARNINGS_WITHOUT_IMAGES = {
  receipt: ['native'],
  kot: ['raster'],
  'delivery-slip': ['native', 'raster'],
  'payment-ticket': ['native'],
  'z-report': ['native'],
  menu: ['native'],
} as const;

/** How long a document waits for its images when text can say the same, though respelled: at first, and for each line. */
const PATIENCE_MS = 3000;
const PATIENCE_PER_LINE_MS = 50;

/**
 * Images replace the text only when all of them were drawn. After a failure the warnings of both passes are returned,
 * so that the job is refused if either pass lost a money row. A row that the text has, though respelled, is not lost.
 */
export async function rasterizeIfEnabled(
  kind: keyof typeof WARNINGS_WITHOUT_IMAGES,
  { data, warnings }: Printout,
  layOut: Layout,
  paper: PaperOptions,
): Promise<RasterizedDocument> {
  const native = { data, warnings, rasterSelected: false, rasterFailed: false };
  if (!rasterCapabilityEnabled(paper.capabilities)) return native;

  const sheet = layOut(paper);
  const { capabilities } = nativePaper(paper);
  const printsAsText = (line: string) =>
    isThermalTextRepresentable(textAsSent(plainBlanks(stripTokens(line)), capabilities), capabilities);
  const isWhole = warnings.length === 0 && sheet.lines.every(printsAsText);

  const drawing = rasterizeDocumentLines(sheet, { ...paper, columns: sheet.columns ?? paper.columns }, kind);
  const raster = await (isWhole ? Promise.race([drawing, lateFor(sheet.lines)]) : drawing);
  if (!raster || raster.rasterFailed) {
    log.warn(`[Printer] Could not draw the ${kind}, so only its text is left. Are fonts installed?`);
    const isLost = ({ text }: PrintWarning) => !isWhole && (text === '' || !text.split('\n').every(printsAsText));
    return { ...native, warnings: [...warnings, ...(raster?.warnings ?? []).filter(isLost)], rasterFailed: true };
  }
  if (raster.rasterSelected) return raster;
  const passes = { native, raster };
  return { ...native, warnings: WARNINGS_WITHOUT_IMAGES[kind].flatMap((pass) => passes[pass].warnings) };
}

function lateFor(lines: readonly string[]): Promise<undefined> {
  const patience = PATIENCE_MS + PATIENCE_PER_LINE_MS * lines.length;
  return new Promise((resolve) => void setTimeout(() => resolve(undefined), patience).unref());
}
