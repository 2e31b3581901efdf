/** A close as one printable page without script or outside resource. Every figure is also kept in an attribute. */
import { getSettingValue } from '../../../db/settings-store.ts';
import {
  type ReportLabeler,
  type ReportLabelKey,
  reportLabeler,
  reportPaymentMethodLabel,
  reportRoleLabel,
  reportTextDirection,
} from '../../../print/labels/report-labels.ts';
import { freeText, type Html, type HtmlContent, html } from '../../../rules/html.ts';
import { storePresentation } from '../../reports/presentation.ts';
import { getTenantCurrency } from '../../settings/regional.ts';
import { resolveReportLanguage } from '../../settings/report-language.ts';
import { formatStoreTimestamp, type Metric, metricLabel, reportMetrics } from './metrics.ts';
import { PAGE_STYLE } from './page-style.ts';
import type { CashCloseExportReport } from './record.ts';

const DEFAULT_BUSINESS_NAME = 'Harbrin';
const NO_VALUE = '—';

interface Page {
  readonly report: CashCloseExportReport;
  readonly language: string;
  readonly label: ReportLabeler;
  money(amount: number): Html;
  count(value: number): Html;
}

interface Section {
  readonly name: string;
  readonly heading: ReportLabelKey;
  readonly textColumns: readonly ReportLabelKey[];
  readonly numberColumns: readonly ReportLabelKey[];
  readonly rows: readonly Html[];
}

export function serializeHtml(report: CashCloseExportReport, requestedLanguage: string | undefined): string {
  const language = resolveReportLanguage(requestedLanguage);
  const { money, number } = storePresentation();
  const label = reportLabeler(language);
  const page: Page = {
    report,
    language,
    label,
    money: (amount) => withExact(amount, money(amount)),
    count: (value) => withExact(value, number(value)),
  };
  const businessName = getSettingValue('business_name') || DEFAULT_BUSINESS_NAME;
  const title = `${titleOf(page)} — ${report.businessDate}`;
  const sections = [summary(page), payments(page), ...taxes(page), staff(page)];

  return html`<!DOCTYPE html>
<html lang="${language}" dir="${reportTextDirection(language)}">
<head>
<meta charset="UTF-8">
<title>${businessName} — ${title}</title>
<style>${PAGE_STYLE}</style>
</head>
<body>
<header>
<h1 dir="auto">${businessName}</h1>
<p class="title">${title}</p>
<p class="meta">${metaLine(page)}</p>
</header>
${sections.map((section) => sectionMarkup(label, section))}</body>
</html>
`.markup;
}

/** Adds the plain number wherever grouping, the sign's place or other digits hide it. */
function withExact(value: number, formatted: string): Html {
  const hint = !formatted.includes(String(value)) && html` <span class="exact-num">(${value})</span>`;
  return html`${formatted}${hint}`;
}

function titleOf({ report, label }: Page): string {
  if (report.kind === 'x') return label('dashboard.xReport');
  if (report.kind === 'z') return `${label('dashboard.zReport')} #${report.zNumber}`;
  return `${label('dashboard.shiftReportTitle')} Z#${report.zNumber}`;
}

function metaLine({ report, label }: Page): Html {
  const bold = (text: string) => html`<strong dir="ltr">${text}</strong>`;
  const period = html`${bold(formatStoreTimestamp(report.periodStart))} — ${bold(formatStoreTimestamp(report.periodEnd))}`;
  const date = html`${label('dashboard.businessDateLabel')}: ${bold(report.businessDate)}`;
  return html`${date} · ${label('period')}: ${period} · ${label('currency')}: ${bold(getTenantCurrency())}`;
}

function sectionMarkup(label: ReportLabeler, { name, heading, textColumns, numberColumns, rows }: Section): Html {
  const headers = [
    textColumns.map((key) => html`<th scope="col">${label(key)}</th>`),
    numberColumns.map((key) => html`<th scope="col" class="num">${label(key)}</th>`),
  ];
  const span = textColumns.length + numberColumns.length;
  const body = rows.length > 0 ? rows : [html`<tr class="empty-row"><td colspan="${span}">${label('empty')}</td></tr>`];
  return html`<section data-section="${name}">
<h2>${label(heading)}</h2>
<table>
<thead><tr>${headers}</tr></thead>
<tbody>
${body.map((row) => html`${row}\n`)}</tbody>
</table>
</section>
`;
}

