import { describe, expect, it } from 'vitest';
import { initDatabase } from '../../src/db/open.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { clock } from '../support/clock.ts';
import { report } from '../support/reports.ts';
import { line, sell } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { refund, TODAY, workDay } from './worked-day.ts';

const shop = useShop();

describe.each([
  ['USD', 100],
  ['JPY', 1],
  ['KWD', 1000],
])('a day worked by hand in %s', (currency, unit) => {
  it('gives the same figures in the preview, the closes, the X report and the reconciliation', async () => {
    upsertSettings({ currency });
    const { early, coffees, preview, first, second, xReport, z } = await workDay(shop, unit);
    const get = (path: string) => report(shop.owner, path);

    const firstDrawer = {
      opening_float_cents: 50 * unit,
      cash_sales_cents: 20 * unit,
      cash_refunds_cents: 0,
      pay_in_cents: 5 * unit,
      pay_out_cents: 3 * unit,
      safe_drop_cents: 20 * unit,
      expected_cash_cents: 52 * unit,
    };
    expect(preview).toMatchObject({
      opened_by_name: 'ann',
      unpaid_in_shift: { count: 1, pending_cents: 18 * unit },
      sales: { bill_count: 3, gross_collected_cents: 30 * unit, late_offline: { count: 0, total_cents: 0 } },
      expected_cash: firstDrawer,
      reconcile: {
        checks: [
          { kind: 'cash', amount_cents: 8 * unit, cashier_name: 'ann', at: '2026-03-10 12:02:00' },
          { kind: 'card', amount_cents: 10 * unit },
          { kind: 'cash', amount_cents: 12 * unit },
        ],
        pay_outs: [{ reason: 'Milk', amount_cents: 3 * unit }],
        unpaid: { count: 1, amount_cents: 18 * unit },
        outside_shift: { count: 0 },
      },
      would_block_close: false,
    });
    expect(first).toMatchObject({ expected_cash_cents: 52 * unit, variance_cents: -8 * unit, handover_cents: 0 });
    expect(second).toMatchObject({
      expected_cash_cents: 60 * unit,
      variance_cents: unit,
      refunded_cents: 2 * unit,
      payment_methods: [{ method: 'cash', count: 1, total_cents: 16 * unit }],
    });

    expect(xReport).toMatchObject({
      periodStart: '2026-03-10 04:00:00',
      grossCollected: 52,
      refunded: 2,
      netCollected: 50,
      billCount: 4,
      paymentMethods: [
        { method: 'cash', count: 5, total: 40 },
        { method: 'card', count: 1, total: 10 },
      ],
      staffSales: [
        { name: 'ann', revenue: 48, orderCount: 3 },
        { name: 'Olive Owner', revenue: 4, orderCount: 1 },
      ],
      openingFloatCents: 50 * unit,
      expectedCashCents: 22 * unit,
      dayProfit: { cash_total_cents: 50 * unit },
      alreadyClosed: false,
      blockingOpenShift: null,
    });
    expect(xReport).not.toHaveProperty('zNumber');
    expect(z).toMatchObject({
      z_number: 3,
      expected_cash_cents: 72 * unit,
      variance_cents: -7 * unit,
      net_collected_cents: 50 * unit,
      closed_by_name: 'Olive Owner',
      day_profit: xReport.dayProfit,
      cash_movements: xReport.cashMovements,
    });
    expect(await get('z-report')).toEqual({ zReport: z });

    expect(await get(`shift-closures/${first.closure_id}/reconcile`)).toMatchObject({
      expected: firstDrawer,
      unpaid: { count: 0 },
      hints: [{ code: 'cash_checks_match_shortage', amount_cents: 8 * unit, orders: [coffees.order.order_number] }],
    });
    expect(await get(`shift-closures/${second.closure_id}/reconcile`)).toMatchObject({
      expected: { cash_sales_cents: 18 * unit, cash_refunds_cents: 2 * unit },
      refunds: [{ order_number: coffees.order.order_number, kind: 'cash' }],
      hints: [{ code: 'cash_refunds' }, { code: 'unexplained_overage', amount_cents: unit }],
    });
    expect(await get('day-reconcile?profit=1')).toMatchObject({
      sold: { cash: { count: 4, cents: 42 * unit }, card: { count: 1, cents: 10 * unit }, total_cents: 52 * unit },
      shifts: [
        { z_number: 1, should_cents: 22 * unit, handed_cents: 14 * unit, drawer_gap_cents: null },
        { z_number: 2, should_cents: 16 * unit, handed_cents: 17 * unit, drawer_gap_cents: 0, previous_cashier: 'ann' },
      ],
      outside_shift: { cash_cents: 4 * unit, orders: [early.order.order_number] },
      cash: { by_checks_cents: 42 * unit, should_cents: 42 * unit, difference_cents: -11 * unit },
      hints: [{ code: 'shift_short' }, { code: 'shift_over' }, { code: 'sales_outside_shift' }],
      day_profit: z.day_profit,
      day_profit_failed: false,
    });

    // The sandwiches that were paid in parts are listed by the shift that took the last part.
    expect((await get(`shift-closures/${first.closure_id}/stock`)).items_sold).toEqual([
      { name: 'Coffee', quantity: 2, total_cents: 8 * unit },
      { name: 'Sandwich', quantity: 1, total_cents: 10 * unit },
    ]);
    expect((await get(`shift-closures/${second.closure_id}/stock`)).items_sold).toEqual([
      { name: 'Sandwich', quantity: 3, total_cents: 30 * unit },
    ]);
    expect((await get('z-report/export?format=csv')).split('\n')).toEqual(
      expect.arrayContaining(['summary,Expected Cash in Drawer,,,,72', 'summary,Cash Variance,,,,-7']),
    );
  });
});

it('leaves the stored closes as they are, and takes no more cash on the closed day', async () => {
  const { coffee, early, z } = await workDay(shop);
  const stored = () => sql('SELECT * FROM cash_closures').all();
  const before = stored();

  await sell(shop.owner, [line(coffee)], { payments: [{ method: 'card' }] });
  await refund(shop, early.bill, { amount: 1, method: 'card' });
  await shop.owner.post(`/api/cash-closures/${z.id}/print`, { registerPrinter: {} }).ok();
  await expect(sell(shop.owner, [line(coffee)])).rejects.toThrow('This day is already closed');
  await expect(refund(shop, early.bill, { amount: 1 })).rejects.toThrow('This day is already closed');
  expect((await shop.owner.post('/api/cash-sessions/open', {})).status).toBe(409);

  initDatabase();
  expect(stored()).toEqual(before);
  expect((await report(shop.owner, 'x-report')).xReport).toMatchObject({ zNumber: 3, grossCollected: 56 });
  clock.advance({ days: 1 });
  expect((await report(shop.owner, 'x-report?date=2025-02-30')).xReport).toMatchObject({
    businessDate: '2026-03-11',
    openingFloatCents: null,
    priorClosedCashCents: 6500,
    priorBusinessDate: TODAY,
  });
});
