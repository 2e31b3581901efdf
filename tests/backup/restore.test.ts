import { accessSync, copyFileSync, readFileSync, renameSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { restoreWithMasterPin } from '../../src/backup/restore/commands.ts';
import { stampBackupFile } from '../../src/db/backup-stamp.ts';
import { getDatabase } from '../../src/db/connection.ts';
import { LATEST_SCHEMA_VERSION as LATEST } from '../../src/db/migrations/registry.ts';
import { getBackupDir } from '../../src/db/paths.ts';
import { getSettingValue, upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { hashCredential } from '../../src/shop/identity/accounts.ts';
import { databaseAt } from '../db/schema-history.ts';
import {
  backUp,
  backupFolder,
  dialog,
  leftovers,
  pick,
  restore,
  tamper,
  useBackupShop,
  WITH_PIN,
} from '../support/backup.ts';
import { clock } from '../support/clock.ts';
import { addRow } from '../support/data-folder.ts';
import { addProduct } from '../support/menu.ts';
import { column, rows } from '../support/rows.ts';
import { emailOf, MASTER_PIN, PASSWORD } from '../support/shop.ts';

/** Megabytes of zeros are not written, so that the copy of a file with a large hole takes no space either. */
vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const zeros = Buffer.alloc(1024 * 1024);
  const writeUnlessZeros: typeof fs.writeFileSync = (file, data, options) => {
    if (!(data instanceof Buffer && data.equals(zeros))) fs.writeFileSync(file, data, options);
  };
  return { ...fs, accessSync: vi.fn(fs.accessSync), writeFileSync: writeUnlessZeros };
});

const shop = useBackupShop();

const productNames = () => column('SELECT name FROM products ORDER BY name');
const signIn = async (name: string, password = PASSWORD) =>
  (await shop.anonymous.post('/api/auth/login', { email: emailOf(name), password })).status;
const restamp = (version: number) =>
  `PRAGMA user_version = ${version}; UPDATE _mirel_meta SET value = '${version}' WHERE key = 'schema_version';`;

it('restores a file that is too large to be read at once', { timeout: 120_000 }, async () => {
  const backup = await backUp(shop);
  tamper(backup, restamp(LATEST - 1));
  await addProduct(shop.owner, { name: 'Tea' });
  // SQLite ignores what follows the pages that the header counts. Here that is a hole, which takes no space.
  truncateSync(backup, 2 ** 31 + 1);
  expect((await restore(shop, backup)).body).toMatchObject({ success: true, mode: 'data_only' });
  expect(productNames()).toEqual([]);
});

