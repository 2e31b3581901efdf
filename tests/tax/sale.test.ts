import { expect, it } from 'vitest';
import { resolveTaxComponents } from '../../src/rules/tax/components.ts';
import type { Json } from '../support/client.ts';
import { addProduct } from '../support/menu.ts';
import { billOrder, line, placeOrder } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { enableTax } from '../support/tax.ts';

let soup: Json;
let cart: Json[];

const shop = useShop({
  async prepare({ owner }) {
    soup = await addProduct(owner, { price: 10 });
    const wine = await addProduct(owner, { price: 21.99, tax_behavior: 'inclusive' });
    const milk = await addProduct(owner, { price: 3, tax_behavior: 'exempt' });
    await enableTax(owner, { charges: ['delivery'] });
    const uncategorised = await addProduct(owner, { price: 5.01, tax_category_id: null });
    cart = [line(soup, 2), line(wine), line(milk), line(uncategorised)];
  },
});

it('gives one cart the same tax and total in the preview, the order and the bill, also after a discount', async () => {
  const delivery = { delivery_charge: 4.05 };
  const order = await placeOrder(shop.owner, cart, { type: 'delivery', delivery_address: 'Elm St 1', ...delivery });
  expect(order.items.map(({ tax_type }: Json) => tax_type)).toEqual(['exclusive', 'inclusive', 'none', 'none']);
  const { id } = await billOrder(shop.owner, order);

  async function expectAgreement(discount: object, figures: { tax_amount: number; total: number }) {
    const { summary } = await shop.owner.post('/api/tax/preview', { items: cart, ...delivery, ...discount }).ok();
    const { bill } = await shop.owner.get(`/api/bills/${id}`).ok();
    expect([summary, bill.order, bill]).toMatchObject([figures, figures, figures]);
    const printed = resolveTaxComponents({ ...bill, items: bill.order.items });
    expect(printed).toEqual([{ title: 'VAT', rate: 10, amount: figures.tax_amount }]);
  }

  // 50.00 of goods, with 2.00 added to the soup, 2.00 within the wine and 0.41 added to the delivery.
  await expectAgreement({}, { tax_amount: 4.41, total: 56.46 });
  await shop.owner.post(`/api/bills/${id}/discount`, { type: 'percentage', value: 7 }).ok();
  await expectAgreement({ discount_type: 'percentage', discount_value: 7 }, { tax_amount: 4.13, total: 52.82 });
});

it('taxes a line under the version that it was sold with, and a new line under the new one', async () => {
  const order = await placeOrder(shop.owner, [line(soup, 4)]);
  await enableTax(shop.owner, { rate: 20 });
  const quarterOff = { discount_type: 'percentage', discount_value: 25 };
  await shop.owner.patch(`/api/orders/${order.id}/items/${order.items[0].id}/discount`, quarterOff).ok();
  await shop.owner.post(`/api/orders/${order.id}/items`, { items: [line(soup)] }).ok();
  expect(await billOrder(shop.owner, order)).toMatchObject({
    total: 45,
    tax_breakdown: [
      { rate: 10, amount: 3 },
      { rate: 20, amount: 2 },
    ],
  });
});
