/*
 * Damages chosen tables or indexes of the live database and checks that a restore or a wipe still
 * succeeds, and which live data still counts. Most tests run twice: once with a backup of the
 * current schema, which is restored directly, and once with one marked a version older, which
 * takes the data-only way. A test usually takes its backup first, then changes the live shop, then
 * damages it, so that the rows found at the end show which side they came from.
 */
import { describe, expect, it, vi } from 'vitest';
import { initializeDatabase } from '../../src/backup/reset/commands.ts';
import { restoreWithMasterPin } from '../../src/backup/restore/commands.ts';
import { closeDatabase, getDatabase } from '../../src/db/connection.ts';
import { LATEST_SCHEMA_VERSION as LATEST } from '../../src/db/migrations/registry.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { getSettingValue, upsertSettings } from '../../src/db/settings/settings-store.ts';
import { log } from '../../src/platform/log.ts';
import {
  backUp,
  backupFolder,
  damage,
  damageLiveDatabase,
  leftovers,
  tamper,
  useBackupShop,
  zeroPages,
} from '../support/backup.ts';
import { addRow } from '../support/data-folder.ts';
import { addProduct } from '../support/menu.ts';
import { column } from '../support/rows.ts';
import { emailOf, MASTER_PIN, PASSWORD } from '../support/shop.ts';

const shop = useBackupShop({
  async prepare({ owner }) {
    await addProduct(owner, { name: 'Cake', track_inventory: true, stock_quantity: 3 });
    addRow('bills', { bill_number: 'B-1', order_id: addRow('orders', { order_number: 'O-1' }) });
  },
});

/**
 * The version is kept in two places, the SQLite header and `_mirel_meta`, and both are lowered by
 * one so that they agree. Only the marks change; the tables keep their current shape.
 */
const OLDER = `PRAGMA user_version = ${LATEST - 1}; UPDATE _mirel_meta SET value = '${LATEST - 1}' WHERE key = 'schema_version';`;

const restore = (backupPath: string) =>
  restoreWithMasterPin({ pin: MASTER_PIN, backupPath, confirmDataOnly: () => true });

/** Every table and index but the settings, which have a test of their own, and the search indexes. */
const everything = () =>
  column(`SELECT name FROM sqlite_master
          WHERE rootpage > 0 AND tbl_name != 'settings' AND tbl_name NOT GLOB '*_fts_*'`).map(String);

/**
 * The parts are functions because `everything` queries the open database, which must wait until a
 * test runs; this list is built while the file loads.
 */
const DAMAGE: [string, () => string[]][] = [
  ['the bills', () => ['bills']],
  ['the products', () => ['products']],
  ['the accounts', () => ['users']],
  ['an outbox', () => ['cloud_sync_outbox']],
  ['every table and index', everything],
];

