import { existsSync, mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { listBackupsPage } from '../../src/backup/files/catalogue.ts';
import { createStagingFolder } from '../../src/backup/files/staging-folder.ts';
import { removeLeftovers } from '../../src/backup/leftovers.ts';
import { getLocalBackupDir, newStagingPath } from '../../src/backup/local/folder.ts';
import { getBackupDir } from '../../src/db/paths.ts';
import { unfinishedPathFor } from '../../src/db/replacement/files.ts';
import { host } from '../../src/platform/host.ts';
import { openSqlite } from '../../src/platform/sqlite.ts';
import { DAY_MS } from '../../src/rules/durations.ts';
import { tamper, WITH_PIN } from '../support/backup.ts';
import { useDataFolder } from '../support/data-folder.ts';
import { emptyFolder, launch, signInOwner } from '../support/process.ts';

vi.setConfig({ testTimeout: 180_000 });
useDataFolder();

/** Arguments for Node that kill the process when it is about to flush such a file. */
function killAtFlushOf(name: RegExp): string[] {
  const module = `
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    for (const [functions, key] of [[fs, 'openSync'], [fs.promises, 'open']]) {
      const open = functions[key];
      functions[key] = (path, flags, ...rest) => {
        if (flags === 'r+' && ${name}.test(path)) process.kill(process.pid, 'SIGKILL');
        return open(path, flags, ...rest);
      };
    }
    syncBuiltinESMExports();`;
  return ['--import', `data:text/javascript,${encodeURIComponent(module)}`];
}

function rememberPendingUpload(database: string, local_path: string): void {
  const record = { run_id: 'run', kind: 'manual', local_path, sha256: '0'.repeat(64), byte_count: 0 };
  const db = openSqlite(database);
  db.prepare("INSERT OR REPLACE INTO settings (key, value) VALUES ('google_drive_pending_upload', ?)").run(
    JSON.stringify({ ...record, destination_folder_id: '' }),
  );
  db.close();
}

it('never lists a backup that a kill cut short, and removes it at the next start', async () => {
  const folder = emptyFolder();
  const backups = () => readdirSync(join(folder, 'backups'));
  const isNamed = (name: string) => name.startsWith('mirel-backup-');

  await launch(folder, {}, killAtFlushOf(/-pre-v0-/)).exitCode;
  expect([backups().length, backups().filter(isNamed)]).toEqual([1, []]);

  const register = launch(folder, {}, killAtFlushOf(/Z-[0-9a-f]{8}\.db/));
  const owner = await signInOwner(register, { setUp: true });
  const [beforeMigration] = backups();
  expect(backups()).toEqual([expect.stringMatching(/^mirel-backup-.*-pre-v0-/)]);
  await expect(owner.post('/api/db/backup', WITH_PIN)).rejects.toThrow();
  await register.exitCode;
  expect(backups().length).toBeGreaterThan(1);
  expect(backups().filter(isNamed)).toEqual([beforeMigration]);

  const staging = join(folder, 'google-drive-staging');
  for (const name of ['upload-1.db', 'upload-2.db', 'download-3.db']) writeFileSync(join(staging, name), '');
  rememberPendingUpload(join(folder, 'mirel.db'), join(staging, 'upload-1.db'));

  await launch(folder).ready();
  expect(backups()).toEqual([beforeMigration]);
  expect(readdirSync(staging)).toEqual(['upload-1.db']);
});

it('removes what a kill has left and nothing else, also from documents that another register shares', () => {
  const { dataDir } = host();
  const [backups, local] = [getBackupDir(), getLocalBackupDir()];
  for (const folder of [backups, local]) mkdirSync(folder, { recursive: true });
  const put = (path: string, ageMs = 0) => {
    writeFileSync(path, '');
    const time = (Date.now() - ageMs) / 1000;
    utimesSync(path, time, time);
  };

  for (const purpose of ['download', 'restore-source'] as const) put(join(createStagingFolder(purpose), 'copy.db'));
  const unbegun = join(backups, 'mirel-restore-recovery-0123456789abcdef');
  for (const ending of ['.db', '.json.tmp']) put(`${unbegun}${ending}`);
  const snapshot = unfinishedPathFor(`${unbegun}.db`);
  const record = join(dataDir, 'google-drive-restore.pending');
  for (const ending of ['tmp-0a1b2c3d', '00000000-0000-4000-8000-000000000001.tmp']) put(`${record}.${ending}`);
  const staged = newStagingPath(local);
  for (const path of [snapshot, `${snapshot}-journal`, staged, unfinishedPathFor(staged)]) put(path);
  const othersCopy = (lastDigit: number) => `.mirel-backup-00000000-0000-4000-8000-00000000000${lastDigit}.tmp`;
  put(join(local, othersCopy(1)), DAY_MS + 1000);

  const begun = 'mirel-reset-recovery-fedcba9876543210';
  const kept = [
    [dataDir, '.mirel-db-initialized', 'mirel.db', 'mirel.db-wal'],
    [backups, 'mirel-backup-cut-short.db', ...['.db', '.json', '.json.tmp'].map((ending) => `${begun}${ending}`)],
    [local, othersCopy(2), '.mirel-backup-mine.tmp', 'mirel-backup-2026-03-09T12-00-00-000Z.db'],
  ].map(([folder = '', ...names]) => names.map((name) => join(folder, name)));
  for (const path of kept.flat()) put(path);

  removeLeftovers();
  const filesIn = (folder: string) =>
    readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isFile() ? [entry.name] : []));
  expect([dataDir, backups, local].map((folder) => filesIn(folder).sort())).toEqual(
    kept.map((paths) => paths.map((path) => basename(path)).sort()),
  );
  expect(readdirSync(dataDir).filter((name) => /download|source/.test(name))).toEqual([]);
});

it('makes a backup of what a restore has replaced when its journal is lost', () => {
  const snapshot = join(getBackupDir(), 'mirel-restore-recovery-0123456789abcdef.db');
  mkdirSync(getBackupDir(), { recursive: true });
  tamper(snapshot, 'PRAGMA user_version = 7; CREATE TABLE sales (id)');
  const unreadable = snapshot.replace('recovery-0', 'recovery-f');
  writeFileSync(unreadable, 'Another program holds this file');
  removeLeftovers();
  removeLeftovers();
  expect(listBackupsPage().backups).toMatchObject([
    { fileName: expect.stringMatching(/-pre-restore-v7\.db$/), kind: 'auto', schemaVersion: 7 },
  ]);
  expect([snapshot, unreadable].map(existsSync)).toEqual([false, true]);
});
