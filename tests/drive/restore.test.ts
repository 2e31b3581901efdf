import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { driveQueue } from '../../src/links/drive/queue.ts';
import { googleDrive } from '../../src/links/drive/service.ts';
import { sha256Hex } from '../../src/platform/digest.ts';
import { GOOGLE_DRIVE_PRIVATE_SETTING_KEYS } from '../../src/rules/setting-keys.ts';
import { leftovers } from '../support/backup.ts';
import { clock } from '../support/clock.ts';
import { addProduct } from '../support/menu.ts';
import { rows } from '../support/rows.ts';
import { line, placeOrder } from '../support/sale.ts';
import { MASTER_PIN } from '../support/shop.ts';
import type { Item } from './google.ts';
import { DRIVE, google, loggedFailures, refused, useDriveShop } from './linked-shop.ts';

const { shop, status, settled, connect, startBackup, backUp, startRestore, restore, hasTokenFile, staged } =
  useDriveShop();

const DOWNLOAD = /alt=media/;
const books = () => ['orders', 'order_items', 'products'].map((table) => rows(`SELECT * FROM ${table}`));
const takeOrder = async () => placeOrder(shop.owner, [line(await addProduct(shop.owner))]);

/** The safety copy is named for the time, so no two tests may choose the same. */
function changeCurrencyAfter(seconds: number) {
  clock.advance({ seconds });
  const change = { currency: 'EUR', current_currency: 'USD', confirmation_phrase: 'CHANGE TO EUR' };
  return shop.owner.post('/api/db-tools/currency-reset', { ...change, master_pin: MASTER_PIN }).ok();
}

async function backedUp(): Promise<Item & { content: Buffer }> {
  await connect().ok();
  const item = google.item((await backUp()).job.remote_id);
  return Object.assign(item, { content: item.content ?? Buffer.alloc(0) });
}

it('brings the books back, drops the link, and finds the same backups after a new sign-in', async () => {
  await takeOrder();
  const before = books();
  const backup = await backedUp();
  await takeOrder();

  const { job } = await restore(backup.id, { expected_sha256: backup.appProperties.mirel_sha256 });
  expect(job).toMatchObject({ operation: 'restore', state: 'succeeded' });
  expect(books()).toEqual(before);
  expect(GOOGLE_DRIVE_PRIVATE_SETTING_KEYS.filter((key) => getSettingValue(key))).toEqual(['google_drive_job']);
  expect([hasTokenFile(), staged(), leftovers()]).toEqual([false, [], []]);

  expect(await connect().ok()).toMatchObject({ connected: true, destination_folder_id: backup.parents[0] });
  expect(await shop.owner.get(`${DRIVE}/backups`).ok()).toMatchObject({ backups: [{ id: backup.id }] });
});

const claim = (properties: Record<string, string>) => (item: Item) => Object.assign(item.appProperties, properties);

it.each<[string, (item: Item & { content: Buffer }) => unknown]>([
  ['a changed byte', ({ content }) => content.writeUInt8(content.readUInt8(9000) ^ 1, 9000)],
  ['an extra byte', (item) => Object.assign(item, { content: Buffer.concat([item.content, Buffer.of(0)]) })],
  ['a newer version', claim({ mirel_app_version: '999.0.0' })],
  ['a newer schema', claim({ mirel_schema_version: '9999' })],
  ['another version than its stamp', claim({ mirel_app_version: '0.0.1' })],
  ['a foreign marker', claim({ mirel_installation_id: 'another-till' })],
  ['a foreign folder', claim({ mirel_destination_folder_id: 'elsewhere' })],
  ['no file', () => google.items.pop()],
])('touches nothing when the backup has %s', async (_fault, spoil) => {
  const backup = await backedUp();
  await takeOrder();
  const before = books();
  spoil(backup);
  const failures = loggedFailures();
  const outcome = await restore(backup.id);
  expect(outcome).toMatchObject({ connected: true, job: { state: 'failed', error_code: 'restore_validation_failed' } });
  expect([books(), staged()]).toEqual([before, []]);
  expect(failures()).toEqual([expect.stringMatching(/Restore failed: restore_validation_failed: \w/)]);
});

