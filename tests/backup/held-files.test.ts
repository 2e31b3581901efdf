import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { createBackup } from '../../src/backup/files/create.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { readTokenFile, replaceTokenFile, tokenPath } from '../../src/links/drive/account/token-file.ts';
import { backUp, leftovers, restore, useBackupShop, WITH_PIN } from '../support/backup.ts';
import { addProduct } from '../support/menu.ts';
import { column } from '../support/rows.ts';

/** Another program on Windows, which has a file open and for so long lets nobody rename, replace or delete it. */
const holder = vi.hoisted(() => ({ path: '', refusals: 0 }));
const waits: number[] = vi.hoisted(() => []);

const refusing = vi.hoisted(() => <Change extends (...paths: never[]) => unknown>(change: Change) => {
  const held = (...call: Parameters<Change>) => {
    if ((call as unknown[]).includes(holder.path) && holder.refusals-- > 0) {
      throw Object.assign(new Error('resource busy or locked'), { code: 'EBUSY' });
    }
    return change(...call);
  };
  return held as Change;
});

vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  return { ...fs, renameSync: refusing(fs.renameSync), rmSync: refusing(fs.rmSync) };
});
vi.mock('node:fs/promises', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs/promises')>();
  return { ...fs, rename: refusing(fs.rename), rm: refusing(fs.rm) };
});

vi.mock('node:timers/promises', async (importOriginal) => ({
  ...(await importOriginal<typeof import('node:timers/promises')>()),
  setTimeout: async (ms: number) => void waits.push(ms),
}));

const shop = useBackupShop();

beforeEach(() => {
  waits.length = 0;
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  vi.spyOn(Atomics, 'wait').mockImplementation((_array, _index, _value, ms = 0) => {
    waits.push(ms);
    return 'timed-out';
  });
  return () => void vi.restoreAllMocks();
});

const products = () => column('SELECT name FROM products');
const waited = () => waits.reduce((sum, ms) => sum + ms, 0);

const REPLACEMENTS = [
  { name: 'a restore', replace: (backup: string) => restore(shop, backup), outcome: [] },
  { name: 'a currency change', replace: () => changeCurrency(), outcome: ['Tea'] },
];

function changeCurrency() {
  const phrase = { currency: 'EUR', current_currency: 'USD', confirmation_phrase: 'CHANGE TO EUR' };
  return shop.owner.post('/api/db-tools/currency-reset', { ...phrase, ...WITH_PIN });
}

it.each(REPLACEMENTS)('$name waits for a program that holds the database for three seconds', async (replacement) => {
  const backup = await backUp(shop);
  await addProduct(shop.owner, { name: 'Tea' });
  Object.assign(holder, { path: getDbPath(), refusals: 15 });
  expect(await replacement.replace(backup)).toMatchObject({ status: 200 });
  expect(waited()).toBeGreaterThanOrEqual(3000);
  expect([products(), leftovers()]).toEqual([replacement.outcome, []]);
});

it.each(REPLACEMENTS)('$name leaves the shop open when the database is held for longer', async ({ replace }) => {
  const backup = await backUp(shop);
  await addProduct(shop.owner, { name: 'Tea' });
  Object.assign(holder, { path: getDbPath(), refusals: Number.POSITIVE_INFINITY });
  expect(await replace(backup)).toMatchObject({ status: 500 });
  expect(waited()).toBeLessThan(5000);
  holder.refusals = 0;
  await addProduct(shop.owner, { name: 'Cake' });
  expect([products(), leftovers()]).toEqual([['Tea', 'Cake'], []]);
});

it('replaces an older backup once it is free, and never deletes it before', async () => {
  const target = join(shop.dataDir, 'weekly.db');
  writeFileSync(target, 'older backup');
  Object.assign(holder, { path: target, refusals: 1000 });
  await expect(createBackup(target)).rejects.toMatchObject({ code: 'EBUSY' });
  expect(readFileSync(target, 'utf8')).toBe('older backup');

  holder.refusals = 2;
  await createBackup(target);
  expect(readFileSync(target, 'utf8')).toMatch(/^SQLite/);
  expect(readdirSync(shop.dataDir).filter((name) => name.includes('.tmp-'))).toEqual([]);
});

it('stores new Drive tokens once the old ones are free', () => {
  replaceTokenFile(Buffer.from('old'));
  Object.assign(holder, { path: tokenPath(), refusals: 2 });
  replaceTokenFile(Buffer.from('new'));
  expect(readTokenFile()?.toString()).toBe('new');
});
