/** The daily sales as one page, which the screens print or save as a PDF. */
import { html } from '../../../rules/html.ts';
import { boldFact, pageFor, section, summarySection, writePage } from '../report-page.ts';
import type { DailySalesExportDataset } from './dataset.ts';
import { PAGE_STYLE } from './page-style.ts';
import { dayTables, itemTable, paymentTable, summaryRows, taxTable } from './page-tables.ts';
import { DailySalesExportValidationError } from './range.ts';

/**
 * Counted in bytes, 15,728,640 of them, and not in characters: a character outside ASCII takes two
 * to four bytes in UTF-8.
 */
const MAX_DAILY_SALES_HTML_BYTES = 15 * 1024 * 1024;

/**
 * Puts the page together from the dataset alone, without reading sales again, and refuses a result
 * that is too large. The sections of `body` appear in the order in which they are listed.
 */
export function serializeDailySalesExportHtml(dataset: DailySalesExportDataset, requestedLanguage?: string): string {
  const { summary } = dataset;
  const page = pageFor(requestedLanguage);
  // A single day is shown as one date instead of a range with two equal ends.
  const period = summary.day_count === 1 ? summary.from_date : `${summary.from_date} — ${summary.to_date}`;
  // The warning comes before the summary, because the tax table further down marks its incomplete
  // rows with the same *. When the summary has no warning, the entry is a falsy value in place of
  // the block.
  const markup = writePage(page, {
    title: page.label('titleSales'),
    period,
    facts: [
      ['period', boldFact(period)],
      ['days', boldFact(summary.day_count)],
      ['timezone', boldFact(summary.timezone)],
      ['dayStart', boldFact(summary.business_day_start)],
      ['currency', boldFact(summary.currency)],
    ],
    note: html`<p class="note">${page.label('paidOnlyNote')}</p>`,
    style: PAGE_STYLE,
    body: [
      summary.tax_detail_warning &&
        html`<div class="warning" data-tax-warning="true" role="alert">* ${page.label('taxWarning')}</div>`,
      summarySection(page, summaryRows(page, summary)),
      section(page, 'payment-methods', 'sectionPayments', paymentTable(page, summary.payment_methods)),
      section(page, 'daily', 'sectionDaily', dayTables(page, dataset.daily)),
      section(page, 'taxes', 'sectionTaxes', taxTable(page, dataset.taxes)),
      section(page, 'items', 'sectionItems', itemTable(page, dataset.items)),
    ],
  });
  // The size is known only once the markup exists, so the check comes last. The error is a refusal
  // with status 400, whose message tells the user to narrow the range or choose another format.
  if (Buffer.byteLength(markup) <= MAX_DAILY_SALES_HTML_BYTES) return markup;
  throw new DailySalesExportValidationError(
    'Date range is too large to export as PDF; narrow the date range or export as XLSX/CSV.',
  );
}
