/*
 * Sends sales that a till made without a connection to the order endpoint and checks how they
 * enter the books. The upload helper builds a valid cash sale of two cakes, worth 10.00, and each
 * test overrides just the fields it is about. Results are read from the reply and from the stored
 * rows. The order of shift, clock and upload calls matters, because the shift and time of a sale
 * depend on what is open when it arrives.
 */
import { expect, it } from 'vitest';
import { clock } from '../support/clock.ts';
import { createMenu, type Menu } from '../support/menu.ts';
import { line } from '../support/sale.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { type Staff, useShop } from '../support/shop.ts';
import { expectRefusal, rows } from './books.ts';

let menu: Menu;
let cashier: Staff;
const shop = useShop({
  async prepare(prepared) {
    menu = await createMenu(prepared.owner);
    cashier = await prepared.as('cashier');
  },
});

/**
 * The same instant as the default sold_at, 07:55 at offset -04:00, in the UTC form that the books
 * store. It lies five minutes before the test clock's 12:00:00.
 */
const SOLD_AT = '2026-03-10 11:55:00';

/**
 * The default for by is evaluated at each call, so it sees the cashier that prepare assigned. Both
 * spreads come last in their object, so a test can replace any default field, but order cannot
 * replace offline_sale.
 */
const upload = (sale: object = {}, order: object = {}, by = cashier) =>
  by.post('/api/orders', {
    type: 'takeaway',
    items: [line(menu.cake, 2)],
    ...order,
    offline_sale: {
      client_sale_id: 'sale-0001',
      sold_at: '2026-03-10T07:55:00-04:00',
      sold_by: cashier.id,
      payments: [{ method: 'cash', amount: 20 }],
      ...sale,
    },
  });

const lateInLastShift = () => JSON.parse(rows('cash_closures').at(-1).late_offline_json);

it('is recorded once, paid, under its seller and at its own time while its shift is open', async () => {
  const shift = await openShift(cashier);
  // The owner sends the sale, yet the order must carry the cashier's id, because sold_by decides
  // the seller.
  const { status, body } = await upload({ cash_session_id: shift.id, expected_total: 10 }, {}, shop.owner);
  expect([status, body.order.user_id, body.order.created_at]).toEqual([201, cashier.id, SOLD_AT]);
  expect(rows('orders')).toMatchObject([{ status: 'completed', completed_at: SOLD_AT }]);
  expect(body.bill).toMatchObject({
    payment_status: 'paid',
    created_at: SOLD_AT,
    paid_at: SOLD_AT,
    payment_details: [
      { amount: 10, change_amount: 10, cash_session_id: shift.id, timestamp: SOLD_AT, offline_sale: true },
    ],
  });
  // The repeat has the same client_sale_id, so it is answered with the first bill and status 200
  // instead of 201. Its empty payments show that the stored sale is returned without collecting
  // anything again.
  expect(await upload({ payments: [] })).toMatchObject({ status: 200, body: { bill: body.bill } });
  await closeShift(cashier);
  expect(lateInLastShift()).toEqual({ count: 0, total_cents: 0 });
});

it('needs the next shift once its own has closed, and counts there as late', async () => {
  const sale = { cash_session_id: (await openShift(cashier)).id };
  await closeShift(cashier);
  clock.advance({ minutes: 30 });
  // The sale names a shift that is closed by now, and no other is open to take its cash.
  await expectRefusal(() => upload(sale), 409, 'No open shift: open a shift to record this offline sale');
  const next = await openShift(cashier);
  expect((await upload(sale).ok()).bill).toMatchObject({
    paid_at: '2026-03-10 12:30:00',
    payment_details: [{ cash_session_id: next.id, offline_sold_at: SOLD_AT }],
  });
  // This sale names no shift and was made at 11:55, before the current one opened at 12:30, so it
  // is late as well. The one sold at 12:40 is not, which leaves two late sales of 10.00, or 2000
  // cents.
  await upload({ client_sale_id: 'before-any-shift' }).ok();
  await upload({ client_sale_id: 'during-this-shift', sold_at: '2026-03-10T12:40:00Z' }).ok();
  await closeShift(cashier);
  expect(lateInLastShift()).toEqual({ count: 2, total_cents: 2000 });
});

