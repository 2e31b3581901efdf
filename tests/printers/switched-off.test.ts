import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import type { IncomingMessage } from 'node:http';
import { createServer, type Socket } from 'node:net';
import { expect, it, onTestFinished, vi } from 'vitest';
import { getActiveDatabaseRequestsCount } from '../../src/db/maintenance/admission.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { log } from '../../src/platform/log.ts';
import { requireOrder } from '../../src/shop/orders/records.ts';
import { finishTickets, triggerScheduledOrderSweep } from '../../src/shop/scheduling/release-sweep.ts';
import { backUp } from '../support/backup.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { listenForTest } from '../support/loopback.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { addPrinter, switchedOffPort } from '../support/printers.ts';
import { billOrder, line, payBill, placeOrder } from '../support/sale.ts';
import { closeDay, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';

let menu: Menu;
const shop = useShop({ prepare: async ({ owner }) => (menu = await createMenu(owner)) });

/** The paths that the register's listeners have been asked for since this call. */
function pathsAsked(): Set<string | undefined> {
  const paths = new Set<string | undefined>();
  const note = (message: unknown) => paths.add((message as { request: IncomingMessage }).request.url);
  subscribe('http.server.request.start', note);
  onTestFinished(() => void unsubscribe('http.server.request.start', note));
  return paths;
}

it('keeps neither a backup nor a till waiting, whatever is to be printed', async () => {
  const { owner } = shop;
  const zReport = await closeDay(owner, 0, { business_date: '2026-03-09' });
  await openShift(owner);
  const printer = await addPrinter(owner, { port: await switchedOffPort() });
  upsertSettings({ auto_print_kot: 'true' });
  const order = await placeOrder(owner, [line(menu.tea)]);
  const later = await placeOrder(owner, [line(menu.tea)], { scheduled_for: '2026-03-10T09:00' });
  const payFirst = await placeOrder(owner, [line(menu.tea)], { dispatch_policy: 'on_payment' });
  const bill = await billOrder(owner, payFirst);
  const waiter = shop.on('serverApp', await shop.as('server'));
  await waiter.get('/api/tables').ok();

  const logged = vi.spyOn(log, 'error');
  onTestFinished(() => logged.mockRestore());
  const asked = pathsAsked();
  const documents = ['print-kot', 'print-bill', 'print-delivery-slip', 'print-payment-ticket', 'print-menu'];
  const checks = [`${printer.id}/test`, 'test-active', 'kick-drawer'];
  const paths = [...documents, ...checks].map((name) => `/api/printers/${name}`);
  const prints = [...paths, `/api/cash-closures/${zReport.id}/print`].map((path) =>
    owner.post(path, { orderId: order.id }),
  );
  prints.push(waiter.post('/api/printers/print-kot', { orderId: order.id }));
  let answered = 0;
  for (const print of prints) void print.then(() => (answered += 1));
  const release = owner.post(`/api/orders/${later.id}/release`).ok();
  const payment = payBill(owner, bill, [{ method: 'card' }]);
  await expect.poll(() => asked.size, { timeout: 20_000 }).toBe(paths.length + 3);

  // An answered print has left the database in any case.
  await expect.poll(() => [getActiveDatabaseRequestsCount(), answered], { timeout: 3000 }).toEqual([0, 0]);
  await backUp(shop);
  await owner.get('/api/tables').ok();

  expect((await Promise.all(prints)).map(({ status }) => status)).toEqual(prints.map(() => 502));
  expect(await release).toMatchObject({ kot_auto_printed: false, order: { release_status: 'released' } });
  expect(await payment).toMatchObject({ payment_status: 'paid' });
  for (const { order_number } of [order, later, payFirst]) {
    await expect.poll(() => String(logged.mock.calls)).toContain(`A ticket of order ${order_number} was not printed`);
  }
});

it('names at the stop the orders whose kitchen tickets still wait, and prints none of them later', async () => {
  const { owner } = shop;
  const papers: string[] = [];
  const connections: Socket[] = [];
  const busy = createServer({ allowHalfOpen: true }, (socket) => {
    connections.push(socket.on('data', (bytes) => papers.push(String(bytes))));
  });
  await addPrinter(owner, { port: await listenForTest(busy) });
  upsertSettings({ auto_print_kot: 'true' });
  const schedule = (time: string) => placeOrder(owner, [line(menu.tea)], { scheduled_for: `2026-03-10T${time}` });
  const orders = [await schedule('09:00'), await schedule('09:00'), await schedule('09:00'), await schedule('12:00')];

  const logged = vi.spyOn(log, 'error');
  onTestFinished(() => logged.mockRestore());
  clock.advance({ hours: 1 });
  await triggerScheduledOrderSweep();
  await expect.poll(() => papers).toHaveLength(1);
  const released = owner.post(`/api/orders/${orders[3]?.id}/release`).ok();
  await expect.poll(() => requireOrder(orders[3]?.id).release_status).toBe('released');

  await finishTickets(10);
  expect(await released).toMatchObject({ kot_auto_printed: false });
  const isNamed = ({ order_number }: Json) => String(logged.mock.calls).includes(`${order_number} was not printed`);
  expect(orders.map(isNamed)).toEqual([false, true, true, true]);
  connections[0]?.end();
  await owner.post('/api/printers/test-active').ok();
  await expect.poll(() => papers).toHaveLength(2);
  expect(papers[1]).not.toContain('Tea');
});
