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

it('builds bridge scripts that load only Electron, and gives each entry its own SQLite package', () => {
  const dist = dirname(buildServer());
  const desktop = join(dist, 'desktop');
  const special = (folder: string) =>
    [...packagesLoadedIn(folder, '.js')].filter((name) => /^(better-sqlite3.*|electron)$/.test(name ?? '')).sort();

  expect(readdirSync(desktop)).toEqual(expect.arrayContaining(['main.js', 'preload.cjs', 'raster-preload.cjs']));
  expect([...packagesLoadedIn(desktop, '.cjs')]).toEqual(['electron']);
  expect(special(desktop)).toEqual(['better-sqlite3-desktop', 'electron']);
  expect(special(dist)).toEqual(['better-sqlite3']);
}, 90_000);

// The package says so itself, but "npm ci" reads only the lock file, and "npm install" drops the line from there.
it('keeps "npm ci" from running node-gyp, which needs Python and make, for the desktop’s SQLite package', () => {
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'));
  expect(packages['node_modules/better-sqlite3-desktop']).toMatchObject({ gypfile: false });
});
