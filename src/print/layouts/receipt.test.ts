/*
 * Renders bill records through the classic, compact, merchant-template and pack-template paths,
 * then decodes the printer bytes back into paper and compares that with text drawn in place. A
 * case overlays the fields it cares about on one shared sample receipt, renders the result and
 * reads back lines, logo strips or raster groups. Refusals and fallbacks are judged by their
 * warnings, or by the error thrown. The sample is copied and not changed, so the cases do not
 * depend on their order.
 */
import { describe, expect, it } from 'vitest';
import { packTemplate, SAMPLE_RECEIPT, storedLogo } from '../../../tests/support/print-samples.ts';
import { printOnPaper } from '../../../tests/support/thermal-paper.ts';
import { resolvePrinterContext } from '../escpos/profiles.ts';
import { reflowPluginLineItems } from './pack-profiles.ts';
import {
  renderClassicReceiptViaDocument,
  renderCompactReceiptViaDocument,
  renderMerchantReceiptViaDocument,
  renderPluginReceipt,
} from './receipt.ts';

/**
 * Only trailing blanks are dropped, so indents and the padding between columns still count in a
 * comparison.
 */
const paperOf = ({ data }: { data: Buffer }) => printOnPaper(data).text.map((line) => line.trimEnd());
/**
 * The expected text begins on the line after the backtick, so the blank first element of the split
 * has to go.
 */
const laid = (text: string) => text.split('\n').slice(1);
/**
 * Merges one level deep: a field given here replaces the sample's whole value, so passing `items`
 * drops the sample's items instead of adding to them.
 */
const changed = (changes: Partial<Record<'order' | 'bill' | 'business', object>>) => ({
  order: { ...SAMPLE_RECEIPT.order, ...changes.order },
  bill: { ...SAMPLE_RECEIPT.bill, ...changes.bill },
  business: { ...SAMPLE_RECEIPT.business, ...changes.business },
});
/**
 * Kept as a JSON string, as a bill may store it. The name given here is what prints: the row reads
 * "Cover", with the same 2.00 that the bills using it hold in `service_charge`.
 */
const charges = JSON.stringify([
  { id: 'service_charge', name: 'Cover', type: 'fixed', amount: 2, calculation_basis: 'net' },
]);

