import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import { Client } from './client.ts';
import { emailOf, PASSWORD, setupRequest } from './shop.ts';

const PATIENCE = { timeout: 60_000, interval: 20 };

export function emptyFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'mirel-test-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** The real entry point, in a process of its own. */
export function launch(dataDir: string, env: Record<string, string> = {}, nodeOptions: string[] = []) {
  return launchNode(['--import', 'tsx', ...nodeOptions, 'src/server.ts'], dataDir, env);
}

/** Builds the register beside its manifest and its packages, and gives the path of the built entry point. */
export function buildServer(): string {
  const root = emptyFolder();
  execFileSync(process.execPath, ['--import', 'tsx', 'scripts/build.ts', join(root, 'dist')]);
  copyFileSync('package.json', join(root, 'package.json'));
  mkdirSync(join(root, 'node_modules'));
  // Without Electron, which a register without a window must never need.
  for (const name of readdirSync('node_modules').filter((name) => !/^(\.|electron(-updater)?$)/.test(name))) {
    symlinkSync(resolve('node_modules', name), join(root, 'node_modules', name), 'junction');
  }
  return join(root, 'dist', 'server.js');
}

/** Node with these arguments, on this data folder and on free ports. It is killed when the test ends. */
export function launchNode(args: string[], dataDir: string, env: Record<string, string> = {}) {
  const child = spawn(process.execPath, args, {
    env: { ...process.env, MIREL_E2E_USER_DATA_DIR: dataDir, PORT: '0', KDS_PORT: '0', SERVER_APP_PORT: '0', ...env },
  });
  onTestFinished(() => void child.kill('SIGKILL'));
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.on('data', (chunk) => {
      output += chunk;
    });
  }
  const says = (line: string) => vi.waitFor(() => expect(output).toContain(line), PATIENCE);
  return {
    child,
    says,
    exitCode: once(child, 'close').then(([code]) => code),
    async ready() {
      await says('[Mirel] Ready!');
      const ports = [...output.matchAll(/HTTP server running on http:\/\/localhost:(\d+)/g)].map(([, port]) => port);
      const client = (index: number) => new Client(`http://127.0.0.1:${ports[index]}`);
      return { main: client(0), kitchen: client(1), serverApp: client(2) };
    },
  };
}

/** Waits for a launched register, and gives its owner's till. */
export async function signInOwner(register: ReturnType<typeof launch>, { setUp = false } = {}): Promise<Client> {
  const { main } = await register.ready();
  if (setUp) await main.post('/api/auth/setup/initialize', setupRequest()).ok();
  const { access_token } = await main.post('/api/auth/login', { email: emailOf('owner'), password: PASSWORD }).ok();
  return main.withToken(access_token);
}
