/*
 * Guards the cost of order requests as history grows, by looking at the SQL they run and not at
 * the time they take. Spies and a replaced SQL function record the statements, the reads or the
 * values compared, and the tests check query plans and counts against them. The spies go on after
 * the setup, so only the work under test is recorded.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import type { OrderRow } from '../../src/db/rows/sales.ts';
import { registerOrderSearchFunctions } from '../../src/db/search-functions.ts';
import { sql } from '../../src/db/sql.ts';
import { batchHydrateOrders } from '../../src/shop/orders/hydration.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { line, placeOrder, sell } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { addCustomerRow } from './stored.ts';

let menu: Menu;
const shop = useShop({ prepare: async ({ owner }) => (menu = await createMenu(owner)) });

/** A step of a query plan that reads a growing table from end to end, or by a value that most of its rows share. */
const WALKS_HISTORY =
  /^SCAN (orders|order_\w+|line|theirs|bills?|refunds|print_logs|loyalty_ledger|message)\b(?!_search)|idx_orders_(type|user)(?!.*rowid)|active_kds/;

/**
 * Explains a statement without running it, so recorded inserts and updates change nothing here.
 * The placeholders are bound even so, and null serves for all of them because only the plan is
 * read.
 */
function planOf(text: string): string[] {
  const named = Object.fromEntries([...text.matchAll(/@(\w+)/g)].map(([, name]) => [name, null]));
  const positional = [...text.matchAll(/\?/g)].map(() => null);
  const steps = getDatabase().prepare<unknown[], { detail: string }>(`EXPLAIN QUERY PLAN ${text}`);
  return steps.all(...positional, named).map(({ detail }) => detail);
}

it('sells and shows today’s work without reading the shop’s history', async () => {
  addCustomerRow('ada', 'Ada');
  await shop.set({ loyalty_enabled: 'true' });
  const prepare = vi.spyOn(getDatabase(), 'prepare');
  const items = [line(menu.cake), line(menu.coffee, 1, { addons: [{ id: menu.oatMilk.id }] })];
  const order = await placeOrder(shop.owner, items, { customer_id: 'ada', dispatch_policy: 'on_payment' });
  await shop.owner.post(`/api/orders/${order.id}/items`, { items }, { 'Idempotency-Key': 'k' }).ok();
  sql("UPDATE bills SET payment_status = 'paid' WHERE id = 1").run();
  const lists = ['view=active&type=takeaway', 'status=pending,ready&table_id=t', 'board_status=pending', 'search=Ada'];
  for (const path of ['/scheduled', '/awaiting-payment', ...lists.map((query) => `?${query}`)]) {
    await shop.owner.get(`/api/orders${path}`).ok();
  }

  // The texts are copied first, because planOf prepares through the same spied method and adds
  // calls of its own.
  const statements = prepare.mock.calls.map(([text]) => text);
  expect(statements.length).toBeGreaterThan(30);
  expect(statements.filter((text) => planOf(text).some((step) => WALKS_HISTORY.test(step)))).toEqual([]);
});

it.each(['Анна', '王', 'Li', 'Yuki', 'Walk-in', 'ORD-'])('searches for %s without trying every order', async (text) => {
  addCustomerRow('rare', 'Анна 王 Yuki Li');
  addCustomerRow('common', 'Walk-in');
  // The rare customer owns only ids 1 to 3 of 1000 orders, so a walk from the newest would try
  // nearly all of them before finding a match.
  sql(`WITH RECURSIVE counter(id) AS (SELECT 1 UNION ALL SELECT id + 1 FROM counter WHERE id < 1000)
       INSERT INTO orders (id, order_number, customer_id, created_at)
       SELECT id, 'ORD-' || id, iif(id <= 3, 'rare', 'common'), '2025-01-01 12:00:00' FROM counter`).run();
  let numbersTried = 0;
  // Replaces the function the search calls with one that also counts the order numbers it is
  // given; the finish hook registers the usual ones again.
  getDatabase().function('orders_search_contains', { deterministic: true }, (value: string, query: string) => {
    if (value.startsWith('ORD-')) numbersTried++;
    return Number(value.includes(query));
  });
  onTestFinished(() => registerOrderSearchFunctions(getDatabase()));

  const { orders } = await shop.owner.get(`/api/orders?per_page=3&search=${encodeURIComponent(text)}`).ok();
  // The two texts with a hyphen match the common orders, so the newest three are expected; the
  // others match just the rare customer.
  const newest = text.includes('-') ? [1000, 999, 998] : [3, 2, 1];
  expect(orders.map(({ id }: OrderRow) => id)).toEqual(newest);
  expect(numbersTried).toBeLessThan(10);
});

// The value "completed" need not suit the column, since the plan alone is checked: an equality on
// the index plus a lower bound on rowid, with no visit to the table.
it.each(['type', 'table_id', 'user_id', 'status'])('tests %s in its index alone', async (name) => {
  const prepare = vi.spyOn(getDatabase(), 'prepare');
  await shop.owner.get(`/api/orders?${name}=completed`).ok();
  const list = prepare.mock.calls.map(([text]) => text).find((text) => text.includes('ORDER BY created_at DESC')) ?? '';
  expect(planOf(list).join()).toMatch(/COVERING INDEX idx_orders_\w+ \(\w+=\? AND rowid>/);
});

it('hydrates a page with as many statements as a single order', async () => {
  addCustomerRow('ada', 'Ada');
  await shop.set({ loyalty_enabled: 'true' });
  const items = [line(menu.tea), line(menu.coffee, 1, { addons: [{ id: menu.shot.id }] })];
  // Each sale has a table_id of its own, so a lookup per order would raise the count.
  for (let sale = 0; sale < 4; sale++) await sell(shop.owner, items, { customer_id: 'ada', table_id: `t${sale}` });
  const orders = sql<OrderRow>('SELECT * FROM orders').all();

  // Prepared statements share this prototype, so spying on its all and get counts the reads of
  // every statement, however it was prepared.
  const statement = Object.getPrototypeOf(getDatabase().prepare('SELECT 1'));
  const statementsFor = (page: OrderRow[]) => {
    const reads = [vi.spyOn(statement, 'all'), vi.spyOn(statement, 'get')];
    batchHydrateOrders(page);
    const count = reads.flatMap(({ mock }) => mock.calls).length;
    // Restored so that the second count starts from zero.
    for (const read of reads) read.mockRestore();
    return count;
  };
  const forOne = statementsFor(orders.slice(0, 1));
  expect(forOne).toBeGreaterThan(10);
  expect(statementsFor(orders)).toBe(forOne);
});
