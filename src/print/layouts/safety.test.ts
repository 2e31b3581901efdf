/*
 * Puts the same hostile or awkward text into the free-text fields of seven documents and decodes
 * the resulting bytes to see what a printer would do with them. `everyDocument` builds the
 * documents from one text and one amount; a property test checks widths and amounts over generated
 * input, and a table of token-like strings checks that text stays text. A third test takes
 * receipts through the later raster pass for each listed country. Documents are matched by their
 * position in the returned lists, so that order must be kept.
 */
import fc from 'fast-check';
import { expect, it } from 'vitest';
import {
  packTemplate,
  SAMPLE_BILL,
  SAMPLE_BUSINESS,
  SAMPLE_CLOSE,
  SAMPLE_ORDER,
} from '../../../tests/support/print-samples.ts';
import { printOnPaper } from '../../../tests/support/thermal-paper.ts';
import { COUNTRIES } from '../../rules/regional/countries.ts';
import { resolveRegionalSnapshot } from '../../rules/regional/regional-snapshot.ts';
import { buildEscPos } from '../escpos/encoder.ts';
import { type PrinterContext, resolvePrinterContext } from '../escpos/profiles.ts';
import { PRINT_LABEL_LANGUAGES } from '../labels/catalogue.ts';
import { type RasterRenderer, renderUnsupportedRasterLines } from '../raster/line-groups.ts';
import { PRINTER_TEXT_SIZES } from '../text/text-size.ts';
import { hasFinancialPrintWarning, type PrintWarning } from '../text/warnings.ts';
import { renderDeliverySlipViaDocument } from './delivery-slip.ts';
import { renderKotViaDocument } from './kitchen-ticket.ts';
import { renderMenuViaDocument } from './menu.ts';
import { buildMenuDocument } from './menu-document.ts';
import { renderClassicReceiptViaDocument, renderCompactReceiptViaDocument, renderPluginReceipt } from './receipt.ts';
import { layOutZReport } from './z-report.ts';
import type { ZReportSnapshot } from './z-snapshot.ts';

/**
 * Gives the same text to each named field.
 */
const fill = (text: string, ...fields: string[]) => Object.fromEntries(fields.map((field) => [field, text]));

