import { RASTER_READY, RASTER_REQUEST, RASTER_RESULT } from './surface.ts';

type MessageListener = (event: unknown, message: unknown) => void;

/** The page's side of the named messages. */
export interface PageChannel {
  on(name: string, listener: MessageListener): unknown;
  removeListener(name: string, listener: MessageListener): unknown;
  send(name: string, message?: unknown): void;
}

/** The global `__mirelRaster`: all that the hidden page can reach. This runs in its sandbox, without Node. */
export function createRasterBridge(ipc: PageChannel) {
  let announced = false;
  return {
    onRequest(callback: (message: unknown) => void): () => void {
      const listener: MessageListener = (_event, message) => callback(message);
      ipc.on(RASTER_REQUEST, listener);
      if (!announced) ipc.send(RASTER_READY);
      announced = true;
      return () => void ipc.removeListener(RASTER_REQUEST, listener);
    },
    sendResult: (result: unknown) => ipc.send(RASTER_RESULT, result),
  };
}
