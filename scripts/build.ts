/** Bundles the entry points into `dist/`. Packages stay in `node_modules`, and what loads on first use stays apart. */
import { rmSync } from 'node:fs';
import { build } from 'esbuild';

const outdir = process.argv[2] ?? 'dist';

rmSync(outdir, { recursive: true, force: true });
await build({
  entryPoints: { server: 'src/server.ts', desktop: 'src/desktop/main.ts', reader: 'src/reads/reader.ts' },
  outdir,
  bundle: true,
  splitting: true,
  format: 'esm',
  platform: 'node',
  target: 'node20',
  packages: 'external',
  charset: 'utf8',
  sourcemap: true,
  logLevel: 'warning',
});

// A sandboxed bridge script can load nothing but Electron, and only as CommonJS, so each is one closed file.
await build({
  entryPoints: {
    preload: 'src/desktop/preload/main-window.ts',
    'raster-preload': 'src/desktop/preload/raster-window.ts',
  },
  outdir,
  outExtension: { '.js': '.cjs' },
  bundle: true,
  format: 'cjs',
  platform: 'browser',
  external: ['electron'],
  logLevel: 'warning',
});