describe.each([
  ['direct', ''],
  ['data_only', restamp(LATEST - 1)],
])('a %s restore', (mode, makeOlder) => {
  async function backUpChanged(script = ''): Promise<string> {
    const path = await backUp(shop);
    tamper(path, makeOlder + script);
    return path;
  }

  it('brings the data back, and leaves a copy that undoes it', async () => {
    await addProduct(shop.owner, { name: 'Cake', track_inventory: true, stock_quantity: 3 });
    const backup = await backUpChanged('DROP INDEX idx_inventory_movements_created');
    const bytes = readFileSync(backup);
    await addProduct(shop.owner, { name: 'Tea' });

    expect((await restore(shop, backup)).body).toMatchObject({
      success: true,
      mode,
      currentVersion: LATEST,
      cleanupPending: false,
    });
    expect(productNames()).toEqual(['Cake']);
    expect((await shop.owner.get('/api/db-tools/health-check').ok()).findings).toEqual([]);
    expect(readFileSync(backup).equals(bytes)).toBe(true);
    expect(leftovers()).toEqual([]);

    const undo = backupFolder().find((name) => name.endsWith(`-pre-restore-v${LATEST}.db`)) ?? '';
    expect((await restore(shop, join(getBackupDir(), undo))).status).toBe(200);
    expect(productNames()).toEqual(['Cake', 'Tea']);
  });

  it('takes nobody’s access back in time', async () => {
    const [changed, dismissed, leaver] = [await shop.as('cashier'), await shop.as('chef'), await shop.as('server')];
    const backup = await backUpChanged(`
      INSERT INTO users (id, name, email, password, role) SELECT 'ghost', 'Ghost', '${emailOf('ghost')}', password, 'owner' FROM users LIMIT 1;
      UPDATE users SET email = 'swap' WHERE id = '${changed.id}';
      UPDATE users SET email = '${emailOf('cashier')}' WHERE id = '${leaver.id}';
      UPDATE users SET email = '${emailOf('server')}' WHERE id = '${changed.id}'`);
    await leaver.post('/api/auth/logout').ok();
    sql('UPDATE users SET password = ? WHERE id = ?').run(hashCredential('a new password'), changed.id);
    sql('UPDATE users SET is_active = 0 WHERE id = ?').run(dismissed.id);
    await shop.as('manager');

    expect((await restore(shop, backup)).status).toBe(200);
    expect([await signIn('cashier'), await signIn('chef'), await signIn('ghost')]).toEqual([401, 401, 401]);
    expect([await signIn('cashier', 'a new password'), await signIn('manager'), await signIn('server')]).toEqual([
      200, 200, 200,
    ]);
    expect((await leaver.get('/api/auth/me')).status).toBe(401);
    await shop.owner.get('/api/auth/me').ok();
  });

  it('after a wipe keeps the backup’s accounts and their stations, but not their tokens', async () => {
    const [chef, dismissed] = [await shop.as('chef'), await shop.as('cashier')];
    sql('UPDATE users SET is_active = 0 WHERE id = ?').run(dismissed.id);
    addRow('kitchen_stations', { id: 'bar', name: 'Bar' });
    addRow('station_users', { user_id: chef.id, station_id: 'bar' });
    // The clock has been set back since the cook's last change of credentials.
    const ahead = '2027-01-01 00:00:00';
    sql('UPDATE users SET tokens_valid_after = ? WHERE id = ?').run(ahead, chef.id);
    const wipe = { ...WITH_PIN, confirmation_phrase: 'INITIALIZE' };
    const { backupPath } = await shop.owner.post('/api/db-tools/initialize', wipe).ok();
    tamper(backupPath, makeOlder);
    clock.advance({ minutes: 1 });

    const answer = await restoreWithMasterPin({ pin: MASTER_PIN, backupPath, confirmDataOnly: () => true });
    expect(answer).toMatchObject({ success: true, mode });
    expect([await signIn('owner'), await signIn('chef'), await signIn('cashier')]).toEqual([200, 200, 401]);
    expect(column('SELECT DISTINCT tokens_valid_after FROM users ORDER BY 1')).toEqual([now(), ahead]);
    expect(column('SELECT user_id FROM station_users')).toEqual([chef.id]);
  });

  it('keeps what belongs to the installation, and drops the Drive binding', async () => {
    const db = () => getDatabase();
    const queue = (id: string, status: string) =>
      sql("INSERT INTO cloud_sync_outbox (id, event_type, payload, status) VALUES (?, 'e', '{}', ?)").run(id, status);
    upsertSettings({
      support_snapshot_consent: 'granted',
      cloud_foreign: 'x',
      google_drive_account_subject: 'old',
      business_name: 'Then',
    });
    db().exec(
      `INSERT INTO kitchen_stations (id, name) VALUES ('bar', 'Bar'); INSERT INTO station_users (user_id, station_id) SELECT id, 'bar' FROM users`,
    );
    queue('old', 'pending');
    const backup = await backUpChanged();
    db().exec(`UPDATE kitchen_stations SET category_ids = '["drinks"]'; DELETE FROM station_users;
               DELETE FROM settings WHERE key IN ('cloud_foreign', 'kds_enabled'); UPDATE cloud_sync_outbox SET status = 'delivered'`);
    queue('new', 'sending');
    const kept = {
      support_snapshot_consent: 'withdrawn',
      support_remote_access: 'declined',
      cloud_api_key: 'live',
      offline_mode: 'true',
    };
    upsertSettings({ ...kept, mobile_pairing_code: '123', business_name: 'Now' });

    expect((await restore(shop, backup)).status).toBe(200);
    const gone = { cloud_foreign: null, mobile_pairing_code: null, google_drive_account_subject: null };
    for (const [key, value] of Object.entries({ ...kept, ...gone, kds_enabled: 'true', business_name: 'Then' })) {
      expect(getSettingValue(key), key).toBe(value);
    }
    expect(rows('SELECT id, status FROM cloud_sync_outbox')).toEqual([{ id: 'new', status: 'failed' }]);
    expect(column('SELECT category_ids FROM kitchen_stations')).toEqual(['["drinks"]']);
    expect(rows('SELECT * FROM station_users')).toEqual([]);
  });

  it('changes nothing for a backup that would harm the shop', async () => {
    const refusal = async (backup: string) => {
      const before = rows('SELECT * FROM products');
      const { status, body } = await restore(shop, backup);
      expect([rows('SELECT * FROM products'), column('PRAGMA foreign_keys'), leftovers()]).toEqual([before, [1], []]);
      return `${status} ${body.error}`;
    };
    await addProduct(shop.owner, { name: 'Tea' });
    expect(await refusal(await backUpChanged("UPDATE products SET category_id = 'none'"))).toMatch(
      /^422 .* 1 new foreign-key violation/,
    );
    expect(await refusal(await backUpChanged('UPDATE products SET stock_quantity = 5'))).toBe(
      '422 Product stock has no matching inventory movement history',
    );

    const backup = await backUpChanged();
    await addProduct(shop.owner, { name: 'Scone' });
    getDatabase().exec("INSERT INTO kitchen_stations (id, name) VALUES ('bar', 'Bar')");
    expect(await refusal(backup)).toBe(
      mode === 'direct' ? '500 Restore failed' : '422 Restore cannot preserve current kitchen station(s): bar',
    );
    await addProduct(shop.owner, { name: 'Cake', track_inventory: true, stock_quantity: 3 });
    expect(await refusal(backup)).toBe('422 Inventory movement history cannot be erased by a replacement');
  });
});

