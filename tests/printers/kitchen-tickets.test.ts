import { expect, it } from 'vitest';
import type { KitchenStationRow } from '../../src/db/rows/configuration.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { insertRow, sql } from '../../src/db/sql.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { addPrinter, closedPort, connectPrinter } from '../support/printers.ts';
import { line, placeOrder } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import type { Paper } from '../support/thermal-paper.ts';

let menu: Menu;
const shop = useShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
  },
});

const printKot = (body: object) => shop.owner.post('/api/printers/print-kot', body);
const stationOf = ({ text }: Paper) => text.find((row) => row.startsWith('Station: '));
const itemsOf = ({ text }: Paper) => text.flatMap((row) => /^\d+x\s+(.+)/.exec(row)?.[1]?.trim() ?? []);

function addStation(name: string, printer_id: string, ...categories: { id: string }[]): void {
  const category_ids = JSON.stringify(categories.map(({ id }) => id));
  insertRow<KitchenStationRow>('kitchen_stations', { id: name, name, printer_id, category_ids });
}

/** Tea is a drink, the cake is food, and the sandwich has lost its category. */
function mixedOrder() {
  sql('UPDATE products SET category_id = NULL WHERE id = ?').run(menu.sandwich.id);
  return placeOrder(shop.owner, [line(menu.sandwich), line(menu.tea), line(menu.cake), line(menu.coffee)]);
}

it('prints each pending line once, at the oldest station that takes its category', async () => {
  const [front, bar, grill] = [
    await connectPrinter(shop.owner),
    await connectPrinter(shop.owner, { name: 'Bar' }),
    await connectPrinter(shop.owner, { name: 'Grill' }),
  ];
  addStation('Tablet', (await addPrinter(shop.owner, { connection_type: 'webusb' })).id, menu.drinks);
  addStation('Taps', bar.id, menu.drinks);
  addStation('Grill', grill.id, menu.drinks, menu.food);
  const order = await mixedOrder();
  sql(`UPDATE order_items SET status = 'ready' WHERE product_id = ?`).run(menu.coffee.id);

  expect(await printKot({ orderId: order.id }).ok()).toEqual({ success: true, warnings: [] });
  const papers = [await bar.nextPaper(), await grill.nextPaper(), await front.nextPaper()];
  expect(papers.map((paper) => [stationOf(paper), ...itemsOf(paper)])).toEqual([
    ['Station: Taps', 'Tea'],
    ['Station: Grill', 'Cake'],
    ['Station: Kitchen', 'Sandwich'],
  ]);

  await printKot({ orderId: order.id, items: [] }).ok();
  await printKot({
    orderId: order.id,
    stationName: 'Taps',
    items: [{ product_name: 'Scone', quantity: 2 }, null],
  }).ok();
  const named = await front.nextPaper();
  expect([stationOf(named), ...itemsOf(named)]).toEqual(['Station: Taps', 'Scone']);
  expect([front, bar, grill].map(({ jobs }) => jobs.length)).toEqual([2, 1, 1]);
});

it('loses nothing on a printer that takes one connection at a time, whatever it is called', async () => {
  const front = await connectPrinter(shop.owner, { is_default: true });
  const sameDevice = { port: front.port, ip_address: 'localhost' };
  addStation('Taps', front.id, menu.drinks);
  addStation('Grill', (await addPrinter(shop.owner, sameDevice)).id, menu.food);
  const order = await mixedOrder();
  await Promise.all([
    printKot({ orderId: order.id }).ok(),
    printKot({ orderId: order.id, stationName: 'Pass' }).ok(),
    shop.owner.post('/api/printers/print-bill', { orderId: order.id }).ok(),
  ]);
  await expect.poll(() => front.jobs.length, { timeout: 10_000 }).toBe(5);
});

it('answers for a dead station, records it without its address, and prints the rest', async () => {
  const front = await connectPrinter(shop.owner);
  addStation('Taps', (await addPrinter(shop.owner, { port: await closedPort() })).id, menu.drinks);
  const { status, body } = await printKot({ orderId: (await mixedOrder()).id });

  expect({ status, ...body }).toMatchObject({
    status: 502,
    failure_class: 'offline',
    code: 'print.kot.failed',
    stage: 'dispatch',
  });
  expect(itemsOf(await front.nextPaper())).toEqual(['Sandwich', 'Cake']);
  const recorded = () => JSON.stringify(sql('SELECT * FROM local_diagnostics').all());
  await expect.poll(recorded).toContain(body.correlation_id);
  expect(recorded()).toContain('hb.backend.printer.kot.queue');
  expect(recorded()).not.toContain('127.0.0.1');
});

it('refuses in order: the switch, a scheduled order, no printer, no order', async () => {
  const { id } = await placeOrder(shop.owner, [line(menu.tea)], { scheduled_for: '2026-03-10T09:00' });
  expect((await printKot({})).body.error).toBe('orderId is required');
  expect((await printKot({ orderId: id })).status).toBe(409);
  await addPrinter(shop.owner, { connection_type: 'webusb' });
  expect((await printKot({ orderId: 999 })).body.error).toBe(
    'No default printer configured. Add a printer in Settings.',
  );
  await addPrinter(shop.owner);
  for (const orderId of [999, { id }, true]) expect((await printKot({ orderId })).status).toBe(404);
  await shop.set({ kot_printing_enabled: 'false' });
  expect((await printKot({})).status).toBe(403);
});

it('prints a released order by itself when the shop wants that, and says so only if every ticket printed', async () => {
  const front = await connectPrinter(shop.owner);
  const release = async (...products: { id: string }[]) => {
    const lines = products.map((product) => line(product));
    const { id } = await placeOrder(shop.owner, lines, { scheduled_for: '2026-03-10T09:00' });
    return (await shop.owner.post(`/api/orders/${id}/release`).ok()).kot_auto_printed;
  };
  expect(await release(menu.tea)).toBe(false);
  upsertSettings({ auto_print_kot: 'true' });
  expect(await release(menu.cake)).toBe(true);
  expect(itemsOf(await front.nextPaper())).toEqual(['Cake']);

  addStation('Taps', (await addPrinter(shop.owner, { port: await closedPort() })).id, menu.drinks);
  expect(await release(menu.cake, menu.tea)).toBe(false);
  expect(itemsOf(await front.nextPaper())).toEqual(['Cake']);
});
