/*
 * Pays bills in full, then refunds them by amount or by item and checks the money, stock, approval
 * and time limits. The refund helper sends a cash refund approved with the manager's PIN, and a
 * test overrides whatever it needs to vary. Earlier refunds lower what is left and change which
 * later ones are allowed, so the order of calls within a test is part of what it checks. The
 * clock, shift and day are moved between calls to reach the limits.
 */
import { expect, it } from 'vitest';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addCustomer } from '../support/customers.ts';
import { addProduct, createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { APPROVAL_PINS, type Staff, useShop } from '../support/shop.ts';
import { expectRefusal, heard, rows, stored } from './books.ts';

let menu: Menu;
let manager: Staff;
const shop = useShop({
  async prepare(prepared) {
    menu = await createMenu(prepared.owner);
    manager = await prepared.as('manager');
  },
});

/**
 * The spread of changes comes last, so even a field set to undefined replaces its default. A test
 * can drop the PIN or the approver this way.
 */
const refund = (bill: Json, changes: object, key?: string) =>
  shop.owner.post(
    '/api/refunds',
    { bill_id: bill.id, method: 'cash', approver_id: manager.id, override_pin: APPROVAL_PINS.manager, ...changes },
    key ? { 'Idempotency-Key': key } : {},
  );
const soldForTen = async (changes = {}) => (await sell(shop.owner, [line(menu.sandwich)], changes)).bill;

it('refunds the three lines of a discounted 2.99 bill as 100, 100 and 99', async () => {
  await shop.owner.put('/api/settings/discount', { discount_mode: 'both' }).ok();
  const products = [];
  for (const name of ['Bun', 'Roll', 'Tart']) products.push(await addProduct(shop.owner, { name, price: 1 }));
  const order = await placeOrder(
    shop.owner,
    products.map((product) => line(product)),
  );
  const bill = await billOrder(shop.owner, order);
  // Three items at 1.00 less 0.01 make 299 cents, which cannot be split evenly. The refunds have
  // to add up to exactly that sum.
  await shop.owner.post(`/api/bills/${bill.id}/applyDiscount`, { type: 'amount', value: 0.01 }).ok();
  await payBill(shop.owner, bill);

  // Listening starts after the sale, so just the refunds are heard. The refused one below must not
  // add a change, which leaves three.
  const changes = heard('orderChanged');
  const first = { order_item_id: order.items[0].id };
  const mismatch = "Refund amount does not match the item's refundable total";
  // An item refund may state an amount only if it equals the item's own share, which is 1.00 for
  // the first line.
  await expectRefusal(() => refund(bill, { ...first, amount: 0.99 }), 400, mismatch, 'item_amount_mismatch');
  // The refunds run one after another, so the missing cent falls on the last line.
  for (const { id } of order.items) await refund(bill, { order_item_id: id }).ok();
  expect(rows('refunds').map(({ amount_cents }) => amount_cents)).toEqual([100, 100, 99]);
  // A refund leaves total and paid_amount as they were. It shows in the status and in an extra
  // order line with a negative total.
  expect(stored('bills', bill)).toMatchObject({ payment_status: 'refunded', total: 2.99, paid_amount: 2.99 });
  expect(rows('order_items', "status = 'void_adjustment'")[0]).toMatchObject({
    product_name: 'Refund: Bun',
    total: -1,
  });
  expect(changes.map(({ change }) => change)).toEqual(Array(3).fill('order.item_refunded'));
  await expectRefusal(() => refund(bill, first), 409, 'Item is not eligible for refund', 'item_status_ineligible');

  // The newest refund comes first, so the 99 leads a page of two out of three.
  const page = await shop.owner.get(`/api/refunds?bill_id=${bill.id}&limit=2`).ok();
  expect(page).toMatchObject({ refunds: [{ amount_cents: 99 }, {}], pagination: { total: 3, next_offset: 2 } });
});

it('returns add-ons with every refunded line, and other goods only when asked', async () => {
  const items = [line(menu.coffee, 2, { addons: [{ id: menu.oatMilk.id }] }), line(menu.cake, 2)];
  const stock = () => [stored('addons', menu.oatMilk).stock_quantity, stored('products', menu.cake).stock_quantity];
  const { order, bill } = await sell(shop.owner, items);
  await refund(bill, { order_item_id: order.items[0].id }).ok();
  // The oat milk is back at 50 without being asked for, while the two cakes stay out of stock at
  // 18.
  expect(stock()).toEqual([50, 18]);
  // The coffees cost 9 of the 19, so 10 is all that remains. It is still refused with restock,
  // because an earlier refund leaves open which goods the amount stands for.
  const notWhole = await refund(bill, { amount: 10, restock: true });
  expect(notWhole.body).toEqual({ error: expect.stringContaining('only on a fully paid bill with no earlier refund') });
  await refund(bill, { order_item_id: order.items[1].id, restock: true }).ok();
  expect(stock()).toEqual([50, 20]);

  const again = await sell(shop.owner, items);
  // Refunding the full 19 at once returns the stock of both lines, but unlike an item refund it
  // leaves the items marked as served.
  await refund(again.bill, { amount: 19, restock: true }).ok();
  expect(stock()).toEqual([50, 20]);
  expect(stored('order_items', again.order.items[1]).status).toBe('served');
});

it('needs a manager for an hour, then the owner, and is over with the business day', async () => {
  const bill = await soldForTen();
  const byOwner = { amount: 1, approver_id: shop.owner.id, override_pin: APPROVAL_PINS.owner };
  // Exactly sixty minutes still counts as within the hour. One second later the same manager PIN
  // is judged as an owner's PIN and fails.
  clock.advance({ minutes: 60 });
  await refund(bill, { amount: 1 }).ok();
  clock.advance({ seconds: 1 });
  await expectRefusal(() => refund(bill, { amount: 1 }), 403, 'Invalid owner PIN', 'approver_pin_invalid');
  // This is the last second of the business day, which ends at 04:00:00 UTC. At that moment even
  // the owner is refused.
  clock.set('2026-03-11T03:59:59Z');
  await refund(bill, byOwner).ok();
  clock.advance({ seconds: 1 });
  expect((await refund(bill, byOwner)).body.display_code).toBe('refund_window_expired');
});

it('is written once for its key, and parallel refunds never exceed what was paid', async () => {
  await openShift(shop.owner);
  await shop.set({ require_open_shift: 'true' });
  const bill = await soldForTen();
  const [first, twin] = await Promise.all([1, 2].map(() => refund(bill, { amount: 2 }, 'key').ok()));
  await closeShift(shop.owner);
  // The repeat has no PIN and no open shift, yet it gets the first answer. The key is therefore
  // looked up before both checks, and the PIN is not part of what is compared.
  expect([twin, await refund(bill, { amount: 2, override_pin: null }, 'key').ok()]).toEqual([first, first]);
  const conflict = 'Idempotency-Key was already used for a different refund request';
  await expectRefusal(() => refund(bill, { amount: 3 }, 'key'), 409, conflict, 'idempotency_conflict');

  // After the first 2, there is 8 left to refund. Each 5 fits alone but both together do not, so
  // exactly one may be written.
  const rivals = await Promise.all([1, 2].map(() => refund(bill, { amount: 5, method: 'card' })));
  expect(rivals.map(({ status }) => status).sort()).toEqual([201, 400]);
  expect(rows('refunds')).toMatchObject([{ amount_cents: 200 }, { amount_cents: 500 }]);
  const pay = () => shop.owner.post(`/api/bills/${bill.id}/payment`, { method: 'cash' });
  // Although 3 of the 10 was never returned, a partly refunded bill takes no further payment.
  await expectRefusal(pay, 409, 'Cannot accept payment on a refunded bill', 'bill_refunded');
});

it('gives store credit to the customer of the bill', async () => {
  // Cashback is set to 0 so that the refund is the only entry in the ledger.
  await shop.owner.put('/api/settings/loyalty', { loyalty_enabled: true, global_cashback_percent: 0 }).ok();
  const credit = { method: 'wallet', amount: '2.5', reason: 7 };
  expect((await refund(await soldForTen(), credit)).body.display_code).toBe('wallet_customer_required');
  const { id: customer_id } = await addCustomer(shop.owner);
  const bill = await soldForTen({ customer_id });
  expect((await refund(bill, credit).ok()).refund).toMatchObject({ reason: '7', approved_by: manager.id });
  expect(rows('loyalty_ledger')).toMatchObject([
    { customer_id, type: 'credit', amount: 2.5, description: `Refund credit for bill ${bill.bill_number}` },
  ]);
});

it('refuses what is malformed or too much, and cash in any spelling on a closed day', async () => {
  const bill = await soldForTen();
  await closeDay(shop.owner, 1000);
  // The day is closed, but the default method here is card, so the other cases reach the check
  // they are meant for. 'CASH' in capitals must still count as cash. The bill_id in an array must
  // not be turned into its text, which would find the bill.
  for (const [changes, status, error, code] of [
    [{ bill_id: '' }, 400, 'bill_id is required', 'bill_id_required'],
    [{ bill_id: [bill.id] }, 404, 'Bill not found', 'bill_unavailable'],
    [{ amount: undefined }, 400, 'amount is required unless order_item_id is given', 'amount_required'],
    [{ amount: '0.00' }, 400, 'Refund amount must be a finite number greater than zero', 'amount_invalid'],
    [{ amount: 10.01 }, 400, 'Refund amount exceeds the refundable balance', 'amount_exceeds_refundable'],
    [{ restock: 'true' }, 400, 'restock must be true or false', undefined],
    [{ restock: true }, 400, 'Stock can be returned only for a single item or the full remaining bill', undefined],
    [{ shift_id: {} }, 400, 'shift_id must be a string', undefined],
    [{ manager_id: 'other' }, 400, 'approver_id and manager_id must identify the same approver', 'approver_conflict'],
    [{ method: 7 }, 400, 'Refund method is required', 'method_required'],
    [{ override_pin: '' }, 400, 'Manager PIN required to process a refund', 'approver_pin_required'],
    [{ method: 'CASH' }, 409, 'This day is already closed', 'day_already_closed'],
  ] as const) {
    await expectRefusal(() => refund(bill, { amount: 1, method: 'card', ...changes }), status, error, code);
  }
});

it('locks after five wrong PINs, and forgets earlier ones only when a refund is written', async () => {
  const bill = await soldForTen();
  const guess = async (times: number) => {
    const replies = await Promise.all(
      Array.from({ length: times }, () => refund(bill, { amount: 1, override_pin: 1 })),
    );
    return replies.map(({ status }) => status).sort();
  };
  // Four wrong PINs stay one short of the lock, and the refund that follows clears them. Without
  // that, the next six guesses would give one 403 and five 429 instead of five and one.
  await guess(4);
  await refund(bill, { amount: 1 }).ok();
  expect(await guess(6)).toEqual([403, 403, 403, 403, 403, 429]);
  // The PIN is correct here, but the lock applies before it is looked at.
  expect((await refund(bill, { amount: 1 })).body.display_code).toBe('pin_rate_limited');
});
