/*
 * Follows one guest's stamps and cashback through sales, refunds, split checks and gifts paid for
 * with stamps. Each test moves orders and bills through the API and then reads stamps, owed stamps
 * and wallet points together as one account. Several tests advance the clock past midnight, so
 * that a gift's claim on its stamps lapses and another order can spend them.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addCustomer, enableStampCard, giveStamps } from '../support/customers.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';
import { expectRefusal, rows } from './books.ts';

let menu: Menu;
let guest: { customer_id: string };

/** Drinks earn stamps, five of which buy a gift; everything earns 5 % of cashback. */
const shop = useShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
    guest = { customer_id: (await addCustomer(owner)).id };
    await enableStampCard(owner, { categoryIds: [menu.drinks.id] });
    await owner.put('/api/settings/loyalty', { loyalty_enabled: true, global_cashback_percent: 5 }).ok();
  },
});

async function account() {
  const path = `/api/customers/${guest.customer_id}`;
  const { balance: stamps, owed } = await shop.owner.get(`${path}/stamps`).ok();
  return { stamps, owed, points: (await shop.owner.get(`${path}/wallet`).ok()).balance };
}

/**
 * `what` is spread last, so a case can replace the cash method. The approver and PIN are always
 * sent along.
 */
function refund(bill: Json, what: object) {
  const approval = { approver_id: shop.owner.id, override_pin: APPROVAL_PINS.owner };
  return shop.owner.post('/api/refunds', { bill_id: bill.id, method: 'cash', ...approval, ...what }).ok();
}

it('earns with the last tender, and loses the stamps but not the cashback with refunds', async () => {
  // Six drinks are worth six stamps, and the sandwich none. The bill comes to 32.00, so 30.00 is
  // not yet enough to earn anything.
  const order = await placeOrder(shop.owner, [line(menu.coffee, 4), line(menu.tea, 2), line(menu.sandwich)], guest);
  const bill = await billOrder(shop.owner, order);
  await payBill(shop.owner, bill, [{ method: 'card', amount: 30 }]);
  expect(await account()).toEqual({ stamps: 0, owed: 0, points: 0 });
  await payBill(shop.owner, bill);
  // Paying the settled bill again must not earn a second time.
  await payBill(shop.owner, bill);
  expect(await account()).toEqual({ stamps: 6, owed: 0, points: 1.6 });

  // Of two teas one is the gift. The other earns a stamp, and 5 % of the half that is paid in money.
  const halves = [1.5, 1.5].map((amount, index) => ({ method: index ? 'cash' : 'wallet', amount }));
  await sell(shop.owner, [line(menu.tea, 2, { stamp_reward: true })], { ...guest, payments: halves });
  // Stamps: 6 - 5 + 1 = 2. Points: 1.60 - 1.50 leaves 0.10, and 5 % of 1.50 adds 0.07, the half
  // cent being dropped.
  expect(await account()).toEqual({ stamps: 2, owed: 0, points: 0.17 });

  // The two teas take back their two stamps, and their 6.00 goes to the wallet: 0.17 + 6.00 =
  // 6.17.
  await refund(bill, { order_item_id: order.items[1].id, method: 'wallet' });
  expect(await account()).toEqual({ stamps: 0, owed: 0, points: 6.17 });
  // The remaining 26.00 include the four coffees. No stamps are left to take back, so the four
  // become a debt, and the points stay as they are.
  await refund(bill, { amount: 26 });
  expect(await account()).toEqual({ stamps: 0, owed: 4, points: 6.17 });
});

it('shares the cashback between guest checks, and stamps once when the last is paid', async () => {
  await shop.set({ split_checks_enabled: 'true' });
  const order = await placeOrder(shop.owner, [line(menu.coffee, 4)], { type: 'dine_in', ...guest });
  const { id } = await billOrder(shop.owner, order);
  // Splits one order line by quantity: one coffee on the first check, three on the second.
  const checks = [1, 3].map((quantity) => ({ items: [{ order_item_id: order.items[0].id, quantity }] }));
  const { bills } = await shop.owner.post(`/api/bills/${id}/split-check`, { checks }).ok();
  await payBill(shop.owner, bills[0]);
  // 5 % of the first coffee's 4.00 is credited at once, while the stamps wait for the whole order.
  expect(await account()).toEqual({ stamps: 0, owed: 0, points: 0.2 });
  await payBill(shop.owner, bills[1]);
  // The second check adds 5 % of 12.00, or 0.60, and now all four coffees are stamped together.
  expect(await account()).toEqual({ stamps: 4, owed: 0, points: 0.8 });
});

