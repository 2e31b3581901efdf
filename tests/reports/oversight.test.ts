/*
 * Checks the owner's oversight reports: staff analytics, price exceptions, table times and the
 * accounting check. Past shifts are written straight into the cash tables by a helper, while
 * orders, payments and expenses go through the API, and the reports are then read back as the
 * owner. The tests share one shop handle, and they advance the test clock where the order of
 * events or an elapsed time matters. Exact lists are compared in many places, so an additional
 * issue or a changed sort order fails a test.
 */
import { describe, expect, it } from 'vitest';
import type { CashClosureRow, CashSessionRow } from '../../src/db/rows/cash.ts';
import { nextZNumber } from '../../src/db/sequences.ts';
import { insertRow, sql } from '../../src/db/sql.ts';
import { nextHandoverFor, SHIFT_CLOSURE_SELECT, type ShiftClosureRow } from '../../src/shop/reports/closed-shifts.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { addExpense, expenseBody, write } from '../support/expenses.ts';
import { addProduct, createMenu } from '../support/menu.ts';
import { report } from '../support/reports.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { openShift } from '../support/shift.ts';
import { type Staff, useShop } from '../support/shop.ts';
import { addSupply, setRecipe } from '../support/stock.ts';

const shop = useShop();
const get = (path: string) => report(shop.owner, path);

/** Two hours of 9 March with a float of 20.00 and takings of 30.00 on three bills. */
function storeShift(by: Staff, hour: number, close: Partial<CashClosureRow>, handover: unknown = null): number {
  const [opened_at, closed_at] = [`2026-03-09 ${hour}:00:00`, `2026-03-09 ${hour + 2}:00:00`];
  // The closure goes in first because the session row carries its id. Spreading `close` last lets
  // a caller override any default, and it is also what stores `variance_cents` itself: -300 gives
  // a counted 4700 against an expected 5000.
  const closure_id = insertRow<CashClosureRow>('cash_closures', {
    scope: 'session',
    business_date: '2026-03-09',
    period_start: opened_at,
    period_end: closed_at,
    opening_float_cents: 2000,
    expected_cash_cents: 5000,
    counted_cash_cents: 5000 + (close.variance_cents ?? 0),
    gross_collected_cents: 3000,
    refunded_cents: 0,
    net_collected_cents: 3000,
    bill_count: 3,
    refund_count: 0,
    z_number: nextZNumber(),
    closed_by: by.id,
    ...close,
  });
  // A string is stored as it stands so that a test can plant broken JSON such as '{oops'. Null
  // must stay null, since JSON.stringify would turn it into the text "null".
  const handover_json = typeof handover === 'string' || handover === null ? handover : JSON.stringify(handover);
  // The stored name 'then' differs from the names the report is expected to show, so a report that
  // used it instead of the staff member's own name would fail.
  const session = { opened_by: by.id, opened_by_name: 'then', opened_at, closed_at, closure_id, handover_json };
  return insertRow<CashSessionRow>('cash_sessions', { ...session, status: 'closed' });
}