describe.each([
  ['direct', ''],
  ['data_only', OLDER],
])('a %s restore', (mode, makeOlder) => {
  // Only the backup file is altered, never the live database. `makeOlder` is empty for a direct
  // restore, so without a script the backup then stays as it was made.
  async function backUpChanged(script = ''): Promise<string> {
    const path = await backUp(shop);
    tamper(path, makeOlder + script);
    return path;
  }

  it.each(DAMAGE)('brings the shop back over damage to %s, and keeps the damaged file', async (_name, parts) => {
    const backup = await backUpChanged();
    // Tea is newer than the backup, so the product list below must hold Cake alone.
    await addProduct(shop.owner, { name: 'Tea' });
    damageLiveDatabase(...parts());
    const warn = vi.spyOn(log, 'warn');

    expect(await restore(backup)).toMatchObject({ success: true, mode, cleanupPending: false });
    expect(warn).toHaveBeenCalledWith(expect.stringContaining(`live database ${getDbPath()};`), expect.anything());
    expect(column('PRAGMA integrity_check')).toEqual(['ok']);
    expect(column('SELECT name FROM products UNION ALL SELECT bill_number FROM bills')).toEqual(['Cake', 'B-1']);
    // Signing in needs a readable account with its password, which shows that the users came back
    // in working order.
    await shop.anonymous.post('/api/auth/login', { email: emailOf('owner'), password: PASSWORD }).ok();
    expect(leftovers()).toEqual([]);
    expect(backupFolder().filter((name) => name.includes('-pre-restore-'))).toHaveLength(1);
  });

  it('is held to the stock history only while that can be read', async () => {
    await addProduct(shop.owner, { name: 'Scone' });
    const backup = await backUpChanged();
    const [id] = column("SELECT id FROM products WHERE name = 'Scone'");
    // This stock change is newer than the backup, so the live history holds a movement that the
    // backup lacks. Damage to `orders` leaves that history readable and the restore is refused;
    // once `inventory_movements` is damaged too, there is nothing left to compare and it passes.
    await shop.owner.put(`/api/products/${id}`, { track_inventory: true, stock_quantity: 5 }).ok();

    damageLiveDatabase('orders');
    expect((await restore(backup)).error).toBe('Inventory movement history cannot be erased by a replacement');
    damageLiveDatabase('inventory_movements');
    expect((await restore(backup)).success).toBe(true);
  });

  it('is not stopped by the empty rows that a zeroed disk sector leaves', async () => {
    await shop.as('chef');
    addRow('kitchen_stations', { id: 'bar', name: 'Bar' });
    addRow('revoked_tokens', { token_hash: 'old', expires_at: 1, revoked_at: '2026-01-01 00:00:00' });
    const backup = await backUpChanged();
    // The pages are overwritten in the file itself, so no connection may be open meanwhile.
    closeDatabase();
    zeroPages(getDbPath(), ['users', 'kitchen_stations', 'revoked_tokens', 'inventory_movements'], 512);
    initDatabase();

    expect(await restore(backup)).toMatchObject({ success: true, mode });
    expect(column('SELECT role FROM users WHERE is_active = 1 ORDER BY role')).toEqual(['chef', 'owner']);
  });

  it('keeps out someone who was dismissed since, when only the indexes of the accounts are damaged', async () => {
    const { id } = await shop.as('cashier');
    const backup = await backUpChanged();
    // The backup still has the cashier as active. The live rows stay readable because only the
    // indexes are damaged, so the dismissal must be carried over and the owner alone remains
    // active.
    getDatabase().prepare('UPDATE users SET is_active = 0 WHERE id = ?').run(id);
    damageLiveDatabase(...column("SELECT name FROM pragma_index_list('users')").map(String));

    expect((await restore(backup)).success).toBe(true);
    expect(column('SELECT role FROM users WHERE is_active = 1')).toEqual(['owner']);
  });

  it('allows the old dangling references, also of a damaged table, and refuses new ones', async () => {
    // Enforcement is switched off for this connection, or SQLite would reject both updates. The
    // references to `gone` and `99` then exist in the live shop and in both backups.
    getDatabase().exec(`PRAGMA foreign_keys = OFF;
                        UPDATE products SET category_id = 'gone'; UPDATE bills SET order_id = 99`);
    // In `worse` the one product points to `new` instead of `gone`, which makes exactly one new
    // violation. The bill's reference to `99` must not be counted, although the live `bills` can
    // no longer be read to confirm it.
    const [backup, worse] = [await backUpChanged(), await backUpChanged("UPDATE products SET category_id = 'new'")];
    damageLiveDatabase('bills');
    expect((await restore(worse)).error).toContain(' 1 new foreign-key violation(s)');
    expect((await restore(backup)).success).toBe(true);
  });

  it('keeps the backup’s opt-outs when the live settings cannot be read', async () => {
    // The two settings pull in opposite directions: offline mode is an opt-out and survives from
    // the backup, while the granted consent is dropped and reads as `null`.
    upsertSettings({ offline_mode: 'true', support_snapshot_consent: 'granted' });
    const backup = await backUpChanged();
    damageLiveDatabase('settings');

    expect((await restore(backup)).success).toBe(true);
    expect([getSettingValue('offline_mode'), getSettingValue('support_snapshot_consent')]).toEqual(['true', null]);
  });

  it('says so when it is the backup that is damaged', async () => {
    // Each round damages a fresh backup in one table, and any of three messages will do, as damage
    // may surface at different checks. The live bill must outlast both refusals.
    for (const table of ['products', 'bills']) {
      const backup = await backUpChanged();
      damage(backup, table);
      expect((await restore(backup)).error).toMatch(
        /^(Backup (integrity check|validation) failed|The backup file is damaged)/,
      );
    }
    expect(column('SELECT bill_number FROM bills')).toEqual(['B-1']);
  });
});

it('keeps the readable tables that an older backup lacks, and finds the restored customers', async () => {
  addRow('customers', { id: 'c', name: 'Marguerite' });
  const backup = await backUp(shop);
  tamper(backup, `${OLDER} DROP TABLE printers`);
  // The printer is added only after the backup, whose `printers` table is dropped as well, so Bar
  // can come only from the live database.
  addRow('printers', { id: 'p', name: 'Bar', connection_type: 'network' });
  damageLiveDatabase('customers');

  expect((await restore(backup)).success).toBe(true);
  expect(column('SELECT name FROM printers')).toEqual(['Bar']);
  // `guer` lies in the middle of Marguerite, so a hit needs the search index to be filled again
  // for the restored row, and to match inside words.
  expect(column("SELECT COUNT(*) FROM customers_search_fts WHERE customers_search_fts MATCH 'guer'")).toEqual([1]);
});

it('wipes a shop in which every table is damaged', async () => {
  // The names are all read before the first table is damaged, since the query itself needs a
  // readable schema.
  damageLiveDatabase(...everything());
  expect(await initializeDatabase()).toMatchObject({ success: true, cleanupPending: false });
  expect([column('PRAGMA integrity_check'), column('SELECT name FROM products')]).toEqual([['ok'], []]);
});
