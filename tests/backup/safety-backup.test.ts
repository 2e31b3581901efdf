import { type StatsFs, statSync } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { backUp, backupFolder, leftovers, restore, useBackupShop, WITH_PIN } from '../support/backup.ts';
import { createMenu } from '../support/menu.ts';
import { column } from '../support/rows.ts';

vi.mock('node:fs/promises', { spy: true });

const shop = useBackupShop({ prepare: ({ owner }) => createMenu(owner) });

const tool = (name: string, body: object) => shop.owner.post(`/api/db-tools/${name}`, { ...WITH_PIN, ...body });
const importing = (products: object[]) =>
  shop.owner.post('/api/db/import', {
    data: {
      schema_version: String(LATEST_SCHEMA_VERSION),
      data: { settings: [], categories: [], users: [], products },
    },
  });
const changeCurrency = () =>
  tool('currency-reset', { currency: 'EUR', current_currency: 'USD', confirmation_phrase: 'CHANGE TO EUR' });

/** The megabytes that are free at each look; the last stays. */
function freeSpace(...megabytes: number[]): void {
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  vi.mocked(statfs).mockImplementation(async () => {
    const [bavail] = megabytes.length > 1 ? megabytes.splice(0, 1) : megabytes;
    return { bsize: 1024 ** 2, blocks: 1, bavail } as StatsFs;
  });
}

it('begins no import or reset on a full disk, and says what to free, but still restores', async () => {
  const backup = await backUp(shop);
  const before = backupFolder();
  freeSpace(100);
  for (const reply of [
    await tool('initialize', { confirmation_phrase: 'INITIALIZE' }),
    await changeCurrency(),
    await importing([]),
  ]) {
    expect(reply).toMatchObject({
      status: 500,
      body: { error: expect.stringMatching(/^No room in .+ Free \d+ MB more/) },
    });
  }
  expect([backupFolder(), leftovers()]).toEqual([before, []]);
  expect(await restore(shop, backup)).toMatchObject({ status: 200 });

  getDatabase().pragma('wal_checkpoint(TRUNCATE)');
  freeSpace(100 + (1.5 * statSync(getDbPath()).size) / 1024 ** 2);
  expect(await importing([])).toMatchObject({ status: 200 });
});

it.each([
  ['an import', () => importing([{ id: 'tea', name: 'Tea', category_id: 'none' }])],
  ['a reset', () => changeCurrency()],
])('gives the room back when %s fails and the disk is full by then, and else keeps the backup', async (_name, fail) => {
  getDatabase().exec("PRAGMA ignore_check_constraints = ON; UPDATE products SET sale_unit = 'barrel'");
  const safetyBackups = () => backupFolder().filter((name) => /Z-[0-9a-f]{8}\.db$/.test(name));
  freeSpace(1000, 99);
  expect((await fail()).status).toBe(500);
  expect(safetyBackups()).toEqual([]);
  freeSpace(1000);
  expect((await fail()).status).toBe(500);
  expect(safetyBackups()).toHaveLength(1);
  expect([column('SELECT COUNT(*) FROM products'), leftovers()]).toEqual([[6], []]);
});
