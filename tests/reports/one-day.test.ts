/*
 * Checks every figure of one rung-up day, first on the dashboard routes and then in the exports.
 * The day is prepared once and has four paid bills, one order still pending, a discount of 5 and a
 * refund of 6.6. The same totals recur in different reports, so a change in one expectation
 * usually has to agree with the others. The export tests also compare workbook, CSV and page with
 * each other, in English and in Arabic, and check who may see costs.
 */
import type { Worksheet } from 'exceljs';
import { describe, expect, it } from 'vitest';
import { sqlValue } from '../../src/db/sql.ts';
import type { Json } from '../support/client.ts';
import { clock } from '../support/clock.ts';
import type { Menu } from '../support/menu.ts';
import { report } from '../support/reports.ts';
import { useShop } from '../support/shop.ts';
import { enableTax } from '../support/tax.ts';
import { csvPart, ringUpDay, workbookAt } from './trading-day.ts';

let menu: Menu;
const shop = useShop({
  prepare: async (prepared) => {
    menu = await ringUpDay(prepared);
  },
});

/**
 * The figures are sums of fractions, which floating point may miss by a tiny amount, so they are
 * compared to 8 decimals.
 */
const near = (value: number) => expect.closeTo(value, 8);
const get = (path: string) => report(shop.owner, path);

/**
 * Card is 10 + 15.4 = 25.4. Cash is 6.5 + 5.5 + 17.6 less the refund of 6.6, which leaves 23, and
 * its count of 4 is three payments and the refund.
 */
const METHODS = [
  { method: 'card', count: 2, total: near(25.4) },
  { method: 'cash', count: 4, total: near(23) },
];

