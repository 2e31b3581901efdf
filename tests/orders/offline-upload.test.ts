import { expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import type { Client } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addAddonGroup, createMenu, type Menu } from '../support/menu.ts';
import { line } from '../support/sale.ts';
import { openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { manualTaxForm } from '../support/tax.ts';
import { auditOf, saleTables } from './stored.ts';

let menu: Menu;
const shop = useShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
    await openShift(owner);
  },
});

/** Uploads a coffee with oat milk, 4.50 on the menu, that was sold ten minutes ago. */
function upload(by: Client, sale: object = {}, order: object = {}) {
  clock.set('2026-03-10T12:20:00Z');
  const offline_sale = {
    client_sale_id: 'till-1-sale-1',
    sold_at: '2026-03-10T12:10:00Z',
    sold_by: shop.owner.id,
    payments: [{ method: 'cash', amount: 4.5 }],
    ...sale,
  };
  const items = [line(menu.coffee, 1, { addons: [{ id: menu.oatMilk.id }], offline_unit_total: 3.5 })];
  return by.post('/api/orders', { type: 'takeaway', items, offline_sale, ...order });
}

it('records a sale as the seller’s, paid and served at its own time, and only once', async () => {
  const [cashier, manager, waiter] = [await shop.as('cashier'), await shop.as('manager'), await shop.as('server')];
  const uploaded = await upload(manager, { sold_by: cashier.id, expected_total: 4.5 });
  const created_at = '2026-03-10 12:10:00';
  expect(uploaded).toMatchObject({ status: 201, body: { bill: { payment_status: 'paid', total: 4.5 } } });
  expect(uploaded.body.order).toMatchObject({
    status: 'completed',
    user_id: cashier.id,
    created_at,
    items: [{ status: 'served', created_at }],
  });
  expect(auditOf(uploaded.body.order)).toMatchObject([['offline_sale_synced', { sold_by: cashier.id }]]);

  sql('UPDATE products SET is_active = 0').run();
  expect(await upload(cashier)).toMatchObject({ status: 200, body: { order: { id: 1 }, bill: { id: 1 } } });
  expect(await upload(waiter)).toMatchObject({ status: 403, body: { code: 'offline_payment_forbidden' } });
});

it('records what the menu no longer offers, and lets nobody else sell it', async () => {
  const { coffee, latte, tea, beans, small, large, oatMilk, extras } = menu;
  const weighed = line(beans, 0.35);
  const items = [
    line(coffee, 1, { addons: [{ id: oatMilk.id }] }),
    line(latte, 1, { variant_id: large.id }),
    line(tea),
    weighed,
  ];
  const { owner } = shop;
  await owner.delete(`/api/products/${coffee.id}`).ok();
  await owner.delete(`/api/addon-groups/${extras.id}/addons/${oatMilk.id}`).ok();
  await owner.put(`/api/products/${latte.id}`, { variants: [small] }).ok();
  const milk = await addAddonGroup(owner, { name: 'Milk', is_required: true, addons: [{ name: 'Whole' }] });
  await owner
    .put(`/api/products/${tea.id}`, { variants: [{ name: 'Pot', price: 5 }], addon_group_ids: [milk.id] })
    .ok();
  await owner.put(`/api/products/${beans.id}`, { weight_precision: 1 }).ok();

  for (const item of items) {
    expect((await owner.post('/api/orders', { type: 'takeaway', items: [item] })).status).toBe(400);
  }
  const cashier = await shop.as('cashier');
  const sale = { sold_by: cashier.id, expected_total: 20.5, payments: [{ method: 'cash', amount: 20.5 }] };
  expect((await upload(cashier, sale, { items }).ok()).order.items).toMatchObject([
    { product_name: 'Coffee', total: 4.5 },
    { product_name: 'Latte', total: 6 },
    { product_name: 'Tea', total: 3 },
    { product_name: 'Beans', total: 7 },
  ]);

  // By selling a part of a piece, a cashier could choose its price.
  await owner.put(`/api/products/${beans.id}`, { sale_unit: 'each', allow_fractional_quantity: false }).ok();
  const next = { client_sale_id: 'till-1-sale-2', sold_by: cashier.id, payments: [{ method: 'cash', amount: 7 }] };
  expect((await upload(cashier, next, { items: [weighed] })).body.code).toBe('quantity_invalid');
  expect((await upload(owner, next, { items: [weighed] }).ok()).order.total).toBe(7);
});

it('taxes a deleted product whose tax category has gone like a new one', async () => {
  const saveTaxes = (rates: Record<string, number>) =>
    shop.owner.post('/api/tax-packs/manual-config', manualTaxForm(rates, true)).ok();
  await saveTaxes({ Drinks: 25 });
  await shop.owner.delete(`/api/products/${menu.coffee.id}`).ok();
  await saveTaxes({ Standard: 50 });
  const { order } = await upload(shop.owner, { expected_total: 4.5 }).ok();
  expect(order).toMatchObject({ total: 4.5, tax_amount: 1.5 });
});

it('refuses a sale that does not add up, or that is no quick counter sale, and keeps nothing of it', async () => {
  const manager = await shop.as('manager');
  const before = saleTables();
  expect(await upload(shop.owner, { expected_total: 3.5 })).toMatchObject({
    status: 409,
    body: { code: 'offline_price_changed', collected_total: 3.5, server_total: 4.5, outcome: 'not_applied' },
  });
  const short = await upload(shop.owner, { payments: [{ method: 'cash', amount: 4 }] });
  expect(short).toMatchObject({ status: 409, body: { code: 'offline_payment_incomplete' } });
  expect((await upload(shop.owner, {}, { customer_id: 'ada' })).body.code).toBe('offline_sale_unsupported');
  expect((await upload(manager, { accept_till_prices: true })).body.code).toBe('offline_price_accept_forbidden');
  expect(saleTables()).toEqual(before);
});

it('takes the till’s price as an override when the owner accepts it', async () => {
  const sale = { accept_till_prices: true, expected_total: 3.5, payments: [{ method: 'cash', amount: 3.5 }] };
  expect((await upload(shop.owner, sale).ok()).order.items).toMatchObject([
    { unit_price: 3, original_unit_price: 4, price_override_reason: 'Price at the time of the offline sale' },
  ]);
});
