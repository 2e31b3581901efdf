/** The one record from which the X report, a day's Z and a shift's close are exported. Its amounts are major units. */
import type { CashClosureRow } from '../../../db/rows/cash.ts';
import { fieldsOf, toNumber, toText } from '../../../rules/fields.ts';
import { type Major, toMajor } from '../../../rules/money.ts';
import { refuse } from '../../../rules/refusal.ts';
import { computeDayAggregates, expectedCashFromAggregates } from '../../drawer/aggregates.ts';
import { businessDayWindow } from '../../drawer/business-days.ts';
import type { ShiftClosureRow } from '../../reports/closed-shifts.ts';
import { dayProfitForClosure } from '../../reports/closure-profit.ts';
import type { DayProfit } from '../../reports/day-profit.ts';
import { getTenantMinorUnitFactor } from '../../settings/regional.ts';
import { closerName, findDayClosure, storedLateOffline, storedListOrEmpty } from '../closure-store.ts';
import { listsInMajorUnits, liveDayProfit } from '../live-day.ts';

interface Figures extends ReturnType<typeof listsInMajorUnits> {
  businessDate: string;
  periodStart: string;
  periodEnd: string;
  grossSales: Major;
  refunds: Major;
  netCollections: Major;
  billCount: number;
  /** Includes the float, in the X export as well. */
  expectedCash: Major;
  openingFloat: Major;
  payIn: Major;
  payOut: Major;
  safeDrops: Major;
  taxComponents: { title: string; rate: number | null; amount: Major }[];
  dayProfit: ExportedProfit | null;
}

export interface StoredClose extends Figures {
  kind: 'z' | 'shift';
  zNumber: number;
  closedAt: string;
  closedBy: string;
  notes: string | null;
  countedCash: Major;
  cashVariance: Major;
  lateOffline: { count: number; total: Major } | null;
  cashier?: string;
}

export type CashCloseExportReport = (Figures & { kind: 'x' }) | StoredClose;

export type ExportedProfit = ReturnType<typeof exportedProfit>;

export function xReportExport(businessDate: string, withProfit: boolean): CashCloseExportReport {
  const factor = getTenantMinorUnitFactor();
  const [periodStart, periodEnd] = businessDayWindow(businessDate);
  const day = computeDayAggregates(businessDate);
  return {
    kind: 'x',
    businessDate,
    periodStart,
    periodEnd,
    grossSales: toMajor(day.grossCollectedCents, factor),
    refunds: toMajor(day.refundedCents, factor),
    netCollections: toMajor(day.netCollectedCents, factor),
    billCount: day.billCount,
    expectedCash: toMajor(expectedCashFromAggregates(day), factor),
    openingFloat: toMajor(day.openingFloatCents, factor),
    payIn: toMajor(day.payInCents, factor),
    payOut: toMajor(day.payOutCents, factor),
    safeDrops: toMajor(day.safeDropCents, factor),
    ...listsInMajorUnits(day, factor),
    taxComponents: day.taxComponents,
    dayProfit: withProfit ? exportedProfit(liveDayProfit(businessDate, day.netCollectedCents), factor) : null,
  };
}

export function zReportExport(businessDate: string, withProfit: boolean): StoredClose {
  const closure = findDayClosure(businessDate) ?? refuse(404, 'Day not closed');
  return storedClose(closure, withProfit ? dayProfitForClosure(closure) : null);
}

export function shiftCloseExport(closure: ShiftClosureRow): StoredClose {
  return { ...storedClose(closure, null), kind: 'shift', cashier: closure.cashier_name ?? '' };
}

/** Without its extension. */
export function exportFileName(report: CashCloseExportReport): string {
  if (report.kind === 'x') return `x-report-${report.businessDate}`;
  return `${report.kind === 'z' ? 'z-report' : 'shift'}-Z${report.zNumber}-${report.businessDate}`;
}

function storedClose(closure: CashClosureRow, profit: DayProfit | null): StoredClose {
  const factor = getTenantMinorUnitFactor();
  const late = storedLateOffline(closure);
  const lists = {
    paymentMethods: storedListOrEmpty(closure, 'payment_methods'),
    staffSales: storedListOrEmpty(closure, 'staff_sales'),
  };
  return {
    kind: 'z',
    businessDate: closure.business_date,
    periodStart: closure.period_start,
    periodEnd: closure.period_end,
    grossSales: toMajor(closure.gross_collected_cents, factor),
    refunds: toMajor(closure.refunded_cents, factor),
    netCollections: toMajor(closure.net_collected_cents, factor),
    billCount: closure.bill_count,
    expectedCash: toMajor(closure.expected_cash_cents, factor),
    openingFloat: toMajor(closure.opening_float_cents, factor),
    payIn: toMajor(closure.pay_in_cents, factor),
    payOut: toMajor(closure.pay_out_cents, factor),
    safeDrops: toMajor(closure.safe_drop_cents, factor),
    ...listsInMajorUnits(lists, factor),
    taxComponents: storedListOrEmpty(closure, 'tax_components').map(exportedTax),
    dayProfit: profit && exportedProfit(profit, factor),
    zNumber: closure.z_number,
    closedAt: closure.created_at,
    closedBy: closerName(closure),
    notes: closure.notes,
    countedCash: toMajor(closure.counted_cash_cents, factor),
    cashVariance: toMajor(closure.variance_cents, factor),
    lateOffline: late && late.count > 0 ? { count: late.count, total: toMajor(late.total_cents, factor) } : null,
  };
}

function exportedTax(stored: unknown) {
  const { title, rate, amount } = fieldsOf(stored);
  return { title: toText(title ?? 'Tax'), rate: typeof rate === 'number' ? rate : null, amount: toNumber(amount) || 0 };
}

function exportedProfit(profit: DayProfit, factor: number) {
  return {
    cashTotal: toMajor(profit.cash_total_cents, factor),
    tax: toMajor(profit.tax_cents, factor),
    bonus: toMajor(profit.bonus_cents, factor),
    ingredientCost: toMajor(profit.ingredient_cost_cents, factor),
    expenses: toMajor(profit.expenses_cents, factor),
    payroll: toMajor(profit.payroll_cents, factor),
    salaryExpensesNotCounted: toMajor(profit.salary_expenses_cents ?? 0, factor),
    netProfit: toMajor(profit.net_profit_cents, factor),
  };
}
