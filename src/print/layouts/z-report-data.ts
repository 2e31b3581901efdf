/** From a stored close, in its print form, to what the Z document is built from. */
import { parseSqlTimestamp, sqlTimestamp, wallTimeAt } from '../../rules/business-date.ts';
import { isRecord } from '../../rules/fields.ts';
import type { RegionalSnapshot } from '../../rules/regional/regional-snapshot.ts';
import { figure } from '../documents/wording.ts';
import type { ZDayProfitData, ZReportData, ZStaffPayData } from '../documents/z-report-data.ts';
import { isThermalTextRepresentable, type ThermalCapabilities } from '../escpos/capabilities.ts';
import { rateToken } from './money-rows.ts';
import { recordsOf, textOf } from './order-records.ts';
import { dateTimeText } from './time-text.ts';
import type { SnapshotDayProfit, SnapshotStaffPay, ZReportSnapshot } from './z-snapshot.ts';

/** What a Z report shows of the store's settings. */
export interface ZReportStore {
  regional: Pick<RegionalSnapshot, 'locale' | 'currency' | 'currencySymbol' | 'timezone'>;
  trimDecimals: boolean;
  businessName: string;
  businessAddress: string;
  taxRegistrationNumber: string;
}

/** A time with letters that the printer lacks takes the form of the business date, which reads the same everywhere. */
function periodTime(stored: string, { regional }: ZReportStore, capabilities?: ThermalCapabilities): string {
  const time = parseSqlTimestamp(stored).getTime();
  if (Number.isNaN(time)) return stored;
  const local = dateTimeText(stored, regional);
  const prints = !capabilities || isThermalTextRepresentable(local, capabilities);
  return prints ? local : sqlTimestamp(wallTimeAt(time, regional.timezone));
}

export function zReportData(z: ZReportSnapshot, store: ZReportStore, capabilities?: ThermalCapabilities): ZReportData {
  return {
    zNumber: figure(z.z_number),
    businessDate: textOf(z.business_date),
    periodStart: periodTime(textOf(z.period_start), store, capabilities),
    periodEnd: periodTime(textOf(z.period_end), store, capabilities),
    openingFloatCents: figure(z.opening_float_cents),
    payInCents: figure(z.pay_in_cents),
    payOutCents: figure(z.pay_out_cents),
    safeDropCents: figure(z.safe_drop_cents),
    paymentMethods: rowsOf(z.payment_methods).map((row) => ({
      method: textOf(row.method),
      count: figure(row.count),
      totalCents: figure(row.total_cents ?? row.total),
    })),
    refundCount: figure(z.refund_count),
    refundedCents: figure(z.refunded_cents),
    taxComponents: taxRows(z),
    staffSales: rowsOf(z.staff_sales).map((row) => ({
      name: textOf(row.name || row.user_id),
      orderCount: figure(row.orderCount ?? row.orders),
      revenueCents: figure(row.revenue_cents ?? row.revenue),
    })),
    itemsSold: rowsOf(z.items_sold).map((row) => ({ ...product(row), totalCents: figure(row.total_cents) })),
    staffPay: isRecord(z.staff_pay) ? staffPay(z.staff_pay) : null,
    stockLeft: rowsOf(z.stock_left).map(product),
    expectedCashCents: figure(z.expected_cash_cents),
    countedCashCents: figure(z.counted_cash_cents),
    varianceCents: figure(z.variance_cents),
    dayProfit: isRecord(z.day_profit) ? dayProfit(z.day_profit) : null,
    closedByName: textOf(z.closed_by_name || z.closed_by),
    businessName: store.businessName,
    businessAddress: store.businessAddress,
    taxRegistrationNumber: store.taxRegistrationNumber,
    isReprint: Boolean(z.__isReprint),
  };
}

/** `recordsOf`, keeping the type of the rows. */
function rowsOf<Row>(list: readonly Row[]): Row[] {
  return recordsOf(list) as Row[];
}

/** Two rates of one tax are told apart as on a receipt: "VAT @10%". */
function taxRows({ tax_components }: ZReportSnapshot) {
  const rows = recordsOf(tax_components).map(({ title, label, rate, amount }) => {
    return { title: textOf(title || label), rate: textOf(rate), amount: figure(amount) };
  });
  return rows.map(({ title, rate, amount }) => {
    const isAlone = rows.filter((other) => other.title === title).length === 1;
    return { title: isAlone ? title : `${title} ${rateToken(rate)}`.trimEnd(), amount };
  });
}

function product(row: ZReportSnapshot['stock_left'][number]) {
  return { name: textOf(row.name), quantity: figure(row.quantity) };
}

function staffPay(pay: SnapshotStaffPay): ZStaffPayData {
  return {
    name: textOf(pay.name),
    paidMinutes: figure(pay.paid_minutes),
    shiftPayCents: figure(pay.shift_pay_cents),
    hourlyRateCents: figure(pay.hourly_rate_cents),
    hourlyPayCents: figure(pay.hourly_pay_cents),
    salesBps: figure(pay.sales_bps),
    salesPayCents: figure(pay.sales_pay_cents),
    checkBonusCents: figure(pay.check_bonus_cents),
    totalCents: figure(pay.total_cents),
  };
}

function dayProfit(profit: SnapshotDayProfit): ZDayProfitData {
  return {
    cashTotalCents: figure(profit.cash_total_cents),
    taxCents: figure(profit.tax_cents),
    bonusCents: figure(profit.bonus_cents),
    ingredientCostCents: figure(profit.ingredient_cost_cents),
    unknownCostQuantity: figure(profit.unknown_cost_quantity),
    expensesCents: figure(profit.expenses_cents),
    payrollCents: figure(profit.payroll_cents),
    salaryExpensesCents: figure(profit.salary_expenses_cents),
    netProfitCents: figure(profit.net_profit_cents),
    payrollUnavailable: profit.payroll_unavailable === true,
    adjustedAfterClose: profit.adjusted_after_close === true,
  };
}
