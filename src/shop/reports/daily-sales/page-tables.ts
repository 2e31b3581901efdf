/** The tables of the printed sales report. Every shown value carries its raw one in a data attribute. */

import { reportPaymentMethodLabel } from '../../../print/labels/report-labels.ts';
import { ownValue } from '../../../rules/fields.ts';
import { freeText, type Html, type HtmlContent, html } from '../../../rules/html.ts';
import { roundByShift } from '../../../rules/tax/decimals.ts';
import type { DailySalesTaxRow } from '../../../rules/tax-history/daily-rows.ts';
import { UNKNOWN_TAX } from '../../../rules/tax-history/entries.ts';
import { type Column, NO_VALUE, type Page, type SummaryRow, table } from '../report-page.ts';
import type { DailySalesDayRow, DailySalesSummary } from './dataset.ts';
import { type DailySalesItemRow, isDailySalesOrderDiscountRow } from './items.ts';
import {
  COLUMN_LABELS,
  costStatusLabel,
  type DailySalesMetricRow,
  dailySalesSummaryMetricRows,
  kindOfMetric,
  SUMMARY_METRIC_LABELS,
} from './labels.ts';

/**
 * The order here is the order of the columns on paper. A name must be a field of the day row and
 * also have an entry in `COLUMN_LABELS`, or the columns built from it do not compile.
 */
const MONEY_COLUMNS = [
  'order_count',
  'paid_bill_count',
  'gross_collected',
  'refunds_issued',
  'net_collected',
  'tax_total',
  'discount_total',
] as const;
const CHARGE_COLUMNS = ['service_charge_total', 'packaging_charge_total', 'delivery_charge_total'] as const;
/**
 * These go into a second table of their own, which `dayTables` adds only when a cost is known.
 */
const COST_COLUMNS = [
  'known_cost_net_item_sales',
  'ingredient_cost_total',
  'gross_profit_total',
  'gross_margin_percent',
] as const;

/**
 * Limits the column helpers to keys that have a heading, so a column without one is a compile
 * error.
 */
type Labelled = keyof typeof COLUMN_LABELS;

/**
 * `shown` changes only what the reader sees. `raw` stays the field itself, so a translated or
 * replaced text does not alter the value in the data attribute.
 */
function textColumn<Key extends Labelled, Row extends Record<Key, string | null>>(
  key: Key,
  shown: (row: Row) => HtmlContent = (row) => row[key],
): Column<Row> {
  return { key, head: COLUMN_LABELS[key], numeric: false, raw: (row) => row[key], shown };
}

/**
 * The key serves as field name, heading lookup and metric name at once, and `figure` picks the
 * format from it.
 */
function figureColumn<Key extends Labelled>(page: Page, key: Key): Column<Record<Key, number | null>> {
  const shown = (row: Record<Key, number | null>) => figure(page, key, row[key]);
  return { key, head: COLUMN_LABELS[key], numeric: true, raw: (row) => row[key], shown };
}

/**
 * The order of the checks matters. Null comes first, so that an unknown figure is not shown as
 * zero. A tax rate is written as stored, so 5.5 becomes "5.5%", while other percentages are
 * rounded. Quantity is settled here without asking `kindOfMetric`, and what is neither a
 * percentage nor a count is shown as money.
 */
function figure(page: Page, name: string, value: number | null): string {
  if (value === null) return NO_VALUE;
  if (name === 'tax_rate') return `${value}%`;
  const kind = name === 'quantity' ? 'count' : kindOfMetric(name);
  if (kind === 'percent') return `${page.number(roundByShift(value))}%`;
  return kind === 'count' ? page.number(value) : page.money(value);
}

export function summaryRows(page: Page, summary: DailySalesSummary): SummaryRow[] {
  return dailySalesSummaryMetricRows(summary).map((row) => {
    // A metric without a label is still listed, under its own metric name.
    const key = ownValue(SUMMARY_METRIC_LABELS, row.metric);
    return {
      metric: row.metric,
      head: key ? page.label(key) : row.metric,
      numeric: typeof row.value === 'number' || key !== undefined,
      raw: row.value,
      shown: summaryValue(page, row),
    };
  });
}

/**
 * Numbers share the format of the table columns. Of the texts, only the cost status is translated,
 * and an empty one is shown as the mark for no value.
 */
function summaryValue(page: Page, { metric, value }: DailySalesMetricRow): HtmlContent {
  if (typeof value === 'number') return figure(page, metric, value);
  if (metric === 'cost_coverage_status') return costStatusLabel(page.label, value);
  return value === '' ? NO_VALUE : freeText(value);
}

/**
 * The cell shows the method's label in the page's language, while the row's attributes keep the
 * stored method and the unformatted total.
 */
