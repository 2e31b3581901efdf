import { type ChildProcess, fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, writeFileSync } from 'node:fs';
import { get, type IncomingMessage } from 'node:http';
import { json } from 'node:stream/consumers';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { stopRegister } from '../../src/app/register.ts';
import { closeDatabase, getDatabase } from '../../src/db/connection.ts';
import { waitForDatabaseRequests, withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { one, sql, sqlValue } from '../../src/db/sql.ts';
import { log } from '../../src/platform/log.ts';
import { runRead, stopReaders } from '../../src/reads/pool.ts';
import { backUp, restore, useBackupShop, WITH_PIN } from '../support/backup.ts';
import type { Json } from '../support/client.ts';
import { holdTimers, until } from '../support/clock.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { report } from '../support/reports.ts';
import { line, sell } from '../support/sale.ts';
import { openShift } from '../support/shift.ts';

vi.mock('node:child_process', { spy: true });
vi.mock('../../src/reads/pool.ts', { spy: true });

// Run from the sources, a reader takes seconds to start, on a busy machine many. Some tests start two in turn.
vi.setConfig({ testTimeout: 120_000 });

let menu: Menu;
const shop = useBackupShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
    await openShift(owner);
  },
});

const started = new Set<ChildProcess>();

function livingReaders(): ChildProcess[] {
  for (const { value } of vi.mocked(fork).mock.results) started.add(value);
  return [...started].filter(({ exitCode, signalCode }) => exitCode === null && signalCode === null);
}

/** Whether a read transaction keeps the write-ahead log from being emptied. */
function isLogPinned(): boolean {
  const db = getDatabase();
  upsertSettings({ probe: Math.random() });
  db.pragma('busy_timeout = 0');
  return db.pragma('wal_checkpoint(TRUNCATE)', { simple: true }) !== 0;
}

const exportFiles = () => readdirSync(shop.dataDir).filter((name) => name.includes('export'));

const ENDLESS = '/api/reports/accounting-check';

/** Makes one statement of the accounting check run for ever, inside SQLite. */
function makeEndless(): void {
  getDatabase().exec(`
    ALTER TABLE recipe_items RENAME TO stored_recipe_items;
    CREATE VIEW recipe_items AS
      WITH RECURSIVE forever (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM forever)
      SELECT n AS recipe_id, n AS supply_id FROM forever WHERE n < 0;
    INSERT INTO supplies (id, name, base_unit) VALUES ('s', 'Milk', 'ml');
    INSERT INTO recipes (id, product_id) VALUES ('r', '${menu.tea.id}')`);
}

async function startEndlessRead() {
  makeEndless();
  const reply = shop.owner.get(ENDLESS);
  await until(isLogPinned);
  // The read keeps the schema of its own moment.
  getDatabase().exec('DROP VIEW recipe_items; ALTER TABLE stored_recipe_items RENAME TO recipe_items');
  return { reply };
}

/** A request whose connection the test controls. */
async function request(path: string) {
  const headers = { authorization: `Bearer ${await shop.owner.token()}` };
  return get(shop.owner.origin + path, { headers, agent: false }).on('error', () => {});
}

/** Stands in for a register that can be killed. Prints the reader's process id once the accounting check is on its way. */
const ASK_A_READER = `
  import { fork } from 'node:child_process';
  const reader = fork('src/reads/reader.ts', { execArgv: ['--import', 'tsx'], serialization: 'advanced', stdio: 'ignore' });
  reader.send({ kind: 'begin', databasePath: process.argv[1] });
  const run = { kind: 'run', read: { name: 'accountingCheck', args: [] }, time: 0 };
  reader.once('message', () => reader.send(run, () => process.stdout.write(String(reader.pid))));`;

const takings = async () => (await report(shop.owner, 'financial-summary')).financialSummary.grossCollected;

describe('beside a read that does not end', () => {
  it('sells, reports the sale at once, and stops the read when its client goes away', async () => {
    makeEndless();
    const asking = await request(ENDLESS);
    await until(isLogPinned);
    await sell(shop.owner, [line(menu.cake)]);
    expect(await takings()).toBe(5);

    const errors = vi.spyOn(log, 'error');
    asking.destroy();
    await until(() => !isLogPinned());
    expect(await takings()).toBe(5);
    expect(errors).not.toHaveBeenCalled();
  });

  it('makes a backup without waiting for it or stopping it, but cancels it for a reset', async () => {
    const { reply } = await startEndlessRead();
    await backUp(shop);
    expect(isLogPinned()).toBe(true);

    await shop.owner.post('/api/db-tools/initialize', { ...WITH_PIN, confirmation_phrase: 'INITIALIZE' }).ok();
    expect(await reply).toMatchObject({ status: 503, body: { error: 'Database maintenance in progress' } });
  });

  it('restores a backup, and then reports from the restored file', async () => {
    await sell(shop.owner, [line(menu.cake)]);
    const backup = await backUp(shop);
    await sell(shop.owner, [line(menu.tea)]);
    const { reply } = await startEndlessRead();
    expect((await restore(shop, backup)).body).toMatchObject({ success: true });
    expect((await reply).status).toBe(503);
    expect(await takings()).toBe(5);
  });

  it('lets further reads wait for two readers, and ends them all before maintenance begins', async () => {
    makeEndless();
    vi.mocked(runRead).mockClear();
    const replies = [1, 2].map(() => shop.owner.get(ENDLESS));
    await until(() => livingReaders().length === 2 && isLogPinned());
    replies.push(shop.owner.get('/api/db/export'));
    await until(() => vi.mocked(runRead).mock.calls.length === 3);
    await shop.owner.get('/api/orders').ok();
    expect(livingReaders()).toHaveLength(2);
    expect(exportFiles()).toEqual([]);
    expect(await withDatabaseMaintenanceLock(isLogPinned)).toBe(false);
    expect((await Promise.all(replies)).map(({ status }) => status)).toEqual([503, 503, 503]);
    await waitForDatabaseRequests();
    expect(sql('SELECT * FROM local_diagnostics').all()).toEqual([]);
  });

  it('fails only that request when its reader dies', async () => {
    const { reply } = await startEndlessRead();
    const readers = livingReaders();
    await Promise.all(readers.map((reader) => reader.kill('SIGKILL') && once(reader, 'exit')));
    expect(await reply).toMatchObject({ status: 500, body: { error: 'Failed to run the accounting check' } });
    expect(await takings()).toBe(0);
  });
});

