/** The summary rows that every format of a close export shares. A row's English name identifies it in all of them. */

import { requireTenantTimezone } from '../../../db/settings/business-day.ts';
import { storeLocalTimestamp } from '../../../db/timestamps.ts';
import type { ReportLabeler, ReportLabelKey } from '../../../print/labels/report-labels.ts';
import { ownValue } from '../../../rules/fields.ts';
import type { CashCloseExportReport, ExportedProfit, StoredClose } from './record.ts';

/** The kind says how a page shows the value. Three of the profit's amounts are shown as plain numbers. */
export type Metric =
  | readonly [name: string, value: number, kind: 'money' | 'count' | 'z-number' | 'plain']
  | readonly [name: string, value: string | null, kind: 'text' | 'time'];

/**
 * The keys repeat the row names of reportMetrics, letter for letter. The type accepts any string
 * as a key, so a renamed row raises no type error and just loses its translation. 'Paid With
 * Bonuses', 'Shift Payroll' and 'Salary Expenses Not Counted' have no entry here.
 */
const METRIC_LABELS: Readonly<Record<string, ReportLabelKey>> = {
  'Business Date': 'dashboard.businessDateLabel',
  'Period Start': 'dashboard.periodStart',
  'Period End': 'dashboard.periodEnd',
  'Gross Sales': 'colGross',
  Refunds: 'print.zReport.refunds',
  'Net Collections': 'dashboard.netCollections',
  'Bill Count': 'billCount',
  'Expected Cash in Drawer': 'dashboard.expectedCash',
  'Opening Float': 'dashboard.openingFloat',
  'Pay-in Total': 'print.zReport.payIn',
  'Pay-out Total': 'print.zReport.payOut',
  'Safe Drops': 'print.zReport.safeDrop',
  'Z Number': 'zNumber',
  'Closed At': 'closedAt',
  'Closed By': 'closedBy',
  Cashier: 'staff.roleCashier',
  Notes: 'notes',
  'Counted Cash': 'dashboard.countedCash',
  'Cash Variance': 'dashboard.variance',
  'Register Total': 'print.zReport.cashTotal',
  'Tax Collected': 'print.zReport.taxCollected',
  'Ingredient Cost': 'print.zReport.ingredientCost',
  Expenses: 'print.zReport.expenses',
  'Net Profit': 'print.zReport.netProfit',
  'Late Offline Sales': 'dashboard.lateOfflineSalesCount',
  'Late Offline Sales Total': 'dashboard.lateOfflineSalesTotal',
};

/** A row without a label keeps its English name in every language. */
export function metricLabel(label: ReportLabeler, name: string): string {
  const key = ownValue(METRIC_LABELS, name);
  return key ? label(key) : name;
}

/** Times are given as the store's clock showed them. */
export function reportMetrics(report: CashCloseExportReport): Metric[] {
  // A zero float gives an empty list, so the row disappears and Pay-in Total follows Expected Cash
  // in Drawer directly. Rows therefore have no fixed position and are to be found by name.
  const float: Metric[] = report.openingFloat === 0 ? [] : [['Opening Float', report.openingFloat, 'money']];
  // The order here is the order on the page, in the CSV and in the workbook. An X report skips the
  // late sales and the closing rows, whose fields belong to a stored close; the test of the kind
  // also narrows the type for those two helpers.
  return [
    ['Business Date', report.businessDate, 'text'],
    ['Period Start', formatStoreTimestamp(report.periodStart), 'time'],
    ['Period End', formatStoreTimestamp(report.periodEnd), 'time'],
    ['Gross Sales', report.grossSales, 'money'],
    ['Refunds', report.refunds, 'money'],
    ['Net Collections', report.netCollections, 'money'],
    ['Bill Count', report.billCount, 'count'],
    ['Expected Cash in Drawer', report.expectedCash, 'money'],
    ...float,
    ['Pay-in Total', report.payIn, 'money'],
    ['Pay-out Total', report.payOut, 'money'],
    ['Safe Drops', report.safeDrops, 'money'],
    ...(report.kind === 'x' ? [] : lateOfflineMetrics(report)),
    ...(report.dayProfit ? dayProfitMetrics(report.dayProfit) : []),
    ...(report.kind === 'x' ? [] : closeMetrics(report)),
  ];
}

/** "YYYY-MM-DD HH:MM" in the store's zone. What is not a timestamp stays as it is. */
export function formatStoreTimestamp(stored: string): string {
  // Cuts the last three characters, so a time ending in 09:30:00 ends in 09:30. If the conversion
  // gives an empty text, the slice is empty too, and the stored text is returned instead.
  return storeLocalTimestamp(stored, requireTenantTimezone()).slice(0, -':SS'.length) || stored;
}

function lateOfflineMetrics({ lateOffline }: StoredClose): Metric[] {
  // storedClose sets null when the count is zero, so the two rows appear together or not at all.
  if (!lateOffline) return [];
  return [
    ['Late Offline Sales', lateOffline.count, 'count'],
    ['Late Offline Sales Total', lateOffline.total, 'money'],
  ];
}

function dayProfitMetrics(profit: ExportedProfit): Metric[] {
  // The kind matters to the page alone: a 'plain' amount gets no currency formatting there and is
  // not marked numeric, while the CSV and the workbook drop the kind and write the bare number.
  return [
    ['Register Total', profit.cashTotal, 'money'],
    ['Tax Collected', profit.tax, 'money'],
    ['Paid With Bonuses', profit.bonus, 'plain'],
    ['Ingredient Cost', profit.ingredientCost, 'money'],
    ['Expenses', profit.expenses, 'money'],
    ['Shift Payroll', profit.payroll, 'plain'],
    ['Salary Expenses Not Counted', profit.salaryExpensesNotCounted, 'plain'],
    ['Net Profit', profit.netProfit, 'money'],
  ];
}

function closeMetrics(close: StoredClose): Metric[] {
  // The test is for undefined, not for an empty text: a shift whose cashier has no name carries ''
  // and keeps its row, while a day's Z has no cashier and gets none.
  const cashier: Metric[] = close.cashier === undefined ? [] : [['Cashier', close.cashier, 'text']];
  return [
    ['Z Number', close.zNumber, 'z-number'],
    ['Closed At', formatStoreTimestamp(close.closedAt), 'time'],
    ['Closed By', close.closedBy, 'text'],
    ...cashier,
    ['Notes', close.notes, 'text'],
    ['Counted Cash', close.countedCash, 'money'],
    ['Cash Variance', close.cashVariance, 'money'],
  ];
}
