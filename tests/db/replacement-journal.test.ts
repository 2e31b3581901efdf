import { execFileSync, spawnSync } from 'node:child_process';
import {
  copyFileSync,
  existsSync,
  linkSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { closeDatabase, getDatabase, isDatabaseOpen } from '../../src/db/connection.ts';
import { getDbHealth } from '../../src/db/health.ts';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getBackupDir, getDbPath } from '../../src/db/paths.ts';
import { isHealthyDatabaseFile } from '../../src/db/replacement/file-health.ts';
import { isLiveDatabaseTarget } from '../../src/db/replacement/files.ts';
import { getForeignKeyViolationKeys } from '../../src/db/replacement/foreign-key-violations.ts';
import {
  abortDatabaseReplacementJournal,
  beginDatabaseReplacementJournal,
  commitDatabaseReplacementJournal,
  finalizeDatabaseReplacementJournal,
  getDatabaseReplacementJournal,
  type ReplacementJournalHandle,
  recoverDatabaseReplacementJournal,
} from '../../src/db/replacement/journal.ts';
import { retainRestoreSafetyCopy } from '../../src/db/replacement/safety-copy.ts';
import { getSettingValue, upsertSetting } from '../../src/db/settings/settings-store.ts';
import { host } from '../../src/platform/host.ts';
import { openSqlite } from '../../src/platform/sqlite.ts';
import { damageLiveDatabase } from '../support/backup.ts';
import { clock } from '../support/clock.ts';
import { addRow, openNewDatabase, useDataFolder } from '../support/data-folder.ts';

/** Which of the coming file operations fail, by their number. */
const disk = vi.hoisted(() => ({ operations: 0, fails: (_operation: number): boolean => false }));

vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const names = ['copyFileSync', 'fsyncSync', 'linkSync', 'renameSync', 'rmSync', 'writeFileSync'] as const;
  const failing = names.map((name) => [
    name,
    (...args: unknown[]) => {
      if (disk.fails(disk.operations++)) throw new Error('The disk has failed');
      return Reflect.apply(fs[name], fs, args);
    },
  ]);
  return { ...fs, ...Object.fromEntries(failing) };
});

useDataFolder();
beforeEach(openOldShop);

/** Arguments for Node, which then does this to the live database as another program would. */
function visit(work: string): string[] {
  const script = `import { openSqlite } from './src/platform/sqlite.ts'; openSqlite(process.argv[1])${work}`;
  return ['--import', 'tsx', '--input-type=module', '-e', script, getDbPath()];
}

function openOldShop(): void {
  openNewDatabase();
  upsertSetting('shop', 'old');
}

function replace(baseline?: Set<string>): ReplacementJournalHandle {
  getDatabase().pragma('wal_checkpoint(TRUNCATE)');
  const journal = beginDatabaseReplacementJournal(getDbPath(), 'restore', baseline);
  upsertSetting('shop', 'new');
  return journal;
}

function replaceAndCommit(): ReplacementJournalHandle {
  const journal = replace();
  commitDatabaseReplacementJournal(journal);
  return journal;
}

function rewrite({ journalPath }: ReplacementJournalHandle, changes: object): void {
  writeFileSync(journalPath, JSON.stringify({ ...JSON.parse(readFileSync(journalPath, 'utf8')), ...changes }));
}

function shopAfterRestart(): string | null {
  initDatabase();
  return getSettingValue('shop');
}

const leftovers = () => readdirSync(getBackupDir()).sort();
const filesOf = (journal: ReplacementJournalHandle) => [basename(journal.recoveryPath), basename(journal.journalPath)];
const makeOlder = (path: string) => utimesSync(path, 1, 1);

function addDanglingBill(): void {
  getDatabase().pragma('foreign_keys = OFF');
  addRow('bills', { id: 7, bill_number: 'B', order_id: 99 });
}

describe.each([
  ['the power is cut at', (at: number) => (operation: number) => operation >= at],
  ['the disk fails once at', (at: number) => (operation: number) => operation === at],
])('when %s any file operation', (_fault, failureAt) => {
  /** Runs the steps once for every file operation in them, failing there, and then starts the register. */
  function sweep(steps: (arm: () => void) => void, check: (shop: string | null) => void): void {
    for (let at = 0, reached = true; reached; at++) {
      rmSync(getBackupDir(), { recursive: true });
      openOldShop();
      try {
        steps(() => Object.assign(disk, { operations: 0, fails: failureAt(at) }));
      } catch (error) {
        if (disk.operations <= at) throw error;
      }
      reached = disk.operations > at;
      disk.fails = () => false;
      check(shopAfterRestart());
      expect(getDbHealth().ok).toBe(true);
      expect(leftovers().filter((name) => name.includes('.cleanup-'))).toEqual([]);
    }
  }

  it('of a replacement, the next start has the old shop until it is committed and the new one after', () => {
    const shops: (string | null)[] = [];
    sweep(
      (arm) => {
        arm();
        finalizeDatabaseReplacementJournal(replaceAndCommit());
      },
      (shop) => shops.push(shop),
    );
    expect(shops.join(' ')).toMatch(/^(old )+(new )+new$/);
  }, 120_000);

  it('of a rollback or a recovery, the next start has the old shop', () => {
    for (const undo of [recoverDatabaseReplacementJournal, () => initDatabase()]) {
      sweep(
        (arm) => {
          const journal = replace();
          arm();
          undo(journal);
        },
        (shop) => expect([shop, getDatabaseReplacementJournal()]).toEqual(['old', null]),
      );
    }
  }, 120_000);
});

