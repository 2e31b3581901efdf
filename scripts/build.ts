/** Bundles the entry points into `dist/`. Packages stay in `node_modules`, and what loads on first use stays apart. */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { type BuildOptions, build } from 'esbuild';

const outdir = process.argv[2] ?? 'dist';
const desktopDir = join(outdir, 'desktop');

/** Each entry looks for its reader beside itself. */
const reader = 'src/reads/reader.ts';

const REGISTER: BuildOptions = {
  bundle: true,
  splitting: true,
  format: 'esm',
  platform: 'node',
  target: 'node20',
  packages: 'external',
  charset: 'utf8',
  sourcemap: true,
  logLevel: 'warning',
};

rmSync(outdir, { recursive: true, force: true });
await build({ ...REGISTER, entryPoints: { server: 'src/server.ts', reader }, outdir });
await build({ ...REGISTER, entryPoints: { main: 'src/desktop/main.ts', reader }, outdir: desktopDir });

// A sandboxed bridge script can load only Electron, and only as CommonJS, so each is bundled into one file.
await build({
  entryPoints: {
    preload: 'src/desktop/preload/main-window.ts',
    'raster-preload': 'src/desktop/preload/raster-window.ts',
  },
  outdir: desktopDir,
  outExtension: { '.js': '.cjs' },
  bundle: true,
  format: 'cjs',
  platform: 'browser',
  external: ['electron'],
  logLevel: 'warning',
});
