/*
 * Takes bills through their life over the HTTP API: generating, listing, printing, discounting and
 * changing charges. Every test starts from a shop with a menu, tax and two charges, and usually
 * opens a bill through a helper that places an order first. Amounts are checked in the answers
 * and, where bill and order must agree, in the stored rows as well. Refusals go through
 * `expectRefusal`, which also compares the tables of the books before and after the call.
 */
import { describe, expect, it } from 'vitest';
import { updateRow } from '../../src/db/sql.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';
import { enableTax } from '../support/tax.ts';
import { expectRefusal, heard, rows, stored } from './books.ts';

const DINE_IN = { calculation_basis: 'net', order_types: ['dine_in'] };
/**
 * Service is on by default and may be waived; corkage is off until applied and may not be. Only
 * service is taxed, so corkage adds exactly 3.00 to a total. The net basis means that a discount
 * lowers the service charge too.
 */
const CHARGES = [
  { ...DINE_IN, id: 'service_charge', name: 'Service', type: 'percentage', value: 10, is_optional: true },
  { ...DINE_IN, id: 'corkage', name: 'Corkage', type: 'fixed', value: 3, is_default_active: false, is_optional: false },
];

let menu: Menu;
const shop = useShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
    await enableTax(owner, { charges: ['service_charge'] });
    await owner.put('/api/settings/charges', CHARGES).ok();
  },
});

/** 20.00 of food: 22.00 with tax to take away, 24.20 with taxed service at a table. */
const openBill = async (type = 'takeaway') =>
  billOrder(shop.owner, await placeOrder(shop.owner, [line(menu.sandwich, 2)], { type }));
const generate = (order_id: unknown) => shop.owner.post('/api/bills/generate', { order_id });
/**
 * `more` is spread last, so a case can replace the percentage type as well as add a reason or a
 * PIN.
 */
const discount = (bill: Json, value: unknown, more = {}) =>
  shop.owner.post(`/api/bills/${bill.id}/discount`, { type: 'percentage', value, ...more });

describe('generating a bill', () => {
  it('makes one for an order, and lets it catch up only while it is open', async () => {
    const order = await placeOrder(shop.owner, [line(menu.sandwich, 2)]);
    // The second call finds the existing bill and answers 200 with the same body instead of
    // creating another.
    const [first, second] = [await generate(order.id), await generate(order.id)];
    expect([first.status, second.status, second.body]).toEqual([201, 200, first.body]);
    await payBill(shop.owner, first.body.bill, [{ method: 'card', amount: 11 }]);

    // Writing the order's total directly leaves the bill behind until it is generated again: 15
    // less the 11 collected leaves 4.
    updateRow('orders', order.id, { total: 15 });
    expect(await billOrder(shop.owner, order)).toMatchObject({ total: 15, balance: 4, payment_status: 'partial' });
    // Now the 11 collected cover the whole total, so catching up also settles the bill and
    // completes the order.
    updateRow('orders', order.id, { total: 11 });
    expect(await billOrder(shop.owner, order)).toMatchObject({
      payment_status: 'paid',
      order: { status: 'completed' },
    });
    // Once paid, the bill keeps its 11 whatever the order says.
    updateRow('orders', order.id, { total: 99 });
    expect((await billOrder(shop.owner, order)).total).toBe(11);
  });

  it('refuses without an order', async () => {
    expect(await expectRefusal(() => generate(0), 400, 'Order ID is required')).toMatchObject({
      reason_code: 'bill.order_unavailable',
    });
    // Values of the wrong type must end as an unknown order, not as a server error.
    for (const id of [99, {}, true]) await expectRefusal(() => generate(id), 404, 'Order not found');
  });
});

