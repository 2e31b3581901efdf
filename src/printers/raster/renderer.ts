/** Answers every raster request with exactly one result within the timeout, even if the surface fails. */
import { envText } from '../../platform/environment.ts';
import {
  type RasterSurface,
  type RasterSurfaceEvents,
  SURFACE_CLOSED,
  SURFACE_UNAVAILABLE,
} from '../../platform/raster/surface.ts';
import type { RasterRenderer } from '../../print/raster/line-groups.ts';
import {
  isRasterRenderRequest,
  isRasterRenderResult,
  type RasterFailureCode,
  type RasterRenderResult,
} from '../../print/raster/messages.ts';
import { errorMessage } from '../../rules/errors.ts';
import { fieldsOf } from '../../rules/fields.ts';

const DEFAULT_RENDER_TIMEOUT_MS = 15_000;
const MAX_RENDER_TIMEOUT_MS = 2_147_483_647;

interface RendererOptions {
  openSurface(events: RasterSurfaceEvents): RasterSurface;
  /** Called for every valid request. */
  onActivity?: () => void;
  /** The surface before this one hung. Not every document is to wait for the whole time-out again. */
  isRetry?: boolean;
}

function failed(requestId: string, detail: string, code: RasterFailureCode = 'render-failed'): RasterRenderResult {
  return { version: 1, requestId, ok: false, code, detail };
}

function renderTimeoutMs(): number {
  const value = Number(envText('RASTER_RENDER_TIMEOUT_MS'));
  return Number.isInteger(value) && value >= 1 && value <= MAX_RENDER_TIMEOUT_MS ? value : DEFAULT_RENDER_TIMEOUT_MS;
}

/** The surface is a hidden Chromium page in the desktop shell, and a canvas of this process without one. */
export class ChromiumRasterRenderer implements RasterRenderer {
  /** Whether the surface was closed because it did not answer. */
  hasHung = false;
  private readonly timeoutMs: number;
  private readonly pending = new Map<string, (result: RasterRenderResult) => void>();
  private readonly surface: RasterSurface;
  private readonly ready: Promise<void>;
  private settleReady = () => {};
  /** Why the surface is gone. A renderer never recovers; the next print makes a new one. */
  private readyError: string | undefined;

  constructor(private readonly options: RendererOptions) {
    this.timeoutMs = renderTimeoutMs() / (options.isRetry ? 3 : 1);
    this.surface = options.openSurface({
      onReady: () => this.settleReady(),
      onResult: (message) => this.onResult(message),
      onFailure: (detail) => this.failSurface(detail),
    });
    this.ready = new Promise((resolve) => {
      const readyTimer = setTimeout(() => this.giveUp('Raster surface readiness timed out'), this.timeoutMs);
      this.settleReady = () => {
        clearTimeout(readyTimer);
        resolve();
      };
    });
  }

  async render(request: unknown): Promise<RasterRenderResult> {
    if (!isRasterRenderRequest(request)) {
      const { requestId } = fieldsOf(request);
      return failed(
        typeof requestId === 'string' ? requestId : '',
        'Raster request failed validation',
        'invalid-request',
      );
    }
    const { requestId } = request;
    if (!this.isDestroyed()) {
      this.options.onActivity?.();
      await this.ready;
    }
    if (this.isDestroyed()) return failed(requestId, this.readyError || SURFACE_UNAVAILABLE);
    if (this.pending.has(requestId)) return failed(requestId, 'Duplicate raster request ID');

    return new Promise((resolve) => {
      const timer = setTimeout(() => this.giveUp('Raster rendering timed out'), this.timeoutMs);
      const answer = (result: RasterRenderResult) => {
        clearTimeout(timer);
        this.pending.delete(requestId);
        resolve(result);
      };
      this.pending.set(requestId, answer);
      try {
        this.surface.send({ version: 1, request });
      } catch (error) {
        answer(failed(requestId, errorMessage(error) || SURFACE_UNAVAILABLE));
      }
    });
  }

  isDestroyed(): boolean {
    return this.readyError !== undefined || this.surface.isDestroyed();
  }

  destroy(): void {
    this.failSurface(SURFACE_CLOSED);
  }

  /** A surface that hangs would keep every further row of the document waiting as long. */
  private giveUp(detail: string): void {
    this.hasHung = true;
    this.failSurface(detail);
  }

  private onResult(message: unknown): void {
    const { version, result } = fieldsOf(message);
    const { version: resultVersion, requestId } = fieldsOf(result);
    if (version !== 1 || resultVersion !== 1 || typeof requestId !== 'string') return;
    const answer = this.pending.get(requestId);
    answer?.(isRasterRenderResult(result) ? result : failed(requestId, 'Raster renderer returned an invalid result'));
  }

  private failSurface(detail: string): void {
    if (this.readyError !== undefined) return;
    this.readyError = detail;
    this.settleReady();
    for (const [requestId, answer] of this.pending) answer(failed(requestId, detail));
    try {
      this.surface.destroy();
    } catch {
      // The surface is no longer used, so the error does not matter.
    }
  }
}
