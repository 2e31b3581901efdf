/*
 * Covers the daily sales report in its output forms (CSV, workbook, page and WhatsApp text)
 * together with the dataset kept between requests. Most tests put sales in through the API or
 * store bill rows directly, then read the result back through the export routes. Stored rows allow
 * shapes and sizes that a normal sale would not give. The message tests at the end cover its
 * layout, its shortening to 4096 characters and the reasons for a refusal.
 */
import { describe, expect, it } from 'vitest';
import { fillTempIndexes } from '../../src/app/temp-indexes.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { now } from '../../src/db/timestamps.ts';
import { dailySalesDataset, dailySalesRequest } from '../../src/shop/reports/daily-sales/cache.ts';
import { formatDailySalesWhatsAppMessage } from '../../src/shop/reports/daily-sales/message.ts';
import { clock } from '../support/clock.ts';
import { addProduct } from '../support/menu.ts';
import { report } from '../support/reports.ts';
import { line, sell } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { storeBill, storeMethod, TODAY } from '../support/stored-rows.ts';
import { useWhatsApp } from '../whatsapp/stand-in.ts';
import { csvPart, workbookAt } from './trading-day.ts';

const shop = useShop();

async function sellOne(name: string, price = 5) {
  const product = await addProduct(shop.owner, { name, price });
  await sell(shop.owner, [line(product)], { payments: [{ method: 'card', amount: price }] });
}

/**
 * The bill's own fields are spread last, so a test can replace the payment time as well as add
 * amounts.
 */
const storePaid = (payments: unknown, bill = {}) => storeBill(payments, { paid_at: now(), ...bill });

it('never lets a name become a formula or markup', async () => {
  const name = '=1+1<img src="x">';
  await sellOne(name);
  // The CSV gets a leading apostrophe and doubled quotes. The workbook cell below keeps the plain
  // name as a string, and the page escapes it, so each form needs its own expectation.
  expect((await csvPart(shop.owner, 'items'))[0]).toContain(`,"'=1+1<img src=""x"">",`);
  const workbook = await workbookAt(shop.owner, 'daily-sales/export?format=xlsx');
  expect(workbook.getWorksheet('Items')?.getCell('B2').value).toBe(name);
  const page = await report(shop.owner, 'daily-sales/export?format=html');
  expect(page).toContain('data-value="=1+1&lt;img src=&quot;x&quot;&gt;"');
  expect(page).not.toContain('<img');
});

it('reads the forms that older versions stored', async () => {
  const payment_method_id = storeMethod('Credit Card');
  const tax_breakdown = JSON.stringify([{ name: 'GST', rate: 5, amount: 1 }]);
  storePaid({ method: 'custom', payment_method_id, amount: 21 }, { paid_amount: 21, tax_amount: 1, tax_breakdown });
  // None of this odd input reaches the output: the text amount '3' counts as 0, the time 'soon' is
  // left blank, and the numeric transaction id is dropped. Three stored bills give just two
  // payment rows.
  storePaid([7, { amount: '3', timestamp: 'soon', transaction_id: 4 }], { paid_amount: 3, tax_amount: 0.3 });
  storePaid(null, { payment_details: '{oops' });

  const payments = await csvPart(shop.owner, 'payments');
  expect(payments.map((row) => row.split(',').slice(2).join())).toEqual([
    '2026-03-10 08:00:00,Credit Card,21,',
    ',unknown,0,',
  ]);
  // The 0.3 of tax has no breakdown, so it appears under Unknown without a rate. Both rows carry
  // the warning, and the summary below still adds 1 and 0.3 to 1.3.
  expect(await csvPart(shop.owner, 'taxes')).toEqual([
    expect.stringMatching(/^2026-03-10,GST,5,,1,,false,false,true,Incomplete historical/),
    expect.stringMatching(/^2026-03-10,Unknown,,,0.3,,false,false,true,Incomplete historical/),
  ]);
  expect(await csvPart(shop.owner, 'summary')).toEqual(
    expect.arrayContaining(['tax_total,1.3', 'tax_detail_complete,false', 'payment_credit_card,21']),
  );
  const page = await report(shop.owner, 'daily-sales/export?format=html');
  expect(page).toMatch(/data-tax-warning="true"[\s\S]*GST<\/span> \*[\s\S]*class="empty-row"/);
});

