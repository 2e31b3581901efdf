import { chmodSync, mkdirSync, readdirSync, rmSync, type StatsFs, statSync, writeFileSync } from 'node:fs';
import { stat, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { readBackupSchemaVersion } from '../../src/backup/files/stamp.ts';
import { localBackup, retainBackupLocally, setLocalBackupEnabled } from '../../src/backup/local/service.ts';
import { fileCheck } from '../../src/backup/soundness.ts';
import { getDatabase } from '../../src/db/connection.ts';
import { registerDatabaseMaintenanceStartListener } from '../../src/db/maintenance/admission.ts';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { writeFileAtomically } from '../../src/platform/atomic-file.ts';
import { log } from '../../src/platform/log.ts';
import { HOUR_MS } from '../../src/rules/durations.ts';
import { backUp, backupFolder, damageLiveDatabase, restore, useBackupShop, WITH_PIN } from '../support/backup.ts';
import { clock, TEST_START } from '../support/clock.ts';
import { addProduct } from '../support/menu.ts';

vi.mock('node:fs/promises', { spy: true });
vi.mock('node:timers/promises', { spy: true });
vi.mock('../../src/platform/atomic-file.ts', { spy: true });

const shop = useBackupShop();
beforeEach(forgetChecks);

function forgetChecks(): void {
  rmSync(join(shop.dataDir, 'local-backup-checks.json'), { force: true });
}

const folder = () => join(shop.dataDir, 'Harbrin', 'Backups');
const copyOf = (day: number) => `mirel-backup-2026-03-${day}T12-00-00-000Z.db`;

function copies(): string[] {
  mkdirSync(folder(), { recursive: true });
  return readdirSync(folder()).sort();
}

it('copies a shop that has data once a day, keeps five, and leaves future and foreign files alone', async () => {
  await localBackup.runIfDue();
  expect(copies()).toEqual([]);

  const untouchable = ['mirel-backup-2020-01-01T00-00-00-000Z-0a1b2c3d.db', 'mirel-backup-2027-01-01T00-00-00Z.db'];
  for (const name of untouchable) writeFileSync(join(folder(), name), '');
  await addProduct(shop.owner);
  for (let day = 10; day <= 16; day++) {
    await localBackup.runIfDue();
    clock.advance({ hours: 23, minutes: 29 });
    await localBackup.runIfDue();
    clock.advance({ minutes: 31 });
  }
  expect(copies()).toEqual([...untouchable, ...[12, 13, 14, 15, 16].map(copyOf)].sort());
  expect(readBackupSchemaVersion(join(folder(), copyOf(16)))).toBe(LATEST_SCHEMA_VERSION);
  expect(await shop.owner.get('/api/db-tools/local-backup').ok()).toEqual({
    enabled: true,
    directory: folder(),
    retention: 5,
    lastBackupAt: '2026-03-16T12:00:00.000Z',
    lastError: null,
  });
});

it('closes its folder to the other accounts of the computer, unless the owner has opened it to a group', async () => {
  await addProduct(shop.owner);
  copies();
  for (const [mode, closed] of [
    [0o755, 0o700],
    [0o750, 0o750],
    [0o775, 0o770],
  ] as const) {
    chmodSync(folder(), mode);
    await backUpForDays(1);
    expect(statSync(folder()).mode & 0o777).toBe(closed);
  }
});

it('keeps its hour from day to day, although a copy takes some minutes', async () => {
  await addProduct(shop.owner);
  for (let hour = 0; hour < 72; hour++) {
    clock.set(Date.parse(TEST_START) + hour * HOUR_MS);
    const run = localBackup.runIfDue();
    clock.advance({ minutes: 4 });
    await run;
  }
  expect(copies()).toEqual([10, 11, 12].map((day) => `mirel-backup-2026-03-${day}T12-04-00-000Z.db`));
});

it('returns to the first start of the day after a late one, and copies only once a day however often it starts', async () => {
  await addProduct(shop.owner);
  const starts = ['10T17', '11T12', '11T16', '12T12'];
  for (const start of starts) {
    clock.set(`2026-03-${start}:00:00Z`);
    await localBackup.runIfDue(true);
  }
  expect(copies()).toEqual(['10T17', '11T12', '12T12'].map((start) => `mirel-backup-2026-03-${start}-00-00-000Z.db`));
});

async function backUpForDays(count: number): Promise<void> {
  for (let day = 1; day <= count; day++) {
    await localBackup.runIfDue();
    clock.advance({ days: 1 });
  }
}

it('removes no sound copy for a damaged one, of which it keeps the newest', async () => {
  await addProduct(shop.owner);
  await backUpForDays(5);
  const errors = vi.spyOn(log, 'error');
  damageLiveDatabase('bills');
  await backUpForDays(3);
  expect(copies()).toEqual([10, 11, 12, 13, 14, 17].map(copyOf));
  expect(errors).toHaveBeenCalledWith(expect.stringContaining(`${copyOf(17)} is damaged`));
  // The hourly look for a copy that is due finds none, and must not take the news back.
  clock.advance({ hours: -23 });
  await localBackup.runIfDue();
  clock.advance({ hours: 23 });
  expect((await shop.owner.get('/api/db-tools/local-backup').ok()).lastError).toMatch(/damaged/);

  expect(await restore(shop, join(folder(), copyOf(17)))).toMatchObject({ status: 422 });
  expect(await restore(shop, join(folder(), copyOf(14)))).toMatchObject({ status: 200 });
  // A start on the day of the damaged copy finds that the damage is gone.
  clock.advance({ hours: -23, minutes: -40 });
  await localBackup.runIfDue(true);
  clock.advance({ hours: 23, minutes: 40 });
  expect((await shop.owner.get('/api/db-tools/local-backup').ok()).lastError).toBeNull();
  forgetChecks();
  await backUpForDays(2);
  const madeAtStart = copyOf(17).replace('12-00', '12-20');
  expect(copies()).toEqual([...[13, 14, 17].map(copyOf), madeAtStart, ...[18, 19].map(copyOf)]);
});

it('takes no emptied copy for a sound one, and none for damaged that cannot be examined', async () => {
  await addProduct(shop.owner);
  await backUpForDays(5);
  forgetChecks();
  const journal = join(folder(), `${copyOf(11)}-journal`);
  writeFileSync(journal, 'Another program was killed while it wrote to the copy');
  writeFileSync(join(folder(), copyOf(13)), '');
  await backUpForDays(2);
  rmSync(journal);
  expect(copies()).toEqual([10, 11, 12, 13, 14, 15, 16].map(copyOf));
  await backUpForDays(1);
  expect(copies()).toEqual([12, 13, 14, 15, 16, 17].map(copyOf));
});

function replaceCheck(check: (path: string, signal: AbortSignal) => Promise<boolean>): () => void {
  const realCheck = fileCheck.get();
  const putBack = () => fileCheck.provide(realCheck);
  onTestFinished(putBack);
  fileCheck.provide(check);
  return putBack;
}

it('keeps the newest five of the copies that cannot be checked, beside the sound ones', async () => {
  await addProduct(shop.owner);
  await backUpForDays(5);
  const allowChecks = replaceCheck(() => Promise.reject(new Error('database is locked')));
  await backUpForDays(1);
  expect(copies()).toEqual([10, 11, 12, 13, 14, 15].map(copyOf));
  await backUpForDays(6);
  expect(copies()).toEqual([10, 11, 12, 13, 14, 17, 18, 19, 20, 21].map(copyOf));

  allowChecks();
  await backUpForDays(1);
  expect(copies()).toEqual([18, 19, 20, 21, 22].map(copyOf));
});

it('removes nothing when the checks are cancelled, and catches up with the next copy', async () => {
  await addProduct(shop.owner);
  await backUpForDays(5);
  forgetChecks();
  const allowChecks = replaceCheck((_path, signal) => cancelled(signal));
  await backUpForDays(1);
  expect(copies()).toEqual([10, 11, 12, 13, 14, 15].map(copyOf));

  allowChecks();
  setLocalBackupEnabled(true);
  await backUpForDays(1);
  expect(copies()).toEqual([12, 13, 14, 15, 16].map(copyOf));
});

/** The owner switches the copies off while the check runs. */
async function cancelled(signal: AbortSignal): Promise<boolean> {
  signal.throwIfAborted();
  return new Promise((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason));
    setLocalBackupEnabled(false);
  });
}