function summary(page: Page): Section {
  const rows = reportMetrics(page.report).map((metric) => {
    const [name, value] = metric;
    const cells = [html`<th scope="row">${metricLabel(page.label, name)}</th>`, summaryCell(page, metric)];
    return html`<tr data-section="summary" data-metric="${name}" data-value="${value}">${cells}</tr>`;
  });
  return { name: 'summary', heading: 'sectionSummary', textColumns: ['colMetric'], numberColumns: ['colValue'], rows };
}

function summaryCell(page: Page, [, value, kind]: Metric): Html {
  const numeric = (shown: HtmlContent) => html`<td class="num" data-value="${value}">${shown}</td>`;
  const textual = (shown: HtmlContent) => html`<td data-value="${value}">${shown}</td>`;
  if (kind === 'money') return numeric(page.money(value));
  if (kind === 'count') return numeric(page.count(value));
  if (kind === 'z-number') return numeric(`Z#${value}`);
  if (value === null || value === '') return textual(NO_VALUE);
  return textual(kind === 'time' ? html`<span class="bidi-text" dir="ltr">${value}</span>` : freeText(String(value)));
}

function textCell(column: string, value: string, shown: HtmlContent): Html {
  return html`<td data-col="${column}" data-value="${value}">${shown}</td>`;
}

function numberCell(column: string, value: number | null, shown: HtmlContent): Html {
  return html`<td class="num" data-col="${column}" data-value="${value}">${shown}</td>`;
}

function payments(page: Page): Section {
  const rows = page.report.paymentMethods.map(({ method, count, total }) => {
    const cells = [
      textCell('method', method, freeText(reportPaymentMethodLabel(page.label, method))),
      numberCell('count', count, page.count(count)),
      numberCell('total', total, page.money(total)),
    ];
    return html`<tr data-section="payment" data-method="${method}" data-count="${count}" data-total="${total}">${cells}</tr>`;
  });
  const numberColumns = ['colCount', 'colTotal'] as const;
  return { name: 'payments', heading: 'sectionPayments', textColumns: ['colMethod'], numberColumns, rows };
}

function taxes(page: Page): Section[] {
  const rows = page.report.taxComponents.map(({ title, rate, amount }) => {
    const cells = [
      textCell('title', title, freeText(taxTitle(page.label, title))),
      numberCell('rate', rate, rate === null ? NO_VALUE : `${rate}%`),
      numberCell('amount', amount, page.money(amount)),
    ];
    return html`<tr data-section="tax" data-title="${title}" data-rate="${rate}" data-amount="${amount}">${cells}</tr>`;
  });
  if (rows.length === 0) return [];
  const numberColumns = ['colRate', 'colTaxAmount'] as const;
  return [{ name: 'taxes', heading: 'sectionTaxes', textColumns: ['pos.tax'], numberColumns, rows }];
}

/** The two titles that the system itself stores are translated; one that the shop chose is not. */
function taxTitle(label: ReportLabeler, title: string): string {
  if (title === 'Tax') return label('pos.tax');
  return title === 'Unknown' ? label('common.unknown') : title;
}

function staff(page: Page): Section {
  const rows = page.report.staffSales.map(({ name, role, orderCount, revenue }) => {
    const cells = [
      textCell('name', name, freeText(name)),
      textCell('role', role, reportRoleLabel(page.language, role)),
      numberCell('orderCount', orderCount, page.count(orderCount)),
      numberCell('revenue', revenue, page.money(revenue)),
    ];
    const data = html`data-name="${name}" data-role="${role}" data-orders="${orderCount}" data-revenue="${revenue}"`;
    return html`<tr data-section="staff" ${data}>${cells}</tr>`;
  });
  const numberColumns = ['dashboard.orders', 'colRevenue'] as const;
  return { name: 'staff', heading: 'sectionStaff', textColumns: ['colName', 'colRole'], numberColumns, rows };
}