it('writes and relabels every row of a long workbook', async () => {
  // Each amount equals its index, so a lost, doubled or swapped row would show in the comparison.
  // Row 1 holds the headings, which is why reading starts at row 2.
  storePaid(Array.from({ length: 450 }, (_, amount) => ({ method: 'cash', amount })));
  const sheet = (await workbookAt(shop.owner, 'daily-sales/export?format=xlsx&lang=en')).getWorksheet(
    'Payment methods',
  );
  const rows = sheet?.getRows(2, sheet.rowCount - 1)?.map((row) => [row.getCell(4).value, row.getCell(5).value]);
  expect(rows).toEqual(Array.from({ length: 450 }, (_, amount) => ['Cash', amount]));
  expect(sheet?.getColumn(6).width).toBe(28);
});

it.each([
  ['JPY', '#,##0'],
  ['KWD', '#,##0.000'],
])('formats the money of a %s workbook as %s', async (currency, format) => {
  upsertSettings({ currency });
  await sellOne('Bun', 1250);
  const daily = await workbookAt(shop.owner, 'daily-sales/export?format=xlsx');
  const byCustomer = await workbookAt(shop.owner, 'customer-sales/export?format=xlsx');
  // B11 is the gross collections in the summary, and R2 the bill total on the first line of the
  // customer export. Both must follow the currency's number of decimals.
  for (const cell of [daily.worksheets[0]?.getCell('B11'), byCustomer.worksheets[0]?.getCell('R2')]) {
    expect([cell?.value, cell?.numFmt]).toEqual([1250, format]);
  }
});

it('refuses a page that is too large to print', async () => {
  // One tax title of 5.3 million characters makes the page too large although the range is a
  // single day. The limit is therefore on size, not on the count of days.
  storePaid([], { tax_amount: 1, tax_breakdown: JSON.stringify([{ title: 'x'.repeat(5_300_000), amount: 1 }]) });
  expect(await shop.owner.get('/api/reports/daily-sales/export?format=html')).toMatchObject({
    status: 400,
    body: { error: 'Date range is too large to export as PDF; narrow the date range or export as XLSX/CSV.' },
  });
});

it('keeps a dataset for ten seconds, until a write, and for four ranges', () => {
  // The end stays at today while the start moves, so each day number stands for a different range.
  const since = (day: number) => dailySalesDataset(dailySalesRequest({ startDate: `2026-03-0${day}`, endDate: TODAY }));
  // As at the start: an index that is filled later counts as a write.
  fillTempIndexes();
  const first = since(1);
  expect(since(1)).toBe(first);
  // A stored bill ends the life of the first dataset at once, with the clock standing still, and
  // the new one shows the 2 that was paid.
  storePaid([], { paid_amount: 2 });
  const second = since(1);
  expect(second.summary.gross_collected).toBe(2);
  clock.advance({ seconds: 10 });
  const third = since(1);
  expect(third).not.toBe(second);
  // Together with range 1 these make four, which is as many as are kept.
  for (const day of [2, 3, 4]) since(day);
  expect(since(1)).toBe(third);
  // The fifth range pushes out range 1, although it was read just before. A recent read does not
  // protect a dataset.
  since(5);
  expect(since(1)).not.toBe(third);
});