it('takes no payment for a gift that lapsed overnight and whose stamps were spent again', async () => {
  await giveStamps(shop.owner, { id: guest.customer_id }, 5);
  // Only one of the two teas is free, so the bill still has an amount to pay.
  const gift = [line(menu.tea, 2, { stamp_reward: true })];
  const bill = await billOrder(shop.owner, await placeOrder(shop.owner, gift, guest));
  // From noon this reaches the next morning, which ends the first order's hold on the five stamps;
  // the sale below then spends them.
  clock.advance({ hours: 20 });
  await sell(shop.owner, gift, guest);

  const pay = () => shop.owner.post(`/api/bills/${bill.id}/payment`, { method: 'cash' });
  expect((await expectRefusal(pay, 409, expect.any(String))).code).toBe('STAMPS_GIFT_NO_LONGER_COVERED');
  // The single row comes from the completed sale; the refused payment earned nothing.
  expect(rows('loyalty_ledger')).toHaveLength(1);
});

describe('a gift stays with the guest whose stamps bought it', () => {
  const gift = () => line(menu.coffee, 1, { stamp_reward: true });
  const patch = (order: Json, path: string, body = {}) => shop.owner.patch(`/api/orders/${order.id}/${path}`, body);
  // Vitest treats a function returned by this hook as cleanup, so `void` keeps the helper's result
  // from being returned.
  beforeEach(async () => void (await giveStamps(shop.owner, { id: guest.customer_id }, 5)));

  it('when its line is restored', async () => {
    const order = await placeOrder(shop.owner, [gift(), line(menu.sandwich)], guest);
    const giftLine = `items/${order.items[0].id}`;
    await patch(order, `${giftLine}/cancel`).ok();
    // Cancelling gave the five stamps back. Neither another customer nor an order without one may
    // restore the gift, and the guest's stamps stay untouched by the attempts.
    for (const customer_id of [(await addCustomer(shop.owner, { name: 'Bek' })).id, null]) {
      await patch(order, 'customer', { customer_id }).ok();
      const error = 'This line was a stamp-card gift for another customer';
      const { code } = await expectRefusal(() => patch(order, `${giftLine}/restore`), 409, error);
      expect([code, (await account()).stamps]).toEqual(['STAMPS_GIFT_ON_ORDER', 5]);
    }
    // With the guest back on the order the restore succeeds and spends the five stamps again.
    await patch(order, 'customer', guest).ok();
    await patch(order, `${giftLine}/restore`).ok();
    expect((await account()).stamps).toBe(0);
  });

  it('when the personal discount that named the guest is taken off', async () => {
    await shop.owner.put(`/api/customers/${guest.customer_id}`, { personal_discount_percent: 10 }).ok();
    const order = await placeOrder(shop.owner, [line(menu.coffee), line(menu.sandwich)]);
    // The order starts without a customer; the discount is what puts the guest on it, and the
    // stamps are redeemed only afterwards.
    await patch(order, 'discount', { discount_type: 'percentage', discount_value: 10, ...guest }).ok();
    await shop.owner.post(`/api/orders/${order.id}/items/${order.items[0].id}/stamp-reward`).ok();
    // Asks to remove the guest along with the discount. The discount goes, but the guest stays
    // because the gift is tied to them.
    const released = await patch(order, 'discount', { discount_value: 0, release_customer_id: guest.customer_id }).ok();
    expect(released.order).toMatchObject({ ...guest, discount_amount: 0 });
  });

  it('and is not handed over by completing its order once it has lapsed and the stamps are spent', async () => {
    const lapsed = await placeOrder(shop.owner, [gift()], guest);
    clock.advance({ hours: 20 });
    // The second gift takes the stamps that the lapsed one no longer holds, so completing the
    // first would give away a coffee for nothing.
    await placeOrder(shop.owner, [gift()], guest);
    expect(await patch(lapsed, 'status', { status: 'completed' })).toMatchObject({
      status: 409,
      body: { code: 'STAMPS_GIFT_NO_LONGER_COVERED' },
    });
    // Five new stamps cover the lapsed gift, and completing the order spends them, leaving neither
    // stamps nor debt.
    await giveStamps(shop.owner, { id: guest.customer_id }, 5);
    await patch(lapsed, 'status', { status: 'completed' }).ok();
    expect(await account()).toMatchObject({ stamps: 0, owed: 0 });
  });
});