describe('the classic receipt', () => {
  it('prints a full bill on 32 columns', () => {
    // The line break in the address has to become a space before wrapping: "Delivery address: Flat
    // 2 14 Long" fills exactly 32 columns, so "Harbour Road" starts the next line. The refund line
    // gives only an item id, and the layout finds the name Bagel for it.
    const records = changed({
      order: { delivery_address: 'Flat 2\n14 Long Harbour Road', online_platform: 'Wheels', external_order_id: 'W1' },
      bill: {
        service_charge: 2,
        delivery_charge: 3,
        charges_breakdown: charges,
        refund_lines: [{ order_item_id: 2, amount: 12 }],
      },
      business: { points_redeemed: 50, points_earned: 4, points_balance: 9, footer_note: 'See you' },
    });
    // TOTAL does not follow the charges added above: 20.00 - 1.00 + 1.90 is already 20.90. The
    // refund comes off afterwards, 20.90 - 12.00 = 8.90, and the change is still reckoned on the
    // full total, 25.00 - 20.90 = 4.10. Masking keeps the last four digits of the phone number.
    expect(
      paperOf(renderClassicReceiptViaDocument(records, { columns: 32, isReprint: true, maskCustomerPhone: true })),
    ).toEqual(
      laid(`
** REPRINT **
** ONLINE ORDER **
Wheels
#W1
Blue Cup
Customer Details
Ann
xxxxxx1234
Delivery address: Flat 2 14 Long
Harbour Road
--------------------------------
Invoice #: INV-12
3/4/2026 10:05:06 AM
Table: T4
--------------------------------
Item              Qty     Amount
--------------------------------
Latte (Large)     2        $8.00
[L1]
  + Shot x2                $1.00
+ Oat milk
  Note: Extra hot
Bagel             1       $12.00
--------------------------------
Points Redeemed          -50 pts
Subtotal                  $20.00
Discount                -  $1.00
VAT @10%                   $1.90
Delivery                   $3.00
Cover                      $2.00
TOTAL                     $20.90
--------------------------------
REFUND
Bagel                  -  $12.00
Refund                 -  $12.00
Total after refund         $8.90
Cash                      $20.90
Cash Received             $25.00
Change Returned            $4.10
--------------------------------
Points Earned                  4
Points Balance                 9
--------------------------------
1 Main St
Ph: 555 0100
See you


Pellic POS -
support@pellic.example`),
    );
  });

  // The number is the left margin in dots. The logo is 9 dots wide, so an odd remainder is split
  // with the spare dot on the right: 384 - 9 = 375 gives 187 and 188, and 504 - 9 = 495 gives 247
  // and 248.
  it.each([
    ['58mm', 187, false],
    ['80mm', 247, true],
  ])('prints the logo dot for dot, centred on %s paper', (paper_width, margin, byPrinter) => {
    // Nine dots do not fill whole bytes, and the last dot is set in both rows, so a lost final
    // column would show. The rows are not symmetrical either, which would reveal a mirrored image.
    const dots = [
      [1, 0, 0, 1, 1, 0, 1, 0, 1],
      [0, 1, 1, 0, 0, 0, 0, 1, 1],
    ];
    const records = changed({ business: { show_logo: true, receipt_logo_raster: storedLogo(dots) } });
    const { strips } = printOnPaper(
      renderClassicReceiptViaDocument(records, resolvePrinterContext({ paper_width })).data,
    );
    expect(strips[0]).toEqual({
      rows: dots.map((row) => [...new Array(margin).fill(0), ...row, ...new Array(margin + 1).fill(0)]),
      centred: byPrinter,
    });
  });

  it('prints a logo whole that was made for wider paper', () => {
    // Only the outermost dots are set, so cropping to the paper would lose one of them, while
    // scaling keeps both.
    const frame = [1, ...new Array(574).fill(0), 1];
    const records = changed({ business: { show_logo: true, receipt_logo_raster: storedLogo([frame, frame], 576) } });
    const { images } = printOnPaper(renderClassicReceiptViaDocument(records, resolvePrinterContext({})).data);
    // The width goes from 576 to 504 dots (1 + 502 + 1) with both edges still set. The height of
    // two rows would scale to 1.75, and two rows still print.
    expect(images).toEqual([new Array(2).fill([1, ...new Array(502).fill(0), 1])]);
  });

  it('refuses an unprintable item, and records it whole for the raster pass', () => {
    // The name has no form in the printer's own characters and sits on a money row, so the job
    // yields no bytes at all. The note is longer than a line, to show that the raster record keeps
    // it unwrapped.
    const records = changed({
      order: { items: [{ product_name: 'Чай', quantity: 1, total: 2, special_instructions: 'x'.repeat(60) }] },
    });
    const { data, warnings, rasterGroups } = renderClassicReceiptViaDocument(records, resolvePrinterContext({}));
    expect([data.length, warnings.map(({ kind }) => kind)]).toEqual([0, ['financial']]);
    // The group holds one source line per logical row. Only the item row is financial, and only it
    // has a column layout, in which the name takes 28 of 42 columns and leaves 14 for quantity and
    // amount.
    expect(rasterGroups.findLast(({ groupId }) => groupId === 'item-table-row-0')).toMatchObject({
      sourceLines: ['Чай 1   $2.00', `  Note: ${'x'.repeat(60)}`],
      financialSourceLines: [true, false],
      sourceLayouts: [
        { columns: [{ text: 'Чай', widthRatio: 28 / 42 }, { text: '1' }, { text: '$2.00', align: 'right' }] },
        undefined,
      ],
    });
  });

  it('needs a known country', () => {
    // An unknown country throws before there is any result, unlike unprintable text, which comes
    // back as a warning with empty data.
    expect(() => renderClassicReceiptViaDocument(changed({ business: { country: 'ZZ' } }), { columns: 42 })).toThrow(
      'Regional settings',
    );
  });
});

it('prints the compact receipt on 42 columns', () => {
  // Paying by another method than cash leaves out the received and change rows. With the breakdown
  // switched off, the tax prints as one plain "Tax" row with the same 1.90.
  const records = changed({
    bill: { payment_details: [{ method: 'upi', amount: 20.9 }] },
    business: { show_tax_breakdown: false },
  });
  expect(paperOf(renderCompactReceiptViaDocument(records, { columns: 42 }))).toEqual(
    laid(`
Blue Cup
==========================================
Bill #: INV-12
Date: 3/4/2026 10:05:06 AM
Table: T4
Customer: Ann
Customer No: 5550001234
------------------------------------------
Item                        Qty     Amount
------------------------------------------
Latte (Large) [L1]          2        $8.00
  + Shot x2                          $1.00
+ Oat milk
  Note: Extra hot
Bagel                       1       $12.00
------------------------------------------
Subtotal                            $20.00
Discount                          -  $1.00
Tax                                  $1.90
TOTAL                               $20.90
------------------------------------------
Upi                                 $20.90
==========================================
1 Main St
Ph: 555 0100
Thank you!


Pellic POS - support@pellic.example`),
  );
});

