import type { Client, Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addProduct } from '../support/menu.ts';
import { report } from '../support/reports.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { APPROVAL_PINS, type Shop } from '../support/shop.ts';

export const TODAY = '2026-03-10';

export async function move(by: Client, movement_type: string, amount_cents: number): Promise<Json> {
  const movement = { business_date: TODAY, movement_type, amount_cents, reason: 'Milk' };
  return (await by.post('/api/cash-closures/movements', movement).ok()).movement;
}

export function refund({ owner }: Shop, bill: Json, changes: object): Promise<Json> {
  const approval = { approver_id: owner.id, override_pin: APPROVAL_PINS.owner };
  return owner.post('/api/refunds', { bill_id: bill.id, method: 'cash', ...approval, ...changes }).ok();
}

/**
 * A whole day, in major units. `factor` is the currency's.
 *
 * | No shift         | coffee, cash 4                                                                                  |
 * | Ann, float 50    | 2 coffees, cash 8 (10 tendered); sandwich, card 10; 3 sandwiches, cash 12 of 30; pay-in 5,     |
 * |                  | pay-out 3, safe drop 20, a voided pay-out of 7. Expected 52, counted 44.                        |
 * | Bob, float 44    | the other 18 in cash; cash refund 2 on the 2 coffees. Expected 60, counted 61.                  |
 * | Day              | expected 50 + 42 + 5 - 3 - 20 - 2 = 72, counted 65.                                             |
 */
export async function workDay(shop: Shop, factor = 100) {
  const { owner } = shop;
  const [ann, bob] = [await shop.as('cashier', 'ann'), await shop.as('cashier', 'bob')];
  const coffee = await addProduct(owner, { name: 'Coffee', price: 4 });
  const sandwich = await addProduct(owner, { name: 'Sandwich', price: 10 });
  const later = <Result>(step: () => Promise<Result>) => {
    clock.advance({ minutes: 1 });
    return step();
  };

  const early = await sell(owner, [line(coffee)]);
  await later(() => openShift(ann, 50 * factor, { opening_cash_counted: true }));
  const coffees = await later(() => sell(ann, [line(coffee, 2)], { payments: [{ method: 'cash', amount: 10 }] }));
  await later(() => sell(ann, [line(sandwich)], { payments: [{ method: 'card' }] }));
  const shared = await billOrder(ann, await placeOrder(ann, [line(sandwich, 3)]));
  await later(() => payBill(ann, shared, [{ method: 'cash', amount: 12 }]));
  await move(owner, 'pay_in', 5 * factor);
  await move(owner, 'pay_out', 3 * factor);
  await move(owner, 'safe_drop', 20 * factor);
  const mistake = await move(owner, 'pay_out', 7 * factor);
  await owner.post(`/api/cash-closures/movements/${mistake.id}/void`, { reason: 'Typed twice' }).ok();
  const preview = await later(() => ann.get('/api/cash-sessions/current/close-preview').ok());
  const first = await closeShift(ann, 44 * factor);

  await later(() => openShift(bob, 44 * factor, { opening_cash_counted: true }));
  await later(() => payBill(bob, shared));
  await later(() => refund(shop, coffees.bill, { amount: 2 }));
  const second = await later(() => closeShift(bob, 61 * factor));
  const { xReport } = await report(owner, 'x-report');
  const z = await closeDay(owner, 65 * factor, { notes: '=SUM(A1) <b>"late"</b>' });
  return { ann, bob, coffee, early, coffees, preview, first, second, xReport, z };
}
