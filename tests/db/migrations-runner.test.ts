/*
 * Runs the migration runner against real SQLite files and checks both the upgraded database and
 * the backups made on the way. Each test gets a temporary folder; a helper puts a database there
 * at a chosen schema version, the test adds rows or obstacles, and `start` migrates it. The
 * results are read from the live connection and, for backups, from the file itself through a
 * second, read-only connection. The failure cases check how far a start got by looking at
 * `user_version` and the backup folder.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { LATEST_SCHEMA_VERSION, MIGRATIONS } from '../../src/db/migrations/registry.ts';
import { runMigrations, SchemaVersionMismatchError } from '../../src/db/migrations/runner.ts';
import { openSqlite } from '../../src/platform/sqlite.ts';
import { databaseAt, rows } from './schema-history.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'mirel-migrations-'));
  // Registered first, so that it runs after the databases have been closed.
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

const backupDir = () => join(folder, 'backups');
const backups = () => readdirSync(backupDir()).sort();
/**
 * The app version is an arbitrary literal that comes back in the `app_version` row of the backup.
 */
const start = (db: Database) => runMigrations(db, { backupDir: backupDir(), appVersion: '9.8.7' });
const versionOf = (db: Database) => db.pragma('user_version', { simple: true });

/**
 * WAL mode lets committed rows sit in the side log instead of the main file, which is the state a
 * backup has to cope with.
 */
function fileAt(version: number): Database {
  const db = databaseAt(version, join(folder, 'mirel.db'));
  db.pragma('journal_mode = WAL');
  return db;
}

/**
 * Reads the first backup by name, so it suits tests that expect a single one. The connection is
 * closed even when the query throws.
 */
function readBackup(query: string): unknown[] {
  const backup = openSqlite(join(backupDir(), backups()[0] ?? ''), { readonly: true });
  try {
    return rows(backup, query);
  } finally {
    backup.close();
  }
}

it('numbers the steps from 1 without a gap, under names of their own', () => {
  // Step n must sit at index n - 1, so a gap, a repeat or a wrong order all fail here.
  expect(MIGRATIONS.map(({ version }) => version)).toEqual(MIGRATIONS.map((_, index) => index + 1));
  expect(new Set(MIGRATIONS.map(({ name }) => name)).size).toBe(MIGRATIONS.length);
});

it('backs up an empty file as version 0, and on the next start only restores the kitchen index', () => {
  const db = fileAt(0);
  start(db);
  expect(versionOf(db)).toBe(LATEST_SCHEMA_VERSION);
  // The time in the name has hyphens for colons and the dot, as in `12-00-00-000`, which makes the
  // 12 characters after the T. The row in `_mirel_meta` keeps the usual form with a dot.
  expect(backups()).toEqual([
    expect.stringMatching(`^mirel-backup-[\\d-]{10}T[\\d-]{12}Z-pre-v0-to-v${LATEST_SCHEMA_VERSION}\\.db$`),
  ]);
  expect(readBackup('SELECT key, value FROM _mirel_meta ORDER BY key')).toEqual([
    ['app_version', '9.8.7'],
    ['backup_created_at', expect.stringMatching(/T.*\.\d{3}Z$/)],
    ['schema_version', '0'],
  ]);

  // Schema and row-change counter are noted before the index is dropped. After the second start
  // the schema must match again with no row written and no second backup.
  const schema = rows(db, 'SELECT name, sql FROM sqlite_master ORDER BY name');
  const changes = rows(db, 'SELECT total_changes()');
  db.exec('DROP INDEX idx_order_items_active_kds');
  start(db);
  expect(rows(db, 'SELECT name, sql FROM sqlite_master ORDER BY name')).toEqual(schema);
  expect(rows(db, 'SELECT total_changes()')).toEqual(changes);
  expect(backups()).toHaveLength(1);
});

it('puts the data as it was, write-ahead log included, into one self-contained backup', () => {
  const db = fileAt(69);
  // Suspending CHECK constraints lets the role `waiter` in, whatever the table allows at this
  // version.
  db.exec(`PRAGMA ignore_check_constraints = ON;
    INSERT INTO users (id, name, password, role) VALUES ('u', 'Ann', 'x', 'waiter');
    PRAGMA ignore_check_constraints = OFF`);
  start(db);
  expect(rows(db, 'SELECT role FROM users')).toEqual([['server']]);
  expect(readBackup('SELECT role FROM users')).toEqual([['waiter']]);
  // Journal mode `delete` shows that the backup does not depend on a `-wal` file beside it.
  expect(readBackup('SELECT * FROM pragma_user_version, pragma_journal_mode')).toEqual([[69, 'delete']]);
});

it('keeps the steps before a failing one, undoes that one whole, and resumes there', () => {
  const db = fileAt(80);
  db.exec("INSERT INTO products (id, name, stock_quantity) VALUES ('tea', 'Tea', -2)");
  expect(() => start(db)).toThrow(
    'Cannot migrate inventory movements while product tea has negative stock_quantity (-2). ' +
      'Correct the stock quantity and retry the migration. The product is "Tea". "Upgrading" in docs/operations.md has the command.',
  );
  // The start began at 80 and failed, yet 81 to 84 stay applied; only the failing step is missing.
  expect(versionOf(db)).toBe(84);

  db.exec('UPDATE products SET stock_quantity = 2');
  expect(() => start(db)).toThrow('Cannot backfill inventory movements without an existing staff actor');
  // The second attempt fails for another reason, and the table must not be left behind by the step
  // that was undone.
  expect(rows(db, "SELECT name FROM sqlite_master WHERE name = 'inventory_movements'")).toEqual([]);

  db.exec("INSERT INTO users (id, name, password) VALUES ('u', 'Ann', 'x')");
  start(db);
  expect(versionOf(db)).toBe(LATEST_SCHEMA_VERSION);
  // Every attempt makes its own backup, named after the version it started from: 80 first, then 84
  // for the failed retry and 84 for the one that succeeds.
  expect(backups().map((name) => /pre-v(\d+)/.exec(name)?.[1])).toEqual(['80', '84', '84']);
});

it('refuses a newer database without a backup', () => {
  const db = fileAt(0);
  db.pragma(`user_version = ${LATEST_SCHEMA_VERSION + 1}`);
  expect(() => start(db)).toThrow(SchemaVersionMismatchError);
  expect(() => start(db)).toThrow(
    `Database schema (v${LATEST_SCHEMA_VERSION + 1}) is newer than this app version supports (v${LATEST_SCHEMA_VERSION}).`,
  );
  // Not even the folder exists, so the version is checked before any backup work begins.
  expect(existsSync(backupDir())).toBe(false);
});

it('runs no step when the backup cannot be made', () => {
  const db = fileAt(10);
  // A plain file at the folder's path makes the backup fail, and the version must then still be
  // 10.
  writeFileSync(backupDir(), 'a file where the folder should be');
  expect(() => start(db)).toThrow(/^Pre-migration backup failed; refusing to migrate the database: .+/);
  expect(versionOf(db)).toBe(10);
});

it('removes a backup that could not be stamped', () => {
  const db = fileAt(10);
  // The backup inherits this table, whose only column is `other`, so the key and value rows cannot
  // be written into it. The unfinished copy has to be deleted.
  db.exec('CREATE TABLE _mirel_meta (other TEXT)');
  expect(() => start(db)).toThrow('Pre-migration backup failed');
  expect(backups()).toEqual([]);
});