describe('the dashboard', () => {
  it('shows the day as it was rung up', async () => {
    expect(await get('daily-stats')).toEqual({
      sales: near(48.4),
      runningOrders: 1,
      pendingOrders: 1,
      tablesOccupied: 0,
      avgTableTurnMinutes: 30,
      avgCurrentOccupancyMinutes: null,
      paymentMethods: METHODS,
    });
    // This route answers a date it cannot read with today's figures, where others refuse with a
    // 400.
    expect((await get('summary?date=nonsense')).summary).toMatchObject({
      date: '2026-03-10',
      orders: { count: 4 },
      bills: { count: 4, total: near(55), collected: near(48.4) },
      customers: { new: 1 },
      paymentMethods: METHODS,
    });
    // The two figures of 55 differ in kind. Net revenue is the items before the order discount,
    // and the amount collected is 55 - 5 discount + 5 tax. The margin uses only items with a known
    // cost: (45 - 18) / 45 = 60 percent.
    expect((await get('financial-summary')).financialSummary).toMatchObject({
      grossCollected: near(55),
      refunded: 6.6,
      netCollected: near(48.4),
      billCount: 4,
      refundCount: 1,
      averageOrderValue: near(12.1),
      paymentMethods: METHODS,
      refunds: [{ amount: 6.6, method: 'cash', reason: 'Cold', approved_by_name: 'Olive Owner' }],
      // The refunded teas stay; sandwiches and cakes have a cost.
      profitability: {
        total_quantity: 9,
        net_revenue: 55,
        known_cost_revenue: 45,
        ingredient_cost: 18,
        margin_percent: 60,
      },
    });
  });

  it('lists taxes, products, orders and tables', async () => {
    const { taxComponents } = await get('tax-components');
    expect(taxComponents).toMatchObject({ billCount: 4, taxAmount: 5 });
    expect(taxComponents.components).toEqual(
      expect.arrayContaining([
        { title: 'State', rate: 6, amount: 3 },
        { title: 'City', rate: 4, amount: 2 },
      ]),
    );
    // Coffee counts 2 here because the pending order is included, while the items export counts
    // only the one that was paid. The teas are absent from this list. Coffee has no cost, so its
    // profit is null and not 0.
    const { topProducts, profitability } = await get('topProducts');
    expect(
      topProducts.map((p: Json) => [p.product_name, p.total_quantity, p.total_revenue, p.order_count, p.profit]),
    ).toEqual([
      ['Cake', 3, 15, 1, 9],
      ['Sandwich', 3, 30, 2, 18],
      ['Coffee', 2, 8, 2, null],
    ]);
    // The products add up to 3 + 3 + 2 = 8 pieces and 15 + 30 + 8 = 53. The profit of 27 leaves
    // coffee out, hence "partial".
    expect(profitability).toMatchObject({ total_quantity: 8, net_revenue: 53, profit: 27, cost_status: 'partial' });
    // An empty limit yields one product, whereas 1.5 still yields all three.
    expect((await get('topProducts?limit=')).topProducts).toHaveLength(1);
    expect((await get('topProducts?limit=1.5')).topProducts).toHaveLength(3);

    expect((await get('recentOrders?limit=3')).recentOrders).toMatchObject([
      { status: 'pending', items: [{ product_name: 'Coffee' }] },
      { customer_name: 'Ada' },
      { table_name: 'T1' },
    ]);
    // The table's 20.9 is its two bills, 5.5 and 15.4. The time of the last order is in UTC, so
    // 13:00 is 09:00 in the shop.
    expect(await get('tables')).toMatchObject({
      tableStats: [{ number: 'T1', total_orders: 1, total_revenue: 20.9, last_order_at: '2026-03-10 13:00:00' }],
      tableUtilization: { occupied: 0, available: 1, total: 1 },
    });
  });

  it('gives insights and the staff page', async () => {
    // The 7.9 days are cut to 7. Day index 2 is a Tuesday, counted from Sunday as 0, and among the
    // days without orders the first one is named the idlest.
    expect(await get('insights?days=7.9')).toMatchObject({
      windowDays: 7,
      aov: near(12.1),
      ordersAnalyzed: 4,
      topStaff: [{ name: 'Olive Owner', orderCount: 4, ingredientCost: 18 }],
      topCategories: [
        { name: 'Food', quantity: 6, revenue: 45 },
        { name: 'Drinks', quantity: 2, revenue: 8 },
      ],
      busiestHour: { hour: 9, orderCount: 3 },
      idlestHour: { hour: 8, orderCount: 1 },
      busiestDayOfWeek: { dayIndex: 2, orderCount: 4 },
      idlestDayOfWeek: { dayIndex: 0, orderCount: 0 },
    });
    // Moves the clock to 10:00 in the shop, so that the shift still open has a fixed length of 120
    // minutes. The end date in 2027 is brought back to today. Amounts on this page are in cents:
    // 4840 over 4 bills is 1210.
    clock.set('2026-03-10T14:00:00Z');
    expect(await get('staff-analytics?from=2026-03-09&to=2027-01-01')).toMatchObject({
      to: '2026-03-10',
      totals: {
        sales_cents: 4840,
        bill_count: 4,
        avg_check_cents: 1210,
        paid_minutes: 120,
        discount_total: 5,
        missing_days: 1,
      },
      shifts: [
        { is_open: true, sales_cents: 4840, variance_cents: null, sellers: [{ name: 'Olive Owner', orders: 4 }] },
      ],
      issues: [
        { kind: 'refund', amount_cents: 660, approved_by: 'Olive Owner' },
        { kind: 'voided', item: 'Tea', name: 'Olive Owner' },
      ],
      discounts: [{ amount: 5, reason: 'Regular', user_id: shop.owner.id }],
    });
  });

  it('keeps costs, money and exports from a manager', async () => {
    const manager = await shop.as('manager');
    const shown = JSON.stringify([await report(manager, 'topProducts'), await report(manager, 'insights')]);
    // Proves that the manager does get the products, so the next check is not passed by an empty
    // answer. That check runs on the whole JSON text and so covers field names as well as values.
    expect(shown).toContain('Sandwich');
    expect(shown).not.toMatch(/cost|profit|margin/i);
    for (const path of [
      'financial-summary',
      'accounting-check',
      'loyalty-bonus',
      'daily-sales/export',
      'customer-sales/export',
    ]) {
      expect((await manager.get(`/api/reports/${path}?format=xlsx`)).status, path).toBe(403);
    }
    // The empty body has no phone number, yet the answer names the missing permission, so
    // permission is checked before the content.
    const message = await manager.post('/api/reports/daily-sales/whatsapp', {});
    expect(message.body.permission).toBe('reports.daily-sales.export');
    expect((await (await shop.as('cashier')).get('/api/reports/daily-stats')).status).toBe(403);
  });
});

