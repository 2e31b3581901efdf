/** What kind of build is running, and where its files lie. */
import { fileURLToPath } from 'node:url';
import { app } from 'electron';
import { envFlag, envText } from '../platform/environment.ts';

export const isMasBuild = envFlag('MAS_BUILD') || process.mas === true;
const isMsixBuild = process.platform === 'win32' && process.execPath.toLowerCase().includes('windowsapps');

/** The platform's store updates such a build. */
export const isStoreBuild = isMasBuild || isMsixBuild;
export const isDev = envText('NODE_ENV') === 'development' || !app.isPackaged;

/** The build puts both scripts beside the entry module. */
export const BRIDGE_SCRIPT = fileURLToPath(new URL('preload.cjs', import.meta.url));
export const RASTER_BRIDGE_SCRIPT = fileURLToPath(new URL('raster-preload.cjs', import.meta.url));
