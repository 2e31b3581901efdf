/*
 * Downloads the X, Z and shift reports as CSV, XLSX and HTML and checks what a reader of each
 * format gets. Most tests start from the same worked day, so the same figures return in different
 * forms, such as 72 expected and 65 counted in the drawer. Some then overwrite stored JSON columns
 * with SQL, to reach contents that the worked day does not produce. The exports are read after
 * that, since they render what is stored.
 */
import ExcelJS from 'exceljs';
import { expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { report } from '../support/reports.ts';
import { closeShift, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { workDay } from './worked-day.ts';

const shop = useShop();
const download = (path: string) => shop.owner.get(`/api/reports/${path}`);

async function workbookOf(path: string) {
  // If the downloaded bytes are a view into a larger buffer, copying them into a new Uint8Array
  // gives a buffer that holds just the workbook.
  const workbook = await new ExcelJS.Workbook().xlsx.load(new Uint8Array((await download(path)).bytes).buffer);
  return workbook.worksheets.map((sheet) => ({
    name: sheet.name,
    view: sheet.views[0],
    rows: sheet.getSheetValues().flatMap((row) => (Array.isArray(row) ? [row.slice(1)] : [])),
  }));
}

it("writes a day's Z as CSV, in store time and with its note made inert", async () => {
  await workDay(shop);
  const { body, headers } = await download('z-report/export?format=csv');
  expect(headers.get('content-disposition')).toBe('attachment; filename="z-report-Z3-2026-03-10.csv"');
  // The whole text is compared, so row order, empty columns and the final newline count too. The
  // figures agree with each other: 50 float + 40 cash + 5 in - 3 out - 20 dropped = 72 expected,
  // and 65 - 72 = -7. The note starts with an equals sign, so it gets an apostrophe that makes a
  // spreadsheet take it as text, and its quotes are doubled as CSV requires.
  expect(body).toBe(`section,field,name,role,count,value
summary,Business Date,,,,2026-03-10
summary,Period Start,,,,2026-03-10 00:00
summary,Period End,,,,2026-03-11 00:00
summary,Gross Sales,,,,52
summary,Refunds,,,,2
summary,Net Collections,,,,50
summary,Bill Count,,,,4
summary,Expected Cash in Drawer,,,,72
summary,Opening Float,,,,50
summary,Pay-in Total,,,,5
summary,Pay-out Total,,,,3
summary,Safe Drops,,,,20
summary,Register Total,,,,50
summary,Tax Collected,,,,0
summary,Paid With Bonuses,,,,0
summary,Ingredient Cost,,,,0
summary,Expenses,,,,0
summary,Shift Payroll,,,,0
summary,Salary Expenses Not Counted,,,,0
summary,Net Profit,,,,50
summary,Z Number,,,,3
summary,Closed At,,,,2026-03-10 08:09
summary,Closed By,,,,Olive Owner
summary,Notes,,,,"'=SUM(A1) <b>""late""</b>"
summary,Counted Cash,,,,65
summary,Cash Variance,,,,-7
payment,,cash,,5,40
payment,,card,,1,10
staff,,ann,cashier,3,48
staff,,Olive Owner,owner,1,4
`);
});

it('writes workbooks that a reader opens again, relabelled only when a language is asked for', async () => {
  const { first } = await workDay(shop);
  // A lang of one encoded space counts as no language, so the sheet keeps the labels that the CSV
  // uses.
  const [summary, payments, staff] = await workbookOf('x-report/export?format=xlsx&lang=%20');
  expect(summary).toMatchObject({ name: 'Summary', view: { state: 'frozen', ySplit: 1 } });
  expect(summary?.rows).toContainEqual(['Expected Cash in Drawer', 72]);
  // Net Profit is the last row here, whereas the Z goes on with its number, closing time and
  // count.
  expect(summary?.rows.at(-1)).toEqual(['Net Profit', 50]);
  expect(payments?.rows).toEqual([
    ['Method', 'Count', 'Total'],
    ['cash', 5, 40],
    ['card', 1, 10],
  ]);
  expect(staff?.rows[1]).toEqual(['ann', 'cashier', 3, 48]);

  const shift = await workbookOf(`shift-closures/${first.closure_id}/export?format=xlsx&lang=en`);
  expect(shift.map(({ name }) => name)).toEqual(['Summary', 'Payment methods', 'Staff sales']);
  expect(shift[0]?.rows).toEqual(
    expect.arrayContaining([
      ['Cashier', 'ann'],
      ['Difference', -8],
    ]),
  );
  expect(shift[0]?.rows.flat()).not.toContain('Net profit');
});

it('keeps out of a workbook the characters that XML forbids', async () => {
  await openShift(shop.owner);
  // XML 1.0 allows neither U+FFFE, U+FFFF nor U+0001. The first two come back as the replacement
  // character and the control character disappears. The emoji, a surrogate pair in the string,
  // must survive whole.
  const { closure_id } = await closeShift(shop.owner, 0, { notes: 'a\uFFFEb\uFFFFc\u0001d 🍰' });
  const [summary] = await workbookOf(`shift-closures/${closure_id}/export?format=xlsx`);
  expect(summary?.rows).toContainEqual(['Notes', 'a\uFFFDb\uFFFDcd 🍰']);
});

it('writes a page that keeps every figure readable by machine and shows markup as text', async () => {
  await workDay(shop);
  // The first component has no title and gives its rate as a string: the page names it Tax and
  // leaves the rate empty. The second has a numeric rate, which is shown as 7%.
  sql(`UPDATE cash_closures SET tax_components_json = '[{"rate":"5","amount":1234.5},{"title":"VAT","rate":7}]'`).run();
  const page = await report(shop.owner, 'z-report/export?format=html');
  const note = '=SUM(A1) &lt;b&gt;&quot;late&quot;&lt;/b&gt;';
  // The data attributes carry the plain number while the visible text is formatted, as with 1234.5
  // and $1,234.50. The note is escaped both in the attribute and in the text.
  for (const fragment of [
    '<html lang="en" dir="ltr">',
    '<title>Corner Café — Z report #3 — 2026-03-10</title>',
    '<th scope="row">Gross sales</th><td class="num" data-value="52">$52.00</td>',
    '-$7.00 <span class="exact-num">(-7)</span>',
    '<th scope="row">Shift Payroll</th><td data-value="0"><span class="bidi-text" dir="auto">0</span>',
    `<td data-value="${note}"><span class="bidi-text" dir="auto">${note}</span>`,
    '<tr data-section="payment" data-method="cash" data-count="5" data-total="40">',
    '<tr data-section="tax" data-title="Tax" data-rate="" data-amount="1234.5">',
    '$1,234.50 <span class="exact-num">(1234.5)</span>',
    'data-col="rate" data-value="7">7%</td>',
    'data-col="role" data-value="cashier">Cashier</td>',
  ]) {
    expect(page).toContain(fragment);
  }
  expect(page).not.toContain('<b>');
});

it('reads right to left in Arabic, with times and figures as they were', async () => {
  await workDay(shop);
  const [summary] = await workbookOf('z-report/export?format=xlsx&lang=ar');
  // Any Arabic letter in the sheet name will do, so rewording the translation does not break the
  // test.
  expect(summary).toMatchObject({ name: expect.stringMatching(/\p{Script=Arabic}/u), view: { rightToLeft: true } });
  // This label has no translation and stays in English, with its figure intact.
  expect(summary?.rows).toContainEqual(['Shift Payroll', 0]);
  const page = await report(shop.owner, 'z-report/export?format=html&lang=ar');
  expect(page).toContain('<html lang="ar" dir="rtl">');
  // The time is marked left to right, so that the surrounding Arabic text does not reorder its
  // parts. The metric name below stays English for machine readers.
  expect(page).toContain('<span class="bidi-text" dir="ltr">2026-03-10 08:09</span>');
  expect(page).toContain('data-metric="Cash Variance" data-value="-7"');
});

it('exports an empty shift without the rows that have nothing to say', async () => {
  await openShift(shop.owner);
  const path = `shift-closures/${(await closeShift(shop.owner)).closure_id}/export`;
  const page = await report(shop.owner, `${path}?format=html`);
  expect(page).toContain('Shift report Z#1 — 2026-03-10');
  expect(page).toContain('<tr class="empty-row"><td colspan="3">No data</td></tr>');
  expect(page).not.toMatch(/"taxes"|Opening Float|Late Offline/);

  // Once late sales are stored, their two rows appear between the drops and the Z number, with
  // 1250 cents written as 12.5.
  sql(`UPDATE cash_closures SET late_offline_json = '{"count":2,"total_cents":1250}'`).run();
  expect(await report(shop.owner, `${path}?format=csv`)).toContain(
    'Safe Drops,,,,0\nsummary,Late Offline Sales,,,,2\nsummary,Late Offline Sales Total,,,,12.5\nsummary,Z Number',
  );
});
