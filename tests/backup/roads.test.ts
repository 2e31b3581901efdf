import { copyFileSync, existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { stampBackupFile } from '../../src/db/backup-stamp.ts';
import { LATEST_SCHEMA_VERSION as LATEST } from '../../src/db/migrations/registry.ts';
import { damage, WITH_PIN } from '../support/backup.ts';
import type { Client } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { buildServer, emptyFolder, launchNode, signInOwner } from '../support/process.ts';
import { MASTER_PIN } from '../support/shop.ts';

/** The steps of "Restore" in docs/operations.md, followed on the built register. */

/** A module that kills the process when it is about to put the backup in the place of the deleted database. */
const KILL_AT_SWAP = `data:text/javascript,${encodeURIComponent(`
  import fs from 'node:fs';
  import { syncBuiltinESMExports } from 'node:module';
  const copy = fs.copyFileSync;
  fs.copyFileSync = (from, to, mode) =>
    String(to).endsWith('mirel.db') ? process.kill(process.pid, 'SIGKILL') : copy(from, to, mode);
  syncBuiltinESMExports();`)}`;

function copyIntoPlace(backup: string, dataDir: string): void {
  const aside = emptyFolder();
  for (const folder of [dataDir, join(dataDir, 'backups')].filter(existsSync)) {
    const inTheWay = readdirSync(folder).filter((name) => /^mirel\.db|^mirel-.*-recovery-/.test(name));
    for (const name of inTheWay) renameSync(join(folder, name), join(aside, name));
  }
  copyFileSync(backup, join(dataDir, 'mirel.db'));
}

async function menuOf(owner: Client): Promise<string[]> {
  const { products } = await owner.get('/api/products').ok();
  return products.map(({ name }: { name: string }) => name);
}

it('brings a shop back from a damaged database, from a lost one, and on a new computer', async () => {
  const server = buildServer();
  const dataDir = emptyFolder();
  const dbPath = join(dataDir, 'mirel.db');

  async function whileRunning<T>(folder: string, work: (owner: Client) => Promise<T>, setUp = false): Promise<T> {
    const register = launchNode([server], folder);
    const result = await work(await signInOwner(register, { setUp }));
    register.child.kill('SIGTERM');
    await register.exitCode;
    return result;
  }
  function restore(backup: string, nodeOptions: string[] = []) {
    const command = launchNode([...nodeOptions, server, '--restore', backup], dataDir);
    command.child.stdin?.end(`${MASTER_PIN}\n`);
    return command.exitCode;
  }
  async function trade(owner: Client): Promise<string> {
    await addProduct(owner, { name: 'Cake' });
    const { path } = await owner.post('/api/db/backup', WITH_PIN).ok();
    await addProduct(owner, { name: 'Tea' });
    return path;
  }
  const backup = await whileRunning(dataDir, trade, true);

  // Damaged, and the first attempt to restore is cut short.
  damage(dbPath, 'bills');
  expect(await restore(backup, ['--import', KILL_AT_SWAP])).toBeNull();
  expect(await restore(backup)).toBe(0);
  expect(await whileRunning(dataDir, menuOf)).toEqual(['Cake']);

  // Lost.
  rmSync(dbPath);
  expect(await launchNode([server], dataDir).exitCode).toBe(1);
  copyIntoPlace(backup, dataDir);
  expect(await whileRunning(dataDir, menuOf)).toEqual(['Cake']);

  // Given up in the middle of a restore: the journal must not bring the replaced file back over the copy.
  await whileRunning(dataDir, (owner) => addProduct(owner, { name: 'Tea' }));
  expect(await restore(backup, ['--import', KILL_AT_SWAP])).toBeNull();
  copyIntoPlace(backup, dataDir);
  expect(await whileRunning(dataDir, menuOf)).toEqual(['Cake']);

  // A new computer, with a newer release than the backup's.
  const newComputer = emptyFolder();
  stampBackupFile(backup, LATEST - 1, '0.1.0');
  copyIntoPlace(backup, newComputer);
  await whileRunning(newComputer, async (owner) => {
    expect(await menuOf(owner)).toEqual(['Cake']);
    await owner.post('/api/db-tools/master-pin/reset', { pin: '2468', confirm_pin: '2468' }).ok();
    expect(await owner.post('/api/db/backup', { master_pin: '2468' }).ok()).toMatchObject({ schemaVersion: LATEST });
  });
}, 300_000);