it('lists bills newest first, filtered and paged', async () => {
  const old = await openBill();
  // Puts the first bill on the day before, so that `today=true` leaves it out.
  clock.advance({ days: 1 });
  // The two awaits run from left to right, which makes the unpaid bill the newest.
  const [{ bill: paid }, open] = [await sell(shop.owner, [line(menu.tea)]), await openBill()];
  const list = (query: string) => shop.owner.get(`/api/bills?${query}`);
  const ids = async (query: string) => (await list(query).ok()).bills.map(({ id }: Json) => id);

  expect(await ids('today=true')).toEqual([open.id, paid.id]);
  expect(await ids('status=unpaid')).toEqual([open.id, old.id]);
  expect(await ids('status=paid')).toEqual([paid.id]);
  expect(await ids(`order_id=${old.order_id}&status=unpaid`)).toEqual([old.id]);
  // `per_page` wins over `limit` when both are given. One bill after skipping one of three leaves
  // the next page at offset 2.
  expect((await list('per_page=1&limit=9&offset=1').ok()).pagination).toEqual({
    limit: 1,
    per_page: 1,
    offset: 1,
    total: 3,
    next_offset: 2,
    has_more: true,
  });
  // A limit above 500 is cut to 500, and with all three bills on the page there is no next offset.
  expect((await list('limit=1000').ok()).pagination).toMatchObject({ limit: 500, next_offset: null });
  for (const query of ['per_page=0', 'limit=x', 'limit=1&limit=2', 'offset=-1'])
    expect((await list(query)).status).toBe(400);
  expect((await shop.owner.get(`/api/bills/order/${old.order_id}`).ok()).bill).toMatchObject({
    id: old.id,
    customer: null,
  });
  expect((await (await shop.as('chef')).get('/api/bills')).status).toBe(403);
});

it('logs prints, while marking only stamps the bill', async () => {
  const path = `/api/bills/${(await openBill()).id}`;
  for (const print_type of ['receipt', 'reprint']) await shop.owner.post(`${path}/print`, { print_type }).ok();
  await expectRefusal(() => shop.owner.post(`${path}/print`, {}), 400, 'print_type must be receipt or reprint');
  await expectRefusal(() => shop.owner.post('/api/bills/x/print', { print_type: 'receipt' }), 404, 'Bill not found');
  // The minute separates the time of marking from that of the prints, so the stamp can come only
  // from this call.
  clock.advance({ minutes: 1 });
  expect((await shop.owner.post(`${path}/markPrinted`).ok()).bill.printed_at).toBe('2026-03-10 12:01:00');
  // The array must match in length too, so exactly two entries also prove that marking added none
  // to the history.
  expect((await shop.owner.get(`${path}/print-history`).ok()).prints).toMatchObject([
    { print_type: 'reprint', user_name: 'Olive Owner' },
    { print_type: 'receipt' },
  ]);
});