it('keeps the sign-in when the restore itself refuses the file', async () => {
  const backup = await backedUp();
  backup.content.writeUInt32BE(1, 60); // The schema version in the SQLite header.
  backup.appProperties.mirel_sha256 = sha256Hex(backup.content);
  const failures = loggedFailures();
  expect(await restore(backup.id)).toMatchObject({ connected: true, job: { error_code: 'restore_failed' } });
  expect(failures()).toEqual([
    '[Google Drive] Restore failed: restore_failed: Backup schema metadata does not match the SQLite header',
  ]);
  expect([staged(), leftovers()]).toEqual([[], []]);
});

it('wants the PIN, the phrase, a sound id and the digest that was shown', async () => {
  const { id } = await backedUp();
  expect((await startRestore(id, { master_pin: '0000' })).status).toBe(403);
  expect(await startRestore(id, { confirmation: 'yes' })).toMatchObject(refused(400, 'confirmation_required'));
  expect(await startRestore('../x')).toMatchObject(refused(400, 'restore_validation_failed'));
  const { job } = await restore(id, { expected_sha256: '0'.repeat(64) });
  expect(job.error_code).toBe('restore_validation_failed');
  google.refuse(DOWNLOAD, 403, 'downloadQuotaExceeded');
  expect((await restore(id)).job.error_code).toBe('quota_exceeded');
});

it('is not held up by a request that waits behind it', async () => {
  const { id } = await backedUp();
  const arrival = google.hold(DOWNLOAD);
  await startRestore(id).ok();
  const release = await arrival;
  const queueing = vi.spyOn(driveQueue, 'queueOperation');
  const waiting = shop.owner.get(`${DRIVE}/backups`);
  await vi.waitUntil(() => queueing.mock.calls.length > 0, 10_000);
  queueing.mockRestore();
  release();
  expect(await waiting).toMatchObject(refused(409, 'not_connected'));
  expect(await settled()).toMatchObject({ job: { state: 'succeeded' } });
});

it('lets a local backup run while a sign-in waits, and has a replacement cancel the sign-in', async () => {
  const arrival = google.hold(/POST \/token/);
  const signingIn = connect();
  await arrival;
  await shop.owner.post('/api/db/backup', { master_pin: MASTER_PIN }).ok();
  await changeCurrencyAfter(1);
  expect([await signingIn, hasTokenFile()]).toMatchObject([refused(502, 'cancelled'), false]);
});

it('ends as cancelled when the register stops during the download', async () => {
  const { id } = await backedUp();
  const arrival = google.hold(DOWNLOAD);
  await startRestore(id).ok();
  await arrival;
  await googleDrive.stop();
  expect([(await status()).job.state, staged()]).toEqual(['cancelled', []]);
  await shop.owner.post(`${DRIVE}/disconnect`).ok();
  googleDrive.start();
});

it('has an upload give way to a replacement from elsewhere, which drops the link and the snapshot', async () => {
  await connect().ok();
  const arrival = google.hold(/PUT \/session/);
  await startBackup().ok();
  await arrival;
  await changeCurrencyAfter(2);
  expect([hasTokenFile(), staged(), leftovers()]).toEqual([false, [], []]);
});

it('refuses Drive work behind a boundary that cannot settle, until a new sign-in closes it', async () => {
  await connect().ok();
  writeFileSync(join(shop.dataDir, 'google-drive-restore.pending'), '{"database_account_subject":null}');
  googleDrive.start();
  expect(await status()).toMatchObject({ connected: false, auth_state: 'reauth_required' });
  expect(await startBackup()).toMatchObject(refused(409, 'conflict'));
  expect(await shop.owner.post(`${DRIVE}/disconnect`)).toMatchObject(refused(409, 'conflict'));
  expect(await connect().ok()).toMatchObject({ connected: true });
  expect(leftovers()).toEqual([]);
});
