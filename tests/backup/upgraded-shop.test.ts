/*
 * Upgrades databases that start at older schema versions, backs them up and restores the backups.
 * The first test accepts what an upgrade may leave behind and names the health findings that
 * remain. The second changes a finished backup by hand and expects the restore to refuse it,
 * naming the table at fault.
 */
import { expect, it, vi } from 'vitest';
import { createBackup } from '../../src/backup/files/create.ts';
import { restoreBackup } from '../../src/backup/restore/restore.ts';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { isUsableSnapshot } from '../../src/db/replacement/file-health.ts';
import { runHealthCheck } from '../../src/db/schema/health-check.ts';
import { databaseAt } from '../db/schema-history.ts';
import { tamper } from '../support/backup.ts';
import { useDataFolder } from '../support/data-folder.ts';
import { column } from '../support/rows.ts';

vi.setConfig({ testTimeout: 120_000 });
useDataFolder();

/**
 * The text in `addons` is not valid JSON, and the column is still there after the upgrade.
 */
const UNREADABLE_ADDONS = `
  INSERT INTO orders (id, order_number) VALUES (1, 'ORD-1');
  INSERT INTO order_items (order_id, product_id, product_name, unit_price, subtotal, total, addons)
  VALUES (1, 'tea', 'Tea', 1, 1, 1, '{broken')`;
const SEND_ATTEMPTS = `
  CREATE TABLE whatsapp_message_attempts (id INTEGER PRIMARY KEY, message_id, external_message_id, created_at)`;
const STAMPS_WITHOUT_ACTOR = 'ALTER TABLE loyalty_stamp_events DROP COLUMN actor_user_id';

/** Starts on a file that a release of this schema version has left, and backs the upgraded shop up. */
async function backUpUpgradedShop(version: number, script: string): Promise<string> {
  // VACUUM INTO writes a complete copy to the shop's own path, so it has to run before
  // `initDatabase` opens and upgrades that file. The category is the marker that the restored shop
  // must still hold.
  databaseAt(version)
    .exec(`${script}; INSERT INTO categories (id, name) VALUES ('hot', 'Hot drinks')`)
    .prepare('VACUUM INTO ?')
    .run(getDbPath());
  initDatabase();
  return (await createBackup()).path;
}

// The last value of each row lists the findings expected after the restore; leftovers are reported
// there but do not stop it.
it.each<[number, string, string, string[]]>([
  [1, 'nothing unusual', '', []],
  [24, 'add-ons that cannot be read', UNREADABLE_ADDONS, ['extra_column:order_items.addons']],
  [123, 'the send attempts of the other edition', SEND_ATTEMPTS, ['extra_table:whatsapp_message_attempts']],
  [129, 'stamps without their actor', STAMPS_WITHOUT_ACTOR, []],
])('restores its own backup after an upgrade from version %i with %s', async (version, _what, script, findings) => {
  const path = await backUpUpgradedShop(version, script);
  expect(isUsableSnapshot(path)).toBe(true);
  expect(restoreBackup(path, true)).toMatchObject({ success: true, mode: 'direct' });
  expect(column('SELECT name FROM categories')).toEqual(['Hot drinks']);
  expect(runHealthCheck().findings.map(({ id }) => id)).toEqual(findings);
});

// Near misses: the attempts table in a backup that never came from the old version, an `addons`
// column with a constraint, and one accompanied by a second extra column.
it.each([
  ['table:whatsapp_message_attempts', SEND_ATTEMPTS],
  ['table:order_items', "ALTER TABLE order_items ADD COLUMN addons TEXT CHECK (addons <> 'x')"],
  [
    'table:order_items',
    'ALTER TABLE order_items ADD COLUMN addons TEXT; ALTER TABLE order_items ADD COLUMN other TEXT',
  ],
])('refuses a %s that only resembles what an upgrade leaves', async (object, change) => {
  // Starting at the latest version with no script leaves the change below as the only oddity in
  // the backup.
  const path = await backUpUpgradedShop(LATEST_SCHEMA_VERSION, '');
  tamper(path, change);
  expect(restoreBackup(path, true)).toMatchObject({ success: false, error: expect.stringContaining(object) });
});