it.each([
  [
    'CREATE TRIGGER thief AFTER INSERT ON bills BEGIN DELETE FROM users; END',
    'Backup contains unapproved schema object trigger:thief',
  ],
  [
    'ALTER TABLE bills ADD COLUMN extra',
    'Backup schema object table:bills is missing or differs from the current definition',
  ],
  ['ALTER TABLE categories DROP COLUMN name', 'Backup table categories is missing required column(s): name'],
  [`UPDATE _mirel_meta SET value = '0${LATEST}'`, 'Backup schema metadata does not match the SQLite header'],
])('refuses a backup after: %s', async (script, error) => {
  const backup = await backUp(shop);
  tamper(backup, script);
  expect(await restore(shop, backup)).toMatchObject({ status: 422, body: { error } });
});

it('takes only a plain file that stands alone, in whichever journal mode', async () => {
  const backup = await backUp(shop);
  symlinkSync(backup, `${backup}.link`);
  expect((await restore(shop, `${backup}.link`)).body.error).toBe('Restore source must be a regular file');
  copyFileSync(backup, `${backup}.2`);
  writeFileSync(`${backup}.2-shm`, '');
  expect((await restore(shop, `${backup}.2`)).body.error).toBe('Restore source must not have SQLite sidecars');
  tamper(backup, 'PRAGMA journal_mode = WAL');
  expect((await restore(shop, backup)).status).toBe(200);
});