/** Every kind of document, with the text in each of its free-text fields and the amount on its one item. */
function everyDocument(text: string, amount: number, currency: string, language: string, printer: PrinterContext) {
  const { raster } = printer.capabilities;
  // Copies the capabilities instead of changing them, because the Z report below is encoded with
  // `printer` as it was passed in.
  const options = {
    ...printer,
    capabilities: { ...printer.capabilities, raster: { ...raster, enabled: false } },
    language,
  };
  // The second add-on has no price, so both the priced and the unpriced form of the row are laid
  // out.
  const addons = [{ name: text, price: 1 }, { name: text }];
  const items = [{ id: 1, ...fill(text, 'product_name', 'special_instructions'), quantity: 2, total: amount, addons }];
  const orderTexts = fill(
    text,
    'order_number',
    'type',
    'online_platform',
    'external_order_id',
    'delivery_address',
    'delivery_note',
    'special_instructions',
    'customer_name',
  );
  // The amount is both the order's total and its one item's total. The bill keeps the sample's own
  // totals, so on a receipt the amount has to come from the item row.
  const order = { ...SAMPLE_ORDER, ...orderTexts, table: { name: text }, total: amount, items };
  // The refund points at item 1, the only item, so that the refund rows print as well.
  const records = {
    order,
    bill: {
      ...SAMPLE_BILL,
      bill_number: text,
      tax_breakdown: [{ title: text, rate: 10, amount: 1.9 }],
      charges_breakdown: JSON.stringify([{ id: 'x', name: text, type: 'fixed', amount: 2, calculation_basis: 'net' }]),
      payment_details: [{ method: text, amount: 1 }],
      refund_lines: [{ order_item_id: 1, amount: 1 }],
    },
    business: {
      ...SAMPLE_BUSINESS,
      ...fill(
        text,
        'name',
        'address',
        'phone',
        'taxRegistrationNumber',
        'instagram_handle',
        'footer_note',
        'customer_name',
        'customer_phone',
      ),
      currency,
      show_tax_id: true,
    },
  };
  // A pack brings text of its own, so its title and labels are filled too, not only the records.
  const pack = packTemplate({
    header: { businessNameTransform: 'uppercase', taxTitleWhenTaxPresent: text },
    labels: fill(text, 'total', 'subtotal'),
  });
  const product = {
    categoryId: 'c',
    name: text,
    description: text,
    price: amount,
    isActive: true,
    trackInventory: false,
    stockQuantity: 0,
    sortOrder: 0,
  };
  // Prices go through plain `String`, so 1234.5 prints as "1234.5" and would not match the grouped
  // figure searched for below. That is why the menu is returned among the unpriced documents.
  const menu = buildMenuDocument([{ id: 'c', name: text, isActive: true, sortOrder: 0 }], [product], {
    businessName: text,
    printedAt: '',
    baseDirection: 'ltr',
    includeDescriptions: true,
    formatPrice: String,
  });
  // Rounding is needed because 0.29 * 100 gives 28.999999999999996 in floating point, and the
  // report counts whole cents.
  const row = { ...fill(text, 'name', 'method', 'title'), total_cents: Math.round(amount * 100) };
  // One loose row stands for every kind of row, as stored JSON may hold anything.
  const close = {
    ...SAMPLE_CLOSE,
    payment_methods: [row],
    tax_components: [row],
    staff_sales: [row],
    items_sold: [row],
    staff_pay: row,
    closed_by: text,
    closed_by_name: '',
  } as unknown as ZReportSnapshot;
  // The country stays US while the currency varies, in keeping with a test that looks for amounts
  // in US digit grouping.
  const store = {
    regional: resolveRegionalSnapshot({ country: 'US', currency }),
    trimDecimals: false,
    businessName: text,
    businessAddress: text,
    taxRegistrationNumber: text,
  };
  // `buildEscPos` adds to this array. It is new on each call, so a warning from one document
  // cannot make another look refused.
  const warnings: PrintWarning[] = [];
  // The delivery slip must stay at index 3 of `priced`, because the property test exempts it by
  // that number. The Z report is encoded here by hand, since its layout returns sections and not
  // bytes.
  return {
    priced: [
      renderClassicReceiptViaDocument(records, options),
      renderCompactReceiptViaDocument(records, options),
      renderPluginReceipt(records, pack, options),
      renderDeliverySlipViaDocument(order, items, fill(text, 'name', 'phone'), { ...options, currency }),
      {
        data: buildEscPos(layOutZReport(close, store, language, printer).sections, false, printer, warnings),
        warnings,
      },
    ],
    unpriced: [renderKotViaDocument(order, items, text, options), renderMenuViaDocument(menu, options)],
  };
}

it('prints every amount whole and within the paper, or refuses the job', () => {
  // A small alphabet makes runs of wide letters, double spaces and currency signs frequent. Names
  // can be longer than the widest paper, and uppercasing can lengthen them further, as ß becomes
  // SS in the pack's heading.
  const names = fc.string({ unit: fc.constantFrom(...'aaaeeWW  üßÇ€₹£'), maxLength: 60 });
  const printers = fc.record({
    name: fc.constantFrom('TM-T20', 'Other'),
    width: fc.integer({ min: 32, max: 48 }),
    text_size: fc.constantFrom(...PRINTER_TEXT_SIZES),
  });
  // English is drawn on its own about half the time, because the strictest check below applies to
  // English alone.
  const languages = fc.oneof(fc.constant('en'), fc.constantFrom(...PRINT_LABEL_LANGUAGES));
  const currencies = fc.constantFrom('USD', 'EUR', 'INR', 'PLN');
  // The fixed seed replays the same 150 cases on each run, so a failure can be repeated.
  fc.assert(
    fc.property(
      names,
      fc.integer({ min: 1, max: 99_999_999 }),
      currencies,
      languages,
      printers,
      (name, cents, currency, language, printer) => {
        const context = resolvePrinterContext({ ...printer, paper_width: `cols-${printer.width}` });
        const { priced, unpriced } = everyDocument(name, cents / 100, currency, language, context);
        // Has no currency sign, so one search serves all four currencies: 123456 cents becomes
        // "1,234.56" and 5 cents "0.05".
        const figure = (cents / 100).toLocaleString('en-US', { minimumFractionDigits: 2 });
        for (const { data } of [...priced, ...unpriced]) {
          // A double-width character takes two columns, so 17 of them need 34 and overrun
          // 32-column paper.
          const overlong = printOnPaper(data).lines.filter(
            ({ text, doubleWidth }) => text.length * (doubleWidth ? 2 : 1) > printer.width,
          );
          expect(overlong).toEqual([]);
        }
        for (const [index, { data, warnings }] of priced.entries()) {
          // Holds in both directions: a financial warning must leave no bytes, and missing bytes
          // must be explained by such a warning.
          expect(data.length === 0).toBe(hasFinancialPrintWarning(warnings));
          // The slip's only foreign currency sign, "zł", has no ASCII form. Nothing else in English may be refused.
          if (language === 'en' && !(index === 3 && currency === 'PLN'))
            expect(data.length, JSON.stringify(warnings)).toBeGreaterThan(0);
          // Lines are joined with a line break, so an amount split over two lines would not be
          // found.
          if (data.length > 0) expect(printOnPaper(data).text.join('\n')).toContain(figure);
        }
      },
    ),
    { seed: 18, numRuns: 150 },
  );
});

