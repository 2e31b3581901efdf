/** The raster painter on a Node canvas, for a register that runs without a window. */
import type { RasterFont } from '../../print/raster/bands.ts';
import type { RasterRenderRequest, RasterRenderResult } from '../../print/raster/messages.ts';
import { paintRasterRequest } from '../../print/raster/painter.ts';

/**
 * A browser searches the system for a missing glyph; this canvas uses only the families that it is given. These are for the
 * scripts and currency signs that the painter's own list lacks: Noto where it is installed, else what the system brings.
 */
const FALLBACK_FAMILIES = [
  'Noto Sans Arabic',
  'Noto Sans Hebrew',
  'Noto Sans Armenian',
  'Noto Sans Georgian',
  'Noto Sans CJK JP',
  'Noto Sans CJK KR',
  'Noto Sans Symbols',
  'Noto Sans Symbols2',
  'Arial',
  'Geeza Pro',
  'Yu Gothic',
  'Hiragino Sans',
  'Malgun Gothic',
  'Apple SD Gothic Neo',
  'DejaVu Sans',
];

export type CanvasPainter = (request: RasterRenderRequest) => RasterRenderResult;

/** Loads the canvas library, which registers the system's fonts in all their weights. Rejects when it cannot be loaded. */
export async function loadCanvasPainter(): Promise<CanvasPainter> {
  const { createCanvas, GlobalFonts } = await import('@napi-rs/canvas');
  const register = ({ family, dataUrl }: RasterFont) =>
    GlobalFonts.has(family) ||
    GlobalFonts.register(Buffer.from(dataUrl.split(',')[1] ?? '', 'base64'), family) !== null;
  const installed = FALLBACK_FAMILIES.filter((family) => GlobalFonts.has(family));
  // A canvas without a font paints nothing and reports no error.
  const hasFonts = GlobalFonts.families.length > 0;

  return (request) => {
    const { requestId, bundledFont } = request;
    if (bundledFont ? register(bundledFont) : hasFonts)
      return paintRasterRequest(request, () => createCanvas(1, 1), installed);
    const detail = bundledFont ? `Font ${bundledFont.family} could not be loaded` : 'No font is installed';
    return { version: 1, requestId, ok: false, code: 'font-unavailable', detail };
  };
}
