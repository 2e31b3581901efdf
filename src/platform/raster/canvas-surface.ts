import { errorMessage } from '../../rules/errors.ts';
import { log } from '../log.ts';
import { type CanvasPainter, loadCanvasPainter } from './canvas-painter.ts';
import { type RasterSurface, type RasterSurfaceEvents, SURFACE_UNAVAILABLE } from './surface.ts';

/** The surface of a register without a window. */
export function openCanvasSurface(events: RasterSurfaceEvents, load = loadCanvasPainter): RasterSurface {
  let paint: CanvasPainter | undefined;
  let destroyed = false;
  load().then(
    (painter) => {
      paint = painter;
      events.onReady();
    },
    (error) => {
      log.error('[Printer] The canvas library could not be loaded:', error);
      events.onFailure(SURFACE_UNAVAILABLE);
    },
  );
  return {
    send({ request }) {
      // A turn of the event loop for each row, so that a long menu does not stall the tills.
      setImmediate(() => {
        if (destroyed || !paint) return;
        try {
          events.onResult({ version: 1, result: paint(request) });
        } catch (error) {
          events.onFailure(errorMessage(error));
        }
      });
    },
    isDestroyed: () => destroyed,
    destroy() {
      destroyed = true;
    },
  };
}
