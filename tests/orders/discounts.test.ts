/*
 * Tests discounts on whole orders, discounts on single lines, and lines given free for stamps.
 * Small helpers send the requests, and the tests read the answer, the stored order and bill, and
 * the audit trail. Figures build up in a fixed order: line discounts change the subtotal, the
 * order discount is taken from that, and tax is taken on what remains. Store rules, approvals,
 * payments, splits and stamp balances decide when a change is refused.
 */
import { describe, expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { getStampBalance } from '../../src/shop/customers/stamps/balances.ts';
import type { Json } from '../support/client.ts';
import { addCustomer, enableStampCard, giveStamps } from '../support/customers.ts';
import { addProduct, createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';
import { enableTax } from '../support/tax.ts';
import {
  edit,
  expectRefusal,
  flat,
  LATER_TODAY,
  linePath,
  orderPath,
  percent,
  storedBill,
  storedOrder,
} from './change-steps.ts';
import { auditOf } from './stored.ts';

let menu: Menu;
const shop = useShop({ prepare: async ({ owner }) => (menu = await createMenu(owner)) });

const PIN = { override_pin: APPROVAL_PINS.owner };
const rules = (settings: object) => shop.owner.put('/api/settings/discount', settings).ok();
const discount = (order: Json, body: object) => shop.owner.patch(orderPath(order, 'discount'), body);
const discountLine = (item: Json, body: object) => shop.owner.post(linePath(item, 'discount'), body);
const sandwiches = (quantity: number, changes = {}) => placeOrder(shop.owner, [line(menu.sandwich, quantity)], changes);
const payPart = async (order: Json, amount: number) =>
  payBill(shop.owner, await billOrder(shop.owner, order), [{ method: 'card', amount }]);

describe('an order discount', () => {
  it('reaches the taxes and the bill, and is removed with a value of 0', async () => {
    await enableTax(shop.owner);
    const order = await sandwiches(2);
    await billOrder(shop.owner, order);
    const terms = percent(25, { discount_reason: 'Regular' });
    // 25% of 20 is 5, tax at 10% on the remaining 15 is 1.5, and 15 + 1.5 = 16.5.
    const figures = { ...terms, discount_amount: 5, tax_amount: 1.5, total: 16.5 };
    expect((await discount(order, terms).ok()).order).toMatchObject({ ...figures, tax_breakdown: [{ amount: 1.5 }] });
    expect(storedBill(order)).toMatchObject({ ...figures, balance: 16.5 });

    await discount(order, { discount_value: 0 }).ok();
    const removed = { discount_type: null, discount_value: null, discount_reason: null, discount_amount: 0, total: 22 };
    expect([storedOrder(order), storedBill(order)]).toMatchObject([removed, removed]);
    // The reason is not part of the audit details, and the removal is recorded as a change of its
    // own.
    expect(auditOf(order).map(([, details]) => details)).toEqual([percent(25), { discount_value: 0 }]);
  });

  // The exact amounts are 3.333, 0.025 and 0.015. The last two both look like halves, but the
  // nearest double to 0.025 lies just above it and the one to 0.015 just below, so they round up
  // and down respectively.
  it.each([
    [33.33, 10, 3.33],
    [0.5, 5, 0.03],
    [0.3, 5, 0.01],
  ])('rounds %d at %d percent to %d', async (price, value, amount) => {
    const order = await placeOrder(shop.owner, [line(await addProduct(shop.owner, { price }))]);
    expect((await discount(order, percent(value)).ok()).order.discount_amount).toBe(amount);
  });

  // Each row gives the settings to save, the body to send, and the error and display code to
  // expect. Rows with empty settings show the defaults: percentages up to 25 and no flat amounts.
  it.each([
    [{}, { discount_value: 5 }, 'discount_type must be "percentage" or "amount"', 'invalid_type'],
    [{}, percent(-1), 'discount_value must be a non-negative number', 'invalid_value'],
    [{}, percent(30), 'discount_value exceeds maximum percentage of 25', 'limit_exceeded'],
    [{}, flat(1), 'Flat amount discounts are disabled', 'type_disabled'],
    [{}, percent(5, { discount_reason: 7 }), 'discount_reason must be a string', undefined],
    [{ discount_mode: 'flat' }, percent(5), 'Percentage discounts are disabled', 'type_disabled'],
    [{ discount_mode: 'none' }, percent(5), 'Discounts are disabled', 'disabled'],
    [
      { discount_mode: 'both', discount_max_amount: 2.5 },
      flat(3),
      'discount_value exceeds maximum amount of 2.5',
      'limit_exceeded',
    ],
  ])('under %j refuses %j', async (settings, body, error, displayCode) => {
    await rules(settings);
    const order = await sandwiches(1);
    const refusal = await expectRefusal(() => discount(order, body), 400, error);
    expect([refusal.reason_code, refusal.display_code]).toEqual(['discount.rejected', displayCode]);
  });

  it('is refused once a scheduled order has taken money, after a split and after a refund', async () => {
    // A part payment locks the discount only because the order is scheduled; an ordinary order
    // with a part payment still takes one, as a later test shows.
    const scheduled = await sandwiches(1, LATER_TODAY);
    await payPart(scheduled, 1);
    expect((await discount(scheduled, percent(5))).body).toMatchObject({
      code: 'SCHEDULED_ORDER_PAID',
      display_code: 'paid',
    });

    const order = await sandwiches(1);
    await billOrder(shop.owner, order);
    for (const [columns, error] of [
      ["payment_status = 'refunded'", 'Cannot apply discount to a refunded bill'],
      ["split_group_id = 'g'", 'Discounts cannot be changed after a check has been split'],
    ] as const) {
      // Sets the state directly on every bill. The refunded status stays in place in the second
      // round, so that round also shows that a split is reported ahead of a refund.
      sql(`UPDATE bills SET ${columns}`).run();
      await expectRefusal(() => discount(order, percent(5)), 409, error);
      expect(await expectRefusal(() => discountLine(order.items[0], percent(5)), 409, error)).toEqual({ error });
    }
  });

  it('needs an approval where the store asks for one, and answers its refusals plainly', async () => {
    await rules({ discount_requires_approval: true });
    const manager = await shop.as('manager');
    const order = await sandwiches(1);
    const bodyFor = async (rest: object) => (await discount(order, percent(10, { ...rest }))).body;
    expect(await bodyFor({})).toEqual({ error: 'Manager PIN required for discounts', requiresApproval: true });
    expect(await bodyFor({ ...PIN, manager_id: manager.id })).toEqual({ error: 'Invalid manager PIN' });
    expect(await bodyFor({ ...PIN, approver_id: '7', user_id: '8' })).toEqual({
      error: 'Conflicting approver identifiers',
    });
    // Both ids name the manager once the spaces around the second are ignored, so they do not
    // conflict.
    await bodyFor({ override_pin: APPROVAL_PINS.manager, approver_id: manager.id, manager_id: ` ${manager.id} ` });
    // A single entry means that the three refused attempts left no trace in the audit.
    expect(auditOf(order)).toEqual([['order_discount_applied', percent(10, { approved_by: manager.id })]]);
    // Taking a discount off needs no PIN, even with the approval rule on.
    await discount(order, { discount_value: 0 }).ok();
  });

  it('settles a bill that it brings down to what was paid, and never goes below that', async () => {
    const order = await sandwiches(1);
    await payPart(order, 8.9);
    // 12% off 10 leaves 8.80, less than the 8.90 paid; 11% leaves exactly 8.90, which is allowed
    // and closes the order.
    await expectRefusal(
      () => discount(order, percent(12)),
      409,
      'Discount cannot reduce bill total below collected payments',
    );
    expect((await discount(order, percent(11)).ok()).order.status).toBe('completed');
    expect(storedBill(order)).toMatchObject({ payment_status: 'paid', total: 8.9, balance: 0 });
  });

  it('leaves that settlement to a PIN while the kitchen still owes lines', async () => {
    const order = await sandwiches(1);
    const [item] = order.items;
    await payPart(order, 9);
    await shop.set({ require_kitchen_delivered_before_settlement: 'true' });
    // 10% off brings the total to the 9 already paid. The balance drops to 0, yet the bill stays
    // partial because the sandwich has not been delivered.
    await discountLine(item, percent(10)).ok();
    expect(storedBill(order)).toMatchObject({ payment_status: 'partial', balance: 0 });
    await expectRefusal(() => discountLine(item, percent(10, { override_pin: '0000' })), 403, 'Invalid manager PIN');

    // The same discount sent again with a valid PIN leaves the figures alone and settles the bill.
    await discountLine(item, percent(10, PIN)).ok();
    expect(storedBill(order).payment_status).toBe('paid');
    expect(auditOf(order).at(-2)).toEqual([
      'kitchen_delivery_override',
      { manager_user_id: shop.owner.id, undelivered_count: 1 },
    ]);
  });

  it('that is personal skips the rules, and binds its guest until it is taken off', async () => {
    await rules({ discount_mode: 'none', discount_requires_approval: true });
    const { id } = await addCustomer(shop.owner, { personal_discount_percent: 40 });
    const order = await sandwiches(1);
    // 40.01 is over the guest's 40, so the usual approval is asked for again. The 40.004 below
    // passes, so the limit is not compared to the last decimal.
    await expectRefusal(
      () => discount(order, percent(40.01, { customer_id: id })),
      403,
      'Manager PIN required for discounts',
    );
    // The order was placed without a customer, so it is the discount that attaches this one.
    expect((await discount(order, percent(40.004, { customer_id: id })).ok()).order).toMatchObject({
      customer_id: id,
      total: 6,
    });
    expect(auditOf(order)[0]?.[1]).toMatchObject({
      personal_discount: true,
      personal_customer_id: id,
      attached_customer_id: id,
    });

    const release = { discount_value: 0, release_customer_id: id };
    expect((await discount(order, release).ok()).order.customer_id).toBeNull();
    // This order had its customer before the discount, so releasing the same id takes off the
    // discount but keeps the customer.
    const named = await sandwiches(1, { customer_id: id });
    await discount(named, percent(40)).ok();
    expect((await discount(named, release).ok()).order.customer_id).toBe(id);
  });
});

it('replaces a line discount, taxes the line at the rate it was sold with, and re-derives the order discount', async () => {
  await rules({ discount_mode: 'both' });
  await enableTax(shop.owner);
  const order = await placeOrder(shop.owner, [
    line(menu.coffee, 2, { addons: [{ id: menu.shot.id }] }),
    line(menu.sandwich),
  ]);
  // The new rate must not reach the order above, whose lines keep the 10% in force when they were
  // placed.
  await enableTax(shop.owner, { rate: 20 });
  await discount(order, percent(10)).ok();
  const [coffee] = order.items;
  // The coffee line is worth 10, so a flat 50 is capped there and the subtotal stops at 0.
  expect((await discountLine(coffee, flat(50)).ok()).item).toMatchObject({ discount_amount: 10, subtotal: 0 });
  const { item } = await discountLine(coffee, percent(20)).ok();
  // 20% is taken from the full 10, not from the 0 left by the discount before it. The version is 3
  // because the order discount wrote the first audit entry and the two line discounts the next
  // two.
  expect(item).toMatchObject({ discount_amount: 2, subtotal: 8, tax_amount: 0.8, total: 8.8, edit_version: 3 });
  // 8 + 10 = 18; 10% off is 1.8; tax at 10% on 16.2 is 1.62; 16.2 + 1.62 = 17.82.
  expect(storedOrder(order)).toMatchObject({ subtotal: 18, discount_amount: 1.8, tax_amount: 1.62, total: 17.82 });
  // A line discount of 0 is refused, whereas an order discount of 0 means removal.
  await expectRefusal(() => discountLine(coffee, percent(0)), 400, 'discount_value must be a positive number');
});

describe('a stamp gift', () => {
  const give = (item: Json) => shop.owner.post(linePath(item, 'stamp-reward'));
  const takeBack = (item: Json) => shop.owner.delete(linePath(item, 'stamp-reward'));
  const codeOf = async (call: ReturnType<typeof give>) => (await call).body.code;

  async function giftedOrder() {
    await enableStampCard(shop.owner);
    const customer = await addCustomer(shop.owner);
    await giveStamps(shop.owner, customer, 5);
    const items = [line(menu.coffee, 3, { addons: [{ id: menu.oatMilk.id }] }), line(menu.tea)];
    const order = await placeOrder(shop.owner, items, { customer_id: customer.id });
    const { item } = await give(order.items[0]).ok();
    return { order, gift: item, tea: order.items[1], stamps: () => getStampBalance(customer.id).balance };
  }

  it('is one unit with its add-ons, and can be taken back while nothing is paid', async () => {
    const { order, gift, tea, stamps } = await giftedOrder();
    // One of three coffees at 4.5 with oat milk is free: 13.5 - 4.5 = 9, and the tea at 3 makes
    // 12. The gift uses up all five stamps.
    expect([gift.discount_amount, gift.subtotal, storedOrder(order).total, stamps()]).toEqual([4.5, 9, 12, 0]);
    expect(await codeOf(give(tea))).toBe('STAMPS_NOT_ENOUGH');
    expect(await codeOf(discountLine(gift, percent(5)))).toBe('STAMPS_ALREADY_REWARDED');
    expect(await codeOf(takeBack(tea))).toBe('STAMPS_NO_GIFT');
    // Even a body that names no customer is refused while the order holds a gift.
    expect(await codeOf(shop.owner.patch(orderPath(order, 'customer'), {}))).toBe('STAMPS_GIFT_ON_ORDER');

    expect((await takeBack(gift).ok()).item.subtotal).toBe(13.5);
    expect(stamps()).toBe(5);
    await give(gift).ok();
    await payPart(order, 1);
    expect(await codeOf(takeBack(gift))).toBe('STAMPS_GIFT_PAID');
  });

  it('follows a change of quantity as one free unit, and returns with a swap', async () => {
    const { gift, stamps } = await giftedOrder();
    // The edited line comes back as the last item of the order. Four coffees cost 18, one stays
    // free, and 13.5 is due with no further stamps taken.
    const more = (await edit(shop.owner, gift, { quantity: 4 }).ok()).order.items.at(-1);
    expect([more.discount_amount, more.subtotal, stamps()]).toEqual([4.5, 13.5, 0]);
    // The cake does not inherit the gift: its discount is 0 and the five stamps return.
    const swapped = (await edit(shop.owner, more, { replacement: line(menu.cake) }).ok()).order.items.at(-1);
    expect([swapped.discount_amount, stamps()]).toEqual([0, 5]);
  });

  it('cannot be restored once its stamps have been spent again', async () => {
    const { gift, tea } = await giftedOrder();
    // Cancelling returns the stamps, which is why there is no gift left to take back and why the
    // tea can now be given. Restoring the coffee would need the same stamps a second time.
    await shop.owner.patch(linePath(gift, 'cancel')).ok();
    expect(await codeOf(takeBack(gift))).toBe('STAMPS_GIFT_RETURNED');
    await give(tea).ok();
    const error = 'This line was a gift and the customer no longer has the stamps for it';
    await expectRefusal(() => shop.owner.patch(linePath(gift, 'restore')), 409, error);
  });
});
