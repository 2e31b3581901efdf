import { expect, it, vi } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import type { OrderRow } from '../../src/db/rows/sales.ts';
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
  /^SCAN (orders|order_\w+|line|theirs|bills?|refunds|print_logs|loyalty_ledger|message)\b(?!_search)|idx_orders_(type|user)|active_kds/;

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

  const statements = prepare.mock.calls.map(([text]) => text);
  expect(statements.length).toBeGreaterThan(30);
  expect(statements.filter((text) => planOf(text).some((step) => WALKS_HISTORY.test(step)))).toEqual([]);
});

it('hydrates a page with as many statements as a single order', async () => {
  addCustomerRow('ada', 'Ada');
  await shop.set({ loyalty_enabled: 'true' });
  const items = [line(menu.tea), line(menu.coffee, 1, { addons: [{ id: menu.shot.id }] })];
  for (let sale = 0; sale < 4; sale++) await sell(shop.owner, items, { customer_id: 'ada', table_id: `t${sale}` });
  const orders = sql<OrderRow>('SELECT * FROM orders').all();

  const statement = Object.getPrototypeOf(getDatabase().prepare('SELECT 1'));
  const statementsFor = (page: OrderRow[]) => {
    const reads = [vi.spyOn(statement, 'all'), vi.spyOn(statement, 'get')];
    batchHydrateOrders(page);
    const count = reads.flatMap(({ mock }) => mock.calls).length;
    for (const read of reads) read.mockRestore();
    return count;
  };
  const forOne = statementsFor(orders.slice(0, 1));
  expect(forOne).toBeGreaterThan(10);
  expect(statementsFor(orders)).toBe(forOne);
});