describe('a merchant template', () => {
  // The payload is passed as text because parsing it is part of what is tested; undefined stands
  // for a template that is not active.
  const render = (payloadJson: string | undefined) =>
    renderMerchantReceiptViaDocument(SAMPLE_RECEIPT, { id: 'm1', payloadJson }, { columns: 42 });

  it('that moves a block prints each block whole, in its place', () => {
    // The order differs from the classic one: the message comes first, and the tax leaves its
    // usual place after the discount. Folding Ç to C would turn the message into a cut token, so
    // it must come out with spaces inside the braces, as text.
    const blocks = [
      { kind: 'message', labels: { thankYou: 'Bye {ÇUT}' } },
      { kind: 'business-header' },
      { kind: 'tax-breakdown' },
      { kind: 'totals', labels: { grandTotal: 'DUE' } },
    ];
    const result = render(
      JSON.stringify({ format: 'harbrin-merchant-print-template', documentType: 'receipt', schemaVersion: 1, blocks }),
    );
    // Labels and amounts are separated by at least two spaces, so this keeps the label and drops
    // the figure.
    const firstWords = paperOf(result).map((line) => line.split('  ')[0]);
    expect(firstWords.slice(0, 10)).toEqual([
      'Bye { CUT }',
      'Blue Cup',
      '-'.repeat(42),
      '1 Main St',
      'Ph: 555 0100',
      'VAT @10%',
      'Subtotal',
      'Discount',
      'DUE',
      '',
    ]);
  });

  it.each([
    [undefined, 'is not active'],
    ['{', 'failed validation (template payload must be a JSON object)'],
  ])('that is %j falls back to the classic receipt', (payloadJson, reason) => {
    // `lines` must equal the classic receipt's exactly, and the list holds this one warning and no
    // other. The reason quotes only the first validation error.
    expect(render(payloadJson)).toMatchObject({
      lines: renderClassicReceiptViaDocument(SAMPLE_RECEIPT, { columns: 42 }).lines,
      fellBackToClassic: true,
      warnings: [
        {
          field: 'bill_template',
          text: 'm1',
          message: `Merchant template m1 ${reason}; rendered with the classic layout.`,
        },
      ],
    });
  });
});

