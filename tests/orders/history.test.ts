import { expect, it, vi } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { sql } from '../../src/db/sql.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { line, placeOrder } from '../support/sale.ts';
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
