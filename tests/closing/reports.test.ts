/*
 * Checks the JSON reports on shifts, days, stock and money: which requests they refuse, what they
 * hide from whom, and how they reconcile the drawer with the cash that moved. Scenarios are built
 * through the API where possible and through direct SQL where the stored data must be old, damaged
 * or incomplete. The clock is moved between steps because reports assign payments, refunds and
 * counts to shifts by time, so the order of those moves is part of each scenario.
 */
import { describe, expect, it, vi } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { shiftStockMovement } from '../../src/shop/closing/stock-movement.ts';
import { clock } from '../support/clock.ts';
import { addProduct } from '../support/menu.ts';
import { report } from '../support/reports.ts';
import { line, sell } from '../support/sale.ts';
import { closeDay, closeShift, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct, addSupply, denyPermission, setRecipe } from '../support/stock.ts';
import { endShiftWithoutZ, storeBill } from '../support/stored-rows.ts';
import { move, refund, TODAY } from './worked-day.ts';

const shop = useShop();
const get = (path: string) => report(shop.owner, path);

// A date that cannot be read falls back to today in the Z report, while day-reconcile refuses an
// empty one. Formats are case-sensitive. A from without a to is measured against today. The last
// period is one day too long: 31 + 28 + 31 + 4 = 94 days, with both ends counted.
it.each([
  ['z-report?date=soon', 404, { error: 'Day not closed', alreadyClosed: false, businessDate: TODAY }],
  ['z-report/export?format=csv', 404, { error: 'Day not closed' }],
  ['z-report/export?format=XLSX', 400, { error: 'format must be xlsx, csv, or html' }],
  ['shift-closures/1.5/export', 400, { error: 'Invalid shift close id' }],
  ['shift-closures/7/stock', 404, { error: 'Shift close not found' }],
  ['shift-closures?from=2026-03-11', 400, { error: 'from must not be after to' }],
  ['day-reconcile?date=', 400, { error: 'date must use YYYY-MM-DD format' }],
  ['day-stock?date=2026-03-11', 400, { error: 'date must not be in the future' }],
  ['money-period?from=2026-01-01', 400, { error: 'from and to must use YYYY-MM-DD format' }],
  ['money-period?from=2026-01-01&to=2026-04-04', 400, { error: 'The period may span at most 93 days' }],
])('refuses %s', async (path, status, body) => {
  const reply = await shop.owner.get(`/api/reports/${path}`);
  expect([reply.status, reply.body]).toEqual([status, body]);
});

it('names a missing country on the X and Z reports only', async () => {
  // The token is fetched while the country is still set, so that just the report requests run
  // without it.
  await shop.owner.token();
  upsertSettings({ country: '' });
  const paths = ['x-report', 'z-report', 'x-report/export?format=csv', 'shift-closures', 'day-stock', 'money-day'];
  const replies = await Promise.all(paths.map((path) => shop.owner.get(`/api/reports/${path}`)));
  // The two JSON reports answer 409 for the missing setting; the X export and the others fail with
  // a plain 500.
  expect(replies.map(({ status }) => status)).toEqual([409, 409, 500, 500, 500, 500]);
});

