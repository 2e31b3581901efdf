/*
 * Tests opening the application database and the repairs that run each time it is opened. The
 * first group covers creation, the marker that tells a new installation from one whose file was
 * lost, connection settings, the settings revision and the search functions. The second group
 * opens a database, plants faulty rows and calls `initDatabase` again, since the repairs act on
 * what is already stored. The tests share one module-level connection, reached through
 * `getDatabase`, within the data folder set up by `useDataFolder`.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { closeDatabase, getCurrentSchemaVersion, getDatabase, getSettingsRevision } from '../../src/db/connection.ts';
import { getDbHealth } from '../../src/db/health.ts';
import { LATEST_SCHEMA_VERSION } from '../../src/db/migrations/registry.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getBackupDir, getDbInitializedMarkerPath, getDbPath } from '../../src/db/paths.ts';
import { repairSequences } from '../../src/db/repairs/sequence-counters.ts';
import { getSettingValue, upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { host } from '../../src/platform/host.ts';
import { addRow, openNewDatabase, useDataFolder } from '../support/data-folder.ts';

useDataFolder();

const pragma = (name: string) => getDatabase().pragma(name, { simple: true });

describe('opening', () => {
  it('creates and migrates the file once, and marks the installation', () => {
    expect(getDbHealth()).toEqual({ ok: false, error: 'Database not initialized' });
    initDatabase();
    expect(getCurrentSchemaVersion()).toBe(LATEST_SCHEMA_VERSION);
    // In SQLite's numbering, `synchronous` 1 is NORMAL; the busy timeout is in milliseconds.
    expect(['journal_mode', 'synchronous', 'busy_timeout', 'foreign_keys'].map(pragma)).toEqual(['wal', 1, 5000, 1]);
    expect(readFileSync(getDbInitializedMarkerPath(), 'utf8')).toBe('2026-03-10 12:00:00');
    expect(getDbHealth()).toEqual({ ok: true });

    // Opening again finds the schema current, so the backup from the first migration remains the
    // only one.
    initDatabase();
    expect(readdirSync(getBackupDir())).toEqual([
      `mirel-backup-2026-03-10T12-00-00-000Z-pre-v0-to-v${LATEST_SCHEMA_VERSION}.db`,
    ]);
  });

  it('refuses to start empty when the file has gone, except after a deliberate wipe', () => {
    openNewDatabase();
    closeDatabase();
    rmSync(getDbPath());
    expect(() => initDatabase()).toThrow(expect.objectContaining({ code: 'ERR_DATABASE_MISSING' }));
    // The refusal must not leave a new file behind.
    expect(existsSync(getDbPath())).toBe(false);

    // The second argument is what permits an empty start although the marker says that a database
    // existed.
    initDatabase(false, true);
    expect(getDbHealth().ok).toBe(true);
  });

  // SQLite accepts a zero-length file as a valid empty database, so without a check of its own the
  // app would migrate it and hide the loss. Neither the content nor the backup folder may change.
  it.each(['', '\n'])('refuses to start empty when the file holds only %j, and leaves it so', (content) => {
    openNewDatabase();
    closeDatabase();
    writeFileSync(getDbPath(), content);
    expect(() => initDatabase()).toThrow(expect.objectContaining({ code: 'ERR_DATABASE_MISSING' }));
    expect([readFileSync(getDbPath(), 'utf8'), readdirSync(getBackupDir())]).toEqual([content, []]);
  });

  it('writes no marker for a file named by the environment, and opens although none can be written', () => {
    vi.stubEnv('MIREL_E2E_DB_PATH', join(host().dataDir, 'elsewhere.db'));
    openNewDatabase();
    expect(existsSync(getDbInitializedMarkerPath())).toBe(false);

    vi.stubEnv('MIREL_E2E_DB_PATH', '');
    // A directory at the marker's path makes writing the marker fail, which must not stop the
    // database from opening.
    mkdirSync(getDbInitializedMarkerPath());
    openNewDatabase();
    expect(getDbHealth().ok).toBe(true);
  });

  it('raises the settings revision for every changed row, whoever writes it', () => {
    openNewDatabase();
    upsertSettings({ a: 1, b: 2, c: 3 });
    const before = getSettingsRevision();
    sql("UPDATE settings SET value = '' WHERE key IN ('a', 'b', 'c')").run();
    addRow('users', { id: 'u', name: 'Una', password: 'x' });
    // Three settings rows and one users row make 4, so a write to another table raises the
    // revision too, as does SQL that bypasses `upsertSettings`.
    expect(getSettingsRevision() - before).toBe(4);
  });

  it('searches without regard to case beyond ASCII, and past the punctuation of a phone number', () => {
    openNewDatabase();
    // The first result needs `É` and `é` to be treated alike. NULL and the number 12 are not text
    // and give 0, even for an empty search. `+49 (0)30 1234` is reduced to 490301234, which
    // contains 301; the search text is not reduced, so `30 1` with its space finds nothing.
    const found = sqlValue(
      `SELECT json_array(orders_search_contains('Café Émile', 'ÉMI'), orders_search_contains(NULL, ''), orders_search_contains(12, '1'),
         orders_search_digits_contains('+49 (0)30 1234', '301'), orders_search_digits_contains('30 1', '30 1'))`,
    ).get();
    expect(found).toBe('[1,0,0,1,0]');
  });
});

describe('repairs at open', () => {
  const counters = () => sqlValue("SELECT name || ' ' || date || ' ' || current_value FROM sequences ORDER BY 1").all();

  it('lifts daily counters to the numbers issued, never lowers one, and passes over foreign numbers', () => {
    openNewDatabase();
    // Of these only 42 and 0100 count: one tail has a letter and the other has far too many digits
    // for a counter. The later numbers add a zero, a lower-case prefix and a date without a day,
    // and none of those may create a counter.
    for (const tail of ['42', '0100', '999x', '12345678901234567890'])
      addRow('orders', { order_number: `ORD-20250301-${tail}` });
    for (const order_number of ['ORD-20250302-7', 'ORD-20250303-000', 'ord-20250304-1', 'ORD-202503-0005'])
      addRow('orders', { order_number });
    addRow('bills', { order_id: 1, bill_number: 'INV-20250301-0009' });
    addRow('sequences', { name: 'orders', date: '20250301', current_value: 57 });
    addRow('sequences', { name: 'orders', date: '20250302', current_value: 150 });
    // With counters present and no repair pending, nothing is done.
    expect(repairSequences().repaired).toBe(false);

    upsertSettings({ sequence_repair_pending: '1' });
    initDatabase();
    // Orders of 1 March rise from 57 to 100, those of 2 March stay at 150 although the highest
    // number issued is 7, and the missing bill counter is created at 9.
    expect(counters()).toEqual(['bills 20250301 9', 'orders 20250301 100', 'orders 20250302 150']);
    expect(getSettingValue('sequence_repair_pending')).toBe('0');

    // An empty table brings on the repair even though the pending flag is now 0. The order
    // counters rebuilt are those of 1 and 2 March.
    sql('DELETE FROM sequences').run();
    expect(repairSequences()).toEqual({ repaired: true, orderSequencesUpdated: 2, billSequencesUpdated: 1 });
  });

  const cash = '{"method":"cash","amount":10,"timestamp":"t1"}';
  const card = '{"method":"card","amount":5,"timestamp":"t2"}';

  // The paid amount decides whether equal neighbours are one payment or two. For 10.02 a single 10
  // is close enough and the repeat is dropped; for 20 both are kept; 10.03 fits neither, so the
  // text stays as it was, without brackets.
  it.each([
    ['a payment written twice', `${cash} , ${cash}`, 10.02, `[${cash}]`],
    ['two equal payments', `${cash},${cash}`, 20, `[${cash},${cash}]`],
    ['equal payments that are not neighbours', `${cash},${card},${cash}`, 25, `[${cash},${card},${cash}]`],
    ['payments that do not explain the amount', `${cash},${cash}`, 10.03, `${cash},${cash}`],
    ['a single object', cash, 10, cash],
    ['text that is no list', '{broken', 0, '{broken'],
  ])('reads a payment record of %s by the amount paid', (_case, payment_details, paid_amount, repaired) => {
    openNewDatabase();
    addRow('bills', {
      order_id: addRow('orders', { order_number: '1' }),
      bill_number: '1',
      payment_details,
      paid_amount,
    });
    // The bill was added after the first opening, so a second one is needed for the repair to see
    // it.
    initDatabase();
    expect(sqlValue('SELECT payment_details FROM bills').get()).toBe(repaired);
  });

  it('keeps one default printer: not the placeholder, the latest, then the first by name', () => {
    openNewDatabase();
    // `printer-1` has the latest date but loses as the placeholder, and `old` loses by date. The
    // last two tie, and `bar` comes before `Counter` only when case is ignored.
    const printers = [
      ['printer-1', 'Thermal Printer', '2026-03-09'],
      ['old', 'Annex', '2025-01-01'],
      ['a', 'Counter', '2026-01-01'],
      ['b', 'bar', '2026-01-01'],
    ];
    for (const [id, name, updated_at] of printers) {
      addRow('printers', { id, name, connection_type: 'usb', is_default: 1, created_at: '2025-01-01', updated_at });
    }
    initDatabase();
    // The winner keeps its `updated_at`; a new time there would distort the next choice by date.
    expect(sql('SELECT id, updated_at FROM printers WHERE is_default = 1').all()).toEqual([
      { id: 'b', updated_at: '2026-01-01' },
    ]);
  });
});
