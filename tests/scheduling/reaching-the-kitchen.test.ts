/*
 * Follows orders that are held back until they reach the kitchen, once on a kitchen screen and
 * once on a printer. A held order is let go by a sweep when its time has come, by the payment that
 * completes it, or by a release request. The tests drive the sweep by hand and move the clock
 * themselves, then look at what the screen or the printer received. The second test also watches
 * the stock, which must be drawn once however many triggers follow.
 */
import { beforeEach, expect, it } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { requireOrder } from '../../src/shop/orders/records.ts';
import { stopScheduledOrderSweep, triggerScheduledOrderSweep } from '../../src/shop/scheduling/release-sweep.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { openScreen } from '../support/kitchen-screen.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { connectPrinter } from '../support/printers.ts';
import { billOrder, line, payBill, placeOrder } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { stockOf } from '../support/stock.ts';

let menu: Menu;
const shop = useShop({ prepare: async ({ owner }) => (menu = await createMenu(owner)) });

// Stops the timed sweep so that orders move only when a test triggers a sweep. Triggering by hand
// still works after the stop.
beforeEach(stopScheduledOrderSweep);

it('shows a scheduled order on a kitchen screen only once it is due', async () => {
  const screen = await openScreen(shop, await shop.as('chef'));
  const shown = async () => (await screen.received()).flatMap(({ orders }) => orders.map(({ id }: Json) => id));
  // The clock stands at 08:00 shop time, so the first sweep comes ten minutes early and must send
  // nothing.
  const order = await placeOrder(shop.owner, [line(menu.cake)], { scheduled_for: '2026-03-10T08:10' });
  await triggerScheduledOrderSweep();
  expect(await shown()).toEqual([]);

  // This lands exactly on 08:10, so an order counts as due at its minute and not just after it.
  clock.advance({ minutes: 10 });
  await triggerScheduledOrderSweep();
  expect(await shown()).toContain(order.id);
});

it('sends a pay-first order with the payment that completes it, on one ticket', async () => {
  const printer = await connectPrinter(shop.owner);
  upsertSettings({ auto_print_kot: 'true' });
  const order = await placeOrder(shop.owner, [line(menu.cake, 2)], { dispatch_policy: 'on_payment' });
  const release = () => shop.owner.post(`/api/orders/${order.id}/release`);
  const state = () => [requireOrder(order.id).release_status, stockOf('products', menu.cake.id)];
  const bill = await billOrder(shop.owner, order);

  // Two cakes cost 10, so 4 leaves the order unpaid. Neither a release request nor a sweep may let
  // it go, and the 20 cakes in stock stay untouched.
  await payBill(shop.owner, bill, [{ method: 'card', amount: 4 }]);
  expect(await release()).toMatchObject({ status: 409, body: { code: 'ORDER_NOT_PAID' } });
  await triggerScheduledOrderSweep();
  expect(state()).toEqual(['scheduled', 20]);

  await payBill(shop.owner, bill, [{ method: 'card', amount: 6 }]);
  // Read before the next sweep, which shows that the payment itself released the order.
  expect(state()).toEqual(['released', 18]);
  // A sweep and a release request after the fact must change nothing; the stock is compared again
  // at the end.
  await triggerScheduledOrderSweep();
  expect((await release().ok()).already_released).toBe(true);

  // Jobs arrive in order, so a second ticket of the first order would come before this one.
  const next = await placeOrder(shop.owner, [line(menu.tea)], { scheduled_for: '2026-03-10T09:00' });
  // Releasing by hand works ahead of the scheduled 09:00 and gives the printer a second job to
  // compare with.
  await shop.owner.post(`/api/orders/${next.id}/release`).ok();
  expect(String(await printer.nextJob())).toContain(order.order_number);
  expect(String(await printer.nextJob())).toContain(next.order_number);
  expect(state()).toEqual(['released', 18]);
});
