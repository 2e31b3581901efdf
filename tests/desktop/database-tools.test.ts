/*
 * Drives backup, restore, wipe and repair of the shop's database through the desktop bridge, and
 * in one test through the HTTP API as well. Every test starts from startShop, which signs in the
 * owner and adds the category Coffee. Where Tea is added after a backup, the names read straight
 * from the database show its state: Coffee alone means that the backup is back. The file dialogs
 * answer "cancelled" until a test programs them, so the order of the mock lines and the bridge
 * calls matters.
 */
import { copyFileSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { stampBackupFile } from '../../src/db/backup-stamp.ts';
import { MASTER_PIN } from '../support/shop.ts';
import { startDesktop } from './desktop.ts';

const refusal = (error: string) => ({ success: false, error });

async function startShop() {
  const desktop = await startDesktop();
  const owner = await desktop.setUpShop();
  const addCategory = (name: string) => owner.post('/api/categories', { name }).ok();
  const categories = () => desktop.sql<{ name: string }>('SELECT name FROM categories ORDER BY name').all();
  await addCategory('Coffee');
  return { ...desktop, owner, addCategory, names: () => categories().map(({ name }) => name) };
}

it('backs up and restores under the Master PIN, and changes nothing on a refusal', async () => {
  const { electron, bridge, dataDir, addCategory, names } = await startShop();
  const { showSaveDialog, showOpenDialog, showMessageBox } = electron.dialog;
  const path = join(dataDir, 'mirel-backup-mine.db');

  // Even the right PIN gives "Cancelled" here, because the save dialog has not been given an
  // answer yet.
  expect(await bridge.backupDatabase(MASTER_PIN)).toEqual(refusal('Cancelled'));
  showSaveDialog.mockResolvedValue({ canceled: false, filePath: path });
  expect(await bridge.backupDatabase('0000')).toEqual(refusal('Invalid Master PIN'));
  expect(existsSync(path)).toBe(false);
  const { schemaVersion, message } = await bridge.backupDatabase(MASTER_PIN);
  expect(message).toBe(`Backup saved (Schema v${schemaVersion})`);
  await addCategory('Tea');

  expect(await bridge.restoreBackup(MASTER_PIN)).toEqual(refusal('Cancelled'));
  // A path passed in directly is refused although the file is a good backup; the same file is
  // restored further down, once the dialog supplies it.
  expect(await bridge.restoreBackup(MASTER_PIN, path)).toEqual(
    refusal('Restore source must be a Mirel-managed backup file'),
  );
  // Stamped one schema version lower, the copy leads to a question before the restore, which the
  // next mock answers with its cancel button.
  const older = join(dataDir, 'older.db');
  copyFileSync(path, older);
  stampBackupFile(older, schemaVersion - 1, '2.4.6');
  // The first pick gives the older file and every later one the current backup, so the last
  // restore gets the right file.
  showOpenDialog.mockResolvedValueOnce({ filePaths: [older] }).mockResolvedValue({ filePaths: [path] });
  showMessageBox.mockImplementation(async ({ cancelId }) => ({ response: cancelId }));
  expect(await bridge.restoreBackup(MASTER_PIN)).toEqual(refusal('Cancelled'));
  expect(await bridge.restoreBackup('0000')).toEqual(refusal('Invalid Master PIN'));
  expect(names()).toEqual(['Coffee', 'Tea']);

  // Five wrong PINs lock backups even for the right PIN, yet the restore below still works, so one
  // action's failures do not block the other.
  for (let attempt = 0; attempt < 5; attempt++) await bridge.backupDatabase('0000');
  expect((await bridge.backupDatabase(MASTER_PIN)).error).toMatch(/^Too many/);
  expect(await bridge.restoreBackup(MASTER_PIN)).toMatchObject({ success: true, mode: 'direct' });
  expect(names()).toEqual(['Coffee']);
});

it('lets a signed-in owner restore the file picked in the dialog, once', async () => {
  const { electron, bridge, owner, addCategory, names } = await startShop();
  const { path } = await owner.post('/api/db/backup', { master_pin: MASTER_PIN }).ok();
  await addCategory('Tea');
  expect(await bridge.pickRestoreFile()).toEqual({ canceled: true });
  electron.dialog.showOpenDialog.mockResolvedValue({ filePaths: [path] });
  const { token } = await bridge.pickRestoreFile();
  const restore = () => owner.post('/api/db/restore', { confirmation: 'RESTORE BACKUP', selection_token: token });

  expect((await restore()).status).toBe(200);
  expect(names()).toEqual(['Coffee']);
  // The first restore used up the token, so sending the same one again is a bad request.
  expect((await restore()).status).toBe(400);
});

it('wipes the shop only for the PIN and the exact phrase, and keeps a backup that restores', async () => {
  const { bridge, names } = await startShop();
  expect(await bridge.dbInitialize('0000', 'INITIALIZE')).toEqual(refusal('Invalid Master PIN'));
  // The trailing space alone makes the phrase fail.
  expect(await bridge.dbInitialize(MASTER_PIN, 'INITIALIZE ')).toEqual(refusal('Confirmation phrase does not match'));
  expect(names()).toEqual(['Coffee']);

  const { backupPath } = await bridge.dbInitialize(MASTER_PIN, 'INITIALIZE');
  expect(names()).toEqual([]);
  // The wipe empties the categories but keeps the Master PIN, which the restore below needs.
  expect(await bridge.getMasterPinStatus()).toEqual({ available: true, isSet: true });
  await bridge.restoreBackup(MASTER_PIN, backupPath);
  expect(names()).toEqual(['Coffee']);
});

it('applies the safe fixes that were asked for', async () => {
  const { bridge, sql } = await startShop();
  // SQLite stores no SQL text for the indexes it makes itself, so this finds one that can be
  // dropped.
  const index = sql<{ name: string }>(`SELECT name FROM sqlite_master WHERE sql LIKE 'CREATE INDEX%'`).get();
  sql(`DROP INDEX ${index?.name}`).run();
  const [finding] = (await bridge.dbHealthCheck()).findings;

  expect(await bridge.dbApplySafeFixes('0000')).toEqual(refusal('Invalid Master PIN'));
  // An empty list or a value that is no list applies nothing, whereas leaving the argument out
  // applies the finding.
  for (const none of [[], 'no list']) expect((await bridge.dbApplySafeFixes(MASTER_PIN, none)).applied).toEqual([]);
  expect((await bridge.dbApplySafeFixes(MASTER_PIN)).applied).toEqual([finding.id]);
});
