/** The daily sales as one self-contained page, which the screens print or save as a PDF. */
import { type ReportLabelKey, reportLabeler, reportTextDirection } from '../../../print/labels/report-labels.ts';
import { freeText, type Html, type HtmlContent, html } from '../../../rules/html.ts';
import { resolveReportLanguage } from '../../settings/report-language.ts';
import { storePresentation } from '../presentation.ts';
import type { DailySalesExportDataset, DailySalesSummary } from './dataset.ts';
import { PAGE_STYLE } from './page-style.ts';
import { dayTables, itemTable, type Page, paymentTable, summaryTable, taxTable } from './page-tables.ts';
import { DailySalesExportValidationError } from './range.ts';

const MAX_DAILY_SALES_HTML_BYTES = 15 * 1024 * 1024;

export function serializeDailySalesExportHtml(dataset: DailySalesExportDataset, requestedLanguage?: string): string {
  const { summary } = dataset;
  const language = resolveReportLanguage(requestedLanguage);
  const label = reportLabeler(language);
  const page: Page = { ...storePresentation(), label };
  const period = summary.day_count === 1 ? summary.from_date : `${summary.from_date} — ${summary.to_date}`;
  const title = `${label('titleSales')} — ${period}`;
  const section = (name: string, heading: ReportLabelKey, content: HtmlContent) =>
    html`<section data-section="${name}"><h2>${label(heading)}</h2>${content}</section>`;

  const { markup } = html`<!DOCTYPE html>
<html lang="${language}" dir="${reportTextDirection(language)}">
<head><meta charset="utf-8"><title>${page.businessName} — ${title}</title><style>${PAGE_STYLE}</style></head>
<body>
<header>
<h1 dir="auto">${freeText(page.businessName)}</h1>
<p class="report-title">${title}</p>
<p>${metaLine(page, summary, period)}</p>
<p class="note">${label('paidOnlyNote')}</p>
</header>
${summary.tax_detail_warning && html`<div class="warning" data-tax-warning="true" role="alert">* ${label('taxWarning')}</div>`}
${section('summary', 'sectionSummary', summaryTable(page, summary))}
${section('payment-methods', 'sectionPayments', paymentTable(page, summary.payment_methods))}
${section('daily', 'sectionDaily', dayTables(page, dataset.daily))}
${section('taxes', 'sectionTaxes', taxTable(page, dataset.taxes))}
${section('items', 'sectionItems', itemTable(page, dataset.items))}
</body>
</html>
`;
  if (Buffer.byteLength(markup) <= MAX_DAILY_SALES_HTML_BYTES) return markup;
  throw new DailySalesExportValidationError(
    'Date range is too large to export as PDF; narrow the date range or export as XLSX/CSV.',
  );
}

function metaLine({ label }: Page, summary: DailySalesSummary, period: string): Html[] {
  const facts = [
    ['period', period],
    ['days', summary.day_count],
    ['timezone', summary.timezone],
    ['dayStart', summary.business_day_start],
    ['currency', summary.currency],
  ] as const;
  return facts.map(([key, value], index) => html`${index > 0 && ' · '}${label(key)}: <strong>${value}</strong>`);
}