/** A disk that has room for this many copies of the database beside what must stay free. */
function limitDisk(room: number): void {
  const copySize = statSync(getDbPath()).size;
  vi.mocked(statfs).mockImplementation(async () => {
    const used = copies().reduce((sum, name) => sum + statSync(join(folder(), name)).size, 0);
    return { bsize: 1, blocks: 1, bavail: 100 * 1024 * 1024 + room * copySize - used } as StatsFs;
  });
}

it('gives up older copies on a full disk, but never the last sound one, nor one for a damaged copy', async () => {
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  await addProduct(shop.owner);
  getDatabase().pragma('wal_checkpoint(TRUNCATE)');
  limitDisk(3.5);
  await backUpForDays(5);
  expect(copies()).toEqual([12, 13, 14].map(copyOf));

  const lockOuts = vi.fn();
  onTestFinished(registerDatabaseMaintenanceStartListener(lockOuts));
  limitDisk(0.5);
  await backUpForDays(1);
  expect(copies()).toEqual([12, 13, 14].map(copyOf));
  expect(await shop.owner.get('/api/db-tools/local-backup').ok()).toMatchObject({
    lastBackupAt: '2026-03-14T12:00:00.000Z',
    lastError: expect.stringMatching(/^No room in .+ for a backup of \d+ MB/),
  });
  const noRoom = { status: 500, body: { error: expect.stringMatching(/^No room in/) } };
  expect(await shop.owner.post('/api/db/backup', WITH_PIN)).toMatchObject(noRoom);
  expect(await retainBackupLocally(getDbPath())).toBeNull();
  expect(lockOuts).not.toHaveBeenCalled();
  expect(backupFolder()).toEqual([]);

  damageLiveDatabase('bills');
  limitDisk(3.5);
  await backUpForDays(2);
  expect(copies()).toEqual([12, 13, 14].map(copyOf));
  limitDisk(4.5);
  await backUpForDays(2);
  expect(copies()).toEqual([12, 13, 14, 19].map(copyOf));
});

