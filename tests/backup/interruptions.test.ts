import { cpSync, readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { wireDrive } from '../../src/app/wiring/drive.ts';
import { replacementBoundary } from '../../src/backup/boundary/boundary.ts';
import { createBackup } from '../../src/backup/files/create.ts';
import { removeLeftovers } from '../../src/backup/leftovers.ts';
import { beginRestoreJournal } from '../../src/backup/live-file.ts';
import { changeCurrency, initializeDatabase } from '../../src/backup/reset/commands.ts';
import { restoreSelectedFile } from '../../src/backup/restore/commands.ts';
import { restoreBackup } from '../../src/backup/restore/restore.ts';
import { closeDatabase, getDatabase, isDatabaseOpen } from '../../src/db/connection.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getBackupDir } from '../../src/db/paths.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { host, setHost } from '../../src/platform/host.ts';
import { isRestoreSafetyCopyName } from '../../src/rules/backup-names.ts';
import { backupFolder, dialog, leftovers, pick, tamper } from '../support/backup.ts';
import { addRow, openNewDatabase, useDataFolder } from '../support/data-folder.ts';
import { column } from '../support/rows.ts';

/** Told of each change to the file system before it is made, and whether it needs free space. */
const disk = vi.hoisted(() => ({ beforeChange: undefined as ((needsSpace: boolean) => void) | undefined }));

vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const watched =
    <Call extends unknown[]>(change: (...call: Call) => void, changesAnything = (..._call: Call) => true) =>
    (...call: Call) => {
      if (changesAnything(...call))
        disk.beforeChange?.([fs.copyFileSync, fs.writeFileSync].some((each: unknown) => each === change));
      change(...call);
    };
  return {
    ...fs,
    copyFileSync: watched(fs.copyFileSync),
    linkSync: watched(fs.linkSync),
    renameSync: watched(fs.renameSync),
    writeFileSync: watched(fs.writeFileSync),
    rmSync: watched(fs.rmSync, (path) => fs.existsSync(path)),
    // No power is cut here, so a flush can only fail.
    fsyncSync: watched((_descriptor: number) => {}),
  };
});

vi.setConfig({ testTimeout: 600_000 });
useDataFolder();
wireDrive();

const OLD_SHOP = ['Tea 3.0'];
const prices = () => column("SELECT name || ' ' || price FROM products");
const backupPath = () => join(host().dataDir, 'backup.db');

async function restoring() {
  return restoreSelectedFile({ confirmation: 'RESTORE BACKUP', selection_token: await pick(backupPath()) });
}

const REPLACEMENTS = [
  { name: 'direct restore', run: restoring, newShop: ['Tea 2.0'] },
  { name: 'data-only restore', run: restoring, newShop: ['Tea 2.0'], isOlder: true },
  { name: 'wipe', run: () => initializeDatabase(), newShop: [] },
  {
    name: 'currency reset',
    run: () => changeCurrency({ currency: 'EUR', current_currency: 'USD', confirmation_phrase: 'CHANGE TO EUR' }),
    newShop: ['Tea 0.0'],
  },
];

/** Copies the data folder as a kill at this instant would leave it, and gives the function that brings that back. */
function freezeFolder(): () => void {
  const { dataDir } = host();
  const frozen = `${dataDir}-${crypto.randomUUID()}`;
  cpSync(dataDir, frozen, {
    recursive: true,
    preserveTimestamps: true,
    filter: (path) => !basename(path).startsWith('mirel-backup-') || isRestoreSafetyCopyName(basename(path)),
  });
  return () => {
    closeDatabase();
    rmSync(dataDir, { recursive: true });
    cpSync(frozen, dataDir, { recursive: true, preserveTimestamps: true });
  };
}

function nextStart(): unknown[] {
  initDatabase(true, false, { tidyUp: removeLeftovers });
  replacementBoundary.recoverDatabaseRestoreInvalidation();
  expect(column('PRAGMA integrity_check')).toEqual(['ok']);
  expect(leftovers()).toEqual([]);
  const hidden = [host().dataDir, getBackupDir()]
    .flatMap((folder) => readdirSync(folder))
    .filter((name) => /^\./.test(name));
  expect(hidden).toEqual(['.mirel-db-initialized']);
  return prices();
}

async function openShop({ isOlder = false }): Promise<void> {
  setHost({ ...host(), chooseRestoreFile: async () => dialog.choice });
  openNewDatabase();
  upsertSettings({ country: 'US', currency: 'USD', local_backup_enabled: 'false' });
  addRow('products', { id: 'tea', name: 'Tea', price: 2 });
  await createBackup(backupPath());
  if (isOlder) tamper(backupPath(), "PRAGMA user_version = 140; UPDATE _mirel_meta SET value = '140'");
  sql('UPDATE products SET price = 3').run();
}