describe('staff analytics', () => {
  it('puts shortages and shelf differences on the people involved', async () => {
    const [ann, bob] = [await shop.as('cashier', 'ann'), await shop.as('cashier', 'bob')];
    const first = storeShift(ann, 12, { variance_cents: -300 }, '{oops');
    const rows = [
      { product_id: 'p', name: 'Cake', expected: 5, counted: 3 },
      { product_id: 'q', name: 'Pie', expected: 1, counted: 1 },
    ];
    // Names the first session as the one handed over, which is how a shelf difference found by bob
    // can also reach ann.
    const handover = { previous: { session_id: first, cashier_name: 'Ann' }, counted_by: 'Bob', rows };
    storeShift(bob, 15, { variance_cents: -900, notes: 'system auto-close at night' }, handover);
    storeShift(bob, 18, { variance_cents: 50 }, { drawer_counted: true });

    const all = await get('staff-analytics?to=2026-03-09');
    // Newest shift first. The handover difference is listed under ann, who handed over, and the
    // unreadable JSON is put on nobody, hence the null name.
    expect(all.issues.map(({ kind, name }: Json) => `${kind} ${name}`)).toEqual([
      'auto_closed bob',
      'handover ann',
      'cash_short ann',
      'handover_unreadable null',
    ]);
    // Only Cake is short, 3 counted of 5; Pie matches at 1 and is left out. The same object is
    // expected on bob's shift as `handover_in` and on ann's as `handover_out`.
    const issue = { taker_name: 'bob', short: [{ name: 'Cake', expected: 5, counted: 3 }], extra: [] };
    // Three shifts of 120 minutes make 360. The 900 missing at the automatic close is not held
    // against bob: that shift's variance is null and the total short stays 300. His average check
    // is 6000 over 6 bills, so 1000. The handover counts as an issue for both people, which gives
    // each of them 2.
    expect(all).toMatchObject({
      totals: { shifts: 3, paid_minutes: 360, cash_short_cents: 300, cash_over_cents: 50, missing_days: 0 },
      shifts: [{ variance_cents: 50 }, { variance_cents: null, handover_in: issue }, { handover_out: issue }],
      staff: [
        { name: 'bob', shifts: 2, sales_cents: 6000, avg_check_cents: 1000, issues: 2 },
        { name: 'ann', shifts: 1, cash_short_cents: 300, issues: 2 },
      ],
    });
    // Filtering by person narrows `staff` and `issues` but leaves `team` complete. The handover
    // stays in because bob took it over.
    expect(await get(`staff-analytics?to=2026-03-09&user_id=${bob.id}`)).toMatchObject({
      team: [{ name: 'ann' }, { name: 'bob' }],
      staff: [{ name: 'bob' }],
      issues: [{ kind: 'auto_closed' }, { kind: 'handover' }],
    });
    const closures = sql<ShiftClosureRow>(`${SHIFT_CLOSURE_SELECT} ORDER BY cc.id`).all();
    // The first closure finds the handover that names its session. The second gets null although a
    // later shift stored handover data, because that data names no previous session.
    expect(closures.map(nextHandoverFor)).toEqual([handover, null, null]);
  });

  it('names who cancelled an order and who typed a price', async () => {
    const product = await addProduct(shop.owner, { name: 'Pie', price: 10 });
    const cancelled = await placeOrder(await shop.as('cashier'), [line(product)]);
    await shop.owner.patch(`/api/orders/${cancelled.id}/status`, { status: 'cancelled', reason: 'Left' }).ok();
    // Separates the two events in time, so that the price change is the newer one and comes first
    // in the issues.
    clock.advance({ minutes: 1 });
    const order = await placeOrder(shop.owner, [line(product, 3)]);
    await shop.owner
      .patch(`/api/orders/${order.id}/items/${order.items[0].id}/price`, { price: 8, reason: 'Stale' })
      .ok();

    expect((await get('staff-analytics')).issues).toMatchObject([
      { kind: 'price', item: 'Pie', from: 10, to: 8 },
      { kind: 'cancelled', name: 'Olive Owner', amount: 10, by_creator: false },
    ]);
    const { id } = await openShift(shop.owner);
    // Three pies at 8 instead of 10 make a difference of -6.
    const exceptions = { count: 1, complimentaryCount: 0, totalDifference: -6 };
    expect((await get('price-exceptions?shift_id=')).priceExceptions).toMatchObject({ ...exceptions, shiftId: null });
    // The January range lies well away from the sale, yet the exception is still expected: a given
    // shift decides what is reported, not the dates.
    const ofShift = await get(`price-exceptions?shift_id=${id}&start_date=2026-01-01&end_date=2026-01-01`);
    expect(ofShift.priceExceptions).toMatchObject({ ...exceptions, shiftId: id, shifts: [] });
    expect((await shop.owner.get('/api/reports/price-exceptions?shift_id=x')).body).toEqual({
      error: 'Shift not found',
    });
  });
});

