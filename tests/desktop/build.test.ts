import { execFileSync, spawn } from 'node:child_process';
import { copyFileSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { emptyFolder } from '../support/process.ts';

it('builds bridge scripts that load only Electron, and a server that serves without it', async () => {
  const root = emptyFolder();
  const dist = join(root, 'dist');
  execFileSync(process.execPath, ['--import', 'tsx', 'scripts/build.ts', dist]);
  for (const script of ['preload.cjs', 'raster-preload.cjs']) {
    const loaded = readFileSync(join(dist, script), 'utf8').match(/\b(require|import)\(.*?\)/g);
    expect(loaded).toEqual(['require("electron")']);
  }

  copyFileSync('package.json', join(root, 'package.json'));
  mkdirSync(join(root, 'node_modules'));
  for (const name of readdirSync('node_modules').filter((name) => !/^(\.|electron(-updater)?$)/.test(name))) {
    symlinkSync(resolve('node_modules', name), join(root, 'node_modules', name), 'junction');
  }
  const ports = { PORT: '0', KDS_PORT: '0', SERVER_APP_PORT: '0' };
  const env = { ...process.env, ...ports, MIREL_E2E_USER_DATA_DIR: join(root, 'data') };
  const server = spawn(process.execPath, [join(dist, 'server.js')], { env, stdio: ['ignore', 'pipe', 'inherit'] });
  const ended = new Promise((done) => server.on('close', done));
  onTestFinished(async () => {
    server.kill('SIGKILL');
    await ended;
  });
  const output: Buffer[] = [];
  server.stdout.on('data', (chunk) => output.push(chunk));

  await vi.waitFor(() => expect(output.join('')).toContain('[Mirel] Ready!'), { timeout: 60_000 });
  const port = /running on http:\/\/localhost:(\d+)/.exec(output.join(''))?.[1];
  expect((await fetch(`http://127.0.0.1:${port}/api/health`)).status).toBe(200);
}, 90_000);