it('is dated at the upload when its day has been closed', async () => {
  // The sale at 03:00 UTC on the 10th still belongs to the business day of the 9th. As that day is
  // closed, the bill takes the upload time.
  await closeDay(shop.owner, 0, { business_date: '2026-03-09' });
  expect((await upload({ sold_at: '2026-03-10T03:00:00Z' }).ok()).bill.created_at).toBe('2026-03-10 12:00:00');
});

it("takes the till's prices from someone who may change prices", async () => {
  const sale = { accept_till_prices: true, expected_total: 3.5 };
  // The till's 3.50 covers the coffee with its add-on. Taking off 0.50 for the oat milk leaves a
  // unit price of 3, while the list price of 4 is kept beside it.
  const order = { items: [line(menu.coffee, 1, { addons: [{ id: menu.oatMilk.id }], offline_unit_total: 3.5 })] };
  expect((await upload(sale, order)).body.code).toBe('offline_price_accept_forbidden');
  expect((await upload(sale, order, shop.owner).ok()).order.items).toMatchObject([
    { unit_price: 3, original_unit_price: 4, status: 'served' },
  ]);
});

it('leaves nothing behind when it is refused', async () => {
  const shift = await openShift(cashier);
  const invalid = 'offline_sale_invalid';
  // Several cases sit just past a limit: one millisecond over ten minutes ahead, one millisecond
  // over seven days old, and a card amount one unit either side of the total of 10. The shift
  // opened at 12:00, so 11:49 is outside it although the default 11:55 is accepted.
  const cases: [object, number, string, string][] = [
    [{ client_sale_id: 'short' }, 400, 'offline_sale.client_sale_id is invalid', invalid],
    [{ sold_at: '2026-03-10T11:55:00' }, 400, 'offline_sale.sold_at must be a timestamp', invalid],
    [{ sold_at: '2026-03-10T12:10:00.001Z' }, 400, 'The sale time is in the future', 'offline_sale_time_invalid'],
    [{ sold_at: '2026-03-03T11:59:59.999Z' }, 400, 'The sale is too old to accept', 'offline_sale_too_old'],
    [{ sold_by: 'nobody' }, 409, 'The cashier who made this sale is not an active user', 'offline_seller_unknown'],
    [
      { sold_by: shop.owner.id },
      403,
      'Only the cashier who made this sale or a manager can send it',
      'offline_seller_mismatch',
    ],
    [{ cash_session_id: 99 }, 409, 'The shift of this sale does not exist', 'offline_shift_unknown'],
    [
      { cash_session_id: shift.id, sold_at: '2026-03-10T11:49:00Z' },
      400,
      'The sale time is outside its shift',
      'offline_sale_time_invalid',
    ],
    [{ payments: [null] }, 400, 'offline_sale.payments has an invalid line', invalid],
    [{ expected_total: 9.99 }, 409, 'Prices changed since this offline sale', 'offline_price_changed'],
    [
      { payments: [{ method: 'card', amount: 9 }] },
      409,
      'The payments do not cover this offline sale',
      'offline_payment_incomplete',
    ],
    [
      { payments: [{ method: 'card', amount: 11 }] },
      400,
      'Non-cash payment exceeds the bill balance',
      'non_cash_exceeds_balance',
    ],
  ];
  // Nearly all cases share one client_sale_id, so a refused case that was stored could turn a
  // later one into a repeat.
  for (const [sale, status, error, code] of cases) {
    expect((await expectRefusal(() => upload(sale), status, error)).code).toBe(code);
  }
  expect((await upload({}, { type: 'online' })).body.code).toBe('offline_sale_unsupported');
});
