/*
 * Runs the server's `--restore` mode as a real child process and checks its exit code, its output
 * and the products left afterwards. Parent and child work on one data folder, so the parent closes
 * its connection before each spawn and opens it again once the child is gone. Tea, a product added
 * after the backup, tells the two shops apart: it is there while the old shop stands and missing
 * once the backup has taken over.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, it, vi } from 'vitest';
import { wireDrive } from '../../src/app/wiring/drive.ts';
import { replacementBoundary } from '../../src/backup/boundary/boundary.ts';
import { writeRestoreIntent } from '../../src/backup/boundary/intent.ts';
import { createBackup } from '../../src/backup/files/create.ts';
import { closeDatabase } from '../../src/db/connection.ts';
import { initDatabase } from '../../src/db/open.ts';
import { host } from '../../src/platform/host.ts';
import { setMasterPin } from '../../src/shop/identity/master-pin.ts';
import { leftovers } from '../support/backup.ts';
import { addRow, openNewDatabase, useDataFolder } from '../support/data-folder.ts';
import { column } from '../support/rows.ts';

vi.setConfig({ testTimeout: 180_000 });
useDataFolder();

async function restoreFromCommandLine(file: string, pin: string, nodeOptions: string[] = []) {
  closeDatabase();
  // `nodeOptions` stand before the script, so a module given there with `--import` runs before
  // src/server.ts and can patch `node:fs` first.
  const child = spawn(process.execPath, ['--import', 'tsx', ...nodeOptions, 'src/server.ts', '--restore', file]);
  child.stdin.end(`${pin}\n`);
  // `close` comes only after both output streams have ended, and reading them meanwhile keeps a
  // talkative child from blocking on a full pipe. A child killed by a signal gives `null` as its
  // code.
  const [[code], ...output] = await Promise.all([once(child, 'close'), text(child.stdout), text(child.stderr)]);
  initDatabase();
  return { code, output: output.join(''), products: column('SELECT name FROM products') };
}

it('restores for the Master PIN on standard input, unless a register is running', async () => {
  openNewDatabase();
  setMasterPin('9731');
  const { path } = await createBackup();
  addRow('products', { id: 'tea', name: 'Tea' });
  const says = (message: string) => expect.stringContaining(message);

  expect(await restoreFromCommandLine(path, '0000')).toEqual({
    code: 1,
    output: says('Invalid Master PIN'),
    products: ['Tea'],
  });
  expect(await restoreFromCommandLine(path, '9731')).toEqual({
    code: 0,
    output: says('Database restored successfully'),
    products: [],
  });
  expect(leftovers()).toEqual([]);

  // From here this process holds the lock, so even the right PIN ends with code 1.
  host().acquireInstanceLock();
  expect(await restoreFromCommandLine(path, '9731')).toMatchObject({
    code: 1,
    output: says('The register is running'),
  });
});

it('names the way out of a conflict, and prints nothing of the reference schema', async () => {
  openNewDatabase();
  setMasterPin('9731');
  const { path } = await createBackup();
  const token = join(host().dataDir, 'google-drive-token.enc');
  writeFileSync(token, 'unreadable');
  writeRestoreIntent();

  const refused = await restoreFromCommandLine(path, '9731');
  expect(refused).toMatchObject({ code: 1, output: expect.stringContaining(`Delete ${token} and run`) });
  rmSync(token);
  const { code, output } = await restoreFromCommandLine(path, '9731');
  expect([code, leftovers()]).toEqual([0, []]);
  expect(output).not.toMatch(/MIGRATION|first-run/);
});

/** A module that kills the process at the rename which commits the journal, with or without carrying it out. */
function killAtCommit(isCarriedOut: boolean): string {
  // The flag becomes a literal in the module's text: with `false` the committing rename is skipped
  // before the kill, with `true` it is done first. Without `syncBuiltinESMExports`, named imports
  // of `renameSync` would keep the unpatched function.
  return `data:text/javascript,${encodeURIComponent(`
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    const rename = fs.renameSync;
    fs.renameSync = (from, to) => {
      const isCommit = String(to).includes('-recovery-') && fs.readFileSync(from, 'utf8').includes('"committed"');
      if (!isCommit || ${isCarriedOut}) rename(from, to);
      if (isCommit) process.kill(process.pid, 'SIGKILL');
    };
    syncBuiltinESMExports();`)}`;
}

it.each([
  ['old shop when the process is killed just before', false, ['Tea']],
  ['restored shop when the process is killed just after', true, []],
])('starts with the %s the commit', async (_name, isCommitted, products) => {
  openNewDatabase();
  setMasterPin('9731');
  const { path } = await createBackup();
  addRow('products', { id: 'tea', name: 'Tea' });

  // The helper's own `initDatabase` is the first start after the kill, so `products` already shows
  // the shop that recovery settled on.
  const outcome = await restoreFromCommandLine(path, '9731', ['--import', killAtCommit(isCommitted)]);
  expect(outcome).toMatchObject({ code: null, products });
  wireDrive();
  replacementBoundary.recoverDatabaseRestoreInvalidation();
  expect(column('PRAGMA integrity_check')).toEqual(['ok']);
  expect(leftovers()).toEqual([]);
});
