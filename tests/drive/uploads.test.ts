/*
 * Runs whole backups against a simulated Google Drive and disturbs the chunk requests on the way.
 * Each test sets up its disturbance first, then starts a backup, and finally looks at the job's
 * state. Two figures taken from the recorded requests tell resuming from restarting: how many
 * uploads were begun, and how many bytes travelled more than once.
 */
import { beforeEach, expect, it } from 'vitest';
import { fileCheck } from '../../src/backup/soundness.ts';
import { googleDrive } from '../../src/links/drive/service.ts';
import { sha256Hex } from '../../src/platform/digest.ts';
import { sumOf } from '../../src/rules/lists.ts';
import { clock } from '../support/clock.ts';
import { google, useDriveShop } from './linked-shop.ts';

const { settled, connect, startBackup, backUp, hourlyCheck } = useDriveShop();

const KIB = 1024;
const CHUNK = /PUT \/session/;
const uploadsBegun = () => google.requests.filter(({ url }) => url.pathname.startsWith('/upload')).length;

// The check itself is a process that takes seconds to start.
beforeEach(() => fileCheck.provide(async () => true));

/** How many bytes have been sent more than once. Fails unless Drive holds one backup, and a good one. */
function bytesSentAgain(): number {
  const [{ content = Buffer.alloc(0), appProperties }] = google.backups as [(typeof google.backups)[0]];
  expect([google.backups.length, sha256Hex(content)]).toEqual([1, appProperties.mirel_sha256]);
  // Refused and interrupted chunks count as well, so one 256 KiB chunk that is refused and then
  // sent again adds 256 KiB to the result.
  const chunks = google.requests.filter(({ url }) => url.pathname.startsWith('/session'));
  return sumOf(chunks, ({ body }) => body.length) - content.length;
}

it('goes on from what has arrived when the line breaks, or when Google wants a new token', async () => {
  await connect().ok();
  google.refuse(CHUNK, 401, 'authError', 1);
  google.cuts = [100 * KIB, 0, 0, 0];
  expect(await backUp()).toMatchObject({ job: { state: 'succeeded' } });
  // The chunk refused with 401 costs 256 KiB. The first cut keeps 100 of 256 KiB, so 156 go again,
  // and the three cuts that keep nothing cost 256 each.
  expect([uploadsBegun(), bytesSentAgain()]).toEqual([1, (256 + 156 + 3 * 256) * KIB]);
});

it('goes on with the same upload in the next run', async () => {
  await connect().ok();
  const [first, second] = [google.hold(CHUNK), google.hold(CHUNK)];
  await startBackup().ok();
  // Only the first chunk is let go. The second has arrived but is still unanswered when the
  // suspension comes, so the run stops in the middle of an upload.
  (await first)();
  await second;
  googleDrive.suspendForOfflineMode();
  expect(await settled()).toMatchObject({ job: { state: 'offline_pending' } });
  clock.advance({ minutes: 5 });
  expect(await hourlyCheck()).toMatchObject({ job: { state: 'succeeded' } });
  expect([uploadsBegun(), bytesSentAgain()]).toEqual([1, 512 * KIB]);
});

it('sends nothing twice when only the last answer was lost, even if the search does not show the file yet', async () => {
  await connect().ok();
  // With the search by run id left empty, the backup cannot succeed by finding the finished file
  // there. It has to learn of it from the upload session.
  google.on(/GET .*mirel_backup_run_id/, () => ({ files: [] }));
  let isLost = false;
  google.on(CHUNK, (res, proceed) => {
    // The simulated Drive handles the chunk first and gives a file only for the last one. The
    // connection is then dropped once, so the file exists but the sender has not heard of it.
    const file = proceed();
    if (!file || isLost) return file;
    isLost = true;
    return void res.destroy();
  });
  expect(await backUp()).toMatchObject({ job: { state: 'succeeded' } });
  expect([isLost, uploadsBegun(), bytesSentAgain()]).toEqual([true, 1, 0]);
});

it('starts again when Drive has given the upload up: at once if it has expired, else in the next run', async () => {
  await connect().ok();
  google.refuse(CHUNK, 410, 'gone', 1);
  expect(await backUp()).toMatchObject({ job: { state: 'succeeded' } });
  // Once for the token that was in use, and once for the renewed one.
  google.refuse(CHUNK, 401, 'authError', 2);
  expect(await backUp()).toMatchObject({ job: { state: 'succeeded' } });
  google.refuse(CHUNK, 400, 'badRequest', 1);
  expect(await backUp()).toMatchObject({ job: { state: 'failed' } });
  expect(await backUp()).toMatchObject({ job: { state: 'succeeded' } });
  // The 410 and the double 401 each cost a second upload within the same run, which makes 2 + 2.
  // The run that fails with 400 begins one, and the run after it begins a new one: 6 in all.
  expect(uploadsBegun()).toBe(6);
});
