/*
 * Covers the life of backup files: making one, listing, deleting and downloading. Some tests call
 * `createBackup` directly to choose the target or to make the copy fail, while the others go
 * through the HTTP routes as the owner. Two rules recur: a failed or refused backup leaves
 * existing files alone, and the Master PIN counts only in the request body. Downloads work from a
 * temporary snapshot in the data folder, which must be gone soon after the answer.
 */
import { existsSync, linkSync, readdirSync, readFileSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, it, vi } from 'vitest';
import { isManagedBackupFile } from '../../src/backup/files/catalogue.ts';
import { createBackup } from '../../src/backup/files/create.ts';
import { getBackupMetadata } from '../../src/backup/files/stamp.ts';
import { getDatabase } from '../../src/db/connection.ts';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { getBackupDir, getDbPath } from '../../src/db/paths.ts';
import { host } from '../../src/platform/host.ts';
import { openSqlite } from '../../src/platform/sqlite.ts';
import { backUp, backupFolder, tamper, useBackupShop, WITH_PIN } from '../support/backup.ts';
import { emailOf, MASTER_PIN } from '../support/shop.ts';

const shop = useBackupShop();

it('makes one stamped, self-contained file', async () => {
  const made = await shop.owner.post('/api/db/backup', WITH_PIN).ok();
  // The name carries the creation time with colons and the dot turned into dashes, so
  // 12:00:00.000Z becomes 12-00-00-000Z, followed by eight hex digits.
  expect(made.filename).toMatch(/^mirel-backup-2026-03-10T12-00-00-000Z-[0-9a-f]{8}\.db$/);
  expect(getBackupMetadata(made.path)).toEqual({
    schemaVersion: LATEST_SCHEMA_VERSION,
    appVersion: host().version,
    backupCreatedAt: '2026-03-10T12:00:00.000Z',
  });
  const plain = openSqlite(made.path, { readonly: true });
  // In `delete` mode the file needs no `-wal` beside it, so it can be copied or moved on its own.
  expect(plain.pragma('journal_mode', { simple: true })).toBe('delete');
  expect(plain.prepare('SELECT email FROM users').pluck().all()).toEqual([emailOf('owner')]);
  plain.close();
  expect(backupFolder()).toEqual([made.filename]);
});

it('never writes over the live database or through a link, and a failure leaves the target as it was', async () => {
  const at = (name: string) => join(shop.dataDir, name);
  linkSync(getDbPath(), at('hard.db'));
  symlinkSync(shop.dataDir, at('alias'));
  // Three ways to reach the live files under another name: a second hard link, a path through a
  // linked folder, and a sidecar. Comparing path strings would miss the first two.
  for (const target of [at('hard.db'), at('alias/mirel.db'), `${getDbPath()}-wal`]) {
    await expect(createBackup(target)).rejects.toThrow(
      'Backup target cannot be the live database or its SQLite sidecars',
    );
  }
  writeFileSync(at('kept.db'), 'older backup');
  symlinkSync(at('kept.db'), at('soft.db'));
  await expect(createBackup(at('soft.db'))).rejects.toThrow('Backup target cannot be a symbolic link');

  const controller = new AbortController();
  const db = getDatabase();
  // The real method is bound before the spy replaces it; called through `db` inside the mock, it
  // would run the mock or its fallback instead of plainly the original.
  const copy = db.backup.bind(db);
  vi.spyOn(db, 'backup').mockImplementationOnce((...call) => {
    const copying = copy(...call);
    // The abort comes after the copy has begun, so the signal has to be heeded during or after the
    // copying, not just at the start.
    controller.abort();
    return copying;
  });
  await expect(createBackup(at('kept.db'), controller.signal)).rejects.toMatchObject({ code: 'ERR_SHUTDOWN_ABORTED' });
  vi.spyOn(db, 'backup').mockImplementationOnce(async (path) => {
    // Imitates a full disk that leaves a partial copy and its journal behind. The target must
    // still read `older backup`, which holds only if the copy is not written straight into it.
    for (const left of [path, `${path}-journal`]) writeFileSync(left, '');
    throw new Error('database or disk is full');
  });
  await expect(createBackup(at('kept.db'))).rejects.toThrow('database or disk is full');
  expect(readFileSync(at('kept.db'), 'utf8')).toBe('older backup');

  await createBackup(at('kept.db'));
  expect(getBackupMetadata(at('kept.db')).schemaVersion).toBe(LATEST_SCHEMA_VERSION);
  expect(backupFolder()).toEqual([]);
});

