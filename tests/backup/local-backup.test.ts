import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { readBackupSchemaVersion } from '../../src/backup/files/stamp.ts';
import { localBackup, retainBackupLocally, setLocalBackupEnabled } from '../../src/backup/local/service.ts';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { backUp, backupFolder, useBackupShop } from '../support/backup.ts';
import { clock } from '../support/clock.ts';
import { addProduct } from '../support/menu.ts';

const shop = useBackupShop();

const folder = () => join(shop.dataDir, 'Harbrin', 'Backups');
const copyOf = (day: number) => `mirel-backup-2026-03-${day}T12-00-00-000Z.db`;

function copies(): string[] {
  mkdirSync(folder(), { recursive: true });
  return readdirSync(folder()).sort();
}

it('copies a shop that has data once in 24 hours, keeps five, and leaves future and foreign files alone', async () => {
  await localBackup.runIfDue();
  expect(copies()).toEqual([]);

  const untouchable = ['mirel-backup-2020-01-01T00-00-00-000Z-0a1b2c3d.db', 'mirel-backup-2027-01-01T00-00-00Z.db'];
  for (const name of untouchable) writeFileSync(join(folder(), name), '');
  await addProduct(shop.owner);
  for (let day = 10; day <= 16; day++) {
    await localBackup.runIfDue();
    clock.advance({ hours: 23, minutes: 59 });
    await localBackup.runIfDue();
    clock.advance({ minutes: 1 });
  }
  expect(copies()).toEqual([...untouchable, ...[12, 13, 14, 15, 16].map(copyOf)].sort());
  expect(readBackupSchemaVersion(join(folder(), copyOf(16)))).toBe(LATEST_SCHEMA_VERSION);
  expect(await shop.owner.get('/api/db-tools/local-backup').ok()).toEqual({
    enabled: true,
    directory: folder(),
    retention: 5,
    lastBackupAt: '2026-03-16T12:00:00.000Z',
  });
});

it('gives two copies of one millisecond different names, and reports one that cannot be made', async () => {
  const backup = await backUp(shop);
  await Promise.all([retainBackupLocally(backup), retainBackupLocally(backup)]);
  expect(await retainBackupLocally(`${backup}.missing`)).toBeNull();
  expect(copies()).toEqual([copyOf(10), 'mirel-backup-2026-03-10T12-00-00-001Z.db']);
});

it('gives up a running copy when it is switched off, and makes none until it is switched on', async () => {
  const turn = (enabled: unknown) => shop.owner.put('/api/db-tools/local-backup', { enabled });
  await addProduct(shop.owner);
  const run = localBackup.runIfDue();
  setLocalBackupEnabled(false);
  await run;
  await localBackup.runIfDue();
  expect([...copies(), ...backupFolder()]).toEqual([]);

  expect(await turn('true')).toMatchObject({ status: 400, body: { error: 'enabled must be a boolean' } });
  expect(await turn(true).ok()).toMatchObject({ enabled: true, lastBackupAt: null });
  await localBackup.runIfDue();
  expect(copies()).toHaveLength(1);
});
