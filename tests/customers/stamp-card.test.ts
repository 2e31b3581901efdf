import { describe, expect, it } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { insertRow, one, updateRow } from '../../src/db/sql.ts';
import { getStampBalance } from '../../src/shop/customers/stamps/balances.ts';
import { awardStampsForOrder } from '../../src/shop/customers/stamps/earning.ts';
import {
  assertGiftEligible,
  assertLapsedGiftsCovered,
  assertRestoredGiftAffordable,
  assertStampRewardRedeemable,
  getOrderStampRedemptionCustomer,
  moveStampRedemption,
  recordStampRedemption,
  removeStampRedemption,
} from '../../src/shop/customers/stamps/gifts.ts';
import { getStampPeriodSummary } from '../../src/shop/customers/stamps/summary.ts';
import { clock } from '../support/clock.ts';
import { enableStampCard, giveStamps } from '../support/customers.ts';
import { addCategory, addProduct } from '../support/menu.ts';
import { rowsOf } from '../support/rows.ts';
import { useShop } from '../support/shop.ts';
import { BISHKEK, storeBill, storeCustomer, storeOrder } from './fixtures.ts';

type Columns = Record<string, unknown>;

const AIDA = { id: 'aida' };
const PLAIN_LINE = {
  product_id: 'gone',
  unit_price: 4,
  price_overridden: 0,
  original_unit_price: null,
  discount_amount: 0,
};

const shop = useShop({
  setup: BISHKEK,
  async prepare({ owner }) {
    storeCustomer('aida', '+996700123456');
    await enableStampCard(owner);
  },
});

const balance = () => getStampBalance('aida').balance;
const card = (query = '') => shop.owner.get(`/api/customers/aida/stamps${query}`).ok();
const set = (table: string, id: number, columns: Columns) => updateRow<Columns>(table, id, columns);
const refusedWith = (code: string) => expect.objectContaining({ fields: { code } });

function paidSale(...lines: Columns[]) {
  const order = storeOrder({ customer_id: 'aida' }, ...lines);
  const billId = storeBill(order.id);
  return { ...order, billId, ...awardStampsForOrder(order.id) };
}

/** An open order whose one line is a gift. */
function giftOrder(line: Columns = {}) {
  const { id, lineIds } = storeOrder({ customer_id: 'aida', status: 'pending' }, line);
  const lineId = one(lineIds[0]);
  const { stampsPerReward } = assertStampRewardRedeemable(id, { ...PLAIN_LINE, id: lineId });
  recordStampRedemption({ customerId: 'aida', orderId: id, orderItemId: lineId, stamps: stampsPerReward });
  return { id, lineId };
}

describe('earning', () => {
  it('stamps each whole unit once, in the chosen categories and those below them', async () => {
    const drinks = await addCategory(shop.owner, { name: 'Drinks' });
    const hot = await addCategory(shop.owner, { name: 'Hot', parent_id: drinks.id });
    const tea = { product_id: (await addProduct(shop.owner, { category_id: hot.id })).id };
    await enableStampCard(shop.owner, { categoryIds: [drinks.id] });

    const sale = paidSale({ ...tea, quantity: 2.7 }, { ...tea, status: 'cancelled' }, { quantity: 4 }, tea);
    expect([sale.stampsAdded, awardStampsForOrder(sale.id).stampsAdded]).toEqual([3, 0]);
    expect(await card()).toMatchObject({ balance: 3, totalEarned: 3, qualifyingCategoryIds: [drinks.id, hot.id] });
    expect(() => assertGiftEligible('aida', 'gone')).toThrow(refusedWith('STAMPS_ITEM_NOT_ELIGIBLE'));
  });

  it("stamps the bill's customer before the order's, and nobody while the card is off", () => {
    const { id } = storeOrder({ customer_id: 'aida' }, {});
    storeBill(id, { customer_id: 'bek' });
    upsertSettings({ loyalty_stamps_enabled: false });
    expect(awardStampsForOrder(id)).toEqual({ customerId: null, stampsAdded: 0 });
    expect(() => assertGiftEligible(null, 'gone')).toThrow(refusedWith('STAMPS_DISABLED'));
    upsertSettings({ loyalty_stamps_enabled: true, loyalty_stamps_reward_every: '7 cups' });
    expect(awardStampsForOrder(id)).toEqual({ customerId: 'bek', stampsAdded: 1 });
    expect(getStampBalance('bek').stampsPerReward).toBe(6);
  });

  it.each([
    ['order_items', { status: 'refunded' }, 3],
    ['orders', { status: 'cancelled' }, 0],
    ['bills', { payment_status: 'refunded' }, 0],
    ['bills', { payment_status: 'partially_refunded' }, 5],
  ])('follows a change of %s to %j without rewriting an event', (table, change, left) => {
    paidSale({ quantity: 2 }, { quantity: 3 });
    const events = rowsOf('loyalty_stamp_events');
    set(table, 1, change);
    expect(balance()).toBe(left);
    expect(rowsOf('loyalty_stamp_events')).toEqual(events);
  });
});

