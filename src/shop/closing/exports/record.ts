/** The one record from which the X report, a day's Z and a shift's close are exported. Its amounts are major units. */

import type { CashClosureRow } from '../../../db/rows/cash.ts';
import { fieldsOf, toNumber, toText } from '../../../rules/fields.ts';
import { type Major, type Minor, toMajor } from '../../../rules/money.ts';
import { refuse } from '../../../rules/refusal.ts';
import { computeDayAggregates, expectedCashFromAggregates, type Takings } from '../../drawer/aggregates.ts';
import { businessDayWindow } from '../../drawer/business-days.ts';
import type { MovementTotals } from '../../drawer/movement-store.ts';
import type { ShiftClosureRow } from '../../reports/closed-shifts.ts';
import { dayProfitForClosure } from '../../reports/closure-profit.ts';
import { type DayProfit, liveDayProfit } from '../../reports/day-profit.ts';
import { getTenantMinorUnitFactor } from '../../settings/regional.ts';
import { closerName, findDayClosure, storedLateOffline, storedListOrEmpty } from '../closure-store.ts';
import { listsInMajorUnits } from '../live-day.ts';

/** What a live day and a stored close have in common. */
type Totals = Takings & MovementTotals & { taxComponents: ReturnType<typeof exportedTax>[] };

/** The expected cash includes the float, in the X export as well. */
interface Figures extends ReturnType<typeof inMajorUnits> {
  businessDate: string;
  /**
   * Neither end of the period is converted in this record; both become store time when
   * reportMetrics or the page formats them.
   */
  periodStart: string;
  periodEnd: string;
}

export interface StoredClose extends Figures {
  kind: 'z' | 'shift';
  zNumber: number;
  closedAt: string;
  closedBy: string;
  notes: string | null;
  countedCash: Major;
  /**
   * Read from the closure, not worked out from the counted and the expected cash.
   */
  cashVariance: Major;
  lateOffline: { count: number; total: Major } | null;
  /**
   * Absent from a day's Z; an empty text if a shift's row has no cashier name.
   */
  cashier?: string;
}

/**
 * kind tells the variants apart: zNumber and the other closing fields can be read once 'x' is
 * ruled out.
 */
export type CashCloseExportReport = (Figures & { kind: 'x' }) | StoredClose;

/**
 * Derived from the converter, so a field added there gets its type here at once, but reaches an
 * export only with a row in dayProfitMetrics.
 */
export type ExportedProfit = ReturnType<typeof exportedProfit>;

export function xReportExport(businessDate: string, withProfit: boolean): CashCloseExportReport {
  const day = computeDayAggregates(businessDate);
  // The profit is given the net collections of the same aggregates, so both parts of the report
  // rest on one calculation. Without withProfit it is null and its rows are left out.
  const profit = withProfit ? liveDayProfit(businessDate, day.netCollectedCents) : null;
  const [periodStart, periodEnd] = businessDayWindow(businessDate);
  return {
    kind: 'x',
    businessDate,
    periodStart,
    periodEnd,
    ...inMajorUnits(day, expectedCashFromAggregates(day), profit),
  };
}

export function zReportExport(businessDate: string, withProfit: boolean): StoredClose {
  // A day without a closure ends in a 404 refusal, so the next line can rely on a row.
  const closure = findDayClosure(businessDate) ?? refuse(404, 'Day not closed');
  return storedClose(closure, withProfit ? dayProfitForClosure(closure) : null);
}

export function shiftCloseExport(closure: ShiftClosureRow): StoredClose {
  // The spread comes first because storedClose sets kind to 'z', which is replaced here. Null is
  // passed for the profit, so a shift's export has no profit rows.
  return { ...storedClose(closure, null), kind: 'shift', cashier: closure.cashier_name ?? '' };
}

/** Without its extension. */
export function exportFileName(report: CashCloseExportReport): string {
  if (report.kind === 'x') return `x-report-${report.businessDate}`;
  // With Z number 12 the names begin 'z-report-Z12-' and 'shift-Z12-'. Shift closes of one
  // business date are told apart by their numbers.
  return `${report.kind === 'z' ? 'z-report' : 'shift'}-Z${report.zNumber}-${report.businessDate}`;
}

/**
 * The totals and cash amounts are those saved at the close; they are not calculated again, just
 * converted with the tenant's factor.
 */
function storedClose(closure: CashClosureRow, profit: DayProfit | null): StoredClose {
  const factor = getTenantMinorUnitFactor();
  const late = storedLateOffline(closure);
  return {
    kind: 'z',
    businessDate: closure.business_date,
    periodStart: closure.period_start,
    periodEnd: closure.period_end,
    ...inMajorUnits(storedTotals(closure), closure.expected_cash_cents, profit),
    zNumber: closure.z_number,
    closedAt: closure.created_at,
    closedBy: closerName(closure),
    notes: closure.notes,
    countedCash: toMajor(closure.counted_cash_cents, factor),
    cashVariance: toMajor(closure.variance_cents, factor),
    lateOffline: late && late.count > 0 ? { count: late.count, total: toMajor(late.total_cents, factor) } : null,
  };
}

/**
 * Renames the columns to the field names of the live aggregates, so that inMajorUnits serves both
 * sources.
 */
function storedTotals(closure: CashClosureRow): Totals {
  return {
    grossCollectedCents: closure.gross_collected_cents,
    refundedCents: closure.refunded_cents,
    netCollectedCents: closure.net_collected_cents,
    billCount: closure.bill_count,
    refundCount: closure.refund_count,
    openingFloatCents: closure.opening_float_cents,
    payInCents: closure.pay_in_cents,
    payOutCents: closure.pay_out_cents,
    safeDropCents: closure.safe_drop_cents,
    paymentMethods: storedListOrEmpty(closure, 'payment_methods'),
    staffSales: storedListOrEmpty(closure, 'staff_sales'),
    taxComponents: storedListOrEmpty(closure, 'tax_components').map(exportedTax),
  };
}

/**
 * Expected cash is a separate argument because Totals lacks it: the X export calculates it, a
 * stored close reads it from its row. Counts and tax components pass unconverted, the latter
 * because their amounts are major units already. A null profit stays null.
 */
function inMajorUnits(totals: Totals, expectedCashCents: Minor, profit: DayProfit | null) {
  const factor = getTenantMinorUnitFactor();
  return {
    grossSales: toMajor(totals.grossCollectedCents, factor),
    refunds: toMajor(totals.refundedCents, factor),
    netCollections: toMajor(totals.netCollectedCents, factor),
    billCount: totals.billCount,
    expectedCash: toMajor(expectedCashCents, factor),
    openingFloat: toMajor(totals.openingFloatCents, factor),
    payIn: toMajor(totals.payInCents, factor),
    payOut: toMajor(totals.payOutCents, factor),
    safeDrops: toMajor(totals.safeDropCents, factor),
    ...listsInMajorUnits(totals, factor),
    taxComponents: totals.taxComponents,
    dayProfit: profit && exportedProfit(profit, factor),
  };
}

function exportedTax(stored: unknown) {
  const { title, rate, amount } = fieldsOf(stored);
  // A stored entry has no known shape. A missing title becomes 'Tax', a rate that is not a number,
  // such as the text '19', becomes null, and an amount that converts to NaN becomes 0.
  return { title: toText(title ?? 'Tax'), rate: typeof rate === 'number' ? rate : null, amount: toNumber(amount) || 0 };
}

function exportedProfit(profit: DayProfit, factor: number) {
  // A missing salary figure counts as 0, so its row still appears.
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
