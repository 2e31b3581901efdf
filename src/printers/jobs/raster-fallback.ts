import { rasterCapabilityEnabled } from '../../print/raster/bands.ts';
import type { PaperOptions } from '../paper.ts';
import { rasterizeDocumentLines } from '../raster/raster-pass.ts';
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
} as const;

/**
 * Images replace the text only when all of them were drawn. After a failure the warnings of both passes are returned,
 * so that the job is refused if either pass lost a money row.
 */
export async function rasterizeIfEnabled(
  kind: keyof typeof WARNINGS_WITHOUT_IMAGES,
  native: Printout,
  layOut: Layout,
  paper: PaperOptions,
): Promise<Printout> {
  if (!rasterCapabilityEnabled(paper.capabilities)) return native;

  const sheet = layOut(paper);
  const raster = await rasterizeDocumentLines(sheet, { ...paper, columns: sheet.columns ?? paper.columns }, kind);
  if (raster.rasterFailed) return { data: native.data, warnings: [...native.warnings, ...raster.warnings] };
  if (raster.rasterSelected) return raster;
  const passes = { native, raster };
  return { data: native.data, warnings: WARNINGS_WITHOUT_IMAGES[kind].flatMap((pass) => passes[pass].warnings) };
}
