/** Every line sold in a range with its bill's customer. The lines are those of the daily sales, so the two agree. */
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { sql } from '../../db/sql.ts';
import { storeLocalTimestamp } from '../../db/timestamps.ts';
import { type ReportLabelKey, reportLabeler, reportPaymentMethodLabel } from '../../print/labels/report-labels.ts';
import type { ReportWorkbookLabels } from '../../print/labels/report-workbook.ts';
import { ORDER_TYPE_CONCEPTS } from '../../print/labels/vocabulary.ts';
import { type Fields, isRecord, parseJson, toNumber } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { getRegionalSnapshot } from '../settings/regional.ts';
import { boundsOf, type DateRange, dayHolding, daysOf, periodDayCount, reportDate } from './report-dates.ts';
import { EXPORTED_LINES } from './settled-lines.ts';
import { moneyNumFmt, NUMBER_FORMATS, type Sheet, sheetOf } from './spreadsheets.ts';

const CUSTOMER_SALES_MAX_RANGE_DAYS = 366;
const SHEET_NAME = 'Customer sales';
const METHOD_SEPARATOR = '; ';

/** Key, label, width, and what kind of value it holds. Digits are text, so that their leading zeros are kept. */
const CUSTOMER_SALES_COLUMNS = [
  ['business_date', 'colDate', 16],
  ['paid_at', 'print.time', 20],
  ['bill_number', 'receipt.billNumber', 22],
  ['order_number', 'colOrderNumber', 22],
  ['order_type', 'print.kot.type', 16],
  ['customer_name', 'print.customerShort', 28],
  ['customer_country_code', 'colCountryCode', 16, 'text'],
  ['customer_phone', 'print.phoneLong', 16, 'text'],
  ['customer_email', 'colEmail', 28],
  ['product_name', 'colProduct', 28],
  ['product_sku', 'colSku', 16],
  ['quantity', 'receipt.qty', 16, 'quantity'],
  ['gross_item_sales', 'colGross', 16, 'money'],
  ['item_discounts', 'colDiscount', 16, 'money'],
  ['net_item_sales', 'colNet', 16, 'money'],
  ['tax_amount', 'colTaxAmount', 16, 'money'],
  ['payment_methods', 'colMethod', 28],
  ['bill_total', 'colTotal', 16, 'money'],
] as const satisfies readonly (readonly [string, ReportLabelKey, number, string?])[];

type CustomerSalesRow = Record<(typeof CUSTOMER_SALES_COLUMNS)[number][0], string | number | null>;

interface SoldLine extends Omit<CustomerSalesRow, 'business_date' | 'payment_methods'> {
  bill_id: number;
  paid_at: string;
  payment_details: string | null;
  bill_total: Major;
}

/** A malformed start is today, and a malformed end the start. */
export function readCustomerSalesRange({ start_date, end_date }: Fields): DateRange {
  const startDate = reportDate(start_date, currentBusinessDate());
  const range = { startDate, endDate: reportDate(end_date, startDate) };
  if (startDate > range.endDate) refuse(400, 'start_date must not be after end_date');
  if (periodDayCount(range) > CUSTOMER_SALES_MAX_RANGE_DAYS) {
    refuse(400, `Date range must not exceed ${CUSTOMER_SALES_MAX_RANGE_DAYS} days`);
  }
  return range;
}

/** Its rows come straight from the database, and can be read only once. */
export function customerSalesSheet(range: DateRange): Sheet {
  const { timezone, currencyFractionDigits } = getRegionalSnapshot();
  const formats = { ...NUMBER_FORMATS, money: moneyNumFmt(currencyFractionDigits) };
  const columns = CUSTOMER_SALES_COLUMNS.map(([key, , width, kind]) => [key, width, kind && formats[kind]] as const);
  return sheetOf(SHEET_NAME, columns, customerSalesRows(range, timezone), { autoFilter: true });
}

function* customerSalesRows(range: DateRange, timezone: string): Generator<CustomerSalesRow> {
  const days = daysOf(range);
  const methods = sql<{ id: number; name: string }>('SELECT id, name FROM payment_methods').all();
  const methodNames = new Map(methods.map(({ id, name }) => [id, name]));
  const lines = sql<SoldLine>(`
    WITH ${EXPORTED_LINES}
    SELECT line.bill_id, b.paid_at, b.bill_number, line.order_number, line.order_type, c.name AS customer_name,
      IIF(c.country_code LIKE '+%', substr(c.country_code, 2), c.country_code) AS customer_country_code,
      c.phone AS customer_phone, c.email AS customer_email, line.product_name, line.product_sku, line.quantity,
      line.gross_item_sales, line.item_discounts, line.net_item_sales, line.tax_amount,
      b.payment_details, COALESCE(b.total, 0) AS bill_total
    FROM exported_lines AS line CROSS JOIN bills AS b ON b.id = line.bill_id
    LEFT JOIN customers AS c ON c.id = COALESCE(NULLIF(b.customer_id, ''), NULLIF(line.order_customer_id, ''))
    ORDER BY b.paid_at, b.id, line.order_item_id`).iterate(boundsOf(range));

  const columnsOfBill = ({ bill_id, paid_at, payment_details }: SoldLine) => ({
    bill_id,
    business_date: dayHolding(days, paid_at)?.date ?? '',
    paid_at: storeLocalTimestamp(paid_at, timezone),
    payment_methods: paymentMethodNames(payment_details, methodNames),
  });
  let bill: ReturnType<typeof columnsOfBill> | undefined;
  for (const line of lines) {
    // The total appears once per bill, so that its column can be added up.
    const bill_total = line.bill_id === bill?.bill_id ? null : line.bill_total;
    if (line.bill_id !== bill?.bill_id) bill = columnsOfBill(line);
    yield { ...line, ...bill, bill_total };
  }
}

function paymentMethodNames(details: string | null, configured: ReadonlyMap<number, string>): string {
  const names = [parseJson(details)]
    .flat()
    .filter(isRecord)
    .map(({ payment_method_id, method }) => configured.get(toNumber(payment_method_id)) ?? method);
  return [...new Set(names.filter((name) => name && typeof name === 'string'))].join(METHOD_SEPARATOR);
}

export function customerSalesWorkbookLabels(language: string): ReportWorkbookLabels {
  const label = reportLabeler(language);
  return {
    sheets: { [SHEET_NAME]: 'sectionCustomerSales' },
    columns: Object.fromEntries(CUSTOMER_SALES_COLUMNS.map(([key, concept]) => [key, concept])),
    summarySheet: '',
    metric: () => null,
    value(column, value) {
      if (typeof value !== 'string') return null;
      if (column === 'payment_methods') {
        const names = value.split(METHOD_SEPARATOR).map((name) => reportPaymentMethodLabel(label, name));
        return names.join(METHOD_SEPARATOR);
      }
      const concept = column === 'order_type' ? ORDER_TYPE_CONCEPTS.get(value) : undefined;
      return concept && label(concept);
    },
  };
}
