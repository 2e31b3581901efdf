import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { databaseAt } from '../db/schema-history.ts';
import { emptyFolder, launch } from '../support/process.ts';

vi.setConfig({ testTimeout: 120_000 });

const GARBAGE = 'This is no database. '.repeat(100);

function withZeroedPage(name: string): Buffer {
  const db = databaseAt(LATEST_SCHEMA_VERSION);
  const page = Number(db.prepare('SELECT rootpage FROM sqlite_master WHERE name = ?').pluck().get(name));
  const size = Number(db.pragma('page_size', { simple: true }));
  return db.serialize().fill(0, (page - 1) * size, page * size);
}

/** Makes a function of `fs` fail for one path. A file's mode would not do, because root may write to any file. */
function failing(call: 'accessSync' | 'writeFileSync', path: string, code: string): string[] {
  const module = `
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    const real = fs.${call};
    fs.${call} = (path, content, ...rest) => {
      // Even a full disk takes an empty text.
      if (path !== ${JSON.stringify(path)} || content === '') return real(path, content, ...rest);
      throw Object.assign(new Error('${code}'), { code: '${code}' });
    };
    syncBuiltinESMExports();`;
  return ['--import', `data:text/javascript,${encodeURIComponent(module)}`];
}

/** The line that says why, from a start that must end with 1 and print no stack. */
async function refusalOf(dataDir: string, nodeOptions?: string[]): Promise<string | undefined> {
  const register = launch(dataDir, {}, nodeOptions);
  await register.says('Failed to start Mirel: ');
  expect(await register.exitCode).toBe(1);
  expect(register.output()).not.toMatch(/^\s+at /m);
  return /^Failed to start Mirel: (.*)/m.exec(register.output())?.[1];
}

it.each([
  ['mirel.db', 'a bad header', () => GARBAGE, 'copy a backup to this path'],
  ['mirel.db', 'a damaged settings page', () => withZeroedPage('settings'), 'copy a backup to this path'],
  ['instance.lock', 'garbage', () => GARBAGE, 'delete the file'],
  ['backups', 'a file in its place', () => '', 'Move away what is in its place'],
])('names %s with %s, and what to do', async (name, _fault, content, advice) => {
  const dataDir = emptyFolder();
  writeFileSync(join(dataDir, name), content());
  const line = await refusalOf(dataDir);
  expect(line).toContain(join(dataDir, name));
  expect(line).toContain(advice);
});

it.each(['mirel.db', 'instance.lock'])('names %s when it may not write to it', async (name) => {
  const dataDir = emptyFolder();
  const path = join(dataDir, name);
  const line = await refusalOf(dataDir, failing('accessSync', path, 'EACCES'));
  expect(line).toContain(`Cannot write to ${path} (EACCES). Give this user`);
});

it('does not bury the reason under stacks when the log file takes no more lines', async () => {
  const dataDir = emptyFolder();
  writeFileSync(join(dataDir, 'mirel.db'), GARBAGE);
  const fullDisk = failing('writeFileSync', join(dataDir, 'logs', 'main.log'), 'ENOSPC');
  expect(await refusalOf(dataDir, fullDisk)).toContain('It is damaged');
});

it('names a data folder that is a file', async () => {
  const path = join(emptyFolder(), 'data');
  writeFileSync(path, '');
  expect(await refusalOf(path)).toContain(`Cannot use the data folder ${path} (EEXIST). Make it a folder`);
});

it('refuses a newer database, and changes no byte of it', async () => {
  const dataDir = emptyFolder();
  const newer = databaseAt(LATEST_SCHEMA_VERSION).exec('PRAGMA user_version = 999').serialize();
  writeFileSync(join(dataDir, 'mirel.db'), newer);
  expect(await refusalOf(dataDir)).toContain('Database schema (v999) is newer');
  expect(readFileSync(join(dataDir, 'mirel.db')).equals(newer)).toBe(true);
});