describe('a pack template', () => {
  // Only the item column may wrap, over two lines at most; the figures are aligned right.
  const table = (...widths: [string, number][]) =>
    widths.map(([key, width]) => ({
      key,
      width,
      ...(key === 'item' ? { wrap: true, maxLines: 2 } : { align: 'right' }),
    }));
  // Fills 48 columns exactly: the widths add up to 44, and four gaps of 1 make up the rest.
  const wide = { gap: 1, columns: table(['item', 16], ['quantity', 4], ['rate', 8], ['taxRate', 6], ['amount', 10]) };
  // One profile gives its width as a string and the other as a number, and both have to be
  // matched. The title carries a cut token, which must vanish and leave "GST BILL".
  const template = packTemplate({
    widthProfiles: [{ columns: '48', layout: { lineItems: wide } }, { columns: 42 }],
    header: { businessNameTransform: 'uppercase', taxTitleWhenTaxPresent: 'GST {CUT}BILL' },
    labels: { subtotal: '', total: 'PAY' },
    fields: { taxRegistrationNumberLabel: 'GSTIN' },
    totals: {
      chargeRows: ['packagingCharge', 'serviceCharge'],
      showTaxRegistrationNumber: 'when_tax_present_or_enabled',
    },
    footer: { includePoweredByQuarrin: false },
  });

  it('prints its own table, title and rows on 48 columns', () => {
    // Equal rates are shown once, so 5, 5 and 1 print as "5+1".
    const items = [{ ...SAMPLE_RECEIPT.order.items[0], tax_breakdown: [{ rate: 5 }, { rate: 5 }, { rate: 1 }] }];
    // The delivery charge is here to be left out: the template's `chargeRows` names only packaging
    // and service.
    const bill = { service_charge: 2, packaging_charge: 1, delivery_charge: 3, charges_breakdown: charges };
    const result = renderPluginReceipt(
      changed({ order: { items }, bill, business: { show_tax_breakdown: false } }),
      template,
      { columns: 48 },
    );
    // Headings are cut to their column's width, so a column of 4 shows "quan" and one of 6 shows
    // "taxRat".
    expect(paperOf(result)).toEqual(
      laid(`
BLUE CUP
================================================
GST BILL
================================================
Invoice #: INV-12
Date: 3/4/2026
Time: 10:05:06 AM
Table: T4
Customer: Ann
Customer No: 5550001234
------------------------------------------------
item             quan     rate taxRat     amount
------------------------------------------------
Latte               2    $3.50    5+1      $8.00
  + Shot x2                                $0.25
+ Oat milk
Note: Extra hot
------------------------------------------------
Subtotal                                  $20.00
Discount                                -  $1.00
Tax                                        $1.90
Packaging                                  $1.00
Cover                                      $2.00
================================================
PAY                                       $20.90
------------------------------------------------
Cash                                      $20.90
Cash Received                             $25.00
Change Returned                            $4.10
================================================
Address: 1 Main St
Phone: 555 0100
GSTIN: TX-9
Thank you!`),
    );
    // For drawing, the five text columns become three: quantity, rate and tax rate share the
    // middle cell. The 14 in the id matches the item's place as the fourteenth line on the paper.
    expect(result.rasterGroups[1]).toMatchObject({
      groupId: 'pack-financial-14',
      sourceLayouts: [{ columns: [{ text: 'Latte' }, { text: '2 $3.50 5+1' }, { text: '$8.00' }] }],
    });
  });

  it('takes the widest profile that fits, and never squeezes a wider one', () => {
    // On 44 columns the 48-column profile does not fit, so the sheet is laid out on 42, without a
    // warning.
    expect(renderPluginReceipt(SAMPLE_RECEIPT, template, { columns: 44 })).toMatchObject({ columns: 42, warnings: [] });
    // No profile fits 32 columns. The receipt still prints at the paper's full width, with a
    // warning that carries that width.
    const narrow = renderPluginReceipt(SAMPLE_RECEIPT, template, { columns: 32 });
    expect(narrow.warnings).toMatchObject([{ field: 'bill_template_width', text: '32' }]);
    expect(paperOf(narrow)).toEqual(
      expect.arrayContaining(['Bagel            1        $12.00', 'VAT @10%                   $1.90']),
    );
  });

  it('stacks an item whose figures the halved table cannot hold', () => {
    const items = [{ product_name: 'Banquet', quantity: 100, unit_price: 1234.5, total: 123450 }];
    // Extra-large text halves 48 columns to 24, where the quantity column shrinks to 2 and the
    // rate column to 4. Neither can hold "100" or "$1,234.50", so name, figures and total each
    // take a line; the bars in the joined text prove where those lines begin and end.
    const printer = resolvePrinterContext({ paper_width: 'cols-48', text_size: 'extra_large' });
    expect(paperOf(renderPluginReceipt(changed({ order: { items } }), template, printer)).join('|')).toContain(
      '|Banquet|           100 $1,234.50|             $123,450.00|',
    );
  });

  // Gaps shrink to 1 before the widths are shared out. For 21 columns, two gaps leave 19 = 9 + 3 +
  // 7, and five lines of 9 hold the 40 characters that two lines of 20 held. For 24, four gaps
  // leave 20 = 4 + 2 + 4 + 4 + 6.
  it.each([
    [
      { gap: 2, columns: table(['item', 20], ['quantity', 4], ['amount', 12]) },
      21,
      [{ width: 9, maxLines: 5 }, { width: 3 }, { width: 7 }],
    ],
    [wide, 24, [4, 2, 4, 4, 6].map((width) => ({ width }))],
  ])('reflows its table for extra-large text (%#)', (lineItems, target, columns) => {
    expect(reflowPluginLineItems(lineItems, target)).toMatchObject({ gap: 1, columns });
  });

  it('is refused when it is for another renderer', () => {
    // A foreign format throws instead of falling back to the classic receipt, which
    // `renderPluginReceipt` prints only when the template is null.
    expect(() => renderPluginReceipt(SAMPLE_RECEIPT, packTemplate({ format: 'v2' }), { columns: 42 })).toThrow(
      'Unsupported receipt plugin renderer for template pack-receipt',
    );
  });
});