describe('a bill discount', () => {
  it('lowers the tax and the net service charge of bill and order, and can be taken off', async () => {
    const bill = await openBill('dine_in');
    // 25 % of 20.00 is 5.00, leaving 15.00. Service is 10 % of that, 1.50, and tax is 10 % of
    // 16.50, 1.65, which makes 18.15.
    const lowered = {
      discount_amount: 5,
      discount_reason: 'Late',
      service_charge: 1.5,
      tax_amount: 1.65,
      total: 18.15,
    };
    expect((await discount(bill, 25, { reason: 'Late' }).ok()).bill).toMatchObject({ ...lowered, balance: 18.15 });
    expect(stored('orders', { id: bill.order_id })).toMatchObject(lowered);
    const { order } = (await shop.owner.get(`/api/bills/${bill.id}`).ok()).bill;
    // The line keeps its gross subtotal and carries only its own tax, 10 % of 15.00; the other
    // 0.15 belongs to the service charge.
    expect(order.items).toMatchObject([{ subtotal: 20, tax_amount: 1.5 }]);
    expect((await discount(bill, 0).ok()).bill).toMatchObject({ discount_value: 0, total: 24.2 });
  });

  it('keeps to the policy and to what was collected, and settles a bill that it brings down to that', async () => {
    // Has to listen before any payment, because events from earlier are not collected.
    const paid = heard('billPaid');
    const bill = await openBill();
    // 19.80 is what the 22.00 bill comes to with 10 % off: 18.00 plus 1.80 tax.
    await payBill(shop.owner, bill, [{ method: 'card', amount: 19.8 }]);
    await expectRefusal(() => discount(bill, '5'), 400, 'Valid discount value is required', 'invalid_value');
    await expectRefusal(
      () => discount(bill, 26),
      400,
      'discount value exceeds maximum percentage of 25',
      'limit_exceeded',
    );
    await expectRefusal(
      () => discount(bill, 1, { type: 'amount' }),
      400,
      'Flat amount discounts are disabled',
      'type_disabled',
    );
    const below = 'Discount cannot reduce bill total below collected payments';
    // 11 % would bring the bill to 17.80 plus 1.78, or 19.58, which is below the 19.80 already
    // taken.
    await expectRefusal(() => discount(bill, 11), 409, below, 'below_collected_funds');

    // 10 % lands exactly on the collected amount, so the discount itself settles the bill and
    // announces it once.
    expect((await discount(bill, 10).ok()).bill).toMatchObject({ payment_status: 'paid', balance: 0 });
    expect([stored('orders', { id: bill.order_id }).status, paid.length]).toEqual(['completed', 1]);
    await expectRefusal(() => discount(bill, 5), 400, 'Cannot apply discount to a paid bill', 'paid');
  });

  it('waits for the kitchen to settle, unless the PIN that approves it lifts the gate too', async () => {
    // The gate is off while the payment is taken and goes on only afterwards, so that the discount
    // is the step that meets it.
    await shop.set({ require_kitchen_delivered_before_settlement: 'false', billing_type: 'postpaid' });
    const bill = await openBill();
    await payBill(shop.owner, bill, [{ method: 'card', amount: 19.8 }]);
    await shop.set({ require_kitchen_delivered_before_settlement: 'true' });
    // Nothing is left to pay, yet the bill stays partial because the kitchen has not delivered.
    expect((await discount(bill, 10).ok()).bill).toMatchObject({ payment_status: 'partial', balance: 0 });

    await shop.owner.put('/api/settings/discount', { discount_requires_approval: true }).ok();
    expect((await discount(bill, 10)).body).toEqual({
      error: 'Manager PIN required for discounts',
      requiresApproval: true,
    });
    expect((await discount(bill, 10, { override_pin: '0000' })).body).toEqual({ error: 'Invalid manager PIN' });
    // Same discount as before; only the PIN is new, and with it the bill settles.
    const { bill: settled } = await discount(bill, 10, { override_pin: APPROVAL_PINS.owner }).ok();
    expect(settled.payment_status).toBe('paid');
    // The lifted gate is logged ahead of the discount it made way for, and the discount's details
    // hold the approver's id.
    expect(rows('order_audit_log').slice(-2)).toMatchObject([
      { action: 'kitchen_delivery_override' },
      { action: 'order_discount_applied', details_json: expect.stringContaining(shop.owner.id) },
    ]);
  });
});

it('waives and adds charges on a bill without payments, and the choice outlasts a discount', async () => {
  const bill = await openBill('dine_in');
  const toggle = (charge_id: string, change: object) =>
    shop.owner.patch(`/api/bills/${bill.id}/charges`, { charge_id, ...change });
  // The id is accepted with stray spaces and capitals. Without service only 20.00 and 2.00 tax
  // remain.
  const waived = await toggle(' Service_Charge ', { waived: true }).ok();
  expect(waived.bill).toMatchObject({ service_charge: 0, tax_amount: 2, total: 22, balance: 22 });
  expect((await toggle('corkage', { applied: true }).ok()).bill.total).toBe(25);
  // 18.00 of food, 1.80 tax and the full 3.00 of corkage, which a discount does not lower.
  expect((await discount(bill, 10).ok()).bill.total).toBe(22.8);
  expect((await toggle('corkage', { applied: false }).ok()).bill.total).toBe(19.8);
  // Service returns at the discounted amount: 18.00 + 1.80, plus 1.98 tax, is 21.78.
  expect((await toggle('service_charge', { waived: false }).ok()).bill.total).toBe(21.78);

  for (const [id, change, status, error, code] of [
    ['tip', { waived: true }, 404, 'Charge not found', 'charge_unavailable'],
    ['corkage', { waived: 1 }, 400, 'waived must be a boolean', 'invalid_change_type'],
    ['corkage', { waived: true }, 400, 'This charge cannot be waived', 'charge_not_waivable'],
    ['service_charge', { applied: false }, 400, 'This charge is applied automatically', 'charge_always_applied'],
  ] as const) {
    await expectRefusal(() => toggle(id, change), status, error, code);
  }
  // A payment of 1.00 is enough to fix the charges, even though the bill is far from settled.
  await payBill(shop.owner, bill, [{ method: 'card', amount: 1 }]);
  await expectRefusal(
    () => toggle('corkage', { applied: true }),
    409,
    'Charges cannot be changed on a paid bill',
    'bill_paid',
  );
});