describe('a journal', () => {
  it('is aborted only while prepared and finalized only once committed', () => {
    const prepared = replace();
    expect(statSync(prepared.journalPath).mode & 0o777).toBe(0o600);
    expect(() => finalizeDatabaseReplacementJournal(prepared)).toThrow('Database replacement is not committed');
    abortDatabaseReplacementJournal(prepared);
    expect(leftovers()).toEqual([]);

    const committed = replaceAndCommit();
    abortDatabaseReplacementJournal(committed);
    recoverDatabaseReplacementJournal(committed);
    expect(getDatabaseReplacementJournal()).toEqual({ ...committed, phase: 'committed' });
    finalizeDatabaseReplacementJournal(committed);
    expect(leftovers()).toEqual([]);
  });

  it('keeps its snapshot, and the register its hands off the database, when the rollback fails', () => {
    const journal = replace();
    writeFileSync(`${journal.recoveryPath}-shm`, '');
    expect(() => recoverDatabaseReplacementJournal(journal)).toThrow('recovery snapshot could not be validated');
    expect(isDatabaseOpen()).toBe(false);
    abortDatabaseReplacementJournal(journal);
    expect(leftovers()).toEqual(expect.arrayContaining(filesOf(journal)));
  });

  it('leaves the connection its locks, so that another program cannot delete the log under it', () => {
    replaceAndCommit();
    execFileSync(process.execPath, visit(".exec('SELECT * FROM settings').close()"));
    expect(existsSync(`${getDbPath()}-wal`)).toBe(true);
  });
});

describe('start-up recovery', () => {
  it('keeps a committed journal for Drive and what it replaced, and finalizes one that Drive does not need', () => {
    makeOlder(replace().journalPath);
    const stale = join(getBackupDir(), 'mirel-reset-recovery-stale.json');
    writeFileSync(stale, 'not JSON');
    makeOlder(stale);
    const journal = replaceAndCommit();
    rewrite(journal, { driveInvalidationRequired: undefined });

    expect(shopAfterRestart()).toBe('new');
    const safetyCopy = expect.stringContaining('-pre-restore-');
    expect(leftovers()).toEqual([safetyCopy, ...filesOf(journal)]);
    expect(getDatabaseReplacementJournal()?.phase).toBe('committed');

    clock.advance({ days: 1 });
    expect(shopAfterRestart()).toBe('new');
    expect(leftovers()).toEqual([safetyCopy, ...filesOf(journal)]);

    rewrite(journal, { driveInvalidationRequired: false });
    expect(shopAfterRestart()).toBe('new');
    expect(leftovers()).toEqual([safetyCopy]);
  });

  it('keeps what a killed restore replaced, also when the clock was ahead during the earlier ones', () => {
    const earlier = [1, 2, 3].map((n) => `mirel-backup-${n}-pre-restore-v1.db`);
    for (const name of earlier) {
      writeFileSync(join(getBackupDir(), name), '');
      utimesSync(join(getBackupDir(), name), 9e9, 9e9);
    }
    replaceAndCommit();
    expect(shopAfterRestart()).toBe('new');
    const copies = leftovers().filter((name) => name.includes('-pre-restore-'));
    expect(copies).toHaveLength(3);
    expect(copies.filter((name) => !earlier.includes(name))).toHaveLength(1);
  });

  it('falls back to the snapshot when the committed database has gone', () => {
    replaceAndCommit();
    closeDatabase();
    rmSync(getDbPath());
    expect(shopAfterRestart()).toBe('old');
  });

  it('does not let the rollback journal of a half-made database empty the one that comes back', () => {
    replace();
    closeDatabase();
    rmSync(getDbPath());
    // Killed in the first write to a new file, as in a wipe. The tiny cache makes SQLite write before the commit.
    const write = `.exec('PRAGMA cache_size = 1; BEGIN; CREATE TABLE t AS SELECT zeroblob(100000)');
      process.kill(process.pid, 'SIGKILL')`;
    spawnSync(process.execPath, visit(write));
    expect(existsSync(`${getDbPath()}-journal`)).toBe(true);
    expect(shopAfterRestart()).toBe('old');
  });

  it('removes a link that poses as the newest journal', () => {
    makeOlder(replace().journalPath);
    symlinkSync('/nowhere', join(getBackupDir(), 'mirel-restore-recovery-link.json'));
    expect(shopAfterRestart()).toBe('old');
    expect(leftovers()).toEqual([]);
  });

  it('does not hold against a committed database the dangling references that it had before', () => {
    addDanglingBill();
    const baseline = getForeignKeyViolationKeys(getDatabase());
    expect([...baseline]).toEqual([
      expect.stringMatching(/^\["bills",\{"primary":\[7\],"foreign":\[99\]\},"orders",\d\]$/),
    ]);
    commitDatabaseReplacementJournal(replace(baseline), baseline);
    expect(shopAfterRestart()).toBe('new');

    getDatabase().pragma('foreign_keys = OFF');
    addRow('bills', { id: 8, bill_number: 'C', order_id: 98 });
    expect(shopAfterRestart()).toBe('old');
  });

  it.each([
    ['prepared', replace, 'old'],
    ['committed', replaceAndCommit, 'new'],
  ])('starts after a %s replacement although neither file is healthy', (_phase, interrupt, shop) => {
    damageLiveDatabase('orders');
    interrupt();
    expect(shopAfterRestart()).toBe(shop);
  });

  it.each<[string, (journal: ReplacementJournalHandle) => void]>([
    ['journal is invalid: Unexpected', ({ journalPath }) => writeFileSync(journalPath, 'not JSON')],
    [
      'journal is invalid: invalid phase or paths',
      (journal) => rewrite(journal, { baselineForeignKeyViolations: [1] }),
    ],
    ['snapshot could not be validated', (journal) => rewrite(journal, { dbPath: '/another/mirel.db' })],
    ['snapshot could not be validated', (journal) => rewrite(journal, { recoveryPath: getDbPath() })],
    ['snapshot could not be validated', ({ recoveryPath }) => writeFileSync(recoveryPath, 'not a database')],
    ['snapshot is missing', ({ recoveryPath }) => rmSync(recoveryPath)],
    [
      'Incomplete database replacement cleanup evidence',
      ({ journalPath }) => {
        copyFileSync(journalPath, `${journalPath}.cleanup-0123456789abcdef`);
        rmSync(journalPath);
      },
    ],
  ])('stops the start with "%s" and touches nothing', (message, tamper) => {
    tamper(replace());
    closeDatabase();
    const before = [leftovers(), readFileSync(getDbPath()).toString('base64')];
    expect(shopAfterRestart).toThrow(message);
    expect([leftovers(), readFileSync(getDbPath()).toString('base64')]).toEqual(before);
  });
});

