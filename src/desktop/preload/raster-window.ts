/** The bridge script of the hidden window that paints text for printers. */
import { contextBridge, ipcRenderer } from 'electron';
import { createRasterBridge } from '../../platform/raster/bridge.ts';

contextBridge.exposeInMainWorld('__mirelRaster', createRasterBridge(ipcRenderer));
