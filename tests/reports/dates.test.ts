/*
 * Pins down which business day a sale or refund belongs to in each report, and how the routes
 * treat dates they cannot use. The first part sells around the start of daylight saving time and
 * compares many reports for the same three dates. The second part sends bad or missing dates and
 * checks the exact message, the diagnostic record and the status without a country. Defaults
 * matter throughout: a start or end that is left out falls back to today, which is 10 March 2026
 * in these tests.
 */
import { describe, expect, it } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { waitForDiagnostics } from '../../src/shop/diagnostics/background.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import { aggregates } from '../support/diagnostics.ts';
import { addProduct } from '../support/menu.ts';
import { report } from '../support/reports.ts';
import { line, sell } from '../support/sale.ts';
import { openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { csvPart, refund } from './trading-day.ts';

const shop = useShop();
const get = (path: string) => report(shop.owner, path);

describe('business days', () => {
  it('put each sale on one date around a 23-hour day, and a refund where each report wants it', async () => {
    upsertSettings({ business_day_start_time: '04:00' });
    const product = await addProduct(shop.owner, { price: 1 });
    // 7 March runs from 04:00 EST to 04:00 EDT.
    const times = ['07T08:59:59', '07T09:00:00', '08T07:59:59', '08T08:00:00'];
    const bills: Json[] = [];
    for (const [index, time] of times.entries()) {
      clock.set(`2026-03-${time}Z`);
      // The shift opens after the clock has moved to the first sale, so it does not begin later
      // than the sales made in it.
      if (index === 0) await openShift(shop.owner);
      // Quantities of 1, 2, 4 and 8 at a price of 1 give every combination of sales its own sum.
      // The 6 expected for 7 March can only be 2 + 4.
      bills.push((await sell(shop.owner, [line(product, 2 ** index)])).bill);
    }
    // The clock still stands on 8 March, while the bill is from 7 March. Reports by refund date
    // show 8 - 0.5 = 7.5 for the 8th, and the one by bill date shows 6 - 0.5 = 5.5 for the 7th.
    await refund(shop, { bill_id: bills[2].id, amount: 0.5 });

    const figuresOf = async (date: string) => {
      const range = `start_date=${date}&end_date=${date}`;
      const daily = (await csvPart(shop.owner, 'daily', `date=${date}`))[0]?.split(',') ?? [];
      const { aov, ordersAnalyzed } = await get(`insights?${range}`);
      const { sales } = await get(`sales?${range}`);
      // Column 17, counted from 0, holds the bill total, so adding it up over the rows of a date
      // gives what was sold.
      const customerRows: string[] = (await get(`customer-sales/export?format=csv&${range}`)).split('\n');
      return {
        sold: [
          sales.dailySales.find((day: Json) => day.date === date).sales,
          (await get(`topProducts?${range}`)).topProducts[0].total_quantity,
          Number(daily[3]),
          customerRows.filter((row) => row.startsWith(date)).reduce((sum, row) => sum + Number(row.split(',')[17]), 0),
        ],
        byRefundDate: [
          (await get(`summary?date=${date}`)).summary.bills.collected,
          sales.byPaymentMethod[0].total,
          aov * ordersAnalyzed,
          (await get(`staff-analytics?from=${date}&to=${date}`)).totals.sales_cents / 100,
          Number(daily[5]),
        ],
        byBillDate: (await get(`financial-summary?start_date=${date}`)).financialSummary.netCollected,
      };
    };
    for (const [date, sold, byRefundDate, byBillDate] of [
      ['2026-03-06', 1, 1, 1],
      ['2026-03-07', 6, 6, 5.5],
      ['2026-03-08', 8, 7.5, 8],
    ] as const) {
      const expected = { sold: Array(4).fill(sold), byRefundDate: Array(5).fill(byRefundDate), byBillDate };
      expect(await figuresOf(date), date).toEqual(expected);
    }
    // Asked without a date, this follows the clock, which the last sale left on 8 March.
    expect((await get('daily-stats')).sales).toBe(7.5);
    // The sale at 03:59 on Sunday's clock is Saturday's.
    expect(await get('insights?end_date=2026-03-07')).toMatchObject({
      busiestHour: { hour: 3, orderCount: 1 },
      busiestDayOfWeek: { dayIndex: 6, orderCount: 2 },
    });
  });
});

describe('refusals', () => {
  // An empty value such as "start_date=" is a wrong format and not a missing date. So is a
  // parameter given twice.
  const FORMAT = 'start_date and end_date must use YYYY-MM-DD format';
  const REVERSED = 'start_date must be on or before end_date';
  const EXPORT = 'daily-sales/export?format=xlsx&';

  // Several cases sit just past a limit, counting both ends. The whole of 2024 is 366 days against
  // 365, 1 January to 4 April 2026 is 94 against 93, and 9 March 2025 up to today is 367 against
  // 366. A lone end date of 9 March is reversed because the start defaults to the 10th.
  it.each([
    ['financial-summary?start_date=', FORMAT],
    ['financial-summary?end_date=2026-03-09', REVERSED],
    ['tax-components?start_date=2026-03-11', REVERSED],
    ['recentOrders?date=2023-02-29', 'date must use YYYY-MM-DD format'],
    ['recentOrders?date=2026-03-10&end_date=x', FORMAT],
    ['recentOrders?date=2026-03-10&end_date=2026-03-10', 'date cannot be combined with start_date or end_date'],
    ['insights?start_date=2024-01-01&end_date=2024-12-31', 'start_date and end_date range must not exceed 365 days'],
    ['stamp-card?start_date=2026-03-10&start_date=2026-03-10', FORMAT],
    ['loyalty-bonus?start_date=2026-03-10&end_date=2026-03-09', REVERSED],
    ['staff-analytics?to=', 'from and to must use YYYY-MM-DD format'],
    ['staff-analytics?from=2026-03-11&to=2026-03-12', 'from must not be after to'],
    ['staff-analytics?from=2025-03-09', 'range must not exceed 366 days'],
    ['daily-sales/export?date=&format=pdf', 'Invalid date; expected a valid YYYY-MM-DD calendar date'],
    ['daily-sales/export?format=XLSX', 'format must be xlsx, csv, or html'],
    [
      'daily-sales/export?format=csv',
      'CSV export requires part=summary, part=daily, part=taxes, part=items or part=payments',
    ],
    [`${EXPORT}date=2026-03-10&from=`, 'Specify either date or from/to date range, not both'],
    [`${EXPORT}from=2026-03-10`, 'Both from and to dates (YYYY-MM-DD) are required for a range export'],
    [`${EXPORT}from=2026-02-30&to=2026-03-10`, 'Invalid from or to date; expected valid YYYY-MM-DD calendar dates'],
    [`${EXPORT}from=2026-03-10&to=2026-03-09`, 'Invalid date range: to date must be on or after from date'],
    [`${EXPORT}from=2026-01-01&to=2026-04-04`, 'Date range exceeds maximum of 93 days (requested 94 days)'],
    ['customer-sales/export', 'format must be xlsx or csv'],
    ['customer-sales/export?format=csv&end_date=2026-03-09', 'start_date must not be after end_date'],
    [
      'customer-sales/export?format=csv&start_date=2023-12-31&end_date=2024-12-31',
      'Date range must not exceed 366 days',
    ],
  ])('%s', async (path, error) => {
    const { status, body } = await shop.owner.get(`/api/reports/${path}`);
    expect([status, body]).toEqual([400, { error }]);
  });

  it('are recorded for the dashboard only', async () => {
    // Of these three refused requests, the first two leave a record and stamp-card leaves none.
    for (const path of ['financial-summary?end_date=', 'sales?end_date=2026-01-01', 'stamp-card?end_date=']) {
      await shop.owner.get(`/api/reports/${path}`);
    }
    // Records are written in the background, so reading them without this wait could find too few.
    await waitForDiagnostics();
    expect(aggregates().map((row) => JSON.stringify(row))).toEqual([
      expect.stringContaining('hb.backend.reports.financial_summary.date_range'),
      expect.stringMatching(/hb.backend.reports.date_range.invalid.*reversed_range/),
    ]);
  });

  it('differ by route in a store without a country', async () => {
    sql("DELETE FROM settings WHERE key = 'country'").run();
    // With a country, the empty start date would get a 400 for its format. The 409 shows that the
    // missing country is noticed first.
    const statuses = { 'insights?start_date=': 409, 'daily-sales/export': 409, recentOrders: 200, 'stamp-card': 500 };
    for (const [path, status] of Object.entries({
      ...statuses,
      'staff-analytics': 500,
      'customer-sales/export?format=csv': 500,
    })) {
      expect((await shop.owner.get(`/api/reports/${path}`)).status, path).toBe(status);
    }
  });
});

it('reports loyalty for a lone date', async () => {
  await shop.owner.post('/api/customers', { name: 'Ada', phone: '+12125550123' }).ok();
  expect(await get('loyalty-bonus')).toMatchObject({ membersTotal: 1, newMembers: 1 });
  // A start without an end means that one day. The customer joined on the 10th, so the 9th has no
  // new member, while the total still counts everyone.
  expect(await get('loyalty-bonus?start_date=2026-03-09')).toMatchObject({ membersTotal: 1, newMembers: 0 });
  expect(await get('stamp-card')).toMatchObject({ stampsEarned: 0, gifts: [], scans: 0 });
});