describe.each(REPLACEMENTS)('a $name', ({ run, newShop, isOlder }) => {
  /** Whether the replacement reported success. */
  async function runWatched(beforeChange: (step: number, needsSpace: boolean) => void): Promise<boolean> {
    let step = 0;
    disk.beforeChange = (needsSpace) => beforeChange(step++, needsSpace);
    const [outcome] = await Promise.allSettled([run()]);
    disk.beforeChange = undefined;
    replacementBoundary.cancelRecoveryRetry();
    return outcome.status === 'fulfilled';
  }

  it('leaves the old shop up to one instant and the new one after it, wherever the process dies', async () => {
    await openShop({ isOlder });
    const deaths: (() => void)[] = [];
    const hasLoneSnapshot: boolean[] = [];
    const watch = () => {
      const endings = leftovers().map((name) => /restore-recovery-[0-9a-f]+(\.\w+)$/.exec(name)?.[1]);
      hasLoneSnapshot.push(endings.includes('.db') && !endings.includes('.json'));
      deaths.push(freezeFolder());
    };
    expect(await runWatched(watch)).toBe(true);
    const safetyCopies: number[] = [];
    const shops = deaths.map((revive) => {
      revive();
      const shop = nextStart();
      safetyCopies.push(backupFolder().filter(isRestoreSafetyCopyName).length);
      return shop;
    });
    const commit = shops.findIndex((shop) => shop[0] !== OLD_SHOP[0]);
    expect(commit).toBeGreaterThan(5);
    expect(shops).toEqual(shops.map((_, step) => (step < commit ? OLD_SHOP : newShop)));
    // Nothing tells a snapshot that has no journal yet from one whose journal was lost, so it is kept too.
    const isKept = (step: number) => (run === restoring && step >= commit) || hasLoneSnapshot[step];
    expect(safetyCopies).toEqual(shops.map((_, step) => (isKept(step) ? 1 : 0)));
  });

  it.each([
    { how: 'fails once', fails: (step: number, from: number) => step === from },
    { how: 'fails from then on', fails: (step: number, from: number) => step >= from },
    { how: 'is full from then on', fails: (step: number, from: number) => step >= from, isOnlyFull: true },
  ])('tells the truth and loses no later sale when, at any step, the disk $how', async ({ fails, isOnlyFull }) => {
    await openShop({ isOlder });
    const rewind = freezeFolder();
    for (let from = 0, isReached = true; isReached; from++) {
      rewind();
      initDatabase();
      isReached = false;
      const succeeded = await runWatched((step, needsSpace) => {
        if (!fails(step, from)) return;
        isReached = true;
        if (needsSpace || !isOnlyFull) throw new Error('ENOSPC: no space left on device');
      });
      const expected = succeeded ? newShop : OLD_SHOP;
      if (isOnlyFull) expect(isDatabaseOpen(), `step ${from}`).toBe(true);
      const sales = isDatabaseOpen() ? ['SOLD-1'] : [];
      if (isDatabaseOpen()) {
        expect(prices(), `step ${from}`).toEqual(expected);
        addRow('orders', { order_number: 'SOLD-1' });
      }
      expect(nextStart(), `step ${from}`).toEqual(expected);
      expect(column('SELECT order_number FROM orders'), `step ${from}`).toEqual(sales);
    }
  });
});

it('puts the snapshot back at the next start while the disk is still full', async () => {
  await openShop({});
  beginRestoreJournal();
  sql('UPDATE products SET price = 9').run();
  disk.beforeChange = (needsSpace) => {
    if (needsSpace) throw new Error('ENOSPC: no space left on device');
  };
  onTestFinished(() => {
    disk.beforeChange = undefined;
  });
  expect(nextStart()).toEqual(OLD_SHOP);
});

it('keeps what is written after a refused data-only restore whose clean-up needed a new connection', async () => {
  await openShop({ isOlder: true });
  tamper(backupPath(), "UPDATE products SET category_id = 'gone'");
  const db = getDatabase();
  const exec = db.exec.bind(db);
  vi.spyOn(db, 'exec').mockImplementation((script) => {
    if (script.startsWith('DETACH')) throw new Error('database is locked');
    return exec(script);
  });
  // Without the boundary, which aborts the journal too, but later and only when it can tell the outcome.
  expect(restoreBackup(backupPath()).success).toBe(false);
  expect([db.open, prices(), leftovers()]).toEqual([false, OLD_SHOP, []]);

  sql('UPDATE products SET price = 4').run();
  closeDatabase();
  expect(nextStart()).toEqual(['Tea 4.0']);
});
