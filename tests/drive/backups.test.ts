/*
 * Follows database backups from snapshot to upload, retention and listing, with a fake Google that
 * can refuse, stall or cut off chosen requests. A backup is staged on disk, sent under its own
 * job, and removed from the staging folder on success; a failed one usually waits there for the
 * hourly check. The tests advance the clock by hand and call that check themselves, so due times
 * and retry times can be stated exactly. What counts as the result is the state reported by the
 * shop together with the files, requests and log lines left behind.
 */
import { appendFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { fileCheck } from '../../src/backup/soundness.ts';
import { closeDatabase, getDatabase } from '../../src/db/connection.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { stagingFolder } from '../../src/links/drive/backups/staging.ts';
import { googleDrive } from '../../src/links/drive/service.ts';
import { sha256Hex } from '../../src/platform/digest.ts';
import { damageLiveDatabase } from '../support/backup.ts';
import { clock } from '../support/clock.ts';
import { DRIVE, google, loggedFailures, refused, useDriveShop } from './linked-shop.ts';

const { shop, status, settled, connect, startBackup, backUp, restore, hourlyCheck, staged } = useDriveShop();

const START_UPLOAD = /POST \/upload/;
const CHUNK = /PUT \/session/;
/**
 * Counts requests that open an upload session, refused ones included. The chunks go to another
 * path, so one upload in several chunks still counts once.
 */
const uploadsBegun = () => google.requests.filter(({ url }) => url.pathname.startsWith('/upload')).length;

it('uploads a database whose size and digest are those of its properties', async () => {
  await connect().ok();
  const started = await startBackup();
  expect(started).toMatchObject({ status: 202, body: { job: { state: 'queued', kind: 'manual' } } });
  expect(await settled()).toMatchObject({ last_backup_status: 'success', last_error: null, retention_status: 'ok' });

  const { job } = await shop.owner.get(`${DRIVE}/jobs/${started.body.job.id}`).ok();
  // The default covers items without content, such as folders; an empty buffer would then fail the
  // checks on size and header.
  const { name, content = Buffer.alloc(0), appProperties } = google.item(job.remote_id);
  expect(job).toMatchObject({ state: 'succeeded', bytes_sent: content.length, total_bytes: content.length });
  expect(name).toBe('corner_caf_backup_2026-03-10T12-00-00-000_manual.db');
  expect(content.toString('latin1', 0, 15)).toBe('SQLite format 3');
  expect(appProperties).toMatchObject({ mirel_sha256: sha256Hex(content), mirel_byte_count: `${content.length}` });
  expect(Object.keys(appProperties)).toHaveLength(11);
  // The snapshot is removed from disk once Google has it. A finished job can no longer be
  // cancelled either, which gives a conflict.
  expect(staged()).toEqual([]);
  expect(await shop.owner.get(`${DRIVE}/jobs/other`)).toMatchObject(refused(404, 'not_found'));
  expect(await shop.owner.post(`${DRIVE}/jobs/${job.id}/cancel`)).toMatchObject(refused(409, 'conflict'));
});

it('backs up when a day or a week has passed since the last automatic backup', async () => {
  await connect().ok();
  // Moves the clock, runs one check and returns the number of backups at Google, so a list of
  // calls reads as a timeline.
  const countAfter = async (time: Parameters<typeof clock.advance>[0]) => {
    clock.advance(time);
    await hourlyCheck();
    return google.backups.length;
  };
  await backUp();
  // The manual backup does not count for the schedule, so the first check adds a second one at
  // once. After 23 hours nothing is due, and one hour later the third follows.
  expect([await countAfter({}), await countAfter({ hours: 23 }), await countAfter({ hours: 1 })]).toEqual([2, 2, 3]);
  await shop.owner.put(DRIVE, { frequency: 'weekly' }).ok();
  // The weekly rhythm counts from the last automatic backup: 6 days add nothing, the seventh
  // brings the total to 4.
  expect([await countAfter({ days: 6 }), await countAfter({ days: 1 })]).toEqual([3, 4]);
});

it('keeps its hour, although a backup is dated some minutes after the check that began it', async () => {
  await connect().ok();
  const arrival = google.hold(START_UPLOAD);
  const backup = hourlyCheck();
  const release = await arrival;
  // The upload is held while 20 minutes pass, so Google dates the file 12:20 although the check
  // began at 12:00.
  clock.advance({ minutes: 20 });
  release();
  await backup;
  // This reaches 12:00 on the next day, just 23 hours and 40 minutes after the file's date.
  // Counting from that date would put the backup off to the next check and shift the hour a little
  // each day.
  clock.advance({ hours: 23, minutes: 40 });
  await hourlyCheck();
  expect(google.backups.map(({ createdTime }) => createdTime.slice(0, 16))).toEqual([
    '2026-03-10T12:20',
    '2026-03-11T12:00',
  ]);
});

it('takes a new copy at the first check after an outage has kept an old one back', async () => {
  await connect().ok();
  google.refuse(START_UPLOAD, 503);
  await hourlyCheck();
  google.behave();
  clock.advance({ days: 60 });
  // This check sends the old snapshot, which keeps the name from before the outage. The copy is 60
  // days old by then, so its arrival does not count as a fresh backup, and the check an hour later
  // takes a new one.
  await hourlyCheck();
  clock.advance({ hours: 1 });
  await hourlyCheck();
  expect(google.backups.map(({ name }) => name)).toEqual([
    'corner_caf_backup_2026-03-10T12-00-00-000_automatic.db',
    'corner_caf_backup_2026-05-09T13-00-00-000_automatic.db',
  ]);
});

// The first pattern matches no request, so that backup succeeds with a date 400 days ahead, and
// the check after the return must make a second. In the other rows a retry time lies far ahead,
// and the one existing backup has to be finished without waiting for it.
it.each([
  ['the next backup', /nothing/, 2],
  ['an upload', START_UPLOAD, 1],
  ['the retention', /GET .*mirel_backup_kind/, 1],
])('does not wait for the clock to catch up with %s after it has run ahead', async (_next, fault, backups) => {
  await connect().ok();
  clock.advance({ days: 400 });
  google.refuse(fault, 503);
  await hourlyCheck();
  google.behave();
  clock.advance({ days: -400 });
  expect(await hourlyCheck()).toMatchObject({ next_retry_at: null, last_error: null, retention_status: 'ok' });
  expect(google.backups).toHaveLength(backups);
});

it('recognises an upload whose answer was lost', async () => {
  await connect().ok();
  // The fake stores the file first and then cuts the connection, so the upload is complete but the
  // shop gets no answer. It must look for the file at Google; sending it again would give two
  // backups.
  google.on(CHUNK, (res, proceed) => void (proceed() && res.destroy()));
  expect(await backUp()).toMatchObject({ job: { state: 'succeeded' } });
  expect([google.backups.length, uploadsBegun()]).toEqual([1, 1]);
});

it('tries three times, then sends the same snapshot after 5 and after 10 more minutes', async () => {
  await connect().ok();
  google.refuse(START_UPLOAD, 503);
  // The tries within one backup all fail at 12:00, and the first pause runs to 12:05.
  expect(await backUp()).toMatchObject({
    next_retry_at: '2026-03-10T12:05:00.000Z',
    job: { state: 'offline_pending' },
  });
  clock.advance({ minutes: 4 });
  await hourlyCheck();
  // Still three at 12:04, as the check must not act before the retry time. The failure at 12:05
  // then doubles the pause, from 5 to 10 minutes, which gives 12:15.
  expect(uploadsBegun()).toBe(3);
  clock.advance({ minutes: 1 });
  expect(await hourlyCheck()).toMatchObject({ next_retry_at: '2026-03-10T12:15:00.000Z' });
  google.behave();
  clock.advance({ minutes: 10 });
  expect(await hourlyCheck()).toMatchObject({ last_success_kind: 'manual', job: { state: 'succeeded' } });
  // The name still carries 12:00 and the manual kind, so the snapshot that arrived is the one
  // first taken.
  expect(google.backups.map(({ name }) => name)).toEqual(['corner_caf_backup_2026-03-10T12-00-00-000_manual.db']);
});

// In the second row Google answers 403, but the reason marks a limit and not a missing permission,
// so the schedule may go on by itself.
it.each([
  ['upload_failed', 'an expired upload session', CHUNK, 404, 'notFound', 'Drive no longer has the upload session'],
  [
    'quota_exceeded',
    'a rate limit on the folder',
    /GET \/drive\/v3\/files\//,
    403,
    'userRateLimitExceeded',
    'HTTP 403 Refused: userRateLimitExceeded',
  ],
])('reports and logs %s for %s, and the schedule goes on', async (code, _fault, route, status, reason, logged) => {
  await connect().ok();
  const failures = loggedFailures();
  google.refuse(route, status, reason);
  expect(await backUp()).toMatchObject({ last_error: code });
  // One failed backup leaves one line, with the code first and then the detail that the HTTP
  // answers keep back.
  expect(failures()).toEqual([`[Google Drive] Backup failed: ${code}: ${logged}`]);

  google.behave();
  clock.advance({ hours: 1 });
  expect(await hourlyCheck()).toMatchObject({ last_backup_status: 'success', last_error: null });
});

it('logs why the line failed', async () => {
  await connect().ok();
  const failures = loggedFailures();
  google.on(START_UPLOAD, (res) => void res.destroy());
  expect(await backUp()).toMatchObject({ last_error: 'offline' });
  // The error from fetch says little by itself; the useful part comes from its cause, so both must
  // be in the line.
  expect(failures()).toEqual(['[Google Drive] Backup failed: offline: fetch failed: other side closed']);
});

it("logs Google's reason for refusing a download, and for ending the sign-in", async () => {
  await connect().ok();
  const { job } = await backUp();
  const failures = loggedFailures();
  google.refuse(/alt=media/, 403, 'cannotDownloadAbusiveFile');
  await restore(job.remote_id);
  google.revokeEverything();
  // Two hours outlast the access token, so the next backup has to renew it and meets the withdrawn
  // grant.
  clock.advance({ hours: 2 });
  await backUp();
  expect(failures()).toEqual([
    '[Google Drive] Restore failed: permission_denied: HTTP 403 Google Drive download failed: Refused: cannotDownloadAbusiveFile',
    '[Google Drive] Backup failed: reauth_required: HTTP 400 invalid_grant: Bad Request',
  ]);
});

it('waits for the owner after a refusal, and drops a snapshot that has changed on disk', async () => {
  await connect().ok();
  // Google would accept a second try, since the refusal holds for one request. That the count
  // stays at 1 after two days shows that the schedule does not try a denied permission again
  // without the owner.
  google.refuse(START_UPLOAD, 403, 'forbidden', 1);
  expect(await backUp()).toMatchObject({
    next_retry_at: null,
    job: { state: 'failed', error_code: 'permission_denied' },
  });
  clock.advance({ days: 2 });
  await hourlyCheck();
  expect(uploadsBegun()).toBe(1);
  // There is one staged file, whose name the spread passes to join. An added byte makes it differ
  // from the snapshot that was recorded, so it is dropped and not sent; the backup after that
  // starts from a new copy.
  appendFileSync(join(stagingFolder(), ...staged()), 'x');
  expect(await backUp()).toMatchObject({ last_error: 'local_file_missing' });
  expect(staged()).toEqual([]);
  expect(await backUp()).toMatchObject({ job: { state: 'succeeded' } });
});

it('refuses other work during an upload, and keeps the snapshot when the owner cancels', async () => {
  await connect().ok();
  const arrival = google.hold(CHUNK);
  const { job } = await startBackup().ok();
  // Waiting for the chunk to arrive makes sure that the job is in the middle of its upload when
  // the other requests come in.
  await arrival;
  expect(await startBackup()).toMatchObject(refused(409, 'conflict'));
  expect(await shop.owner.put(DRIVE, {})).toMatchObject(refused(409, 'conflict'));
  await shop.owner.post(`${DRIVE}/jobs/${job.id}/cancel`).ok();
  expect(await settled()).toMatchObject({ job: { state: 'offline_pending', error_code: 'cancelled' } });
  // Cancelling stops the sending, not the backup: the file stays staged for a later attempt, and
  // nothing has appeared at Google.
  expect([staged().length, google.backups.length]).toEqual([1, 0]);
});

it.each([
  ['finishes the job with the file that had been uploaded', 0, { state: 'succeeded' }],
  ['pauses when its run has two files', 1, { state: 'failed', error_code: 'duplicate_upload' }],
])('after a stop in mid-upload, %s', async (_outcome, copies, job) => {
  await connect().ok();
  // The promise resolves after the fake has stored the file, so the stop falls between the
  // complete upload and the end of the job.
  const uploaded = new Promise<void>((resolve) => google.on(CHUNK, (_res, proceed) => void (proceed() && resolve())));
  await startBackup().ok();
  await uploaded;
  await googleDrive.stop();
  expect(await status()).toMatchObject({ job: { state: 'uploading' } });
  // A second file from the same run leaves it open which of the two belongs to the job, so the job
  // fails and neither is removed.
  if (copies) google.add({ ...google.backups[0], id: 'copy' });

  googleDrive.start();
  // At the start a job still marked as uploading is put back to waiting, since its outcome is not
  // known.
  expect(await status()).toMatchObject({ job: { state: 'offline_pending', error_code: 'unknown' } });
  clock.advance({ minutes: 5 });
  expect(await hourlyCheck()).toMatchObject({ job });
  // The count of one upload shows that the check recognised the file already there, and sent
  // nothing again in either case.
  expect([google.backups.length, uploadsBegun()]).toEqual([1 + copies, 1]);
});

/** Copies of one real backup, made on days 1 to 8 of the month, in two folders in turn. */
async function fillTwoFolders() {
  const first = google.item((await connect().ok()).destination_folder_id);
  const second = google.add({ ...first, id: 'second' });
  await shop.owner.put(DRIVE, { destination_folder_id: second.id, retention_count: 3 }).ok();
  const model = google.item((await backUp()).job.remote_id);
  // The model supplies valid content and properties for the copies, but is trashed so that it
  // takes no place among them.
  model.trashed = true;
  const copy = (id: string, day: number, properties = {}) => {
    // Odd days go to the first folder and even days to the second: day 7 lies in the first, day 8
    // in the second. Retention that looked at one folder would therefore keep the wrong set.
    const folder = day % 2 ? first.id : second.id;
    const changed = { mirel_backup_kind: 'automatic', mirel_destination_folder_id: folder, ...properties };
    const place = { id, parents: [folder], trashed: false, createdTime: `2026-03-0${day}T00:00:00.000Z` };
    return google.add({ ...model, ...place, appProperties: { ...model.appProperties, ...changed } });
  };
  for (let day = 1; day <= 8; day += 1) copy(`day${day}`, day);
  copy('manual', 1, { mirel_backup_kind: 'manual' });
  // The manual copy and the one from another installation share the oldest day, so age alone would
  // make them the first to go.
  copy('foreign', 1, { mirel_installation_id: 'another-till' });
}

it('keeps the newest automatic backups across folders and pages, and tries a failed retention again', async () => {
  await fillTwoFolders();
  // The two refusals use up the passes at 12:00 and at 12:05, so the one at 12:15 is the first to
  // succeed.
  google.refuse(/PATCH/, 500, 'backendError', 2);
  const owed = await backUp();
  expect(owed).toMatchObject({ next_retry_at: '2026-03-10T12:05:00.000Z', job: { state: 'retention_pending' } });
  clock.advance({ minutes: 5 });
  expect(await hourlyCheck()).toMatchObject({ retention_status: 'pending', next_retry_at: '2026-03-10T12:15:00.000Z' });
  clock.advance({ minutes: 10 });
  expect(await hourlyCheck()).toMatchObject({ retention_status: 'ok', last_error: null, job: { state: 'succeeded' } });
  // With a limit of 3, days 6 to 8 stay and days 1 to 5 go. Manual backups and those of another
  // installation are neither counted nor removed.
  expect(google.backups.map(({ id }) => id)).toEqual(['day6', 'day7', 'day8', 'manual', 'foreign', owed.job.remote_id]);
});

// The folder is checked before anything is sent, so that job still has its upload ahead. The PATCH
// comes after the upload, where just the clearing of old backups remains to be done.
it.each([
  ['the check of the folder', /GET \/drive\/v3\/files\//, { job: { state: 'offline_pending' } }],
  ['the retention', /PATCH/, { retention_status: 'pending', job: { state: 'cancelled' } }],
])('leaves the rest to the schedule when it is cancelled during %s', async (_step, request, outcome) => {
  await fillTwoFolders();
  const arrival = google.hold(request);
  await startBackup().ok();
  await arrival;
  // Called directly, without the settings route, once the chosen request is on its way.
  googleDrive.suspendForOfflineMode();
  expect(await settled()).toMatchObject({ last_error: 'cancelled', ...outcome });
});

it('removes no sound backup for damaged or unchecked ones, and limits these too', async () => {
  await connect().ok();
  await shop.owner.put(DRIVE, { retention_count: 2 }).ok();
  const failures = loggedFailures();
  const realCheck = fileCheck.get();
  // The replaced check is shared by the whole module, so the real one must come back even if an
  // expectation fails.
  onTestFinished(() => fileCheck.provide(realCheck));
  // Runs one check a day with the given file checks and returns the days of the month of the
  // backups that remain.
  const daysAfter = async (...checks: (typeof realCheck)[]) => {
    for (const check of checks) {
      fileCheck.provide(check);
      await hourlyCheck();
      clock.advance({ days: 1 });
    }
    return google.backups.map(({ createdTime }) => Number(createdTime.slice(8, 10)));
  };
  const soundFile = getDatabase().serialize();
  // The days run from 10; with a limit of 2, the third sound backup pushes out day 10.
  expect(await daysAfter(realCheck, realCheck, realCheck)).toEqual([11, 12]);
  damageLiveDatabase('bills');
  // Days 13 and 14 hold damaged copies. The later one replaces the earlier, and the sound days 11
  // and 12 stay.
  expect(await daysAfter(realCheck, realCheck)).toEqual([11, 12, 14]);
  expect(failures()).toContainEqual(expect.stringContaining('14T12-00-00-000_automatic.db is damaged'));

  // The connection must be closed before its file is overwritten, and opened again afterwards. The
  // content was serialized before the damage, so later copies can pass the check again.
  closeDatabase();
  writeFileSync(getDbPath(), soundFile);
  initDatabase();
  const noCheck = () => Promise.reject(new Error('No memory'));
  // Copies from days 15 to 17 could not be checked. Two of them stay, beside the sound days 11 and
  // 12 and the damaged day 14.
  expect(await daysAfter(noCheck, noCheck, noCheck)).toEqual([11, 12, 14, 16, 17]);
  expect(await daysAfter(realCheck)).toEqual([12, 14, 16, 17, 18]);
  // Day 18 had pushed out day 11 alone, because day 12 was still needed as the second sound
  // backup. With day 19 there are two sound ones newer than all the doubtful copies, and days 12,
  // 14, 16 and 17 go together.
  expect(await daysAfter(realCheck)).toEqual([18, 19]);
});

it('lists its own sound backups newest first, page by page', async () => {
  await fillTwoFolders();
  // The size no longer agrees with the byte count in the properties, so day 5 drops out of the
  // list.
  google.item('day5').size = '1';
  // Each copy has its own properties object, so the change touches day 8 alone. It is still
  // listed, but marked as not compatible.
  google.item('day8').appProperties.mirel_app_version = 'v999';
  const page = (query: string) => shop.owner.get(`${DRIVE}/backups?${query}`);
  const first = await page('limit=7').ok();
  const ids = first.backups.map(({ id }: { id: string }) => id);
  expect(ids).toEqual(['day8', 'day7', 'day6', 'day4', 'day3', 'day2', 'manual']);
  expect([first.hasMore, first.backups[0].compatible, first.backups[1].compatible]).toEqual([true, false, true]);
  // The manual copy and day 1 have the same creation time, and the page ends between them. The
  // cursor must still lead on to day 1 without repeating or losing either.
  const rest = await page(`limit=1&cursor=${first.nextCursor}`).ok();
  expect(rest).toMatchObject({ backups: [{ id: 'day1' }], hasMore: false, nextCursor: null });
  // The whole value must be a number; a lenient parse would have read 10a as 10.
  expect(await page('limit=10a')).toMatchObject(refused(400, 'Invalid backup pagination limit'));
});
