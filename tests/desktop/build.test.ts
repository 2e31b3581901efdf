import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { buildServer } from '../support/process.ts';

/** The packages that the scripts in a folder load. */
function packagesLoadedIn(folder: string, extension: string): Set<string | undefined> {
  const scripts = readdirSync(folder).filter((name) => name.endsWith(extension));
  const code = scripts.map((name) => readFileSync(join(folder, name), 'utf8')).join('\n');
  return new Set([...code.matchAll(/(?:\bfrom |\b(?:require|import)\()"([^."][^"]*)"/g)].map(([, name]) => name));
}

it('builds bridge scripts that load only Electron, and a windowless register that never loads it', () => {
  const dist = dirname(buildServer());
  const desktop = join(dist, 'desktop');

  expect(readdirSync(desktop)).toEqual(expect.arrayContaining(['main.js', 'preload.cjs', 'raster-preload.cjs']));
  expect([...packagesLoadedIn(desktop, '.cjs')]).toEqual(['electron']);
  expect(packagesLoadedIn(desktop, '.js')).toContain('electron');
  expect(packagesLoadedIn(dist, '.js')).not.toContain('electron');
}, 90_000);

// The package says so itself, but "npm ci" reads only the lock file, and "npm install" drops the line from there.
it('keeps "npm ci" from running node-gyp, which needs Python and make, for a compiled SQLite package', () => {
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'));
  expect(packages['node_modules/better-sqlite3']).toMatchObject({ gypfile: false });
});
