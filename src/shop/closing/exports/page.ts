/** A close as one printable page. */
import { type ReportLabelKey, reportPaymentMethodLabel, reportRoleLabel } from '../../../print/labels/report-labels.ts';
import { freeText, Html, type HtmlContent, html } from '../../../rules/html.ts';
import { UNKNOWN_TAX, UNNAMED_TAX } from '../../../rules/tax-history/entries.ts';
import {
  boldFact,
  type Column,
  NO_VALUE,
  type Page,
  pageFor,
  type SummaryRow,
  section,
  summaryRowSelector,
  summarySection,
  table,
  writePage,
} from '../../reports/report-page.ts';
import { getTenantCurrency } from '../../settings/regional.ts';
import { formatStoreTimestamp, type Metric, metricLabel, reportMetrics } from './metrics.ts';
import type { CashCloseExportReport } from './record.ts';

const DEFAULT_BUSINESS_NAME = 'Harbrin';

/** These rows are hidden because the header shows them. They stay in the page for programs that read its attributes. */
const HIDDEN_SUMMARY_SELECTOR = summaryRowSelector(['Business Date', 'Period Start', 'Period End']);

/**
 * The hidden rows are matched by metric name, so a rename in reportMetrics has to be made in the
 * selector as well, or that row shows up below the header that already gives it.
 */
const PAGE_STYLE = new Html(`
@page { size: A4 portrait; margin: 12mm; }
h2 { letter-spacing: 0.04em; text-transform: uppercase; }
th[scope="row"] { width: 42%; }
.exact-num { color: #777; font-size: 0.85em; unicode-bidi: isolate; }
${HIDDEN_SUMMARY_SELECTOR} { display: none; }
`);

export function serializeHtml(report: CashCloseExportReport, requestedLanguage: string | undefined): string {
  const page = pageFor(requestedLanguage, DEFAULT_BUSINESS_NAME);
  // map also passes an index and the array. formatStoreTimestamp declares one parameter and
  // ignores them; an added optional parameter would receive the index here.
  const [start, end] = [report.periodStart, report.periodEnd].map(formatStoreTimestamp).map(boldFact);
  const summary = reportMetrics(report).map((metric) => summaryRow(page, metric));
  // Without tax components the third body entry is false instead of a section. Payments and staff
  // get their section even when their list is empty.
  return writePage(page, {
    title: titleOf(page, report),
    period: report.businessDate,
    facts: [
      ['dashboard.businessDateLabel', boldFact(report.businessDate)],
      ['period', [start, ' — ', end]],
      ['currency', boldFact(getTenantCurrency())],
    ],
    style: PAGE_STYLE,
    body: [
      summarySection(page, summary),
      section(page, 'payments', 'sectionPayments', paymentTable(page, report)),
      report.taxComponents.length > 0 && section(page, 'taxes', 'sectionTaxes', taxTable(page, report)),
      section(page, 'staff', 'sectionStaff', staffTable(page, report)),
    ],
  });
}

function titleOf({ label }: Page, report: CashCloseExportReport): string {
  // The X case comes first because that variant has no zNumber. With number 7 a day's close ends
  // in '#7' and a shift's in 'Z#7'.
  if (report.kind === 'x') return label('dashboard.xReport');
  if (report.kind === 'z') return `${label('dashboard.zReport')} #${report.zNumber}`;
  return `${label('dashboard.shiftReportTitle')} Z#${report.zNumber}`;
}

/** Adds the plain number when the formatted text differs from it in grouping, sign position or digits. */
function withExact(value: number, formatted: string): Html {
  // 1234.5 shown as '1,234.50' does not contain '1234.5', so '(1234.5)' is added. 250 shown as
  // '250.00' contains '250' and stays alone.
  const hint = !formatted.includes(String(value)) && html` <span class="exact-num">(${value})</span>`;
  return html`${formatted}${hint}`;
}

const formatMoneyWithExact = (page: Page, amount: number) => withExact(amount, page.money(amount));
const formatCountWithExact = (page: Page, count: number) => withExact(count, page.number(count));