describe('on WhatsApp', () => {
  // Passing undefined selects this valid default body, which the last case of the refusals relies
  // on.
  const send = (body: unknown = { phone_e164: '(212) 555-0123' }) =>
    shop.owner.post('/api/reports/daily-sales/whatsapp', body);
  const whatsApp = useWhatsApp(shop);

  it('sends the summary', async () => {
    await sellOne('See  http://cake.example', 1250);
    await whatsApp.link();
    const body = `📊 *Daily Sales Report - Corner Café*
📅 *Business date:* Mar 10, 2026
1 orders · 1 bills

💰 *SALES SUMMARY*
• Gross Collections: $1,250.00
• Refunds: $0.00
• Net Collections: $1,250.00
• Tax: $0.00
• Discount: $0.00
• Service Charge: $0.00
• Packaging: $0.00
• Delivery: $0.00

💳 *PAYMENTS*
• Card: $1,250.00

🏆 *Top Products*
1. See cake.example (1) - $1,250.00`;
    expect(await send().ok()).toEqual({ success: true, deliveryStatus: 'submitted', messageId: 1, body });
    expect(whatsApp.sent).toMatchObject([{ to: '+12125550123', text: body }]);
  });

  it('gives the text back without a connection, with as many payments as fit', async () => {
    await shop.owner.post('/api/whatsapp/enable').ok();
    const empty = await send({ phone_e164: '+12125550123', from: '2026-03-01', to: '2026-03-31' }).ok();
    expect(empty).toMatchObject({ fallback: true, reason: 'not_connected' });
    expect(empty.body).toMatch(
      /Period: Mar 1, 2026 to Mar 31, 2026\n0 orders.*• \(none\)\n\n🏆 \*Top Products\*\n• \(none\)$/s,
    );

    // Two hundred methods cannot fit. The text must end in "..." and come close to 4096
    // characters, so that it is neither too long nor cut much earlier than needed.
    storePaid(Array.from({ length: 200 }, (_, index) => ({ method: `voucher ${index} of the town hall`, amount: 1 })));
    const { body } = await send().ok();
    expect(body).toMatch(/• Delivery: .*\n• Voucher 0 of\.\.\.: \$1\.00\n.*\n\.\.\.$/s);
    expect(body.length).toBeGreaterThan(4060);
    expect(body.length).toBeLessThanOrEqual(4096);
  });

  // Six products are sold but five are listed, each with a name of 100 characters: 99 letters and
  // a digit.
  it('gives up one detail after another, each time that the text is one character too long', async () => {
    for (const number of [1, 2, 3, 4, 5, 6]) await sellOne(`${'p'.repeat(99)}${number}`);
    storePaid([{ method: 'm'.repeat(30), amount: 1 }]);
    const dataset = dailySalesDataset(dailySalesRequest({ startDate: TODAY, endDate: TODAY }));
    const seen = [];
    for (let step = 0, storeLength = 1; step < 9; step++) {
      upsertSettings({ business_name: 's'.repeat(storeLength) });
      const text = formatDailySalesWhatsAppMessage(dataset);
      const lengths = (name: RegExp) => (text.match(name) ?? []).map(({ length }) => length).join();
      const store = lengths(/(?<= - )s+\.*/g);
      seen.push([store === String(storeLength) ? 'whole' : store, lengths(/m{9,}\.*/gi), lengths(/p{9,}[\d.]+/g)]);
      // Lengthening the store name by 4097 minus the present length would make the next text
      // exactly 4097 characters, one too many. That forces the next saving in each round: product
      // names shrink from 100 to 80, 48 and 24, then fewer products remain, and last the method
      // and the store name are cut.
      storeLength += 4097 - text.length;
    }
    expect(seen).toEqual([
      ['whole', '30', '100,100,100,100,100'],
      ['whole', '30', '80,80,80,80,80'],
      ['whole', '30', '48,48,48,48,48'],
      ['whole', '30', '24,24,24,24,24'],
      ['whole', '30', '32,32,32'],
      ['whole', '30', '28,28'],
      ['whole', '30', '24'],
      ['whole', '30', ''],
      ['60', '24', ''],
    ]);
  });

  it.each([
    [[], 400, 'phone_required'],
    [{ phone_e164: '12' }, 400, 'invalid_phone'],
    [{ phone_e164: '+12125550123', date: null }, 400, 'invalid_range'],
    [undefined, 400, 'feature_off'],
  ])('refuses %j', async (request, status, reason) => {
    // The first three bodies are refused for their own faults and the valid default for the
    // feature, so the body is checked before the feature.
    expect(await send(request)).toMatchObject({ status, body: { reason } });
  });
});