it('lists the managed backups page by page, newest first, and no links', async () => {
  const stamped = await backUp(shop);
  const malformed = await backUp(shop);
  // A version with leading zeros is not accepted: the backup stays in the list, but its
  // `schemaVersion` is `null`.
  tamper(malformed, "UPDATE _mirel_meta SET value = '007' WHERE key = 'schema_version'");
  // The order follows the modification times, here in seconds since 1970, so 300 is listed as
  // 00:05:00. The files set to 100 tie, and the name decides, with `b` before `a`.
  utimesSync(stamped, 300, 300);
  utimesSync(malformed, 200, 200);
  for (const name of ['mirel-backup-a-pre-v1-to-v2.db', 'mirel-backup-b-pre-restore-v2.db', 'other.db']) {
    writeFileSync(join(getBackupDir(), name), 'x');
    utimesSync(join(getBackupDir(), name), 100, 100);
  }
  const link = join(getBackupDir(), 'mirel-backup-link.db');
  symlinkSync(getDbPath(), link);

  // `003` is read as 3. Four files qualify, as `other.db` and the link are left out, so the first
  // page holds three and the cursor leads to a last page of one.
  const first = await shop.owner.get('/api/db-tools/backups?limit=003').ok();
  expect(first).toMatchObject({
    hasMore: true,
    backups: [
      { path: stamped, kind: 'manual', schemaVersion: LATEST_SCHEMA_VERSION, createdAt: '1970-01-01T00:05:00.000Z' },
      { path: malformed, schemaVersion: null },
      { fileName: 'mirel-backup-b-pre-restore-v2.db', kind: 'auto', sizeBytes: 1, schemaVersion: null },
    ],
  });
  expect(await shop.owner.get(`/api/db-tools/backups?limit=1&cursor=${first.nextCursor}`).ok()).toMatchObject({
    backups: [{ fileName: 'mirel-backup-a-pre-v1-to-v2.db', kind: 'auto' }],
    hasMore: false,
    nextCursor: null,
  });
  expect([stamped, link, getDbPath(), ''].map(isManagedBackupFile)).toEqual([true, false, false, false]);
});

it('refuses a malformed limit or cursor', async () => {
  const encode = (json: string) => Buffer.from(json).toString('base64url');
  // In order: an empty cursor, a well-formed one with an added `=` (sent as `%3D`), JSON that is
  // no object with the fields, and a date that cannot be parsed.
  const cursors = [
    '',
    `${encode('{"createdAt":"2026-01-01","id":"x"}')}%3D`,
    encode('[]'),
    encode('{"createdAt":"no","id":"x"}'),
  ];
  const cases = [
    ...['0', '101', '1.5', '%2B5', '1&limit=2'].map((limit) => [`limit=${limit}`, 'Invalid backup pagination limit']),
    ...cursors.map((cursor) => [`cursor=${cursor}`, 'Invalid backup cursor']),
  ];
  for (const [query, error] of cases) {
    // The query is passed as the message, so a failure names the case that caused it.
    expect(await shop.owner.get(`/api/db-tools/backups?${query}`), query).toMatchObject({
      status: 400,
      body: { error },
    });
  }
});

it('deletes a managed backup, and nothing else, for the Master PIN', async () => {
  const { path, filename } = await shop.owner.post('/api/db/backup', WITH_PIN).ok();
  const remove = (name: string, body: object = WITH_PIN) =>
    shop.owner.post(`/api/db-tools/backups/${encodeURIComponent(name)}/delete`, body);
  expect((await remove(filename, {})).status).toBe(403);
  expect(await remove('mirel-backup-/../../mirel.db')).toMatchObject({
    status: 400,
    body: { error: 'Invalid backup file name' },
  });
  expect(await remove('mirel-backup-x.db')).toMatchObject({ status: 404, body: { error: 'Backup not found' } });
  await remove(filename).ok();
  expect(existsSync(path)).toBe(false);
});

it('answers a HEAD of the download without waiting for itself', async () => {
  const body = JSON.stringify(WITH_PIN);
  const authorization = `Bearer ${await shop.owner.token()}`;
  // `body.length` counts characters, which equals the bytes only while the body is plain ASCII.
  const headers = { authorization, 'content-type': 'application/json', 'content-length': body.length };
  const response = await new Promise<IncomingMessage>((resolve) =>
    request(`${shop.owner.origin}/api/db/download`, { method: 'HEAD', headers, agent: false }, resolve).end(body),
  );
  expect(response.resume().statusCode).toBe(200);
  // The snapshot may be removed shortly after the answer has arrived, so the folder is polled for
  // up to ten seconds.
  await vi.waitFor(() => expect(readdirSync(shop.dataDir).join()).not.toContain('.mirel-download-'), 10_000);
});

it('sends a snapshot for the PIN in the body, never in the query, and then removes it', async () => {
  // The PIN is the right one, so the 403 comes from where it was put.
  expect((await shop.owner.get(`/api/db/download?master_pin=${MASTER_PIN}`)).status).toBe(403);

  // fetch sends no body with a GET.
  const body = JSON.stringify(WITH_PIN);
  const authorization = `Bearer ${await shop.owner.token()}`;
  const headers = { authorization, 'content-type': 'application/json', 'content-length': body.length };
  // The promise resolves as soon as the headers are in; the body is still to be read, which
  // `buffer` does below.
  const response = await new Promise<IncomingMessage>((resolve) =>
    request(`${shop.owner.origin}/api/db/download`, { headers, agent: false }, resolve).end(body),
  );
  expect(response.headers['content-disposition']).toMatch(/^attachment;.*mirel-database-2026-03-10T12-00-00-000Z\.db/);
  // Opening the received bytes as a database and counting its one user shows that the download is
  // complete and usable.
  const snapshot = openSqlite(await buffer(response));
  expect(snapshot.prepare('SELECT COUNT(*) FROM users').pluck().get()).toBe(1);
  snapshot.close();
  await vi.waitFor(() => expect(readdirSync(shop.dataDir).join()).not.toContain('.mirel-download-'), 10_000);
});