it('gives up only one copy to a disk that keeps it, and waits for one that frees it half a minute later', async () => {
  onTestFinished(() => [statfs, delay, writeFileAtomically].forEach((mock) => void vi.mocked(mock).mockReset()));
  let seconds = 0;
  vi.mocked(delay).mockImplementation(async () => {
    seconds += 1;
  });
  const freeSpace = (megabytes: () => number) => {
    vi.mocked(statfs).mockImplementation(async () => ({ bsize: 1024 ** 2, blocks: 1, bavail: megabytes() }) as StatsFs);
  };
  await addProduct(shop.owner);
  await backUpForDays(5);
  // From now on no finding can be stored: the disk is full to the last byte, and later each check is cut off.
  vi.mocked(writeFileAtomically).mockImplementation(() => {
    throw new Error('ENOSPC');
  });
  freeSpace(() => 100);
  await backUpForDays(3);
  expect(copies()).toEqual([11, 12, 13, 14].map(copyOf));
  expect((await shop.owner.get('/api/db-tools/local-backup').ok()).lastError).toMatch(/^No room/);

  freeSpace(() => 1000);
  await backUpForDays(1);
  expect(copies()).toEqual([11, 12, 13, 14, 18].map(copyOf));
  seconds = 0;
  freeSpace(() => (seconds < 30 ? 100 : 1000));
  await backUpForDays(1);
  expect(copies()).toEqual([12, 13, 14, 18, 19].map(copyOf));
});

it('still gives up a copy after an update from a version that lists the surplus copy which it removed', async () => {
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  await addProduct(shop.owner);
  getDatabase().pragma('wal_checkpoint(TRUNCATE)');
  await backUpForDays(6);
  const listed = [15, 14, 13, 12, 11, 10].map((day) => [copyOf(day), 'sound']);
  writeFileSync(join(shop.dataDir, 'local-backup-checks.json'), JSON.stringify(Object.fromEntries(listed)));
  limitDisk(5.5);
  await backUpForDays(1);
  expect(copies()).toEqual([12, 13, 14, 15, 16].map(copyOf));
});

it('gives up no copy while the backups folder has a disk of its own that is full', async () => {
  onTestFinished(() => {
    vi.mocked(stat).mockReset();
    vi.mocked(statfs).mockReset();
  });
  await addProduct(shop.owner);
  await backUpForDays(3);
  vi.mocked(stat).mockImplementation(async (path) => Object.assign(statSync(path), { dev: path === folder() ? 1 : 2 }));
  vi.mocked(statfs).mockImplementation(async (path) => {
    return { bsize: 1, blocks: 1, bavail: path === folder() ? 100 * 1024 * 1024 : 0 } as StatsFs;
  });
  await backUpForDays(1);
  expect(copies()).toEqual([10, 11, 12].map(copyOf));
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
