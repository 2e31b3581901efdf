/** The one renderer of all prints: made when first needed, and closed when the shop has not needed it for a while. */
import { host } from '../../platform/host.ts';
import { ChromiumRasterRenderer } from './renderer.ts';

const DEFAULT_RASTER_IDLE_TIMEOUT_MS = 300_000;

let shared: ChromiumRasterRenderer | undefined;
let idleTimer: NodeJS.Timeout | undefined;

export function getSharedRasterRenderer(): ChromiumRasterRenderer {
  if (!shared || shared.isDestroyed()) {
    const isRetry = shared?.hasHung;
    destroySharedRasterRenderer();
    shared = new ChromiumRasterRenderer({
      openSurface: (events) => host().openRasterSurface(events),
      onActivity: resetSharedRasterIdleTimer,
      isRetry,
    });
  }
  resetSharedRasterIdleTimer();
  return shared;
}

export function destroySharedRasterRenderer(): void {
  clearTimeout(idleTimer);
  const renderer = shared;
  shared = undefined;
  renderer?.destroy();
}

function resetSharedRasterIdleTimer(): void {
  clearTimeout(idleTimer);
  idleTimer = setTimeout(destroySharedRasterRenderer, DEFAULT_RASTER_IDLE_TIMEOUT_MS).unref();
}
