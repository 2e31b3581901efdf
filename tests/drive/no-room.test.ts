import type { StatsFs } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { fileCheck } from '../../src/backup/soundness.ts';
import { clock } from '../support/clock.ts';
import { DRIVE, google, loggedFailures, useDriveShop } from './linked-shop.ts';

vi.mock('node:fs/promises', { spy: true });

const { shop, connect, backUp, restore, hourlyCheck, staged } = useDriveShop();

// The check itself is a process that takes seconds to start.
beforeEach(() => fileCheck.provide(async () => true));

/** Two backups are kept, and two are in the trash, beside one of the owner's and one of another till. */
async function fillAccount() {
  await connect().ok();
  await shop.owner.put(DRIVE, { retention_count: 2 }).ok();
  await backUpDaily(4);
  const [oldest] = google.items.filter(({ trashed }) => trashed);
  if (!oldest) throw new Error('Retention has trashed nothing');
  const { mirel_trashed_by, ...unmarked } = oldest.appProperties;
  google.add({ ...oldest, id: 'by hand', createdTime: '2026-01-01', appProperties: unmarked });
  const ofAnotherTill = { ...oldest.appProperties, mirel_installation_id: 'another-till' };
  google.add({ ...oldest, id: 'foreign', createdTime: '2026-01-01', appProperties: ofAnotherTill });
  google.capacity = 6.5 * Number(oldest.size);
  expect(contents()).toEqual(['10 trashed', '11 trashed', '12', '13', 'by hand', 'foreign']);
}

async function backUpDaily(days: number) {
  for (let day = 0; day < days; day += 1) {
    await hourlyCheck();
    clock.advance({ days: 1 });
  }
}

const contents = () =>
  google.items
    .filter(({ size }) => size)
    .map(({ id, createdTime, trashed }) =>
      createdTime < '2026-02' ? id : createdTime.slice(8, 10) + (trashed ? ' trashed' : ''),
    )
    .sort();

it('deletes old backups for good while the account is full: its own, the oldest first, and no more than it must', async () => {
  await fillAccount();
  await backUpDaily(1);
  expect(contents()).toEqual(['11 trashed', '12 trashed', '13', '14', 'by hand', 'foreign']);
  // The owner's photos may take the room while the backup is on its way.
  google.refuse(/PUT \/session/, 403, 'storageQuotaExceeded', 1);
  expect(await hourlyCheck()).toMatchObject({ last_error: 'quota_exceeded' });
  clock.advance({ hours: 1 });
  expect(await hourlyCheck()).toMatchObject({ last_backup_status: 'success' });
  expect(contents()).toEqual(['12 trashed', '13 trashed', '14', '15', 'by hand', 'foreign']);

  clock.advance({ days: 1 });
  google.refuse(/POST \/upload/, 403, 'userRateLimitExceeded', 1);
  expect(await hourlyCheck()).toMatchObject({ last_error: 'quota_exceeded' });
  expect(contents()).toHaveLength(6);
});

it('deletes no more for an upload, also hours later, while Google still counts what was deleted', async () => {
  await fillAccount();
  google.stillCounts = true;
  for (let hour = 0; hour < 10; hour += 1) {
    expect(await hourlyCheck()).toMatchObject({ last_error: 'quota_exceeded' });
    clock.advance({ hours: 1 });
  }
  expect(contents()).toEqual(['11 trashed', '12', '13', 'by hand', 'foreign']);
  google.stillCounts = false;
  expect(await hourlyCheck()).toMatchObject({ last_backup_status: 'success' });
  expect(contents()).toEqual(['11 trashed', '12 trashed', '13', '14', 'by hand', 'foreign']);
});

it('leaves a backup alone that the owner has taken out of the trash', async () => {
  await fillAccount();
  google.capacity = Number.POSITIVE_INFINITY;
  for (const item of google.items) if (item.createdTime.startsWith('2026-03-10')) item.trashed = false;
  await backUpDaily(1);
  expect(contents()).toEqual(['10', '11 trashed', '12 trashed', '13', '14', 'by hand', 'foreign']);
});

it('deletes no sound backup for a damaged one', async () => {
  await fillAccount();
  fileCheck.provide(async () => false);
  expect(await hourlyCheck()).toMatchObject({ last_error: 'quota_exceeded' });
  expect(contents()).toHaveLength(6);
});

it('neither copies the database nor downloads a backup when that would fill the disk', async () => {
  await connect().ok();
  const { job } = await backUp();
  const failures = loggedFailures();
  vi.mocked(statfs).mockResolvedValue({ bsize: 4096, blocks: 1e6, bavail: 100 } as StatsFs);
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  expect(await backUp()).toMatchObject({ last_error: 'local_snapshot_failed' });
  expect(await restore(job.remote_id)).toMatchObject({ job: { error_code: 'restore_failed' } });
  expect(google.requests.some(({ url }) => url.searchParams.has('alt'))).toBe(false);
  expect([failures(), staged()]).toEqual([[expect.stringMatching(/No room/), expect.stringMatching(/No room/)], []]);
});
