/**
 * The reads whose work grows with the shop's history. They run in a reader process, so each one only reads, takes and
 * gives plain data, and gets the time from `now()` or `Date.now()`. One that yields text is written to a file.
 */
import { isUndamagedCopy } from '../backup/soundness.ts';
import { listTableSizes } from '../backup/table-sizes.ts';
import { exportDatabase } from '../backup/transfer/export.ts';
import { now } from '../db/timestamps.ts';
import { dayStockReport } from '../shop/closing/day-stock.ts';
import { serializeXlsx } from '../shop/closing/exports/tables.ts';
import { customerCsvLines } from '../shop/customers/export.ts';
import { listCustomers } from '../shop/customers/list.ts';
import { listOrders } from '../shop/orders/order-list.ts';
import { payrollReport } from '../shop/payroll/report.ts';
import { runAccountingCheck } from '../shop/reports/accounting-check.ts';
import { customerSalesSheet, customerSalesWorkbookLabels } from '../shop/reports/customer-sales.ts';
import { type DailySalesRequest, dailySalesDataset } from '../shop/reports/daily-sales/cache.ts';
import {
  type DailySalesCsvPart,
  serializeDailySalesExportCsv,
  serializeDailySalesExportXlsx,
} from '../shop/reports/daily-sales/files.ts';
import { formatDailySalesWhatsAppMessage } from '../shop/reports/daily-sales/message.ts';
import { serializeDailySalesExportHtml } from '../shop/reports/daily-sales/page.ts';
import { financialSummary } from '../shop/reports/dashboard.ts';
import { insights } from '../shop/reports/insights.ts';
import { priceExceptionReport, salesReport, taxComponentReport, topProductReport } from '../shop/reports/listings.ts';
import { loyaltyBonusReport, stampCardReport } from '../shop/reports/loyalty.ts';
import { moneyPeriod } from '../shop/reports/money-period.ts';
import type { DateRange } from '../shop/reports/report-dates.ts';
import { csvLines, writeWorkbook } from '../shop/reports/spreadsheets.ts';
import { staffAnalytics } from '../shop/reports/staff/analytics.ts';
import { absentCustomers, reachableCustomers } from './customer-visits.ts';

export const LONG_READS = {
  financialSummary,
  taxComponents: taxComponentReport,
  priceExceptions: priceExceptionReport,
  sales: salesReport,
  topProducts: topProductReport,
  insights,
  staffAnalytics,
  accountingCheck: runAccountingCheck,
  stampCard: stampCardReport,
  loyaltyBonus: loyaltyBonusReport,
  dayStock: dayStockReport,
  moneyPeriod: (range: DateRange) => moneyPeriod(range, now()),
  payroll: payrollReport,

  dailySalesCsv: (asked: DailySalesRequest, part: DailySalesCsvPart) =>
    serializeDailySalesExportCsv(dailySalesDataset(asked), part),
  dailySalesWorkbook: (asked: DailySalesRequest, language?: string) =>
    serializeDailySalesExportXlsx(dailySalesDataset(asked), language),
  dailySalesPage: (asked: DailySalesRequest, language?: string) =>
    serializeDailySalesExportHtml(dailySalesDataset(asked), language),
  dailySalesMessage: (asked: DailySalesRequest) => formatDailySalesWhatsAppMessage(dailySalesDataset(asked)),
  customerSalesCsv: (range: DateRange) => csvLines(customerSalesSheet(range)),
  customerSalesWorkbook: (range: DateRange, language?: string) =>
    writeWorkbook([customerSalesSheet(range)], language, customerSalesWorkbookLabels),
  // Small, but the workbook library is slow to load.
  closeWorkbook: serializeXlsx,

  // Sent as bytes: receiving and serializing so many objects would block the tills as long as building them does.
  orderPage: (...args: Parameters<typeof listOrders>) => Buffer.from(JSON.stringify(listOrders(...args))),
  customers: listCustomers,
  customerCsv: customerCsvLines,
  absentCustomers,
  reachableCustomers,
  tableSizes: listTableSizes,
  databaseExport: exportDatabase,
  fileCheck: isUndamagedCopy,
};
