import { execFileSync, type SpawnOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import manifest from '../../package.json' with { type: 'json' };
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

/** Builds the register beside its manifest and its production packages, and gives the path of the built entry point. */
export function buildServer(): string {
  const root = emptyFolder();
  execFileSync(process.execPath, ['--import', 'tsx', 'scripts/build.ts', join(root, 'dist')]);
  copyFileSync('package.json', join(root, 'package.json'));
  // Without Electron's updater, which a register without a window must never need.
  const packages = Object.keys({ ...manifest.dependencies, ...manifest.optionalDependencies });
  for (const name of packages.filter((name) => name !== 'electron-updater')) {
    const link = join(root, 'node_modules', name);
    mkdirSync(dirname(link), { recursive: true });
    symlinkSync(resolve('node_modules', name), link, 'junction');
  }
  return join(root, 'dist', 'server.js');
}

/** The built entry point and its arguments, started from the root folder as a service manager would. */
export function launchBuilt(args: string[], dataDir: string) {
  return launchProgram(process.execPath, args, dataDir, { cwd: '/' });
}

export function launchNode(args: string[], dataDir: string, env: Record<string, string> = {}) {
  return launchProgram(process.execPath, args, dataDir, { env });
}

/** A program that runs the register on this data folder and on free ports. It is killed when the test ends. */
export function launchProgram(program: string, args: string[], dataDir: string, { cwd, env }: SpawnOptions) {
  const child = spawn(program, args, {
    cwd,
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
    output: () => output,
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
