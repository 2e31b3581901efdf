/*
 * Checks where totals are rounded to whole units in a shop that uses som: in the tax preview and
 * on the bill, but not on the order or on an uploaded offline sale.
 */
import { expect, it } from 'vitest';
import { addProduct } from '../support/menu.ts';
import { line, placeOrder, sell } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { rows } from './books.ts';

const shop = useShop({ setup: { country: 'KG', currency: 'KGS', timezone: 'Asia/Bishkek' } });

it('rounds a quote and a bill to whole som, but neither the order nor a sale that a till has collected already', async () => {
  const items = [line(await addProduct(shop.owner, { price: 10.6 }))];
  const { summary } = await shop.owner.post('/api/tax/preview', { items }).ok();
  expect(summary).toMatchObject({ total: 11, round_off: 0.4 });
  const { order, bill } = await sell(shop.owner, items);
  // The order keeps 10.6, and the bill adds 0.4 to reach the 11 that is paid.
  expect([order.total, bill.total, bill.round_off, bill.paid_amount]).toEqual([10.6, 11, 0.4, 11]);

  // The till has already taken 10.6, so a bill rounded to 11 would be left 0.4 short.
  await placeOrder(shop.owner, items, {
    offline_sale: {
      client_sale_id: 'sale-0001',
      sold_at: '2026-03-10T11:00:00Z',
      sold_by: shop.owner.id,
      payments: [{ method: 'cash', amount: 10.6 }],
    },
  });
  expect(rows('bills').at(-1)).toMatchObject({ total: 10.6, round_off: 0, payment_status: 'paid' });
});