it('keeps profit and stock values from those who may not see them', async () => {
  const manager = await shop.as('manager');
  await denyPermission(shop.owner, manager.id, 'reports.financial.view');
  const scone = await addStockedProduct(shop.owner, 'Scone', 4);
  // One scone uses one unit of a supply that costs 2, so a missing scone is worth 200 cents. Stock
  // is 4 and the handover count below is 3, hence a difference of -1.
  await setRecipe(shop.owner, scone, [[await addSupply(shop.owner, { unit_cost: 2 }), 1]]);
  clock.advance({ minutes: 1 });
  await openShift(shop.owner, 0, { handover_counts: [{ product_id: scone.id, quantity: 3 }] });
  clock.advance({ minutes: 1 });
  await closeShift(shop.owner);
  await closeDay(shop.owner);

  const stock = await get('day-stock');
  expect(stock).toMatchObject({ counts: [{ diff: -1, value_cents: expect.any(Number) }], short_value_cents: 200 });
  // The manager still sees that a scone is missing, and the same hints, but not what it is worth.
  expect(await report(manager, 'day-stock')).toMatchObject({
    counts: [{ diff: -1, value_cents: null }],
    short_value_cents: 0,
    hints: stock.hints,
  });
  expect((await report(manager, 'x-report')).xReport.dayProfit).toBeNull();
  expect((await report(manager, 'z-report')).zReport.day_profit).toBeNull();
  expect(await report(manager, 'z-report/export?format=csv')).not.toContain('Net Profit');
  // Profit that is withheld must not be reported as profit that failed to compute.
  expect(await report(manager, 'day-reconcile?profit=1')).toMatchObject({ day_profit: null, day_profit_failed: false });
  expect([(await report(manager, 'money-day')).profit, (await get('money-day')).profit]).toEqual([
    null,
    expect.any(Object),
  ]);
  // The period report is refused outright, whereas the single day above is served with its profit
  // blanked.
  expect(await manager.get('/api/reports/money-period')).toMatchObject({ status: 403, body: { error: 'Forbidden' } });
  expect((await get('money-period?from=2026-01-01&to=2026-04-03')).day_count).toBe(93);
  expect((await (await shop.as('cashier')).get('/api/reports/x-report')).status).toBe(403);
});

it('sums the stock movements of a period without sorting them first', () => {
  const db = getDatabase();
  const prepare = vi.spyOn(db, 'prepare');
  const period = { start: now(), end: now() };
  shiftStockMovement(period.start, period.end);
  // The texts are copied out before the plans are prepared, because the spy also records those
  // EXPLAIN statements.
  const queries = prepare.mock.calls.map(([text]) => text);
  const plans = queries.map((text) => db.prepare(`EXPLAIN QUERY PLAN ${text}`).all(period));
  // Without this count the next check would pass even if no query had been captured. SQLite
  // mentions GROUP BY in a plan when it needs a temporary B-tree for the grouping, which is the
  // sort to be avoided.
  expect(plans).toHaveLength(2);
  expect(JSON.stringify(plans)).not.toContain('GROUP BY');
});

it('shows a close whose shift is gone and whose lists are damaged, matching its checks by time', async () => {
  const shift = await openShift(shop.owner);
  const taken = (amount: number, cash_session_id?: number) => ({
    method: 'cash',
    amount,
    cash_session_id,
    timestamp: now(),
  });
  // Three cash payments: one without a shift id, one marked 0 for no shift, and one stamped with
  // this shift.
  storeBill([taken(1), taken(2, 0), taken(4, shift.id)]);
  clock.advance({ minutes: 1 });
  const { closure_id } = await closeShift(shop.owner);
  // Cuts the link between shift and close after closing, so the report can no longer tell which
  // shift id belongs to it.
  sql('UPDATE cash_sessions SET closure_id = NULL').run();
  sql("UPDATE cash_closures SET payment_methods_json = '{}', late_offline_json = '{'").run();

  expect((await get('shift-closures')).shifts).toMatchObject([
    { opened_at: shift.opened_at, cashier_name: null, payment_methods: null, late_offline: null, handover_next: null },
  ]);
  // With the link gone, just the payment without a shift id is matched by time, giving 100. The
  // expected cash of 500 still includes the 400 stamped with the shift.
  expect((await get(`shift-closures/${closure_id}/reconcile`)).expected).toMatchObject({
    cash_sales_cents: 100,
    expected_cash_cents: 500,
  });
  // The list shows damaged columns as null, but an export does not go out without them and fails.
  expect((await shop.owner.get(`/api/reports/shift-closures/${closure_id}/export?format=csv`)).status).toBe(500);
});

