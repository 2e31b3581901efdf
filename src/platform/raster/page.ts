import { paintRasterRequest } from '../../print/raster/painter.ts';

/** The hidden window's page. It refers to nothing outside itself: fonts come inside the requests. */
export function rasterRendererHtml(): string {
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<title>Mirel raster surface</title>
<style>html, body { margin: 0; background: #fff; } canvas { display: block; }</style>
</head>
<body>
<script>
(() => {
  const bridge = window.__mirelRaster;
  if (!bridge) return;
  // A compiler that keeps function names leaves calls of this in the painter's text.
  const __name = (named) => named;
  const paintRasterRequest = ${String(paintRasterRequest)};
  const loadedFonts = new Set();

  const isValid = (request) =>
    request?.version === 1 && typeof request.text === 'string' && typeof request.financial === 'boolean' &&
    (!request.bundledFont || /^[\\w -]{1,64}$/.test(request.bundledFont.family ?? ''));

  async function loadFont({ family, dataUrl }) {
    const key = family + '|' + dataUrl;
    if (loadedFonts.has(key)) return;
    document.fonts.add(await new FontFace(family, 'url(' + dataUrl + ')').load());
    loadedFonts.add(key);
  }

  async function handle(request) {
    const failed = (code, detail) => ({ version: 1, requestId: request?.requestId ?? '', ok: false, code, detail });
    if (!isValid(request)) return failed('invalid-request', 'Raster request failed validation');
    try {
      if (request.bundledFont) await loadFont(request.bundledFont);
    } catch (error) {
      return failed('font-unavailable', String(error?.message ?? error));
    }
    try {
      return paintRasterRequest(request, () => document.createElement('canvas'));
    } catch (error) {
      return failed('render-failed', String(error?.message ?? error));
    }
  }

  bridge.onRequest(async (message) => bridge.sendResult({ version: 1, result: await handle(message?.request) }));
})();
</script>
</body>
</html>`;
}
