/*
 * Walks three tables through 120 pseudo-random actions and checks after each one that the table
 * statuses agree with the stored orders and carts. A turn acts either on an open dine-in order or
 * on a table, and the rules are then read straight from the database. The open orders are fetched
 * afresh each turn, since earlier actions may have closed or moved them.
 */
import { expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import type { Json } from '../support/client.ts';
import { addTable, holdCart } from '../support/floor.ts';
import { addProduct } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';

const shop = useShop();

const OPEN = "SELECT * FROM orders WHERE type = 'dine_in' AND status NOT IN ('completed', 'cancelled')";

it('never offers a table with a running order or a cart, nor keeps two carts on one, over a random walk', async () => {
  const { owner } = shop;
  const tea = await addProduct(owner);
  const tables = [await addTable(owner, 'T1'), await addTable(owner, 'T2'), await addTable(owner, 'T3')];
  let seed = 2026;
  const pick = <T>(choices: readonly T[]) => {
    // A Lehmer generator with a fixed start, so the walk is the same on each run. The product
    // stays well below 2^53 and is therefore exact. An empty list gives undefined.
    seed = (seed * 48_271) % 2_147_483_647;
    return choices[seed % choices.length];
  };
  const cartIds = new Map<string, string>();

  const seat = (table_id: string) => placeOrder(owner, [line(tea)], { type: 'dine_in', table_id });
  // Seating is listed twice to make it twice as likely, which helps several orders to meet on one
  // table.
  const onTable = [
    seat,
    seat,
    async (table: string) => cartIds.set(table, (await holdCart(owner, table).ok()).id),
    (table: string) => owner.delete(`/api/held-orders/${table}?heldOrderId=${cartIds.get(table)}`).ok(),
    (table: string) => owner.post(`/api/tables/${table}/move-order`, { target_table_id: pick(tables) }),
  ];
  const close = (status: string) => (order: Json) =>
    owner.patch(`/api/orders/${order.id}/status`, { status, override_pin: APPROVAL_PINS.owner }).ok();
  const onOrder = [
    close('cancelled'),
    close('completed'),
    (order: Json) => owner.patch(`/api/orders/${order.id}/convert-to-takeaway`).ok(),
    async (order: Json) => {
      await payBill(owner, await billOrder(owner, order), [{ method: 'card' }]);
      const [item] = (await owner.get(`/api/orders/${order.id}`).ok()).order.items;
      await owner.patch(`/api/order-items/${item.id}/status`, { status: 'served' }).ok();
    },
    async (order: Json) => {
      const [item] = (await owner.get(`/api/orders/${order.id}`).ok()).order.items;
      await owner.patch(`/api/orders/${order.id}/items/${item.id}/cancel`).ok();
    },
  ];

  let sharedDepartures = 0;
  for (let turn = 0; turn < 120; turn++) {
    const open = sql<Json>(OPEN).all();
    // About one turn in three tries for an order. If none is open, the turn falls through to a
    // table action.
    const order = pick([false, false, true]) && pick(open);
    if (order) await pick(onOrder)?.(order);
    else await pick(onTable)?.(String(pick(tables)));
    // Counts from the list read before the action, when the order was still on its table beside
    // another. That is where a table could be freed too early.
    if (order && open.filter(({ table_id }) => table_id === order.table_id).length > 1) sharedDepartures += 1;

    const taken = `SELECT table_id FROM (${OPEN}) UNION SELECT table_id FROM held_orders`;
    expect(sql(`SELECT id FROM tables WHERE status = 'available' AND id IN (${taken})`).all()).toEqual([]);
    expect(sql('SELECT table_id FROM held_orders GROUP BY table_id HAVING COUNT(*) > 1').all()).toEqual([]);
  }
  // Guards the test itself: a walk that rarely met shared tables would pass without having tried
  // the hard case.
  expect(sharedDepartures).toBeGreaterThan(5);
});