it.each(['TM-T20', 'Other'])('prints a receipt in every currency on a %s that shapes Arabic', async (name) => {
  const printer = resolvePrinterContext({ name, paper_width: 'cols-32' }, true);
  // One row of 384 dots, the width of 32 columns at 12 dots each.
  const bands = [{ widthDots: 384, heightDots: 1, pixels: new Uint8Array(384) }];
  const unit = { unitId: '', financial: false, complete: true, bands };
  // Answers each request at once with the same image, so the test covers which lines are sent for
  // drawing and how the images are put back, not the drawing itself.
  const renderer: RasterRenderer = { render: async ({ requestId }) => ({ version: 1, requestId, ok: true, unit }) };
  // Covers a name in Arabic script, a plain one, an accented one and one with a currency sign
  // inside the text.
  const items = ['شاي', 'Latte', 'Müsli', 'Tea 2€'].map((product_name) => ({ product_name, quantity: 1, total: 5 }));
  // Shared by all countries, so a single row that fails in any of them breaks the final check.
  const warnings: PrintWarning[] = [];
  for (const { code: country, currency } of COUNTRIES) {
    const { lines, rasterGroups, financialLineRanges } = renderClassicReceiptViaDocument(
      { order: { ...SAMPLE_ORDER, items }, bill: SAMPLE_BILL, business: { ...SAMPLE_BUSINESS, country, currency } },
      { ...printer, language: 'ar', arabicShaping: true, preserveCurrencySymbol: true },
    );
    // Drawing has to come between layout and encoding: the groups come from the layout, and the
    // units returned here go into the second encoding below. The bytes from the first one are
    // ignored.
    const { units } = await renderUnsupportedRasterLines(renderer, lines, printer.capabilities, 'r', rasterGroups);
    buildEscPos(lines, false, { ...printer, financialLineRanges, rasterUnits: units }, warnings);
  }
  // Comparing the texts instead of a count makes a failure show which rows could not be printed.
  expect(warnings.map(({ text }) => text)).toEqual([]);
});

// Includes tokens in both cases, spellings that turn into a token once accents or control
// characters are removed, and raw control characters.
it.each([
  '{CUT}',
  '{cut}',
  '{ÇUT}',
  '{C\u0000UT}',
  '{RAW_BYTES:G3AAGfo=}',
  '{RAW_BYTËS:G3AAGfo=}',
  '\u001Bp0!!\u001DV0',
  '{DOUBLE_WIDTH}x',
])('lets no field holding %j act on the printer', (text) => {
  const documents = (value: string) =>
    Object.values(everyDocument(value, 5, 'USD', 'en', resolvePrinterContext({}))).flat();
  const wideLines = (data?: Buffer) =>
    printOnPaper(data ?? Buffer.alloc(0)).lines.filter((line) => line.doubleWidth).length;
  // The same documents with a harmless text show how many double-width lines each layout produces
  // by itself.
  const harmless = documents('x');
  for (const [index, { data }] of documents(text).entries()) {
    // The single cut is the one that ends the job. An empty, refused document would have none, so
    // this also demands that each one prints.
    expect(printOnPaper(data)).toMatchObject({ cuts: 1, drawerPulses: 0, images: [] });
    // Fewer wide lines are accepted; more would mean that the text had switched double width on.
    expect(wideLines(data)).toBeLessThanOrEqual(wideLines(harmless[index]?.data));
  }
});
