/*
 * Places the same cart before and after three groups of settings are saved through the API, so
 * that each difference between the two orders comes from a setting taking effect at once.
 */
import { expect, it } from 'vitest';
import { addProduct } from '../support/menu.ts';
import { line, placeOrder } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';

const shop = useShop();
const save = (path: string, body: object) => shop.owner.put(`/api/settings/${path}`, body).ok();

it('gives the very next order the new number, the new charge and the demand for a PIN', async () => {
  const cart = [line(await addProduct(shop.owner, { price: 20 }))];
  const discount = (order: { id: number }) =>
    shop.owner.patch(`/api/orders/${order.id}/discount`, { discount_type: 'percentage', discount_value: 10 });
  const before = await placeOrder(shop.owner, cart);
  expect(before).toMatchObject({ order_number: 'ORD-20260310-0001', total: 20 });
  await discount(before).ok();

  await save('order-numbering', { order_number_prefix: 'CAFE' });
  await save('charges', [
    { id: 'box', name: 'Box', type: 'fixed', value: 0.4, calculation_basis: 'net', order_types: ['takeaway'] },
  ]);
  await save('discount', { discount_requires_approval: true });
  // Saved apart from the approval switch, which has to survive this partial body. The limit of 50
  // also leaves room for the 10 percent asked, so the refusal below comes from the missing PIN.
  await save('discount', { discount_max_percentage: 50 });

  const after = await placeOrder(shop.owner, cart);
  // 20 + 0.4; the counter runs on under the new prefix.
  expect(after).toMatchObject({ order_number: 'CAFE-20260310-0002', total: 20.4 });
  expect(await discount(after)).toMatchObject({ status: 403, body: { error: 'Manager PIN required for discounts' } });
});
