/**
 * `run` starts the desktop application and `package` builds its installers; further arguments are passed on. Electron
 * needs its own build of the SQLite addon, so both work on a copy in `release/app`, with its own `node_modules`.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';

const STAGE = 'release/app';
const SHIPPED = [
  'package.json',
  'package-lock.json',
  'assets',
  'frontend/out',
  'build-identity.json',
  'google-drive-client.json',
];
const INSTALLED_LOCK = join(STAGE, 'node_modules', '.installed-lock.json');

const TSX = 'node_modules/tsx/dist/cli.mjs';
const ELECTRON = 'node_modules/electron/cli.js';
const ELECTRON_BUILDER = 'node_modules/electron-builder/cli.js';

const [command, ...passedOn] = process.argv.slice(2);
const npm = process.env.npm_execpath;
if (!npm || (command !== 'run' && command !== 'package')) throw new Error('Use "npm run desktop" or "npm run package"');

function node(...args: string[]): void {
  execFileSync(process.execPath, args, { stdio: 'inherit' });
}

function areDependenciesCurrent(): boolean {
  return existsSync(INSTALLED_LOCK) && readFileSync(INSTALLED_LOCK).equals(readFileSync('package-lock.json'));
}

mkdirSync(STAGE, { recursive: true });
for (const path of SHIPPED) {
  rmSync(join(STAGE, path), { recursive: true, force: true });
  if (existsSync(path)) cpSync(path, join(STAGE, path), { recursive: true });
}
node(TSX, 'scripts/build.ts', join(STAGE, 'dist'));
if (!areDependenciesCurrent()) {
  node(npm, 'ci', '--omit=dev', '--ignore-scripts', '--prefix', STAGE);
  cpSync('package-lock.json', INSTALLED_LOCK);
}

if (command === 'package') {
  node(ELECTRON_BUILDER, '--publish', 'never', ...passedOn);
} else {
  // Every time, because packaging may have left the addon of another processor there.
  node(ELECTRON_BUILDER, 'install-app-deps');
  node(ELECTRON, STAGE, ...passedOn);
}