function summaryRow(page: Page, [metric, raw, kind]: Metric): SummaryRow {
  const row = (numeric: boolean, shown: HtmlContent) => ({
    metric,
    head: metricLabel(page.label, metric),
    numeric,
    raw,
    shown,
  });
  // The numeric kinds are settled before the test for empty values, so an amount of 0 is formatted
  // as money and not shown as a missing value.
  if (kind === 'money') return row(true, formatMoneyWithExact(page, raw));
  if (kind === 'count') return row(true, formatCountWithExact(page, raw));
  // No number formatting, so 1234 reads Z#1234 without grouping.
  if (kind === 'z-number') return row(true, `Z#${raw}`);
  if (raw === null || raw === '') return row(false, NO_VALUE);
  // Times are forced left to right so that date and clock keep their order in a right-to-left
  // page. The 'plain' amounts also end up here, still as numbers, which is why String is needed.
  return row(false, kind === 'time' ? html`<span class="bidi-text" dir="ltr">${raw}</span>` : freeText(String(raw)));
}

function columnMaker(numeric: boolean) {
  // Key is inferred from the literal, so a column demands a row with just that one field, and
  // columns for different fields fit in one table. raw hands on the value as it is; show affects
  // the visible cell alone.
  return <Key extends string, Value extends string | number | null>(
    key: Key,
    head: ReportLabelKey,
    show: (value: Value) => HtmlContent,
  ): Column<Record<Key, Value>> => ({ key, head, numeric, raw: (row) => row[key], shown: (row) => show(row[key]) });
}

const textColumn = columnMaker(false);
const numberColumn = columnMaker(true);

function paymentTable(page: Page, { paymentMethods }: CashCloseExportReport): Html {
  // The cell shows the translated method, while data-method keeps the stored one and data-total
  // the unformatted amount, so programs that read the attributes don't depend on the page's
  // language.
  return table<(typeof paymentMethods)[number]>(
    page,
    [
      textColumn('method', 'colMethod', (method: string) => freeText(reportPaymentMethodLabel(page.label, method))),
      numberColumn('count', 'colCount', (count: number) => formatCountWithExact(page, count)),
      numberColumn('total', 'colTotal', (total: number) => formatMoneyWithExact(page, total)),
    ],
    paymentMethods,
    ({ method, count, total }) =>
      html`data-section="payment" data-method="${method}" data-count="${count}" data-total="${total}"`,
  );
}

function taxTable(page: Page, { taxComponents }: CashCloseExportReport): Html {
  // A null rate shows as no value, whereas a rate of 0 is a real one and shows as 0%.
  return table<(typeof taxComponents)[number]>(
    page,
    [
      textColumn('title', 'pos.tax', (title: string) => freeText(taxTitle(page, title))),
      numberColumn('rate', 'colRate', (rate: number | null) => (rate === null ? NO_VALUE : `${rate}%`)),
      numberColumn('amount', 'colTaxAmount', (amount: number) => formatMoneyWithExact(page, amount)),
    ],
    taxComponents,
    ({ title, rate, amount }) =>
      html`data-section="tax" data-title="${title}" data-rate="${rate}" data-amount="${amount}"`,
  );
}

/** The two titles that the system itself stores are translated; one that the shop chose is not. */
function taxTitle({ label }: Page, title: string): string {
  if (title === UNNAMED_TAX) return label('pos.tax');
  return title === UNKNOWN_TAX ? label('common.unknown') : title;
}

function staffTable(page: Page, { staffSales }: CashCloseExportReport): Html {
  // The column keys are the field names from listsInMajorUnits, but the row attribute for
  // orderCount is data-orders.
  return table<(typeof staffSales)[number]>(
    page,
    [
      textColumn('name', 'colName', freeText),
      textColumn('role', 'colRole', (role: string) => reportRoleLabel(page.language, role)),
      numberColumn('orderCount', 'dashboard.orders', (count: number) => formatCountWithExact(page, count)),
      numberColumn('revenue', 'colRevenue', (revenue: number) => formatMoneyWithExact(page, revenue)),
    ],
    staffSales,
    ({ name, role, orderCount, revenue }) =>
      html`data-section="staff" data-name="${name}" data-role="${role}" data-orders="${orderCount}" data-revenue="${revenue}"`,
  );
}