describe('the sales exports', () => {
  // Drops leading columns, such as the product id, that the expected rows leave out. It splits at
  // each comma and therefore suits rows without commas inside a field.
  const withoutFirst = (count: number) => (row: string) => row.split(',').slice(count).join(',');

  it('reconcile, and stay as they are when prices, costs and taxes change', async () => {
    // The changes come after the sales. Three sandwiches must still cost 12 in ingredients and not
    // 150, and the tax must stay at 10 percent in all.
    await shop.owner.put(`/api/products/${menu.sandwich.id}`, { price: 99, cost_price: 50 }).ok();
    await enableTax(shop.owner, { rate: 25 });

    expect(await csvPart(shop.owner, 'daily')).toEqual(['2026-03-10,3,4,55,6.6,48.4,5,5,0,0,0,45,18,27,60,partial']);
    // The taxable 50 is the 55 of items less the discount of 5. State tax is 6 percent of it, 3,
    // and city tax 4 percent, 2, which together equal the tax stored on the bills.
    expect(await csvPart(shop.owner, 'taxes')).toEqual([
      '2026-03-10,State,6,50,3,53,true,false,false,',
      '2026-03-10,City,4,50,2,52,true,false,false,',
    ]);
    expect(sqlValue<number>('SELECT TOTAL(tax_amount) FROM bills').get()).toBeCloseTo(5);
    // The order discount has a row of its own with no quantity, so the net column adds up to 30 +
    // 15 + 6 + 4 - 5 = 50, the taxable amount above.
    expect((await csvPart(shop.owner, 'items')).map(withoutFirst(1))).toEqual([
      'Sandwich,,3,30,0,30,3,12,18,60,known',
      'Cake,,3,15,0,15,1.5,6,9,60,known',
      'Tea,,2,6,0,6,0.6,,,,unknown',
      'Coffee,,1,4,0,4,0.4,,,,unknown',
      'Order discounts,,0,0,5,-5,0,,,,',
    ]);
    // These five payments add up to 55, the gross amount. The refund is not among them.
    expect((await csvPart(shop.owner, 'payments')).map(withoutFirst(2))).toEqual([
      '2026-03-10 08:00:00,card,10,T-1',
      '2026-03-10 08:00:00,cash,6.5,',
      '2026-03-10 09:30:00,cash,5.5,',
      '2026-03-10 09:30:00,card,15.4,',
      '2026-03-10 09:30:00,cash,17.6,',
    ]);
    // The days before and after have no sales, so the wider range changes the dates and the day
    // count but none of the totals.
    const summary = await csvPart(shop.owner, 'summary', 'from=2026-03-09&to=2026-03-11');
    expect(summary.join(' ')).toBe(
      'business_date,2026-03-09..2026-03-11 from_date,2026-03-09 to_date,2026-03-11 day_count,3 timezone,America/New_York ' +
        'business_day_start,00:00 currency,USD order_count,3 paid_bill_count,4 gross_collected,55 refunds_issued,6.6 ' +
        'net_collected,48.4 tax_total,5 discount_total,5 service_charge_total,0 packaging_charge_total,0 ' +
        'delivery_charge_total,0 known_cost_net_item_sales,45 ingredient_cost_total,18 gross_profit_total,27 ' +
        'gross_margin_percent,60 cost_coverage_status,partial tax_detail_complete,true tax_detail_warning, ' +
        'payment_card,25.4 payment_cash,23',
    );
  });

  it('hold the same figures in the workbook, the CSV parts and the page', async () => {
    // A blank language counts as none, so the sheets keep the plain names that the CSV parts also
    // use. The loop below depends on that when it turns a sheet name into a part.
    const workbook = await workbookAt(shop.owner, 'daily-sales/export?format=xlsx&lang=%20');
    expect(workbook.worksheets.map(({ name }) => name)).toEqual(['Summary', 'Daily', 'Taxes', 'Items', 'Payments']);
    for (const sheet of workbook.worksheets) {
      // Cells are read by position up to the last column, because skipping blank ones would lose
      // commas and shift the row against the CSV.
      const rows = (sheet.getRows(2, sheet.rowCount - 1) ?? []).map((row) =>
        Array.from({ length: sheet.columnCount }, (_, index) => row.getCell(index + 1).text).join(','),
      );
      expect(rows).toEqual(await csvPart(shop.owner, sheet.name.toLowerCase()));
      expect(sheet.views).toMatchObject([{ state: 'frozen', ySplit: 1 }]);
      expect(sheet.getCell('A1').font.bold).toBe(true);
    }
    const cell = (sheet: string, address: string) => {
      const found = workbook.getWorksheet(sheet)?.getCell(address);
      return [found?.value, found?.numFmt];
    };
    // Row 1 holds the headings, so the eighth entry of the summary, the order count, stands in row
    // 9. Money, percentages and counts each have their own format.
    expect([cell('Summary', 'B9'), cell('Summary', 'B11'), cell('Summary', 'B22'), cell('Daily', 'B2')]).toEqual([
      [3, undefined],
      [55, '#,##0.00'],
      [60, '0.00'],
      [3, '#,##0'],
    ]);
    // Booleans stay booleans in the sheet. The unknown ingredient cost of the tea is an empty
    // text, while the discount row has no cost status at all.
    expect([cell('Taxes', 'G2'), cell('Items', 'I4'), cell('Items', 'L6')]).toEqual([
      [true, undefined],
      ['', undefined],
      [null, undefined],
    ]);

    // The page carries the raw values in data attributes next to the formatted text, so they can
    // be compared with the CSV directly.
    const page: string = await get('daily-sales/export?format=html');
    const metrics = [...page.matchAll(/data-metric="(\w+)" data-value="([^"]*)"/g)].map(
      ([, name, value]) => `${name},${value}`,
    );
    expect(metrics).toEqual(await csvPart(shop.owner, 'summary'));
    // Relies on each item standing on a single line of the page.
    const items = page.split('\n').filter((row) => row.includes('data-section="item"'));
    const values = items.map((row) =>
      [...row.matchAll(/data-(?:product-id|value)="([^"]*)"/g)].map(([, raw]) => raw).join(','),
    );
    expect(values).toEqual(await csvPart(shop.owner, 'items'));
    for (const text of [
      '<html lang="en" dir="ltr">',
      'Sales report — 2026-03-10',
      '>$50.00 †<',
      '>6%<',
      '>60%<',
      '† Several taxes',
    ]) {
      expect(page).toContain(text);
    }
    // The day has no service charge and its tax detail is complete, so neither that column nor the
    // warning may appear.
    expect(page).not.toMatch(/data-col="service_charge_total"|data-tax-warning/);
  });

  it('relabel the workbook for a language', async () => {
    const workbook = await workbookAt(shop.owner, 'daily-sales/export?format=xlsx&lang=en');
    // The gap skips the second sheet, "By day", which is checked by name only.
    const [summary, , taxes, items, payments] = workbook.worksheets;
    expect(workbook.worksheets.map(({ name }) => name)).toEqual([
      'Summary',
      'By day',
      'Taxes',
      'Sales by item',
      'Payment methods',
    ]);
    expect(['A11', 'B11', 'B23', 'B24', 'A26'].map((address) => summary?.getCell(address).value)).toEqual([
      'Gross Collections',
      55,
      'Partial',
      'Yes',
      'Card',
    ]);
    // The CSV's false becomes "No", but the empty cost status of the discount row must stay null
    // and not turn into a word.
    expect([taxes?.getCell('H2').value, items?.getCell('L6').value, payments?.getCell('D3').value]).toEqual([
      'No',
      null,
      'Cash',
    ]);
  });

  it('read right to left in Arabic, with every figure unchanged', async () => {
    const sheetsIn = async (language: string) =>
      (await workbookAt(shop.owner, `daily-sales/export?format=xlsx&lang=${language}`)).worksheets;
    // Keeps the numbers alone, since labels differ between the languages while the amounts and
    // their order may not.
    const figuresOf = (sheet: Worksheet) =>
      sheet
        .getSheetValues()
        .flat()
        .filter((value) => typeof value === 'number');
    // The regional code ar-EG is enough to get the Arabic labels.
    const [english, arabic] = [await sheetsIn('en'), await sheetsIn('ar-EG')];

    expect(arabic.map(({ name }) => name)).toEqual([
      'الملخص',
      'حسب اليوم',
      'الضرائب',
      'المبيعات حسب الصنف',
      'طرق الدفع',
    ]);
    for (const { views } of arabic) expect(views).toMatchObject([{ rightToLeft: true }]);
    for (const { views } of english) expect(views).not.toMatchObject([{ rightToLeft: true }]);
    expect(['A11', 'B11'].map((address) => arabic[0]?.getCell(address).value)).toEqual(['إجمالي التحصيلات', 55]);
    expect(arabic.map(figuresOf)).toEqual(english.map(figuresOf));

    const page = await shop.owner.get('/api/reports/daily-sales/export?format=html&lang=ar');
    expect(page.body).toContain('<html lang="ar" dir="rtl">');
  });

  it('give each line its customer, and each bill its total once', async () => {
    // 30 February does not exist. This export falls back to today instead of refusing, as the file
    // name shows.
    const { body, headers } = await shop.owner.get(
      '/api/reports/customer-sales/export?format=csv&start_date=2024-02-30',
    );
    expect(headers.get('content-disposition')).toBe('attachment; filename="customer-sales-2026-03-10.csv"');
    // The slice drops the headings and the empty piece after the last line break. A bill's total
    // stands on its first line and is blank on the others, so the column can be added up. The
    // first bill is (20 - 5) plus 10 percent tax, which is 16.5.
    expect(body.split('\n').slice(1, -1).map(withoutFirst(4))).toEqual([
      'takeaway,,,,,Sandwich,,2,20,0,20,2,card; cash,16.5',
      'dine_in,,,,,Cake,,1,5,0,5,0.5,cash,5.5',
      'dine_in,,,,,Cake,,2,10,0,10,1,card,15.4',
      'dine_in,,,,,Coffee,,1,4,0,4,0.4,card,',
      "takeaway,Ada,1,'+12125550123,,Sandwich,,1,10,0,10,1,cash,17.6",
      "takeaway,Ada,1,'+12125550123,,Tea,,2,6,0,6,0.6,cash,",
    ]);
    const [sheet] = (await workbookAt(shop.owner, 'customer-sales/export?format=xlsx&lang=en')).worksheets;
    expect(sheet?.autoFilter).toBe('A1:R1');
    // Looks for columns with a value longer than their width, which would be shown cut off. The
    // list must be empty.
    const cutOff = sheet?.columns.filter(({ values = [], width = 0 }) =>
      values.some((value) => String(value).length > width),
    );
    expect(cutOff).toEqual([]);
    // The phone number has no apostrophe here, unlike in the CSV. The text format "@" checked
    // below keeps it from being read as a number.
    expect(['F1', 'E3', 'Q2', 'H6'].map((address) => sheet?.getCell(address).value)).toEqual([
      'Customer',
      'Dine in',
      'Card; Cash',
      '+12125550123',
    ]);
    expect(['H6', 'L2', 'R2'].map((address) => sheet?.getCell(address).numFmt)).toEqual(['@', '#,##0.###', '#,##0.00']);
  });
});
