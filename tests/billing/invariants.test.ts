/*
 * Runs random sequences of payments, discounts, bill generation and refunds against real bills and
 * checks the stored books after each step. A refused step is fine, but a server error is not. What
 * must hold is that payments, balance, refunds and cashback agree with one another, whatever the
 * order of steps.
 */
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { sumOf } from '../../src/rules/lists.ts';
import type { Json } from '../support/client.ts';
import { addCustomer, giveBonus } from '../support/customers.ts';
import { createMenu } from '../support/menu.ts';
import { billOrder, line, placeOrder } from '../support/sale.ts';
import { APPROVAL_PINS, useShop } from '../support/shop.ts';
import { enableTax } from '../support/tax.ts';
import { rows, stored } from './books.ts';

const shop = useShop();

/**
 * Amounts are compared as whole cents, so floating-point remainders cannot fail a check.
 */
const cents = (amount: number) => Math.round(amount * 100);

/**
 * Listing 'pay' three times makes it half of all steps. An undefined amount leaves the field out
 * of the request.
 */
const STEP = fc.record({
  action: fc.constantFrom('pay', 'pay', 'pay', 'discount', 'generate', 'refund'),
  method: fc.constantFrom('cash', 'card', 'wallet'),
  amount: fc.option(fc.constantFrom(0.01, 1.61, 2.5, 4, 7.99, 30), { nil: undefined }),
});

/**
 * Payment details add up to the paid amount, the balance is what is missing and never negative,
 * refunds stay within what was paid, and cashback is granted at most once per bill.
 */
function expectSoundBooks(bill: Json): void {
  const { total, paid_amount, balance, payment_details } = stored('bills', bill);
  const paid = cents(paid_amount);
  expect(sumOf(JSON.parse(payment_details ?? '[]'), ({ amount }: Json) => cents(amount))).toBe(paid);
  expect(cents(balance)).toBe(Math.max(0, cents(total) - paid));
  expect(sumOf(rows('refunds', `bill_id = ${bill.id}`), (row) => row.amount_cents)).toBeLessThanOrEqual(paid);
  expect(rows('loyalty_ledger', `bill_id = ${bill.id} AND description LIKE 'Cashback%'`).length).toBeLessThan(2);
}

it('keeps the books of a bill sound through any run of tenders, discounts and refunds', async () => {
  const { owner } = shop;
  const menu = await createMenu(owner);
  await enableTax(owner, { rate: 8.875 });
  await owner.put('/api/settings/loyalty', { loyalty_enabled: true, global_cashback_percent: 5 }).ok();
  const customer = await addCustomer(owner, { phone: '+12025550123' });
  await giveBonus(owner, customer, 40);
  const approval = { approver_id: owner.id, override_pin: APPROVAL_PINS.owner };
  const taken = new Set<string>();

  // The fixed seed gives the same twenty runs of eight steps each time, so a failure can be
  // repeated.
  for (const steps of fc.sample(fc.array(STEP, { minLength: 8, maxLength: 8 }), { seed: 20260310, numRuns: 20 })) {
    const order = await placeOrder(owner, [line(menu.tea), line(menu.cake)], { customer_id: customer.id });
    const bill = await billOrder(owner, order);
    for (const { action, method, amount } of steps) {
      const { status } = await {
        pay: () => owner.post(`/api/bills/${bill.id}/payment`, { method, amount }),
        discount: () => owner.post(`/api/bills/${bill.id}/discount`, { type: 'percentage', value: amount ?? 0 }),
        generate: () => owner.post('/api/bills/generate', { order_id: order.id }),
        refund: () => {
          // Without an amount the refund names the first order line instead.
          const order_item_id = amount ? null : order.items[0].id;
          return owner.post('/api/refunds', { bill_id: bill.id, method, amount, order_item_id, ...approval });
        },
      }[action]();
      expect(status).toBeLessThan(500);
      if (status < 300) taken.add(action);
      // Checked after refused steps too, since those must not leave half a change behind.
      expectSoundBooks(bill);
    }
  }
  // Guards against a hollow pass: each action has to succeed at least once in the whole run.
  expect([...taken].sort()).toEqual(['discount', 'generate', 'pay', 'refund']);
}, 60_000);