describe('a database file', () => {
  it.each([
    ['ALTER TABLE categories ADD COLUMN own TEXT', true],
    ['DROP INDEX idx_order_items_active_kds', true],
    ['ALTER TABLE categories DROP COLUMN color', false],
    ['CREATE TABLE own (a)', false],
    ['CREATE INDEX own ON categories (name)', false],
    ['DROP TRIGGER trg_orders_search_ai', false],
    [`PRAGMA user_version = ${LATEST_SCHEMA_VERSION + 1}`, false],
    ["PRAGMA foreign_keys = OFF; INSERT INTO bills (bill_number, order_id) VALUES ('B', 99)", false],
  ])('after "%s" is healthy: %s', (change, healthy) => {
    closeDatabase();
    openSqlite(getDbPath()).exec(change).close();
    expect(isHealthyDatabaseFile(getDbPath(), new Set(), false)).toBe(healthy);
    expect(readdirSync(host().dataDir).filter((name) => name.startsWith('mirel.db'))).toEqual(['mirel.db']);
  });

  it('is recognised as the live one through links', () => {
    const path = (name: string) => join(host().dataDir, name);
    linkSync(getDbPath(), path('hard.db'));
    symlinkSync(host().dataDir, path('folder'));
    const candidates = ['hard.db', 'folder/mirel.db', 'backups/mirel.db'].map(path);
    expect(candidates.map((candidate) => isLiveDatabaseTarget(candidate, getDbPath()))).toEqual([true, true, false]);
  });

  it('that a restore replaced is kept without room for a copy, and never changes with the live one', () => {
    const { recoveryPath } = replaceAndCommit();
    // The first operation flushes the stamp, and the second is the copy.
    Object.assign(disk, { operations: 0, fails: (operation: number) => operation === 1 });
    const copy = retainRestoreSafetyCopy(recoveryPath, LATEST_SCHEMA_VERSION) ?? '';
    disk.fails = () => false;
    expect(statSync(copy).nlink).toBe(2);
    const kept = readFileSync(copy);

    closeDatabase();
    rmSync(getDbPath());
    expect(shopAfterRestart()).toBe('old');
    upsertSetting('shop', 'later');
    closeDatabase();
    expect(readFileSync(copy).equals(kept)).toBe(true);
  });

  it('that a restore replaced is kept as a stamped backup, three at most', () => {
    const journal = replaceAndCommit();
    expect(isHealthyDatabaseFile(journal.recoveryPath)).toBe(false);
    const copies = [1, 2, 3, 4].map((age) => {
      clock.advance({ minutes: 1 });
      const copy = retainRestoreSafetyCopy(journal.recoveryPath, LATEST_SCHEMA_VERSION) ?? '';
      utimesSync(copy, age, age);
      return copy;
    });
    expect(copies.map((copy) => isHealthyDatabaseFile(copy))).toEqual([false, true, true, true]);
    expect(leftovers()).toEqual([...copies.slice(1).map((copy) => basename(copy)), ...filesOf(journal)]);
  });
});
