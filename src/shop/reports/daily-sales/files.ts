/** The daily sales as a workbook of five sheets, each of which is also a CSV file of its own. */
import { getCurrencyFractionDigits } from '../../../rules/regional/currencies.ts';
import { csvLines, moneyNumFmt, NUMBER_FORMATS, type Sheet, sheetOf, writeWorkbook } from '../spreadsheets.ts';
import type { DailySalesExportDataset } from './dataset.ts';
import { dailySalesSummaryMetricRows, dailySalesWorkbookLabels, kindOfMetric } from './labels.ts';

export const DAILY_SALES_CSV_PARTS = ['summary', 'daily', 'taxes', 'items', 'payments'] as const;

export type DailySalesCsvPart = (typeof DAILY_SALES_CSV_PARTS)[number];

export function serializeDailySalesExportXlsx(dataset: DailySalesExportDataset, language?: string): Promise<Buffer> {
  return writeWorkbook(Object.values(sheetsOf(dataset)), language, dailySalesWorkbookLabels);
}

export function serializeDailySalesExportCsv(dataset: DailySalesExportDataset, part: DailySalesCsvPart): string {
  return [...csvLines(sheetsOf(dataset)[part])].join('');
}

function sheetsOf({
  summary,
  daily,
  taxes,
  items,
  payments,
}: DailySalesExportDataset): Record<DailySalesCsvPart, Sheet> {
  const { count, percent, rate, quantity } = NUMBER_FORMATS;
  const money = moneyNumFmt(getCurrencyFractionDigits(summary.currency));
  const summaryFormats = { count: undefined, percent, money };
  return {
    summary: sheetOf(
      'Summary',
      [
        ['metric', 28],
        ['value', 36, ({ metric }) => summaryFormats[kindOfMetric(metric)]],
      ],
      dailySalesSummaryMetricRows(summary),
    ),
    daily: sheetOf(
      'Daily',
      [
        ['business_date', 16],
        ['order_count', 14, count],
        ['paid_bill_count', 16, count],
        ['gross_collected', 18, money],
        ['refunds_issued', 16, money],
        ['net_collected', 16, money],
        ['tax_total', 14, money],
        ['discount_total', 16, money],
        ['service_charge_total', 20, money],
        ['packaging_charge_total', 22, money],
        ['delivery_charge_total', 20, money],
        ['known_cost_net_item_sales', 24, money],
        ['ingredient_cost_total', 20, money],
        ['gross_profit_total', 18, money],
        ['gross_margin_percent', 20, percent],
        ['cost_coverage_status', 20],
      ],
      daily,
    ),
    taxes: sheetOf(
      'Taxes',
      [
        ['business_date', 16],
        ['tax_name', 22],
        ['tax_rate', 12, rate],
        ['taxable_base', 16, money],
        ['tax_amount', 16, money],
        ['gross_amount', 16, money],
        ['shared_base', 14],
        ['base_additive', 14],
        ['incomplete_detail', 18],
        ['warning', 48],
      ],
      taxes,
    ),
    items: sheetOf(
      'Items',
      [
        ['product_id', 18],
        ['product_name', 32],
        ['product_sku', 16],
        ['quantity', 12, quantity],
        ['gross_item_sales', 18, money],
        ['item_discounts', 16, money],
        ['net_item_sales', 16, money],
        ['tax_amount', 14, money],
        ['ingredient_cost', 16, money],
        ['profit', 16, money],
        ['margin_percent', 16, percent],
        ['cost_status', 14],
      ],
      // The row of order discounts has no status cell at all, or relabelling would call it unknown.
      items.map((item) => ({ ...item, cost_status: item.cost_status ?? undefined })),
    ),
    payments: sheetOf(
      'Payments',
      [
        ['bill_number', 22],
        ['order_number', 22],
        ['payment_time', 20],
        ['method', 18],
        ['amount', 14, money],
        ['transaction_id', 28],
      ],
      payments,
    ),
  };
}