describe('reconciling a day', () => {
  it('explains the drawer between two counted shifts by all the cash that moved, refunds included', async () => {
    const counted = { opening_cash_counted: true };
    await openShift(shop.owner, 900, counted);
    await closeShift(shop.owner);
    clock.advance({ minutes: 1 });
    // No shift is open at this point, so the sale counts as outside a shift.
    const { order, bill } = await sell(shop.owner, [line(await addProduct(shop.owner))]);
    await refund(shop, bill, { amount: 2 });
    await move(shop.owner, 'pay_out', 30);
    await move(shop.owner, 'safe_drop', 100);
    clock.advance({ minutes: 1 });
    await openShift(await shop.as('cashier'), 1050, counted);

    // 900 + 500 - 200 - 30 - 100 = 1070 was left.
    const day = await get('day-reconcile');
    expect(day.shifts[1]).toMatchObject({ state: 'open', drawer_gap_cents: -20 });
    // The cash is 500 - 200 refunded - 30 paid out = 270. The drop of 100 is not taken off here,
    // although it does count in the drawer gap.
    expect(day.outside_shift).toMatchObject({ count: 1, amount_cents: 500, cash_cents: 270 });
    expect(day.hints).toContainEqual({
      code: 'drawer_changed_between_shifts',
      from: 'Olive Owner',
      to: 'cashier',
      amount_cents: -20,
    });
    expect((await shop.owner.get('/api/cash-sessions/current/close-preview').ok()).reconcile.outside_shift).toEqual({
      count: 1,
      amount_cents: 500,
      orders: [order.order_number],
    });
  });

  it('misses no cash that was refunded before the first shift, and takes off no other refund', async () => {
    const cart = [line(await addProduct(shop.owner, { price: 10 }))];
    await refund(shop, (await sell(shop.owner, cart)).bill, { amount: 10 });
    const byCard = await sell(shop.owner, cart, { payments: [{ method: 'card' }] });
    // Money returned to a card never left the drawer; taking it off would push the cash outside
    // the shift below zero.
    await refund(shop, byCard.bill, { amount: 10, method: 'card' });
    clock.advance({ minutes: 1 });
    await openShift(shop.owner);
    await refund(shop, (await sell(shop.owner, cart)).bill, { amount: 3 });
    clock.advance({ minutes: 1 });
    await closeShift(shop.owner);

    const reconciled = {
      outside_shift: { cash_cents: 0 },
      cash: { by_checks_cents: 700, should_cents: 700, difference_cents: 0 },
      hints: [{ code: 'sales_outside_shift' }],
    };
    // Outside the shift, 1000 in and 1000 back leaves 0. Inside it, 1000 - 300 = 700.
    expect(await get('day-reconcile')).toMatchObject(reconciled);
    // Refunds from before there were stamps belong to the shift that was open at their time.
    sql('UPDATE refunds SET cash_session_id = NULL').run();
    // Without stamps the refund times must lead to the same result.
    expect(await get('day-reconcile')).toMatchObject(reconciled);
  });

  it("sets apart the cash of yesterday's shift and the lines without an amount", async () => {
    const { id } = await openShift(shop.owner);
    // The shift stays open overnight, so its cash payment lands on a day that has no shift of its
    // own.
    clock.advance({ days: 1 });
    const timestamp = now();
    const lines = [
      { method: 'cash', amount: 3, cash_session_id: id },
      { method: 'card', amount: 2 },
      { method: 'cash' },
    ];
    storeBill(
      lines.map((line) => ({ ...line, timestamp })),
      { created_at: timestamp },
      { order_number: 'A-1' },
    );
    clock.advance({ minutes: 1 });
    // The readable lines add up to 300 + 200 = 500. The line without an amount is reported by
    // order number, and the 300 is set apart as cash of another day's shift.
    expect(await get('day-reconcile')).toMatchObject({
      shifts: [],
      sold: { total_cents: 500 },
      outside_shift: { count: 0 },
      cash: { difference_cents: null, other_day_cash_cents: 300 },
      hints: [
        { code: 'unreadable_payments', count: 1, orders: ['A-1'] },
        { code: 'checks_other_day', amount_cents: 300 },
      ],
    });
  });

  it('tells no difference from shifts that nobody counted', async () => {
    await openShift(shop.owner);
    // Ends the first shift without a close, which leads to the shift_close_missing hint.
    endShiftWithoutZ();
    await openShift(shop.owner);
    await move(shop.owner, 'pay_in', 500);
    clock.advance({ days: 8 });
    // Opening again after eight days works although the second shift was not closed by request.
    // Its 500 appears in a hint but stays out of the day's totals, since nobody counted it.
    await openShift(shop.owner);
    expect(await get(`day-reconcile?date=${TODAY}`)).toMatchObject({
      cash: { should_cents: 0, handed_cents: 0, difference_cents: null },
      hints: [{ code: 'shift_close_missing' }, { code: 'shift_not_counted', should_cents: 500 }],
    });
  });
});
