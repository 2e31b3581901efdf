import type { CustomerRow } from '../../db/rows/customers.ts';
import { requireTenantTimezone } from '../../db/settings/business-day.ts';
import { sql } from '../../db/sql.ts';
import { storeLocalTimestamp } from '../../db/timestamps.ts';
import { printLabel } from '../../print/labels/catalogue.ts';
import type { PrintConceptId } from '../../print/labels/concepts.ts';
import { BYTE_ORDER_MARK, type CsvField, toCsvRow } from '../../rules/csv.ts';
import { roundMajor } from '../../rules/money.ts';
import { getStampSettings } from '../settings/loyalty.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { resolveReportLanguage } from '../settings/report-language.ts';
import { type OrderStatistics, VISITS } from './order-history.ts';
import { getStampBalances, type StampCount } from './stamps/balances.ts';

type ExportRow = CustomerRow & OrderStatistics;

type Column = [english: string, concept: PrintConceptId, value: (row: ExportRow, stamps?: StampCount) => CsvField];

/** The English headers are fixed apart from the labels, because shops' spreadsheets match on them. */
const COLUMNS: readonly Column[] = [
  ['Name', 'print.report.colName', (row) => row.name],
  ['Phone', 'print.phoneLong', (row) => row.phone],
  ['Birthday', 'customers.columnBirthday', (row) => row.birthday],
  ['Visits', 'customer.visits', (row) => row.visits_count],
  ['Last visit', 'customers.columnLastVisit', (row) => row.last_visit_at],
  ['Total spent', 'customer.totalSpent', (row) => row.total_spent],
  ['Stamps', 'customers.columnStamps', (_row, stamps) => stamps?.balance ?? 0],
  ['Gifts ready', 'print.report.colGiftsReady', (_row, stamps) => stamps?.rewardsAvailable ?? 0],
  ['Card number', 'print.report.colCardNumber', (row) => row.loyalty_code],
  ['Created', 'print.report.colCreated', (row) => row.created_at],
];

/** The active customers as CSV, line by line. */
export function* customerCsvLines(lang: string | undefined): Generator<string> {
  const stamps = getStampSettings().enabled ? getStampBalances(null) : undefined;
  const [timezone, factor] = [requireTenantTimezone(), getTenantMinorUnitFactor()];
  const customers = sql<ExportRow>(
    `SELECT c.*, COALESCE(v.visits, 0) AS visits_count, COALESCE(v.spent, 0) AS total_spent, v.last_visit_at
     FROM customers c LEFT JOIN (
       SELECT customer_id, COUNT(*) AS visits, TOTAL(total) AS spent, MAX(created_at) AS last_visit_at
       FROM ${VISITS} AND customer_id IS NOT NULL GROUP BY customer_id
     ) v ON v.customer_id = c.id
     WHERE c.is_active = 1 ORDER BY c.name COLLATE NOCASE, c.id`,
  );
  yield `${BYTE_ORDER_MARK}${toCsvRow(customerExportHeader(lang))}\r\n`;
  for (const customer of customers.iterate()) {
    const row = {
      ...customer,
      total_spent: roundMajor(customer.total_spent, factor),
      last_visit_at: storeLocalTimestamp(customer.last_visit_at, timezone),
      created_at: storeLocalTimestamp(customer.created_at, timezone),
    };
    yield `${toCsvRow(COLUMNS.map(([, , value]) => value(row, stamps?.get(row.id))))}\r\n`;
  }
}

function customerExportHeader(lang: string | undefined): string[] {
  const language = lang?.trim() ? resolveReportLanguage(lang) : undefined;
  return COLUMNS.map(([english, concept]) => (language ? printLabel(language, concept) : english));
}