it('ends a busy reader when the register is killed', async () => {
  makeEndless();
  const register = spawn(process.execPath, ['--input-type=module', '--eval', ASK_A_READER, getDatabase().name]);
  onTestFinished(() => void register.kill('SIGKILL'));
  const readerId = Number(await once(register.stdout, 'data'));
  onTestFinished(() => void (isLogPinned() && process.kill(readerId, 'SIGKILL')));
  expect(isLogPinned()).toBe(true);
  register.kill('SIGKILL');
  await until(() => !isLogPinned());
});

it('gives a large page of past orders from a reader, as a small one is given without', async () => {
  await sell(shop.owner, [line(menu.cake), line(menu.tea)]);
  await stopReaders();
  const small = await shop.owner.get('/api/orders?type=takeaway');
  for (const list of ['view=active', 'view=unpaid', 'status=pending,ready', 'board_status=ready', 'today=1']) {
    await shop.owner.get(`/api/orders?${list}&per_page=500`).ok();
  }
  expect(livingReaders()).toEqual([]);

  const large = await shop.owner.get('/api/orders?type=takeaway&per_page=500');
  expect(livingReaders()).toHaveLength(1);
  expect(small.body.orders).toHaveLength(1);
  expect(large.body).toEqual(small.body);
});

it('answers many reads at once, and ends its readers when they are idle', async () => {
  holdTimers();
  await sell(shop.owner, [line(menu.cake)]);
  expect(await Promise.all([1, 2, 3, 4, 5].map(takings))).toEqual([5, 5, 5, 5, 5]);
  expect(livingReaders()).not.toEqual([]);
  vi.advanceTimersByTime(60_000);
  await until(() => livingReaders().length === 0);
});

it('reports on today’s sales while a page of old bills is damaged and a shift is open', async () => {
  await sell(shop.owner, [line(menu.cake)]);
  sql(`INSERT INTO bills (id, bill_number, order_id, payment_status, payment_details, paid_at, created_at)
       SELECT -value, 'OLD-' || value, order_id, 'paid', payment_details, '2025-03-10 12:00:00', '2025-03-10 12:00:00'
       FROM bills, json_each(?)`).run(JSON.stringify([...Array(100).keys()].map((index) => index + 1)));
  const size = one(sqlValue<number>('PRAGMA page_size').get());
  const firstLeaf = "SELECT pageno FROM dbstat WHERE name = 'bills' AND pagetype = 'leaf' ORDER BY path LIMIT 1";
  const end = one(sqlValue<number>(firstLeaf).get()) * size;
  const file = getDatabase().serialize();
  file.fill(0, end - size, end);
  closeDatabase();
  writeFileSync(getDbPath(), file);
  initDatabase();

  await sell(shop.owner, [line(menu.tea)]);
  expect(await takings()).toBe(8);
  const day = '2026-03-10';
  const sales = shop.owner.get(`/api/reports/daily-sales/export?format=csv&part=summary&from=${day}&to=${day}`);
  expect(await sales.ok()).toContain('\ngross_collected,8\n');
});

it('logs the warnings and the failures of a reader', async () => {
  const [warnings, errors] = [vi.spyOn(log, 'warn'), vi.spyOn(log, 'error')];
  getDatabase().exec('CREATE TABLE "odd name" (id)');
  await shop.owner.get('/api/db/export').ok();
  expect(warnings).toHaveBeenCalledWith('[DB Export] Skipping unsafe table name: odd name');

  getDatabase().exec('ALTER TABLE customers RENAME TO lost');
  expect((await shop.owner.get('/api/customers/export.csv')).status).toBe(500);
  expect(String(errors.mock.lastCall)).toContain('no such table: customers');
});

it('exports one moment, and holds neither the log nor a visible file for a client that is slow', async () => {
  // More than the sockets can buffer.
  sql("INSERT INTO settings (key, value) SELECT 'big' || value, hex(zeroblob(1000000)) FROM json_each(?)").run(
    JSON.stringify([...Array(15).keys()]),
  );
  await sell(shop.owner, [line(menu.cake)]);
  const [download] = (await once(await request('/api/db/export'), 'response')) as [IncomingMessage];

  await sell(shop.owner, [line(menu.tea)]);
  expect(isLogPinned()).toBe(false);
  expect(exportFiles()).toEqual([]);
  await backUp(shop);

  const { exported_at, data }: Json = await json(download);
  expect(exported_at).toBe(new Date().toISOString());
  expect([data.orders.length, data.order_items.length, data.bills.length]).toEqual([1, 1, 1]);
});

// The register is stopped for good here, so this test stays the last.
it('cancels a read at the shutdown, and leaves no reader behind', async () => {
  const { reply } = await startEndlessRead();
  await takings();
  await stopRegister();
  expect(await reply).toMatchObject({ status: 503, body: { error: 'Database is shutting down' } });
  expect(livingReaders()).toEqual([]);
});
