/** Builds the register and the floor server, and runs each as a process of its own. */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { buildSync } from 'esbuild';
import { unlessUnreadable } from '../src/rules/errors.ts';
import { sumOf } from '../src/rules/lists.ts';
import { Client } from './client.ts';
import { options } from './options.ts';

/** Not `dist/`, which may be in use. It must be inside the project, or Node would parse the bundle twice. */
const BUILD_FOLDER = 'release/bench';
const MEASURED_BUILD = options.build ?? BUILD_FOLDER;
const FLOOR = join(BUILD_FOLDER, 'floor.mjs');

const LISTENING = /HTTP server running on http:\/\/localhost:(\d+)\n/g;

const running = new Set<ChildProcess>();

export interface Server {
  /** For the register: the main listener, the kitchen's and the Server App's. */
  readonly ports: readonly number[];
  /** From the launch until every listener had answered a request. */
  readonly launchMs: number;
  residentMegabytes(): number;
  /** Resident memory with that of its child processes, and quick enough to be sampled. NaN except on Linux. */
  totalMegabytes(): number;
  stop(): Promise<void>;
}

export function buildServers(): void {
  if (!options.build)
    execFileSync(process.execPath, ['--import', 'tsx', 'scripts/build.ts', BUILD_FOLDER], { stdio: 'inherit' });
  buildSync({
    entryPoints: ['bench/floor-server.ts'],
    outfile: FLOOR,
    bundle: true,
    packages: 'external',
    format: 'esm',
    platform: 'node',
  });
}

export function launchRegister(dataDir: string, build = MEASURED_BUILD): Promise<Server> {
  return launch([join(build, 'server.js')], dataDir, 3);
}

export function launchFloor(dataDir: string): Promise<Server> {
  return launch([FLOOR, dataDir], dataDir, 1);
}

/** The register's own command, which runs in place of a start. */
export async function restoreBackup(dataDir: string, backupPath: string, masterPin: string): Promise<void> {
  const { child, output, exitCode } = start([join(MEASURED_BUILD, 'server.js'), '--restore', backupPath], dataDir);
  child.stdin.end(`${masterPin}\n`);
  if ((await exitCode) !== 0) throw new Error(`The restore failed:\n${output()}`);
}

export function killServers(): void {
  for (const child of running) child.kill('SIGKILL');
}

async function launch(args: string[], dataDir: string, listeners: number): Promise<Server> {
  const launchedAt = performance.now();
  const { child, output, exitCode } = start(args, dataDir);
  const ports = await new Promise<number[]>((resolve, reject) => {
    child.stdout.on('data', function findPorts() {
      const found = [...output().matchAll(LISTENING)].map(([, port]) => Number(port));
      if (found.length < listeners) return;
      child.stdout.off('data', findPorts);
      resolve(found);
    });
    void exitCode.then(() => reject(new Error(`${args[0]} ended while starting:\n${output()}`)));
  });
  await Promise.all(ports.map((port) => new Client(port).get('/api/health')));
  return {
    ports,
    launchMs: performance.now() - launchedAt,
    residentMegabytes: () => Number(execFileSync('ps', ['-o', 'rss=', '-p', String(child.pid)])) / 1024,
    totalMegabytes: () => (process.platform === 'linux' ? totalMegabytesOf(String(child.pid)) : Number.NaN),
    async stop() {
      child.kill('SIGTERM');
      await exitCode;
    },
  };
}

function totalMegabytesOf(pid: string): number {
  // A child may end at any moment.
  const read = (file: string) => unlessUnreadable(() => readFileSync(`/proc/${pid}/${file}`, 'utf8')) ?? '';
  const kilobytes = Number(/^VmRSS:\s*(\d+)/m.exec(read('status'))?.[1] ?? 0);
  const children: string[] = read(`task/${pid}/children`).match(/\d+/g) ?? [];
  return kilobytes / 1024 + sumOf(children, totalMegabytesOf);
}

function start(args: string[], dataDir: string) {
  // Nothing else of this environment is passed on: it might switch a link on.
  const env = {
    PATH: process.env.PATH,
    NODE_OPTIONS: process.env.NODE_OPTIONS,
    MIREL_E2E_USER_DATA_DIR: dataDir,
    MIREL_E2E_SKIP_OPTIONAL_NETWORK: '1',
    PORT: '0',
    KDS_PORT: '0',
    SERVER_APP_PORT: '0',
  };
  const child = spawn(process.execPath, args, { env });
  running.add(child);
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.on('data', (chunk) => {
      output += chunk;
    });
  }
  const exitCode = once(child, 'close').then(([code]) => {
    running.delete(child);
    return code;
  });
  return { child, output: () => output, exitCode };
}