it('times the tables, also an order that was opened the day before', async () => {
  const product = await addProduct(shop.owner);
  const seat = async (number: string) => {
    const { table } = await shop.owner.post('/api/tables', { number, capacity: 2 }).ok();
    return placeOrder(shop.owner, [line(product)], { type: 'dine_in', table_id: table.id });
  };
  // Only the order at table A is kept for paying; table B stays occupied to the end.
  const [order] = [await seat('A'), await seat('B')];
  clock.advance({ days: 1 });
  expect(await get('daily-stats')).toMatchObject({ avgTableTurnMinutes: null, avgCurrentOccupancyMinutes: 1440 });
  clock.advance({ seconds: 30 });
  await payBill(shop.owner, await billOrder(shop.owner, order), [{ method: 'card', amount: 5 }]);
  // The turn took 1440 minutes and 30 seconds, which is reported rounded up to 1441. Table B is
  // the one still occupied.
  expect(await get('daily-stats')).toMatchObject({ avgTableTurnMinutes: 1441, tablesOccupied: 1 });
});

it('finds the gaps in the setup that distort profit', async () => {
  const { owner } = shop;
  const checks = async () =>
    Object.fromEntries((await get('accounting-check')).checks.map((c: Json) => [c.key, c.items]));
  // A fresh shop has nothing to report, and the count of six makes a newly added check show up
  // here.
  expect(Object.values(await checks())).toEqual(Array(6).fill([]));

  const menu = await createMenu(owner);
  const items = [line(menu.tea, 2), line(menu.coffee), line(menu.sandwich, 3), line(menu.cake)];
  // 45 settles the bill: 2 teas at 3, a coffee at 4, 3 sandwiches at 10 and a cake at 5.
  await sell(owner, items, { payments: [{ method: 'card', amount: 45 }] });
  const beans = await addSupply(owner, { name: 'Beans', base_unit: 'g' });
  // The recipe keeps coffee out of both product lists below, but its beans have no price and are
  // reported instead.
  await setRecipe(owner, menu.coffee, [[beans, 18]]);
  const ann = await shop.as('cashier', 'ann');
  storeShift(ann, 12, { variance_cents: -3000 });
  // Same shortage as the shift before, but with a safe drop recorded. Only the first shift, Z#1,
  // is expected as an uncounted handover.
  storeShift(ann, 15, { variance_cents: -3000, safe_drop_cents: 100 });
  const settled = await addExpense(owner, 900, 'Stock');
  const settlement = { id: 's', kind: 'settlement', product_id: menu.cake.id, quantity: 1, created_by: owner.id };
  insertRow('consignment_settlements', { ...settlement, expense_id: settled.id, created_at: settled.created_at });
  // The settlement row still points at the expense of 900 that is replaced here. Neither it nor
  // the 950 may appear as a manual stock expense, so the link has to survive the replacement.
  await write(owner, `/${settled.id}/replace`, { ...expenseBody(owner, 950, 'Stock'), reason: 'Typo' }).ok();
  await addExpense(owner, 400, 'Stock', { description: 'Milk' });
  await addExpense(owner, 700, 'Rent');
  clock.advance({ seconds: 1 });

  expect(await checks()).toEqual({
    sold_without_cost: [{ name: 'Tea', quantity: 2 }],
    recipe_supplies_without_price: [{ name: 'Beans' }],
    staff_without_rate: [{ name: 'ann' }],
    manual_stock_expenses: [{ name: 'Milk', amount_cents: 400, date: '2026-03-10' }],
    uncounted_handover: [{ name: 'Z#1 · ann', amount_cents: 3000, date: '2026-03-09' }],
    not_stock_counted: [
      { name: 'Sandwich', quantity: 3 },
      { name: 'Tea', quantity: 2 },
    ],
  });
});
