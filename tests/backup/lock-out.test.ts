import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { createBackup } from '../../src/backup/files/create.ts';
import { getBackupMetadata } from '../../src/backup/files/stamp.ts';
import { getLocalBackupDir } from '../../src/backup/local/folder.ts';
import { localBackup } from '../../src/backup/local/service.ts';
import { getDatabase } from '../../src/db/connection.ts';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { getBackupDir } from '../../src/db/paths.ts';
import { backupFolder, tamper, useBackupShop } from '../support/backup.ts';
import { addProduct } from '../support/menu.ts';

/** A slow disk: each of these steps waits for `beforeStep`. */
const disk = vi.hoisted(() => ({
  beforeStep: undefined as ((step: string, path: string) => unknown) | undefined,
}));

vi.mock('node:fs/promises', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs/promises')>();
  const slow =
    <Rest extends unknown[]>(name: string, step: (path: string, ...rest: Rest) => Promise<void>) =>
    async (path: string, ...rest: Rest) => {
      await disk.beforeStep?.(name, path);
      await step(path, ...rest);
    };
  const open = async (path: string, flags?: string) => {
    if (flags === 'w') await disk.beforeStep?.('copy', path);
    return fs.open(path, flags);
  };
  return { ...fs, open, rename: slow('rename', fs.rename), rm: slow('remove', fs.rm) };
});

/** Makes a new file pass for an undamaged copy. */
const SOUND = 'PRAGMA user_version = 1';

const shop = useBackupShop();
afterEach(() => {
  disk.beforeStep = undefined;
});

function refuseToLeaveBackupsFolder(step: string, path: string): void {
  if (step === 'rename' && path.startsWith(getBackupDir())) {
    throw Object.assign(new Error('cross-device link not permitted'), { code: 'EXDEV' });
  }
}

it('serves the tills while the daily copy is taken to another disk and the oldest is removed', async () => {
  await addProduct(shop.owner);
  // More than the copy takes in one piece.
  getDatabase().exec("UPDATE products SET description = printf('%.*c', 9000000, 'x')");
  const folder = getLocalBackupDir();
  const oldest = join(folder, 'mirel-backup-2026-03-01T12-00-00Z.db');
  mkdirSync(folder, { recursive: true });
  for (const day of [1, 2, 3, 4, 5]) tamper(join(folder, `mirel-backup-2026-03-0${day}T12-00-00Z.db`), SOUND);

  const answers: unknown[] = [];
  disk.beforeStep = async (step, path) => {
    refuseToLeaveBackupsFolder(step, path);
    if (step !== 'copy' && path !== oldest) return;
    const { status, body } = await shop.owner.get('/api/db-tools/backups');
    answers.push([step, status, body.backups]);
  };
  await localBackup.runIfDue();

  expect(answers).toEqual([
    ['copy', 200, []],
    ['remove', 200, []],
  ]);
  const newest = join(folder, 'mirel-backup-2026-03-10T12-00-00-000Z.db');
  expect(getBackupMetadata(newest).schemaVersion).toBe(LATEST_SCHEMA_VERSION);
  tamper(newest, 'VACUUM');
  expect([readdirSync(folder).length, backupFolder()]).toEqual([5, []]);
});

it('leaves the target as it was when the copy to another disk is aborted', async () => {
  const folder = join(shop.dataDir, 'stick');
  mkdirSync(folder);
  writeFileSync(join(folder, 'kept.db'), 'older backup');
  const controller = new AbortController();
  disk.beforeStep = (step, path) => {
    refuseToLeaveBackupsFolder(step, path);
    if (step === 'copy') controller.abort();
  };

  const backup = createBackup(join(folder, 'kept.db'), controller.signal);
  await expect(backup).rejects.toMatchObject({ code: 'ERR_SHUTDOWN_ABORTED' });
  expect(readFileSync(join(folder, 'kept.db'), 'utf8')).toBe('older backup');
  expect([readdirSync(folder), backupFolder()]).toEqual([['kept.db'], []]);
});
