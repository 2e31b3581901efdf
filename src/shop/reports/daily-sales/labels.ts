/** The summary as rows of metric and value, and the labels of the export's machine names. */
import {
  type ReportLabeler,
  type ReportLabelKey,
  reportLabeler,
  reportPaymentMethodLabel,
} from '../../../print/labels/report-labels.ts';
import type { ReportWorkbookLabels } from '../../../print/labels/report-workbook.ts';
import { ownValue } from '../../../rules/fields.ts';
import type { DailySalesSummary } from './dataset.ts';
import { DAILY_SALES_ORDER_DISCOUNT_ITEM_NAME } from './items.ts';

type LabelKeys = Readonly<Record<string, ReportLabelKey>>;

export const PAYMENT_METRIC_PREFIX = 'payment_';

export interface DailySalesMetricRow {
  readonly metric: string;
  readonly value: number | string;
}

export const SUMMARY_METRIC_LABELS = {
  order_count: 'dashboard.orders',
  paid_bill_count: 'colPaidBills',
  gross_collected: 'dashboard.grossCollections',
  refunds_issued: 'print.zReport.refunds',
  net_collected: 'dashboard.netCollections',
  tax_total: 'pos.tax',
  discount_total: 'colDiscount',
  service_charge_total: 'receipt.serviceCharge',
  packaging_charge_total: 'pos.packaging',
  delivery_charge_total: 'pos.delivery',
  ingredient_cost_total: 'dashboard.ingredientCost',
  gross_profit_total: 'dashboard.grossProfit',
  gross_margin_percent: 'dashboard.grossMargin',
  known_cost_net_item_sales: 'colKnownCostSales',
  cost_coverage_status: 'colCostStatus',
} as const satisfies LabelKeys;

export const COLUMN_LABELS = {
  ...SUMMARY_METRIC_LABELS,
  metric: 'colMetric',
  value: 'colValue',
  business_date: 'colDate',
  from_date: 'dashboard.periodStart',
  to_date: 'dashboard.periodEnd',
  day_count: 'days',
  timezone: 'timezone',
  business_day_start: 'dayStart',
  currency: 'currency',
  tax_detail_complete: 'taxDetailComplete',
  tax_detail_warning: 'colWarning',
  tax_name: 'pos.tax',
  tax_rate: 'colRate',
  taxable_base: 'colTaxableBase',
  tax_amount: 'colTaxAmount',
  gross_amount: 'colGrossAmount',
  shared_base: 'colSharedBase',
  base_additive: 'colBaseAdditive',
  incomplete_detail: 'colIncomplete',
  warning: 'colWarning',
  product_id: 'colProductId',
  product_name: 'colProduct',
  product_sku: 'colSku',
  quantity: 'receipt.qty',
  gross_item_sales: 'colGross',
  item_discounts: 'colDiscount',
  net_item_sales: 'colNet',
  ingredient_cost: 'dashboard.ingredientCost',
  profit: 'dashboard.grossProfit',
  margin_percent: 'dashboard.grossMargin',
  cost_status: 'colCostStatus',
  bill_number: 'receipt.billNumber',
  order_number: 'colOrderNumber',
  payment_time: 'print.time',
  method: 'colMethod',
  amount: 'receipt.amount',
  transaction_id: 'colTransactionId',
} as const satisfies LabelKeys;

const SHEET_LABELS: LabelKeys = {
  Summary: 'sectionSummary',
  Daily: 'sectionDaily',
  Taxes: 'sectionTaxes',
  Items: 'sectionItems',
  Payments: 'sectionPayments',
};

const COST_STATUS_LABELS: LabelKeys = { known: 'costComplete', partial: 'costPartial' };

export function costStatusLabel(label: ReportLabeler, status: string): string {
  return label(ownValue(COST_STATUS_LABELS, status) ?? 'common.unknown');
}

/** In the order of the summary's fields, then one row a payment method. */
export function dailySalesSummaryMetricRows({ payment_methods, ...fields }: DailySalesSummary): DailySalesMetricRow[] {
  return [
    ...Object.entries(fields).map(([metric, value]) => ({
      metric,
      value: typeof value === 'number' ? value : String(value ?? ''),
    })),
    ...payment_methods.map(({ method, total }) => ({
      metric: PAYMENT_METRIC_PREFIX + dailySalesPaymentMetricKey(method),
      value: total,
    })),
  ];
}

function dailySalesPaymentMetricKey(method: string): string {
  return (
    method
      .toLowerCase()
      .match(/[a-z0-9]+/g)
      ?.join('_') ?? 'unknown'
  );
}

/** What a figure is, by the ending of its name. */
export function kindOfMetric(metric: string): 'count' | 'percent' | 'money' {
  if (metric.endsWith('_count')) return 'count';
  return metric.endsWith('_percent') ? 'percent' : 'money';
}

export function dailySalesWorkbookLabels(language: string): ReportWorkbookLabels {
  const label = reportLabeler(language);
  const yesOrNo = (yes: boolean) => label(yes ? 'common.yes' : 'common.no');
  return {
    sheets: SHEET_LABELS,
    columns: COLUMN_LABELS,
    summarySheet: 'Summary',
    metric(metric) {
      if (metric.startsWith(PAYMENT_METRIC_PREFIX)) {
        return reportPaymentMethodLabel(label, metric.slice(PAYMENT_METRIC_PREFIX.length));
      }
      const key = ownValue(COLUMN_LABELS, metric);
      return key && label(key);
    },
    value(column, value) {
      if (typeof value === 'boolean') return yesOrNo(value);
      if (typeof value !== 'string') return null;
      if (column === 'tax_detail_complete') return yesOrNo(value === 'true');
      if (column === 'cost_status' || column === 'cost_coverage_status') return costStatusLabel(label, value);
      if (column === 'method') return reportPaymentMethodLabel(label, value);
      return column === 'product_name' && value === DAILY_SALES_ORDER_DISCOUNT_ITEM_NAME
        ? label('orderDiscounts')
        : null;
    },
  };
}
