/** A close as a CSV file and as a workbook. Neither has the taxes, and no stored value is translated. */
import { reportLabeler } from '../../../print/labels/report-labels.ts';
import type { ReportWorkbookLabels } from '../../../print/labels/report-workbook.ts';
import { type CsvField, toCsvRow } from '../../../rules/csv.ts';
import { type Sheet, sheetOf, writeWorkbook } from '../../reports/spreadsheets.ts';
import { metricLabel, reportMetrics } from './metrics.ts';
import type { CashCloseExportReport } from './record.ts';

export function serializeCsv(report: CashCloseExportReport): string {
  // Three kinds of row share six columns, and the first column tells them apart. A row needs a
  // blank for each column it doesn't use, or its later values shift. A bill count of 40 becomes
  // summary, Bill Count, three blanks, 40: the summary's counts stand under value, not under
  // count.
  const rows: CsvField[][] = [
    ['section', 'field', 'name', 'role', 'count', 'value'],
    ...reportMetrics(report).map(([name, value]) => ['summary', name, '', '', '', value]),
    ...report.paymentMethods.map(({ method, count, total }) => ['payment', '', method, '', count, total]),
    ...report.staffSales.map(({ name, role, orderCount, revenue }) => ['staff', '', name, role, orderCount, revenue]),
  ];
  return `${rows.map(toCsvRow).join('\n')}\n`;
}

/** Without a language it stays in English. */
export function serializeXlsx(report: CashCloseExportReport, language: string | undefined): Promise<Buffer> {
  return writeWorkbook([summarySheet(report), paymentsSheet(report), staffSheet(report)], language, workbookLabels);
}

function summarySheet(report: CashCloseExportReport): Sheet {
  // The capitalised names become the keys of the row, which match the column headings below and
  // the keys in workbookLabels. The kind is dropped.
  const rows = reportMetrics(report).map(([Metric, Value]) => ({ Metric, Value }));
  return sheetOf(
    'Summary',
    [
      ['Metric', 28],
      ['Value', 36],
    ],
    rows,
  );
}

function paymentsSheet({ paymentMethods }: CashCloseExportReport): Sheet {
  const rows = paymentMethods.map(({ method, count, total }) => ({ Method: method, Count: count, Total: total }));
  return sheetOf(
    'Payments',
    [
      ['Method', 28],
      ['Count', 12],
      ['Total', 18],
    ],
    rows,
  );
}

function staffSheet({ staffSales }: CashCloseExportReport): Sheet {
  // Copies field by field, which leaves out the user_id that staffSales also carries.
  const rows = staffSales.map((row) => ({
    Name: row.name,
    Role: row.role,
    Orders: row.orderCount,
    Revenue: row.revenue,
  }));
  return sheetOf(
    'Staff',
    [
      ['Name', 28],
      ['Role', 18],
      ['Orders', 12],
      ['Revenue', 18],
    ],
    rows,
  );
}

function workbookLabels(language: string): ReportWorkbookLabels {
  const label = reportLabeler(language);
  // One columns map covers the three sheets, so a heading has the same translation wherever it is
  // used. The keys must equal the names given to sheetOf.
  return {
    sheets: { Summary: 'sectionSummary', Payments: 'sectionPayments', Staff: 'sectionStaff' },
    columns: {
      Metric: 'colMetric',
      Value: 'colValue',
      Method: 'colMethod',
      Count: 'colCount',
      Total: 'colTotal',
      Name: 'colName',
      Role: 'colRole',
      Orders: 'dashboard.orders',
      Revenue: 'colRevenue',
    },
    summarySheet: 'Summary',
    // The same lookup as on the page, so a row has one label in both.
    metric: (name) => metricLabel(label, name),
  };
}