export function paymentTable(page: Page, methods: DailySalesSummary['payment_methods']): Html {
  const columns: Column<(typeof methods)[number]>[] = [
    textColumn('method', ({ method }) => freeText(reportPaymentMethodLabel(page.label, method))),
    {
      key: 'total',
      head: 'colTotal',
      numeric: true,
      raw: ({ total }) => total,
      shown: ({ total }) => page.money(total),
    },
  ];
  return table(
    page,
    columns,
    methods,
    ({ method, total }) => html`data-section="payment-method" data-method="${method}" data-total="${total}"`,
  );
}

/** A charge that was never made has no column, which keeps the table within a landscape page. */
export function dayTables(page: Page, days: readonly DailySalesDayRow[]): HtmlContent {
  type Key = (typeof MONEY_COLUMNS | typeof CHARGE_COLUMNS | typeof COST_COLUMNS)[number];
  // Both tables have a row for each day and begin with the date, so a day can be followed from one
  // table to the other. The section name tells their rows apart.
  const tableOf = (section: string, keys: readonly Key[]) =>
    table<DailySalesDayRow>(
      page,
      [textColumn('business_date'), ...keys.map((key) => figureColumn(page, key))],
      days,
      (day) => html`data-section="${section}" data-business-date="${day.business_date}"`,
    );
  // One day with a charge is enough to keep the column for the whole period. If packaging is 0 on
  // all days and delivery is 30 on one, only the delivery column is added.
  const charges = CHARGE_COLUMNS.filter((key) => days.some((day) => day[key] !== 0));
  // The test is for null and not for zero, so a known cost of 0 still brings up the cost table.
  const hasCosts = days.some((day) => day.ingredient_cost_total !== null);
  return [tableOf('daily', [...MONEY_COLUMNS, ...charges]), hasCosts && tableOf('daily-cost', COST_COLUMNS)];
}

export function taxTable(page: Page, taxes: readonly DailySalesTaxRow[]): HtmlContent {
  // Decides both the † beside a base and the note below the table, so the sign and its explanation
  // appear together. A base that is null has no figure to mark.
  const isShared = (row: DailySalesTaxRow) => row.shared_base && row.taxable_base !== null;
  // Kept apart so that the column below can reuse its heading, raw value and format, and add only
  // the sign.
  const base = figureColumn(page, 'taxable_base');
  // The * after a tax name refers to the warning at the top of the page, whose text starts with
  // the same sign.
  const columns: Column<DailySalesTaxRow>[] = [
    textColumn('business_date'),
    textColumn('tax_name', ({ tax_name, incomplete_detail }) => [
      freeText(tax_name === UNKNOWN_TAX ? page.label('common.unknown') : tax_name),
      incomplete_detail && ' *',
    ]),
    figureColumn(page, 'tax_rate'),
    { ...base, shown: (row) => [base.shown(row), isShared(row) && ' †'] },
    figureColumn(page, 'tax_amount'),
    figureColumn(page, 'gross_amount'),
  ];
  // The attribute holds the stored tax name, so an unknown tax can be recognised in any language.
  const attributesOf = (row: DailySalesTaxRow) =>
    html`data-section="tax" data-business-date="${row.business_date}" data-tax-name="${row.tax_name}"`;
  return [
    table(page, columns, taxes, attributesOf),
    taxes.some(isShared) && html`<p class="note">${page.label('sharedBaseNote')}</p>`,
  ];
}

export function itemTable(page: Page, items: readonly DailySalesItemRow[]): Html {
  // An order discount is listed among the products under a translated name, and its raw name stays
  // in the data. A missing SKU or cost status is passed on as it is, without formatting. The tax
  // column replaces the heading that its key would give, as `tax_amount` also serves the tax
  // table.
  const columns: Column<DailySalesItemRow>[] = [
    textColumn('product_name', (item) =>
      freeText(isDailySalesOrderDiscountRow(item) ? page.label('orderDiscounts') : item.product_name),
    ),
    textColumn('product_sku', ({ product_sku }) => product_sku && freeText(product_sku)),
    figureColumn(page, 'quantity'),
    figureColumn(page, 'gross_item_sales'),
    figureColumn(page, 'item_discounts'),
    figureColumn(page, 'net_item_sales'),
    { ...figureColumn(page, 'tax_amount'), head: 'pos.tax' },
    figureColumn(page, 'ingredient_cost'),
    figureColumn(page, 'profit'),
    figureColumn(page, 'margin_percent'),
    textColumn('cost_status', ({ cost_status }) => cost_status && costStatusLabel(page.label, cost_status)),
  ];
  return table(page, columns, items, (item) => html`data-section="item" data-product-id="${item.product_id}"`);
}
