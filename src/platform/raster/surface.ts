/** Where text is painted for printers that lack its script: a hidden window, or a canvas in this process. */
import type { RasterRenderRequest } from '../../print/raster/messages.ts';

export const RASTER_READY = 'mirel:raster-ready';
export const RASTER_REQUEST = 'mirel:raster-request';
export const RASTER_RESULT = 'mirel:raster-result';

export const SURFACE_CLOSED = 'Raster surface was closed';
export const SURFACE_UNAVAILABLE = 'Raster surface is unavailable';

export interface RasterRequestMessage {
  version: 1;
  request: RasterRenderRequest;
}

/** None of these is called before the surface has been returned to its opener. */
export interface RasterSurfaceEvents {
  onReady(): void;
  /** The message may come from another process, and is unchecked. */
  onResult(message: unknown): void;
  /** The surface did not load, was closed or lost its process. It will answer nothing more. */
  onFailure(detail: string): void;
}

export interface RasterSurface {
  send(message: RasterRequestMessage): void;
  isDestroyed(): boolean;
  destroy(): void;
}
