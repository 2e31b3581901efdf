import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import type { IncomingMessage } from 'node:http';
import { expect, it, onTestFinished } from 'vitest';
import { getActiveDatabaseRequestsCount } from '../../src/db/maintenance/admission.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { backUp } from '../support/backup.ts';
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
  const payFirst = await billOrder(owner, await placeOrder(owner, [line(menu.tea)], { dispatch_policy: 'on_payment' }));
  const waiter = shop.on('serverApp', await shop.as('server'));
  await waiter.get('/api/tables').ok();

  const asked = pathsAsked();
  const documents = ['print-kot', 'print-bill', 'print-delivery-slip', 'print-payment-ticket', 'print-menu'];
  const checks = [`${printer.id}/test`, 'test-active', 'kick-drawer'];
  const paths = [...documents, ...checks].map((name) => `/api/printers/${name}`);
  const prints = [...paths, `/api/cash-closures/${zReport.id}/print`].map((path) =>
    owner.post(path, { orderId: order.id }),
  );
  prints.push(waiter.post('/api/printers/print-kot', { orderId: order.id }));
  const release = owner.post(`/api/orders/${later.id}/release`).ok();
  const payment = payBill(owner, payFirst, [{ method: 'card' }]);
  await expect.poll(() => asked.size, { timeout: 20_000 }).toBe(paths.length + 3);

  await expect.poll(getActiveDatabaseRequestsCount, { timeout: 3000 }).toBe(0);
  await backUp(shop);
  await owner.get('/api/tables').ok();

  expect((await Promise.all(prints)).map(({ status }) => status)).toEqual(prints.map(() => 502));
  expect(await release).toMatchObject({ kot_auto_printed: false, order: { release_status: 'released' } });
  expect(await payment).toMatchObject({ payment_status: 'paid' });
});
