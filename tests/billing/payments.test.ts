/*
 * Takes payments on bills through the single and the split endpoint and checks what is applied,
 * stored, announced and refused. Most tests start from a sandwich bill of 10.00, send payment
 * lines made by the cash and card helpers, and compare the reply with the stored rows. Shop
 * settings switch on rules for shifts, card references and kitchen delivery, so they are set
 * before the payment they should affect. Repeats and parallel requests are sent on purpose, to see
 * that money, events and audit entries are written once.
 */
import { createHash } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import { insertRow } from '../../src/db/sql.ts';
import type { Json } from '../support/client.ts';
import { addCustomer } from '../support/customers.ts';
import { addProduct, createMenu, type Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';
import { expectRefusal, heard, rows, stored } from './books.ts';

let menu: Menu;
const shop = useShop({
  async prepare({ owner }) {
    menu = await createMenu(owner);
  },
});

/**
 * Leaving out the amount asks for whatever is still due, which works for a single payment but not
 * in a split. Fields in more are added last and can carry references, PINs or unknown keys.
 */
const cash = (amount?: unknown, more = {}) => ({ method: 'cash', amount, ...more });
const card = (amount?: unknown, more = {}) => ({ method: 'card', amount, ...more });
const billOfTen = async (changes = {}) =>
  billOrder(shop.owner, await placeOrder(shop.owner, [line(menu.sandwich)], changes));
/**
 * This endpoint takes one payment object, while payAll sends an array to its plural twin. The
 * idempotency header is sent only when a key is given.
 */
const pay = (bill: Json, body: unknown, key?: string) =>
  shop.owner.post(`/api/bills/${bill.id}/payment`, body, key ? { 'Idempotency-Key': key } : {});
const payAll = (bill: Json, payments: unknown) => shop.owner.post(`/api/bills/${bill.id}/payments`, { payments });

describe('tenders', () => {
  it('apply the card first and give change from the cash, and only the last one settles the order', async () => {
    // Listening starts before the first payment, so the empty list after the partial one shows
    // that no event was sent, not that it was missed.
    const paid = heard('billPaid');
    const shift = await openShift(shop.owner);
    const bill = await billOfTen();
    // The amount may be a string. The unknown field stray is accepted but does not reach the
    // stored details, as the exact comparison further down shows.
    expect(await pay(bill, card('2.50', { transaction_id: 'T1', notes: 'Amex', stray: 1 })).ok()).toMatchObject({
      orderFullyPaid: false,
      bill: { payment_status: 'partial', paid_amount: 2.5, balance: 7.5, paid_at: null },
    });
    expect(paid).toEqual([]);

    // With 7.50 due, the card's 3 goes first although it is second in the list, which leaves 4.50
    // for cash. The 20 covers that and gives 15.50 change. The last 5 finds nothing to pay and
    // leaves no entry. The stored lines keep the order in which they were sent.
    const result = await payAll(bill, [cash(20), card(3), cash(5)]).ok();
    const common = { cash_session_id: shift.id, amount_omitted: false, timestamp: '2026-03-10 12:00:00' };
    expect(result.bill.payment_details).toEqual([
      { ...common, method: 'card', transaction_id: 'T1', notes: 'Amex', amount: 2.5, requested_amount: 2.5 },
      { ...common, method: 'cash', amount: 4.5, requested_amount: 20, tendered_amount: 20, change_amount: 15.5 },
      { ...common, method: 'card', amount: 3, requested_amount: 3 },
    ]);
    expect(result).toMatchObject({
      orderFullyPaid: true,
      bill: { payment_status: 'paid', paid_amount: 10, balance: 0 },
    });
    expect(stored('orders', { id: bill.order_id }).status).toBe('completed');

    // A zero amount on a paid bill returns the bill unchanged, while a positive amount is refused.
    // Neither may announce the bill as paid a second time.
    expect(await pay(bill, cash(0)).ok()).toEqual({ bill: result.bill, walletDebited: false, loyaltyPointsEarned: 0 });
    await expectRefusal(() => pay(bill, cash(1)), 400, 'Bill is already paid', 'bill_already_paid');
    expect(paid).toEqual([{ billId: bill.id, orderId: bill.order_id, pointsEarned: 0 }]);
  });

  it('are refused whole', async () => {
    const bill = await billOfTen();
    const invalid = 'payment_input_invalid';
    const positive = 'Payment amount must be a finite number greater than zero';
    const reference = { transaction_id: 'T' };
    const cases: [unknown, string, string | undefined, number?][] = [
      [[], 'payments must be a non-empty array', invalid],
      [Array(101).fill(cash(1)), 'A maximum of 100 payment lines is allowed', invalid],
      [[{ method: 'iou' }, []], 'Unsupported payment method at line 2', invalid],
      [[{ amount: 1 }], 'Payment method is required', invalid],
      [[{ method: 'custom' }], 'Custom payment method is required at line 1', 'payment_method_unavailable'],
      [[{ method: 'iou' }], 'Unsupported or inactive custom payment method at line 1', 'payment_method_unavailable'],
      [[cash(1, { stray: 'x'.repeat(8192) })], 'Payment metadata at line 1 is too large', invalid],
      [[card(1, { transaction_id: ' ' })], 'transaction_id is invalid or too long', invalid],
      [[cash('1.234')], `${positive} with at most 2 decimal places`, invalid],
      [[cash('1e1')], `${positive} with at most 2 decimal places`, invalid],
      [[cash('0.00')], positive, invalid],
      [[cash(0)], positive, undefined],
      [[cash(1), cash(null)], positive, undefined],
      [[cash(1), cash()], 'Payment amount is required for split payments', 'amount_required'],
      [[card(10.01)], 'Non-cash payment exceeds the bill balance', 'non_cash_exceeds_balance'],
      [
        [{ method: 'wallet' }],
        'Wallet payment requires a customer associated with the bill',
        'wallet_customer_required',
      ],
      [
        [card(10), cash(1, reference)],
        'A zero-applied cash line cannot carry a transaction_id',
        'cash_reference_zero_applied',
      ],
      [
        [card(1, reference), cash(1, reference)],
        'A transaction_id cannot be reused across payment methods in one batch',
        'transaction_reference_reused',
      ],
      [
        [card(1, reference), card(2, reference)],
        'Payment transaction_id has already been used for this bill',
        'transaction_reference_reused',
        409,
      ],
    ];
    for (const [payments, error, code, status = 400] of cases) {
      await expectRefusal(() => payAll(bill, payments), status, error, code);
    }
    // An array is also an object in JavaScript, so the endpoint has to refuse it explicitly.
    const body = await expectRefusal(() => pay(bill, []), 400, 'Payment body must be an object', invalid);
    expect(body).toMatchObject({ reason_code: 'payment.invalid', operation: 'payment.create', outcome: 'not_applied' });

    // Switched on only now, because the card lines above without a reference would otherwise meet
    // this rule first.
    await shop.set({ card_transaction_id_required: 'true' });
    const missing = 'Card transaction_id is required at line 1';
    await expectRefusal(() => pay(bill, card()), 400, missing, 'card_transaction_id_required');
    // Cancelling comes last, as no payment can be taken on the bill afterwards.
    await shop.owner.patch(`/api/orders/${bill.order_id}/status`, { status: 'cancelled' }).ok();
    await expectRefusal(() => pay(bill, cash()), 409, 'Cannot accept payment on a cancelled order');
  });

  it('in cash need an open day, and a shift where the store asks for one', async () => {
    const bill = await billOfTen();
    await shop.set({ require_open_shift: 'true' });
    const noShift = 'No open shift: open a shift before taking cash';
    await expectRefusal(() => pay(bill, cash(), 'key'), 409, noShift, 'cash_session_required');
    // There is still no open shift, but the closed day is what gets reported, so that check comes
    // first.
    await closeDay(shop.owner);
    await expectRefusal(() => pay(bill, cash(), 'key'), 409, 'This day is already closed', 'day_already_closed');
    // The same key was sent with two refused cash payments. It still works for a different body,
    // so a refusal does not use up the key. A card needs neither an open day nor a shift, and is
    // stored with session 0.
    expect((await pay(bill, card(), 'key').ok()).bill.payment_details).toMatchObject([{ cash_session_id: 0 }]);
  });

  it('are not needed for a bill of nothing', async () => {
    const { bill } = await sell(shop.owner, [line(await addProduct(shop.owner, { price: 0 }))]);
    // Nothing was collected, so the details are null and not an empty list.
    expect(bill).toMatchObject({ payment_status: 'paid', paid_amount: 0, payment_details: null });
  });
});

describe('a repeated payment', () => {
  it('is written once for its key, in parallel and after the shift has closed', async () => {
    await openShift(shop.owner);
    await shop.set({ require_open_shift: 'true' });
    const bill = await billOfTen();
    // Three equal requests race on one key, and all must get the same answer, with 4 stored and
    // not 12.
    const [first, ...others] = await Promise.all([1, 2, 3].map(() => pay(bill, cash(4), 'key').ok()));
    await closeShift(shop.owner);
    // With the shift closed, a new cash payment would be refused. The repeat gets its old answer,
    // so the key has to be looked up before the shift is checked.
    expect([...others, await pay(bill, cash(4), 'key').ok()]).toEqual([first, first, first]);
    expect(stored('bills', bill).paid_amount).toBe(4);

    const conflict = 'Idempotency-Key was already used for a different payment request';
    // The request is compared as it was sent, so the string '4' differs from the number 4 even
    // though both mean the same amount.
    await expectRefusal(() => pay(bill, cash('4'), 'key'), 409, conflict, 'idempotency_conflict');
    // This fixes the exact text behind the stored hash: keys in alphabetical order and a missing
    // customer written as a bare undefined, which JSON.stringify would leave out. Any change to
    // that form would turn a repeat of an already stored request into a conflict.
    const text = `{"billId":"${bill.id}","customer_id":undefined,"payments":[{"amount":4,"method":"cash"}]}`;
    expect(rows('payment_idempotency')).toMatchObject([
      { request_hash: createHash('sha256').update(text).digest('hex') },
    ]);
  });

  it('is known by its transaction reference, which no other amount or bill may use', async () => {
    const [bill, other] = [await billOfTen(), await billOfTen()];
    const reference = { transaction_id: 'T1' };
    const first = await pay(bill, card(10, reference)).ok();
    // Without a key, the reference identifies the repeat. Here amounts are compared as values, so
    // '10.00' matches 10, and the match is found before the bill is refused as already paid.
    expect((await pay(bill, card('10.00', reference)).ok()).bill).toEqual(first.bill);
    const used = 'Payment transaction_id has already been used for';
    await expectRefusal(() => pay(bill, card(9, reference)), 409, `${used} this bill`, 'transaction_reference_reused');
    await expectRefusal(
      () => pay(other, card(10, reference)),
      409,
      `${used} another bill`,
      'transaction_reference_used',
    );
  });
});

describe('loyalty', () => {
  it('spends unexpired points exactly, and pays cashback once on the part that they did not cover', async () => {
    await shop.owner.put('/api/settings/loyalty', { loyalty_enabled: true, global_cashback_percent: 5 }).ok();
    const { id: customer_id } = await addCustomer(shop.owner);
    // The 9 points expired on 1 March, so 0.61 and 1 leave exactly 1.61 to spend. One hundredth
    // more is refused.
    for (const credit of [{ amount: 0.61 }, { amount: 1 }, { amount: 9, expires_at: '2026-03-01 00:00:00' }]) {
      insertRow<object>('loyalty_ledger', { customer_id, type: 'credit', ...credit });
    }
    const bill = await billOfTen();
    // The bill starts without a customer, and the first successful wallet payment attaches this
    // one. After that, a payment that names somebody else is refused.
    const wallet = (amount: number) => pay(bill, { method: 'wallet', amount, customer_id });
    const short = 'Insufficient wallet balance. Available: 1.61 points, Required: 1.62';
    await expectRefusal(() => wallet(1.62), 400, short, 'wallet_insufficient');
    expect(await wallet(1.61).ok()).toMatchObject({ walletDebited: true, bill: { customer_id } });
    const mismatch = 'Payment customer does not match the bill customer';
    await expectRefusal(() => pay(bill, cash(1, { customer_id: 'x' })), 400, mismatch, 'customer_mismatch');

    // 5 % of 10.00, of which 83.9 % was paid in money.
    expect((await pay(bill, cash()).ok()).loyaltyPointsEarned).toBe(0.41);
    // Paying again with nothing due must not add cashback a second time. The share is 0.50 × 0.839
    // = 0.4195, which is cut to 0.41 and not rounded up to 0.42.
    await pay(bill, cash()).ok();
    expect((await shop.owner.get(`/api/bills/${bill.id}`).ok()).bill).toMatchObject({
      points_earned: 0.41,
      points_redeemed: 1.61,
      customer: { id: customer_id },
    });
  });
});

describe('the kitchen-delivery gate', () => {
  // The bill itself can still be made while its sandwich is undelivered. The gate holds back the
  // payment.
  const shut = async () => {
    await shop.set({ require_kitchen_delivered_before_settlement: 'true', billing_type: 'postpaid' });
    return billOfTen();
  };

  it('holds a payment until a manager lifts it, once for twin requests', async () => {
    const manager = await shop.as('manager');
    const bill = await shut();
    const waiting = 'Kitchen items must be delivered before billing';
    expect(await expectRefusal(() => pay(bill, cash()), 409, waiting, 'kitchen_undelivered')).toMatchObject({
      code: 'KITCHEN_ITEMS_UNDELIVERED',
      undeliveredCount: 1,
      undeliveredItems: ['Sandwich'],
    });
    const override_pin = APPROVAL_PINS.manager;
    // The PIN belongs to the manager but the request names the owner as approver, so the two do
    // not match.
    await expectRefusal(
      () => pay(bill, cash(4, { override_pin, approver_id: shop.owner.id })),
      403,
      'Invalid manager PIN',
    );

    // Both requests share a key, so the override is logged once even though each reply reports it.
    // No approver is named here; the audit entry gets the manager from the PIN.
    const twins = await Promise.all([1, 2].map(() => pay(bill, cash(4, { override_pin }), 'key').ok()));
    expect(twins).toMatchObject(Array(2).fill({ kitchenDeliveryOverridden: true, bill: { paid_amount: 4 } }));
    expect(rows('order_audit_log', "action = 'kitchen_delivery_override'")).toMatchObject([
      { details_json: JSON.stringify({ manager_user_id: manager.id, undelivered_count: 1 }) },
    ]);
    // Once the item is served, the remaining 6 can be paid without a PIN.
    await shop.owner.patch(`/api/order-items/${bill.order.items[0].id}/status`, { status: 'served' }).ok();
    expect((await payBill(shop.owner, bill)).payment_status).toBe('paid');
  });

  it('locks after five wrong PINs, also when they come together', async () => {
    const bill = await shut();
    // The guesses run together, so each must be counted before the next is judged. Five get 403
    // and the other two 429; sorting removes the chance order of the replies. After that even the
    // owner's correct PIN is turned away.
    const guesses = await Promise.all([...Array(7).keys()].map((n) => pay(bill, cash(1, { override_pin: `000${n}` }))));
    expect(guesses.map(({ status }) => status).sort()).toEqual([403, 403, 403, 403, 403, 429, 429]);
    expect((await pay(bill, cash(1, { override_pin: APPROVAL_PINS.owner }))).status).toBe(429);
  });
});

it('sends a pay-first order to the kitchen before it answers the payment', async () => {
  const bill = await billOfTen({ dispatch_policy: 'on_payment' });
  expect(stored('orders', { id: bill.order_id }).release_status).toBe('scheduled');
  // The row is read right after the reply, so a release left to run later would still show as
  // scheduled. The order stays pending when paid, since the kitchen has yet to make it.
  await payBill(shop.owner, bill);
  expect(stored('orders', { id: bill.order_id })).toMatchObject({
    release_status: 'released',
    checkout_stage: 'paid',
    status: 'pending',
  });
});

it('frees a table only with its last order', async () => {
  const { table } = await shop.owner.post('/api/tables', { number: '1' }).ok();
  const seated = { type: 'dine_in', table_id: table.id };
  // Both orders sit at the same table, so paying the first must leave it occupied.
  const [first, second] = [await billOfTen(seated), await billOfTen(seated)];
  await payBill(shop.owner, first);
  expect(stored('tables', table).status).toBe('occupied');
  await payBill(shop.owner, second);
  expect(stored('tables', table).status).toBe('available');
});
