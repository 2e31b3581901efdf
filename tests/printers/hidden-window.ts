import { EventEmitter } from 'node:events';
import { createRasterBridge } from '../../src/platform/raster/bridge.ts';
import type { RasterRenderRequest } from '../../src/print/raster/messages.ts';

export const REQUEST: RasterRenderRequest = {
  version: 1,
  requestId: 'row',
  text: 'Борщ',
  widthDots: 384,
  maxBandHeight: 200,
  direction: 'ltr',
  style: 'normal',
  financial: false,
  maxLines: 4,
};

/** Stands in for the shell's hidden window. The test plays the page, through the real bridge. */
export class HiddenWindow extends EventEmitter {
  private readonly toPage = new EventEmitter();
  readonly webContents = Object.assign(new EventEmitter(), {
    send: (name: string, message: unknown) => void this.toPage.emit(name, {}, message),
  });
  readonly bridge = createRasterBridge(
    Object.assign(this.toPage, {
      send: (name: string, message?: unknown) => void this.ipc.emit(name, { sender: this.webContents }, message),
    }),
  );
  url = '';
  private destroyed = false;

  constructor(private readonly ipc: EventEmitter) {
    super();
  }

  async loadURL(url: string): Promise<void> {
    this.url = url;
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  destroy(): void {
    this.destroyed = true;
    this.emit('closed');
  }
}
