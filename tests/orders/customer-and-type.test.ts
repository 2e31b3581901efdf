/*
 * Tests two changes to an existing order: naming another customer and turning a dine-in order into
 * a takeaway. The tests place an order through the API, make the change, and compare the answer
 * with the stored bill, lines or audit rows. Both changes derive the totals again, and both can be
 * refused because of money already collected.
 */
import { expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import type { Json } from '../support/client.ts';
import { addCustomer } from '../support/customers.ts';
import { addTable, statusOf } from '../support/floor.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { enableTax } from '../support/tax.ts';
import { expectRefusal, orderPath, storedBill, storedLine } from './change-steps.ts';
import { auditOf } from './stored.ts';

/**
 * Filled by the async prepare step, so only the test bodies can read it; an it.each table is built
 * too early.
 */
let menu: Menu;
const shop = useShop({ prepare: async ({ owner }) => (menu = await createMenu(owner)) });

const SERVICE = { id: 'service_charge', name: 'Service', type: 'percentage', value: 10, order_types: ['dine_in'] };
const BOX = { id: 'packaging_charge', name: 'Box', type: 'fixed', value: 0.4, order_types: ['takeaway'] };

const name = (order: Json, customer_id: unknown) => shop.owner.patch(orderPath(order, 'customer'), { customer_id });
const convert = (order: Json) => shop.owner.patch(orderPath(order, 'convert-to-takeaway'));

async function billedDineIn(charges: object[]) {
  await shop.owner
    .put(
      '/api/settings/charges',
      charges.map((charge) => ({ calculation_basis: 'net', ...charge })),
    )
    .ok();
  const table_id = await addTable(shop.owner, 'T1');
  const order = await placeOrder(shop.owner, [line(menu.sandwich, 2)], { type: 'dine_in', table_id });
  // Two sandwiches at 10 plus 10% service make 22; the box charge adds nothing here because it
  // applies to takeaway only.
  expect(order.total).toBe(22);
  return { order, table_id, bill: await billOrder(shop.owner, order) };
}

it('moves the open bill to the new customer, until something is paid', async () => {
  const customer = await addCustomer(shop.owner);
  const order = await placeOrder(shop.owner, [line(menu.sandwich)]);
  const bill = await billOrder(shop.owner, order);
  await expectRefusal(() => name(order, 'nobody'), 404, 'Customer not found');
  // An array is refused for its type even though it holds a valid id.
  await expectRefusal(() => name(order, [customer.id]), 400, 'customer_id must be a string');

  expect((await name(order, customer.id).ok()).order).toMatchObject({
    customer_id: customer.id,
    customer: { name: 'Aida' },
  });
  expect(storedBill(order).customer_id).toBe(customer.id);
  expect((await name(order, '').ok()).order).toMatchObject({ customer_id: null, customer: null });
  expect(auditOf(order).at(-1)).toEqual(['customer_updated', { previous_customer_id: customer.id, customer_id: null }]);

  // A part payment of 1 is enough to fix the customer.
  await payBill(shop.owner, bill, [{ method: 'card', amount: 1 }]);
  await expectRefusal(
    () => name(order, customer.id),
    409,
    'Cannot change customer once a bill has payments, a split, or a refund',
  );
});

it('leaves a line without a tax snapshot at its stored tax when the customer changes', async () => {
  await enableTax(shop.owner);
  const order = await placeOrder(shop.owner, [line(menu.sandwich), line(menu.tea)]);
  // Without a snapshot there is no rate to derive this line's tax from, so 0.25 has to survive; at
  // 10% the tea would be taxed 0.30.
  sql('UPDATE order_items SET tax_snapshot = NULL, tax_amount = 0.25 WHERE id = ?').run(order.items[1].id);
  // 10 + 3 + 1 + 0.25 = 14.25, which shows that the order was totalled again from its lines, since
  // the SQL above touched no order row.
  expect((await name(order, null).ok()).order.total).toBe(14.25);
  expect(order.items.map((item: Json) => storedLine(item).tax_amount)).toEqual([1, 0.25]);
});

// Takes the charges in force and the figures expected afterwards: 20 without any charge, or 20 +
// 0.4 once the box charge starts to apply.
it.each([
  [[SERVICE], { service_charge: 0, packaging_charge: 0, charges_breakdown: '[]', total: 20 }],
  [[SERVICE, BOX], { service_charge: 0, packaging_charge: 0.4, total: 20.4 }],
])('drops the service charge from an order that becomes a takeaway (%#)', async (charges, figures) => {
  const { order, table_id } = await billedDineIn(charges);
  const answer = await convert(order).ok();
  expect(answer.order).toMatchObject({
    ...figures,
    type: 'takeaway',
    table_id: null,
    table: null,
    items: [{ quantity: 2 }],
  });
  // The open bill must take over the same figures as the order.
  expect(storedBill(order)).toMatchObject(figures);
  expect(statusOf(table_id)).toBe('available');
  expect(auditOf(order)).toEqual([
    ['converted_to_takeaway', { from_type: 'dine_in', to_type: 'takeaway', previous_table_id: table_id }],
  ]);
  await expectRefusal(() => convert(order), 400, 'Only dine-in orders can be converted to takeaway');
});

it('does not convert an order that would then cost less than was collected', async () => {
  const { order, bill } = await billedDineIn([SERVICE]);
  // Without service the order would cost 20, one cent below the 20.01 collected from the bill of
  // 22.
  await payBill(shop.owner, bill, [{ method: 'card', amount: 20.01 }]);
  const refusal = await expectRefusal(
    () => convert(order),
    409,
    'Cannot convert order below already collected payment amount',
  );
  expect(refusal).toMatchObject({ code: 'below_collected_funds', display_code: 'below_collected_funds' });
});
