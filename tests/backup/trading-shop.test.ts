import { expect, it, onTestFinished } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { openSqlite } from '../../src/platform/sqlite.ts';
import { backUp, restore, tamper, useBackupShop, WITH_PIN } from '../support/backup.ts';
import { addCustomer } from '../support/customers.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { column, rows } from '../support/rows.ts';
import { line, sell } from '../support/sale.ts';
import { openShift } from '../support/shift.ts';
import { emailOf, PASSWORD, setupRequest } from '../support/shop.ts';

let menu: Menu;

const shop = useBackupShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
    await openShift(owner);
    const customer = await addCustomer(owner);
    const latte = line(menu.latte, 1, { variant_id: menu.large.id, addons: [{ id: menu.oatMilk.id }] });
    await sell(owner, [line(menu.cake, 2), latte], { customer_id: customer.id });
  },
});

const BOOKS = [
  'orders',
  'order_items',
  'order_item_addons',
  'bills',
  'customers',
  'products',
  'addons',
  'cash_sessions',
];
const books = () => BOOKS.map((table) => rows(`SELECT * FROM ${table} ORDER BY id`));
const ledger = () =>
  rows('SELECT product_id, addon_id, quantity_delta, stock_after FROM inventory_movements ORDER BY id');

it('restores the books to the day of the backup, and goes on selling', async () => {
  const backup = await backUp(shop);
  const before = books();
  await sell(shop.owner, [line(menu.tea)]);

  expect((await restore(shop, backup)).status).toBe(200);
  expect(books()).toEqual(before);
  await sell(shop.owner, [line(menu.cake)]);
  expect(column('SELECT total FROM bills ORDER BY id')).toEqual([16.5, 5]);
  expect((await restore(shop, await backUp(shop))).status).toBe(200);
});

it.each([
  ['direct', ''],
  ['data_only', "PRAGMA user_version = 140; UPDATE _mirel_meta SET value = '140'"],
])('reports after a %s restore what it reported before', async (mode, ageing) => {
  const REPORTS = ['x-report', 'summary', 'sales', 'tables', 'money-day'];
  const reports = () => Promise.all(REPORTS.map((name) => shop.owner.get(`/api/reports/${name}`).ok()));
  const before = await reports();
  const backup = await backUp(shop);
  tamper(backup, ageing);
  await sell(shop.owner, [line(menu.tea)]);
  const withTea = await reports();
  expect(withTea).not.toEqual(before);

  expect((await restore(shop, backup)).body).toMatchObject({ mode });
  expect(await reports()).toEqual(before);
  await sell(shop.owner, [line(menu.tea)]);
  expect(await reports()).toEqual(withTea);
});

it('does not restore while another program’s read keeps the latest sale out of the snapshot', async () => {
  const backup = await backUp(shop);
  const reader = openSqlite(getDbPath(), { readonly: true });
  onTestFinished(() => void reader.close());
  reader.exec('BEGIN; SELECT COUNT(*) FROM orders');
  await sell(shop.owner, [line(menu.tea)]);
  getDatabase().pragma('busy_timeout = 0');

  expect((await restore(shop, backup)).status).toBe(500);
  expect(column('SELECT total FROM bills')).toHaveLength(2);
});

it('holds whole orders only in a backup that is taken while they arrive', async () => {
  const order = () => shop.owner.post('/api/orders', { type: 'takeaway', items: [line(menu.tea), line(menu.coffee)] });
  const [backup, ...replies] = await Promise.all([backUp(shop), ...Array.from({ length: 20 }, order)]);
  const accepted = replies.filter(({ status }) => status === 201).length;
  expect(replies.filter(({ status }) => status === 503)).toHaveLength(20 - accepted);
  expect(column('SELECT id FROM orders')).toHaveLength(1 + accepted);

  expect((await restore(shop, backup)).status).toBe(200);
  expect(column('SELECT DISTINCT (SELECT COUNT(*) FROM order_items WHERE order_id = orders.id) FROM orders')).toEqual([
    2,
  ]);
});

it('moves a shop by export into one that has just been set up', async () => {
  const formerOwner = shop.owner.id;
  const before = [books(), ledger()];
  const data = await shop.owner.get('/api/db/export').ok();
  await shop.owner.post('/api/db-tools/initialize', { ...WITH_PIN, confirmation_phrase: 'INITIALIZE' }).ok();
  await shop.anonymous.post('/api/auth/setup/initialize', setupRequest()).ok();
  const login = await shop.anonymous.post('/api/auth/login', { email: emailOf('owner'), password: PASSWORD }).ok();
  const owner = shop.anonymous.withToken(login.access_token);

  const answer = await owner.post('/api/db/import', { ...WITH_PIN, data, overwrite: true }).ok();
  expect(answer.placeholderUsersCreated).toBe(1);
  expect([books(), ledger()]).toEqual(before);
  expect(rows('SELECT id, email FROM users WHERE is_active = 0')).toEqual([{ id: formerOwner, email: null }]);
  await sell(owner, [line(menu.cake)]);
  expect(column('SELECT COUNT(DISTINCT bill_number) FROM bills')).toEqual([2]);
});
