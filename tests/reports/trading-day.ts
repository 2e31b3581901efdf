import ExcelJS from 'exceljs';
import type { Client, Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { createMenu } from '../support/menu.ts';
import { report } from '../support/reports.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { openShift } from '../support/shift.ts';
import { APPROVAL_PINS, type Shop } from '../support/shop.ts';
import { manualTaxForm } from '../support/tax.ts';

/**
 * Rings up 10 March under a 6 % state tax and a 4 % city tax on the same base.
 *
 * | Time  | Sale                                                     | Base | Tax  | Paid                          |
 * |-------|----------------------------------------------------------|------|------|-------------------------------|
 * | 08:00 | 2 sandwiches and a cancelled tea, 5 off the order        | 15   | 1.50 | 10 card, 6.50 out of 10 cash  |
 * | 09:00 | 3 cakes and a coffee at a table, split: 1 cake           | 5    | 0.50 | 5.50 cash                     |
 * |       | ... and 2 cakes with the coffee                          | 14   | 1.40 | 15.40 card                    |
 * | 09:30 | a sandwich and 2 teas for Ada; the teas refunded in cash | 16   | 1.60 | 17.60 cash, 6.60 given back   |
 * | 09:30 | a coffee, still unpaid                                   | 4    | 0.40 |                               |
 */
export async function ringUpDay(shop: Shop) {
  const { owner } = shop;
  const menu = await createMenu(owner);
  const form = manualTaxForm({ Standard: 0 });
  const components = [
    { label: 'State', type: 'percent', value: 6 },
    { label: 'City', type: 'percent', value: 4 },
  ];
  const categories = form.categories.map((category) => ({ ...category, components }));
  await owner.post('/api/tax-packs/manual-config', { ...form, categories }).ok();
  await shop.set({ split_checks_enabled: true });
  await owner.put('/api/settings/discount', { discount_mode: 'both', discount_max_percentage: 100 }).ok();
  await openShift(owner);

  const lunch = await placeOrder(owner, [line(menu.sandwich, 2), line(menu.tea)]);
  await owner.patch(`/api/orders/${lunch.id}/items/${lunch.items[1].id}/cancel`, {}).ok();
  const discount = { discount_type: 'amount', discount_value: 5, discount_reason: 'Regular' };
  await owner.patch(`/api/orders/${lunch.id}/discount`, discount).ok();
  await payBill(owner, await billOrder(owner, lunch), [
    { method: 'card', amount: 10, transaction_id: 'T-1' },
    { method: 'cash', amount: 10 },
  ]);

  clock.advance({ hours: 1 });
  const { table } = await owner.post('/api/tables', { number: 'T1', capacity: 4 }).ok();
  const party = await placeOrder(owner, [line(menu.cake, 3), line(menu.coffee)], {
    type: 'dine_in',
    table_id: table.id,
  });
  const share = (index: number, quantity: number) => ({ order_item_id: party.items[index].id, quantity });
  const checks = [{ items: [share(0, 1)] }, { items: [share(0, 2), share(1, 1)] }];
  const { bills } = await owner.post(`/api/bills/${(await billOrder(owner, party)).id}/split-check`, { checks }).ok();
  clock.advance({ minutes: 30 });
  await payBill(owner, bills[0]);
  await payBill(owner, bills[1], [{ method: 'card', amount: 15.4 }]);

  const { customer } = await owner.post('/api/customers', { name: 'Ada', phone: '+12125550123' }).ok();
  const { order, bill } = await sell(owner, [line(menu.sandwich), line(menu.tea, 2)], { customer_id: customer.id });
  await refund(shop, { bill_id: bill.id, order_item_id: order.items[1].id });
  await placeOrder(owner, [line(menu.coffee)]);
  return menu;
}

export function refund({ owner }: Shop, request: object): Promise<Json> {
  const approval = { approver_id: owner.id, override_pin: APPROVAL_PINS.owner };
  return owner.post('/api/refunds', { method: 'cash', reason: 'Cold', ...approval, ...request }).ok();
}

/** The lines of one CSV part of the daily sales, without the header. */
export async function csvPart(by: Client, part: string, range = ''): Promise<string[]> {
  return (await report(by, `daily-sales/export?format=csv&part=${part}&${range}`)).split('\n').slice(1, -1);
}

export async function workbookAt(by: Client, path: string): Promise<ExcelJS.Workbook> {
  const { bytes } = await by.get(`/api/reports/${path}`);
  return new ExcelJS.Workbook().xlsx.load(new Uint8Array(bytes).buffer);
}
