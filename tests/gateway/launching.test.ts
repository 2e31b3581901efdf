/** The ways in which an operator starts and stops the built register. */
import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { buildServer, emptyFolder, launchBuilt, launchProgram } from '../support/process.ts';

vi.setConfig({ testTimeout: 120_000 });

it('answers a request for help, and anything that it does not know, with the usage and touches nothing', async () => {
  const [server, dataDir] = [buildServer(), join(emptyFolder(), 'data')];
  const cases = [
    [['--help'], 0],
    [['--restor', 'backup.db'], 2],
    [['backup.db'], 2],
    [['--restore'], 2],
    [['--restore='], 2],
    [['--restore', 'one.db', 'two.db'], 2],
  ] as const;
  for (const [args, code] of cases) {
    const run = launchBuilt([server, ...args], dataDir);
    await run.says('Usage: ');
    expect(await run.exitCode, args.join(' ')).toBe(code);
  }
  expect(existsSync(dataDir)).toBe(false);
});

it('says what to do when there is no shop to restore into, and creates none', async () => {
  const [server, dataDir, backup] = [buildServer(), emptyFolder(), join(emptyFolder(), 'backup.db')];
  writeFileSync(backup, 'a backup');
  const run = launchBuilt([server, `--restore=${backup}`], dataDir);
  await run.says(`There is no shop to restore into. Copy the backup to ${join(dataDir, 'mirel.db')}`);
  expect([await run.exitCode, readdirSync(dataDir)]).toEqual([1, []]);
  expect(run.output()).toContain('-wal and -shm');
});

it('shuts down when its terminal hangs up', async () => {
  const register = launchBuilt([buildServer()], emptyFolder());
  await register.ready();
  register.child.kill('SIGHUP');
  await register.says('[DB] Database closed');
  expect(await register.exitCode).toBe(0);
});

it('shuts down when "npm start" is told to stop', async () => {
  const cwd = dirname(dirname(buildServer()));
  // The option skips only the build that comes first.
  const npm = launchProgram('npm', ['start', '--ignore-scripts', '--no-update-notifier'], emptyFolder(), { cwd });
  await npm.ready();
  npm.child.kill('SIGTERM');
  await npm.says('[DB] Database closed');
  expect(await npm.exitCode).toBe(0);
});

it('says in one line that the SQLite driver cannot be loaded', async () => {
  const server = buildServer();
  const packages = join(dirname(dirname(server)), 'node_modules');
  for (const name of readdirSync(packages).filter((name) => name.startsWith('better-sqlite3'))) {
    rmSync(join(packages, name));
  }
  const run = launchBuilt([server], emptyFolder());
  expect(await run.exitCode).toBe(1);
  expect(run.output()).toMatch(/\nFailed to start Mirel: Cannot load the SQLite driver \(Cannot find module .+\n$/);
});