it('restores the data of a much older release, with defaults for what it lacked', async () => {
  const path = join(getBackupDir(), 'old.db');
  databaseAt(60, path).exec(`INSERT INTO products (id, name, price) VALUES ('p', 'Old tea', 2);
    INSERT INTO customers (id, name) VALUES ('c', 'Marguerite');
    INSERT INTO orders (order_number) VALUES ('ORD-20260310-0041');
    CREATE TABLE "x""; DROP TABLE users; --" (a)`);
  stampBackupFile(path, 60, '0.1.0');

  expect((await restore(shop, path)).body).toMatchObject({ mode: 'data_only', backupVersion: 60 });
  expect(rows('SELECT name, sale_unit FROM products')).toEqual([{ name: 'Old tea', sale_unit: 'each' }]);
  expect(rows('SELECT name, date, current_value FROM sequences')).toEqual([
    { name: 'orders', date: '20260310', current_value: 41 },
  ]);
  expect(column("SELECT COUNT(*) FROM customers_search_fts WHERE customers_search_fts MATCH 'guer'")).toEqual([1]);
  await shop.owner.get('/api/auth/me').ok();
});

it('spends a picked file’s token only on an attempt', async () => {
  const backup = await backUp(shop);
  const stale = await pick(backup);
  const token = await pick(backup);
  const confirm = async (selection_token: unknown, confirmation = 'RESTORE BACKUP') => {
    const { status, body } = await shop.owner.post('/api/db/restore', { confirmation, selection_token, path: backup });
    return `${status} ${body.error}`;
  };
  const unpicked = '400 Choose a backup file in the restore dialog before confirming';
  for (const wrong of [stale, token.toUpperCase(), '', [token]]) expect(await confirm(wrong)).toBe(unpicked);
  expect(await confirm(token, 'restore backup')).toBe('400 Type "RESTORE BACKUP" to confirm');
  renameSync(backup, `${backup}.away`);
  expect(await confirm(token)).toBe('404 Backup file no longer exists');
  writeFileSync(backup, 'plain text');
  expect(await confirm(token)).toMatch(/^400 Invalid backup file: missing schema version metadata/);
  renameSync(`${backup}.away`, backup);
  expect(await confirm(token)).toMatch(/^200/);
  expect(await confirm(token)).toBe(unpicked);
});

it('tells a backup that this user may not read from one that is gone', async () => {
  const backup = await backUp(shop);
  const denied = { status: 400, body: { error: expect.stringContaining(`Cannot read ${backup} (EACCES). Give this`) } };
  // A file's mode would not do, because root may read any file.
  vi.mocked(accessSync).mockImplementation((path) => {
    if (path === backup) throw Object.assign(new Error('permission denied'), { code: 'EACCES' });
  });
  expect(await restore(shop, backup)).toMatchObject(denied);
  expect(await restoreWithMasterPin({ pin: MASTER_PIN, confirmDataOnly: () => true })).toEqual({
    success: false,
    ...denied.body,
  });
  vi.mocked(accessSync).mockReset();
  expect(await restore(shop, `${backup}.gone`)).toMatchObject({
    status: 404,
    body: { error: 'Backup file no longer exists' },
  });
});

it('restores for the Master PIN: a managed backup by path, any other only through the dialog', async () => {
  const attempt = (backupPath?: string, pin = MASTER_PIN, agrees = true) =>
    restoreWithMasterPin({ pin, backupPath, confirmDataOnly: () => agrees });
  const managed = await backUp(shop);
  const outside = join(shop.dataDir, 'mirel-backup-outside.db');
  copyFileSync(managed, outside);
  tamper(outside, restamp(LATEST + 5));
  await addProduct(shop.owner);

  const selection_token = await pick(managed);
  expect(await attempt(managed, '0000')).toEqual({ success: false, error: 'Invalid Master PIN' });
  expect((await shop.owner.post('/api/db/restore', { confirmation: 'RESTORE BACKUP', selection_token })).status).toBe(
    400,
  );
  expect((await attempt(outside)).error).toBe('Restore source must be a Mirel-managed backup file');
  dialog.choice = outside;
  expect((await attempt(undefined, MASTER_PIN, false)).error).toBe('Cancelled');
  expect(productNames()).toHaveLength(1);

  expect(await attempt()).toMatchObject({
    success: true,
    message: expect.stringMatching(/^Restored \d+ tables \(data-only/),
  });
  expect(await attempt(managed)).toMatchObject({ success: true, message: 'Database restored successfully' });
  expect(productNames()).toEqual([]);
});
