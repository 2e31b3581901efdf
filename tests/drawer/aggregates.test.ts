/*
 * Tests the sums made from stored bills, payment lines and refunds, once for a business day and
 * once for a cashier's shift. A day separates takings, which belong to the day a bill was settled,
 * from cash, which belongs to the day it moved. A shift takes lines by the session stamp they
 * carry and uses their time only when there is no stamp. Amounts go in as major units and mostly
 * come out as minor units, and many are powers of two, so a wrong total shows which line was taken
 * or missed.
 */
import { describe, expect, it } from 'vitest';
import { getDatabase, withTxn } from '../../src/db/connection.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { openSqlite } from '../../src/platform/sqlite.ts';
import { computeDayAggregates, expectedCashFromAggregates } from '../../src/shop/drawer/aggregates.ts';
import { shiftUnpaidBillsInWindow } from '../../src/shop/drawer/close-guards.ts';
import { paymentMethodBreakdown } from '../../src/shop/drawer/payment-methods.ts';
import { prepareShiftLines, shiftBindings } from '../../src/shop/drawer/shift-ownership.ts';
import { sessionExpectedCash, sessionFinancialTotals } from '../../src/shop/drawer/shift-totals.ts';
import { openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { storeBill, storeMethod, storeRefund, TODAY } from '../support/stored-rows.ts';

const shop = useShop();
const noon = (day: number) => `2026-03-${String(day).padStart(2, '0')} 16:00:00`;
const cash = (amount: unknown, more: object = {}) => ({ method: 'cash', amount, ...more });
const paidToday = (paid_amount: number) => ({ paid_amount, created_at: noon(10), paid_at: noon(10) });

describe('a business day', () => {
  it('has the takings of what it settled, and the cash that moved on it', () => {
    const bill_id = storeBill(
      [
        cash(4, { timestamp: noon(7) }),
        cash(1, { timestamp: noon(8) }),
        { method: 'card', amount: 6, timestamp: noon(8) },
      ],
      {
        paid_amount: 11,
        created_at: noon(7),
        paid_at: noon(8),
        tax_amount: 1,
        tax_breakdown: JSON.stringify([{ title: 'VAT', rate: 10, amount: 1 }]),
      },
      { user_id: shop.owner.id, status: 'cancelled' },
    );
    // Made a day after the bill was settled, to tell the two views apart: the 150 lower the
    // takings of the 8th, while the cash leaves the drawer on the 9th.
    storeRefund(shop.owner.id, { bill_id, amount_cents: 150, created_at: noon(9) });

    expect(computeDayAggregates('2026-03-07')).toMatchObject({ billCount: 0, cashSalesCents: 400, paymentMethods: [] });
    // Gross is the whole paid amount, 1100, though 400 of it arrived the day before. The cash
    // method shows 400 + 100 - 150 = 350 with a count of 3, since the refund counts as an entry
    // beside the two payments.
    expect(computeDayAggregates('2026-03-08')).toMatchObject({
      billCount: 1,
      refundCount: 1,
      grossCollectedCents: 1100,
      refundedCents: 150,
      netCollectedCents: 950,
      cashSalesCents: 100,
      cashRefundsByCreatedAtCents: 0,
      paymentMethods: [
        { method: 'card', count: 1, total_cents: 600 },
        { method: 'cash', count: 3, total_cents: 350 },
      ],
      staffSales: [{ user_id: shop.owner.id, role: 'owner', revenue_cents: 1100, orderCount: 1 }],
      taxComponents: [{ title: 'VAT', rate: 10, amount: 1 }],
    });
    expect(computeDayAggregates('2026-03-09').refundedCents).toBe(0);
    expect(expectedCashFromAggregates(computeDayAggregates('2026-03-09'))).toBe(-150);

    // This breakdown goes by the date of each line or refund and reports major units, so the 7th
    // has 4 and the 9th has -1.5.
    expect(paymentMethodBreakdown({ startDate: '2026-03-07' })).toEqual([{ method: 'cash', count: 1, total: 4 }]);
    expect(paymentMethodBreakdown({ startDate: '2026-03-09' })).toEqual([{ method: 'cash', count: 1, total: -1.5 }]);
    expect(paymentMethodBreakdown({ startDate: '2026-03-07', endDate: TODAY, excludeCancelledOrders: true })).toEqual(
      [],
    );
  });

  it('reads whatever has been stored as payments without failing', () => {
    const retired = storeMethod('CASH', 0);
    storeBill(cash(1), paidToday(1));
    storeBill(
      ['text', 5, null, [], cash('2'), { method: 'Cash', amount: 4, timestamp: 'never' }, { amount: 8 }],
      paidToday(14),
    );
    // The method id, stored as text, decides over the stored name, so this line is listed as CASH.
    storeBill([{ method: 'Old name', payment_method_id: String(retired), amount: 16 }], paidToday(16));
    storeBill(null, { ...paidToday(32), payment_details: '{broken' });
    storeBill('text', paidToday(0));

    // Gross comes from the paid amounts, 1 + 14 + 16 + 32 = 63, so a bill with unreadable payment
    // details still contributes its 32.
    expect(computeDayAggregates(TODAY)).toMatchObject({
      grossCollectedCents: 6300,
      cashSalesCents: 2300,
      staffSales: [],
      paymentMethods: [
        { method: 'CASH', count: 1, total_cents: 1600 },
        { method: 'unknown', count: 1, total_cents: 800 },
        { method: 'Cash', count: 1, total_cents: 400 },
        { method: 'cash', count: 2, total_cents: 100 },
      ],
    });
  });

  // KWD has three decimals and JPY none, so a fixed factor of 100 would fail both rows.
  it.each([
    ['KWD', 1.234, 1234],
    ['JPY', 500, 500],
  ])('counts in the minor units of %s', (currency, amount, minor) => {
    upsertSettings({ currency });
    storeBill([cash(amount)], paidToday(amount));
    expect(computeDayAggregates(TODAY)).toMatchObject({ grossCollectedCents: minor, cashSalesCents: minor });
  });
});

describe('a shift', () => {
  const END = noon(10);
  const INSIDE = '2026-03-10 13:00:00';

  it('owns what carries its stamp whatever the time, and what has no stamp only within its hours', async () => {
    const shift = await openShift(shop.owner, 1000);
    const own = { cash_session_id: shift.id };
    const longAgo = '2020-01-01 00:00:00';
    const bill_id = storeBill(
      [
        cash(1, { ...own, timestamp: longAgo }),
        { method: 'card', amount: 0.125, ...own },
        cash(64, { cash_session_id: 99 }),
      ],
      { created_at: longAgo, paid_at: longAgo },
      { user_id: shop.owner.id },
    );
    // Of these only the 2 counts. The 4 falls on the end of the shift, which is exclusive, and the
    // 8 has the stamp 0, which names no shift but still rules out a match by time.
    storeBill([
      cash(2, { timestamp: INSIDE }),
      cash(4, { timestamp: END }),
      cash(8, { cash_session_id: 0, timestamp: INSIDE }),
    ]);
    storeBill(null, { payment_details: '["broken' });
    const refund = (amount_cents: number, more: object) =>
      storeRefund(shop.owner.id, { bill_id, amount_cents, ...more });
    // The start is inclusive, so this refund belongs to the shift; the next one, at the end, does
    // not.
    refund(10, { created_at: shift.opened_at });
    refund(20, { created_at: END });
    refund(40, { cash_session_id: 0 });
    refund(80, { ...own, method: 'wallet', created_at: longAgo });

    // The float of 1000, cash lines of 1 and 2, less the cash refund of 10. The wallet refund does
    // not touch the drawer.
    expect(sessionExpectedCash(shift, END)).toBe(1000 + 300 - 10);
    // Gross is 100 + 13 + 200, with 0.125 rounded up to 13 cents. Unlike in the day figures, a
    // refund does not raise a method's count, so wallet shows 0. The second bill has no user,
    // which leaves 113 for the owner.
    expect(sessionFinancialTotals(shift, END)).toEqual({
      billCount: 2,
      refundCount: 2,
      grossCollectedCents: 313,
      refundedCents: 90,
      netCollectedCents: 223,
      paymentMethods: [
        { method: 'cash', count: 2, total_cents: 290 },
        { method: 'card', count: 1, total_cents: 13 },
        { method: 'wallet', count: 0, total_cents: -80 },
      ],
      staffSales: [{ user_id: shop.owner.id, name: 'Olive Owner', role: 'owner', revenue_cents: 113, orderCount: 1 }],
    });
  });

  it('follows every change to the bills: after a rollback, by this connection and by another program', async () => {
    const shift = await openShift(shop.owner);
    const lines = (amount: number) => [cash(amount, { cash_session_id: shift.id })];
    const expected = () => sessionExpectedCash(shift, END);
    const first = storeBill(lines(1));
    // Calculates for the first time inside a transaction that is rolled back. Whatever the
    // calculation wrote to the database is undone with it, and the next call must still find the
    // line.
    const undone = () =>
      withTxn(() => {
        expected();
        throw new Error('undone');
      });
    expect(undone).toThrow('undone');
    expect(expected()).toBe(100);

    const [second, third] = [storeBill(null), storeBill(null)];
    storeBill(lines(2));
    storeBill(['text', 7]);
    const setPayments = 'UPDATE bills SET payment_details = ? WHERE id = ?';
    sql(setPayments).run(JSON.stringify(lines(4)), second);
    sql('DELETE FROM bills WHERE id = ?').run(first);
    // The first bill is gone, and the lines of 2 and 4 remain.
    expect(expected()).toBe(600);

    // A second connection to the same file acts as the other program. Its line of 8 raises 600 to
    // 1400.
    const other = openSqlite(getDbPath());
    other.prepare(setPayments).run(JSON.stringify(lines(8)), third);
    other.close();
    expect(expected()).toBe(1400);
  });

  it('finds its lines without reading through the bills', async () => {
    const shift = await openShift(shop.owner);
    const query = `EXPLAIN QUERY PLAN WITH ${prepareShiftLines()} SELECT * FROM shift_lines`;
    const plan = JSON.stringify(getDatabase().prepare(query).all(shiftBindings(shift, END)));
    expect(plan).toContain('SEARCH b USING INTEGER PRIMARY KEY');
    // Neither the bills nor the table of line owners may be read in full, as the cost would then
    // grow with the shop's whole history.
    expect(plan).not.toMatch(/SCAN (b|(temp\.)?payment_line_owners)\b/);
  });

  it('sums its unpaid bills and names the five newest', () => {
    const unpaid = Array.from({ length: 6 }, () => storeBill([], { total: 3, balance: 1.125 }));
    storeBill([], { total: 3, balance: 3 }, { status: 'cancelled' });
    storeBill([], { total: 3, balance: 0 });
    storeBill([], { total: 3, balance: 3, created_at: noon(9) });

    const summary = shiftUnpaidBillsInWindow(now(), now());
    // Each balance of 1.125 is rounded to 113 before adding, giving 678; rounding the sum of 6.75
    // would give 675. The window starts and ends at the same moment, so both ends are inclusive.
    expect(summary).toMatchObject({ count: 6, bill_count: 6, pending_cents: 6 * 113 });
    expect(summary.sample.map(({ bill_id }) => bill_id)).toEqual(unpaid.slice(1).reverse());
  });
});
