import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { expect, it, vi } from 'vitest';
import { createBackup } from '../../src/backup/files/create.ts';
import { closeDatabase } from '../../src/db/connection.ts';
import { initDatabase } from '../../src/db/open.ts';
import { host } from '../../src/platform/host.ts';
import { setMasterPin } from '../../src/shop/identity/master-pin.ts';
import { addRow, openNewDatabase, useDataFolder } from '../db/data-folder.ts';
import { column, leftovers } from './backup-steps.ts';

vi.setConfig({ testTimeout: 180_000 });
useDataFolder();

async function restoreFromCommandLine(file: string, pin: string) {
  closeDatabase();
  const child = spawn(process.execPath, ['--import', 'tsx', 'src/server.ts', '--restore', file]);
  child.stdin.end(`${pin}\n`);
  const [[code], ...output] = await Promise.all([once(child, 'close'), text(child.stdout), text(child.stderr)]);
  initDatabase();
  return { code, output: output.join(''), products: column('SELECT name FROM products') };
}

it('restores for the Master PIN on standard input, unless a register is running', async () => {
  openNewDatabase();
  setMasterPin('9731');
  const { path } = await createBackup();
  addRow('products', { id: 'tea', name: 'Tea' });
  const says = (words: string) => expect.stringContaining(words);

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

  host().acquireInstanceLock();
  expect(await restoreFromCommandLine(path, '9731')).toMatchObject({
    code: 1,
    output: says('The register is running'),
  });
});