describe('gifts', () => {
  it('spends stamps, earns none itself, and leaves a debt when the earning sale is refunded', async () => {
    expect(() => giftOrder()).toThrow(refusedWith('STAMPS_NOT_ENOUGH'));
    const sale = paidSale({ quantity: 6 });
    const gift = giftOrder({ quantity: 3 });
    expect(balance()).toBe(1);
    storeBill(gift.id);
    expect(awardStampsForOrder(gift.id, undefined, shop.owner.id).stampsAdded).toBe(2);
    expect(() => removeStampRedemption(gift.id, gift.lineId)).toThrow(refusedWith('STAMPS_GIFT_PAID'));

    set('bills', sale.billId, { payment_status: 'refunded' });
    const history = [{ active: 1 }, { kind: 'redeem', active: 1, product_name: 'Mocha' }, { quantity: 6, active: 0 }];
    expect(await card()).toMatchObject({ balance: 0, owed: 3, totalEarned: 2, totalRedeemed: 1, history });
    expect(() => assertRestoredGiftAffordable(gift.lineId)).toThrow(refusedWith('STAMPS_NOT_ENOUGH'));
    expect(getStampPeriodSummary('2026-03-10 00:00:00', '2026-03-11 00:00:00')).toMatchObject({
      stampsEarned: 2,
      customersEarned: 1,
      giftsGiven: 1,
      gifts: [{ customerId: 'aida', customerPhone: '*** 3456', productName: 'Mocha' }],
      byStaff: [
        { userId: null, giftsGiven: 1, stampsEarned: 0 },
        { name: 'Olive Owner', giftsGiven: 0, stampsEarned: 2 },
      ],
    });
  });

  it('lapses unpaid when the business day ends, unless the order was completed', async () => {
    upsertSettings({ business_day_start_time: '04:00' });
    await giveStamps(shop.owner, AIDA, 10);
    const unpaid = giftOrder();
    const handedOver = giftOrder();
    set('orders', handedOver.id, { status: 'completed' });

    clock.set('2026-03-11T03:59:59+06:00');
    expect(balance()).toBe(0);
    clock.set('2026-03-11T04:00:00+06:00');
    expect(balance()).toBe(5);
    assertLapsedGiftsCovered(unpaid.id);

    giftOrder();
    expect(() => assertLapsedGiftsCovered(unpaid.id)).toThrow(refusedWith('STAMPS_GIFT_NO_LONGER_COVERED'));
    assertLapsedGiftsCovered(handedOver.id);
    expect(getStampPeriodSummary('2026-03-10 00:00:00', '2026-03-12 00:00:00')).toMatchObject({
      giftsGiven: 1,
      gifts: [{ orderNumber: rowsOf('orders').find(({ id }) => id === handedOver.id)?.order_number }],
      byStaff: [{ giftsGiven: 1 }],
    });
  });

  it('offers the dearest line first at its menu price, follows a replaced line and can be taken back', async () => {
    await giveStamps(shop.owner, AIDA, 5);
    const gift = giftOrder();
    const addLine = (columns: Columns) =>
      insertRow<Columns>('order_items', { ...rowsOf('order_items')[0], id: undefined, ...columns });
    const raised = addLine({ unit_price: 9, price_overridden: 1, original_unit_price: 3 });
    const topped = addLine({});
    insertRow<Columns>('order_item_addons', {
      order_item_id: topped,
      addon_name: 'Shot',
      created_at: '2026-03-10 12:00:00',
      price: 1.5,
      quantity: 2,
    });
    const discounted = addLine({ discount_amount: 1 });
    expect(await card(`?order_id=${gift.id}`)).toMatchObject({
      orderCustomerId: 'aida',
      giftedItems: [{ id: gift.lineId }],
      giftableItems: [
        { id: topped, unitValue: 7 },
        { id: raised, unitValue: 3 },
      ],
    });
    const redeem = (id: number) => () =>
      assertStampRewardRedeemable(gift.id, { ...PLAIN_LINE, id, discount_amount: 1 });
    expect(redeem(gift.lineId)).toThrow(refusedWith('STAMPS_ALREADY_REWARDED'));
    expect(redeem(discounted)).toThrow(refusedWith('STAMPS_ITEM_DISCOUNTED'));

    moveStampRedemption(gift.lineId, topped);
    expect(getOrderStampRedemptionCustomer(gift.id)).toBe('aida');
    expect(() => removeStampRedemption(gift.id, gift.lineId)).toThrow(refusedWith('STAMPS_NO_GIFT'));
    removeStampRedemption(gift.id, topped);
    expect([balance(), getOrderStampRedemptionCustomer(gift.id)]).toEqual([5, null]);
  });
});

it('is corrected by hand within what the customer has', async () => {
  const adjust = (body: object) => shop.owner.post('/api/customers/aida/stamps/adjust', body);
  for (const quantity of [0, 1001, 2.5, '3']) {
    expect((await adjust({ quantity })).body).toEqual({ error: 'quantity must be a non-zero whole number' });
  }
  expect(await adjust({ quantity: 9, note: ' Paper card ' }).ok()).toMatchObject({ rewardsAvailable: 1, progress: 4 });
  expect((await adjust({ quantity: -10 })).body).toEqual({ error: 'Customer does not have that many stamps' });
  expect((await adjust({ quantity: -9 }).ok()).balance).toBe(0);
  expect((await card()).history).toMatchObject([{ note: null }, { note: 'Paper card' }]);
});
