/** The surface in a hidden window. The shell makes the window; everything else about it is here. */
import { rasterRendererHtml } from './page.ts';
import {
  RASTER_READY,
  RASTER_REQUEST,
  RASTER_RESULT,
  type RasterSurface,
  type RasterSurfaceEvents,
  SURFACE_CLOSED,
} from './surface.ts';

type MessageListener = (event: { sender: unknown }, message: unknown) => void;

/** The process's side of the named messages, which all windows share. */
export interface MessageChannel {
  on(name: string, listener: MessageListener): unknown;
  removeListener(name: string, listener: MessageListener): unknown;
}

export interface RasterWindow extends NodeJS.EventEmitter {
  readonly webContents: NodeJS.EventEmitter & { send(name: string, message: unknown): void };
  loadURL(url: string): Promise<void>;
  isDestroyed(): boolean;
  destroy(): void;
}

/** `preloadPath` is the script that exposes `createRasterBridge` to the page. */
export function rasterWindowOptions(preloadPath: string) {
  const webPreferences = { preload: preloadPath, contextIsolation: true, nodeIntegration: false, sandbox: true };
  return { show: false, width: 1, height: 1, webPreferences };
}

export function openWindowSurface(
  window: RasterWindow,
  ipc: MessageChannel,
  events: RasterSurfaceEvents,
): RasterSurface {
  const page = window.webContents;
  const isSurfaceSender = (sender: unknown) => sender === page;
  const onReady: MessageListener = ({ sender }) => isSurfaceSender(sender) && events.onReady();
  const onResult: MessageListener = ({ sender }, message) => isSurfaceSender(sender) && events.onResult(message);
  const onSurfaceClosed = () => events.onFailure(SURFACE_CLOSED);
  const onRenderProcessGone = () => events.onFailure('Raster renderer process exited');
  const onLoadFailure = (_event: unknown, code: number, description: string) =>
    events.onFailure(`Raster surface failed to load (${code}): ${description}`);

  ipc.on(RASTER_READY, onReady);
  ipc.on(RASTER_RESULT, onResult);
  window.on('closed', onSurfaceClosed);
  page.on('did-fail-load', onLoadFailure).on('render-process-gone', onRenderProcessGone);
  // The rejection only repeats "did-fail-load".
  window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(rasterRendererHtml())}`).catch(() => {});

  return {
    send: (message) => page.send(RASTER_REQUEST, message),
    isDestroyed: () => window.isDestroyed(),
    destroy() {
      ipc.removeListener(RASTER_READY, onReady);
      ipc.removeListener(RASTER_RESULT, onResult);
      window.removeListener('closed', onSurfaceClosed);
      page.removeListener('did-fail-load', onLoadFailure).removeListener('render-process-gone', onRenderProcessGone);
      if (!window.isDestroyed()) window.destroy();
    },
  };
}
