/**
 * The one record from which every form of the daily sales export is written; the writers do no accounting. A bill
 * belongs to the date on which it was paid and a refund to the date on which it was issued, so a past day never changes.
 */
import type { Decimal } from 'decimal.js';
import type { BillRow } from '../../../db/rows/billing.ts';
import { tenantBusinessDayStartTime } from '../../../db/settings/business-day.ts';
import { sql } from '../../../db/sql.ts';
import { groupBy, sumOf } from '../../../rules/lists.ts';
import type { Minor } from '../../../rules/money.ts';
import type { RegionalSnapshot } from '../../../rules/regional/regional-snapshot.ts';
import { published, TaxDecimal, taxSum } from '../../../rules/tax/decimals.ts';
import { resolveBillHistoricalTaxEntries } from '../../../rules/tax-history/bill.ts';
import { aggregateDailyTaxRows } from '../../../rules/tax-history/daily-rows.ts';
import { getMinorUnitRoundingTolerance } from '../../../rules/tax-history/entries.ts';
import { prepareRefundsInWindow } from '../../drawer/cash-indexes.ts';
import { paymentMethodBreakdown } from '../../drawer/payment-methods.ts';
import { listPaidBills } from '../../drawer/settled-bills.ts';
import { getRegionalSnapshot } from '../../settings/regional.ts';
import { mapBillsWithOrders } from '../bill-batches.ts';
import { boundsOf, type DateRange, dayHolding, daysOf, type ReportDay } from '../report-dates.ts';
import { computeProfitabilityMetrics, finalizeItemRows, readItemSums } from './items.ts';
import { readPaymentRows } from './payments.ts';

const DAILY_SALES_SUMMARY_TAX_WARNING =
  'Incomplete historical tax detail: one or more historical records lacked rate or taxable base breakdown; stored tax amounts are included in tax_total.';

export type DailySalesExportDataset = ReturnType<typeof buildDailySalesExportDataset>;
export type DailySalesSummary = DailySalesExportDataset['summary'];
export type DailySalesDayRow = DailySalesExportDataset['daily'][number];

type SalesDay = ReturnType<typeof readDay>;

export function buildDailySalesExportDataset(range: DateRange) {
  const store = getRegionalSnapshot();
  const digits = store.currencyFractionDigits;
  const dates = daysOf(range);
  const refunds = sql<{ created_at: string; amount_cents: Minor }>(
    `SELECT created_at, amount_cents FROM refunds AS r WHERE ${prepareRefundsInWindow()}`,
  ).all(boundsOf(range));
  const refundsByDay = groupBy(refunds, ({ created_at }) => dayHolding(dates, created_at));
  const refundedOn = (day: ReportDay) => sumOf(refundsByDay.get(day) ?? [], ({ amount_cents }) => amount_cents);
  const days = dates.map((day) => readDay(day, refundedOn(day), store));

  const taxes = days.flatMap((day) => day.taxes);
  const tax_detail_complete = !taxes.some((row) => row.incomplete_detail);
  const orderDiscounts = published(taxSum(days.map((day) => day.orderDiscounts)));
  const { startDate, endDate } = range;
  return {
    summary: {
      business_date: startDate === endDate ? startDate : `${startDate}..${endDate}`,
      from_date: startDate,
      to_date: endDate,
      day_count: days.length,
      timezone: store.timezone,
      business_day_start: tenantBusinessDayStartTime(),
      currency: store.currency,
      ...figuresOf(days, digits),
      tax_detail_complete,
      tax_detail_warning: tax_detail_complete ? null : DAILY_SALES_SUMMARY_TAX_WARNING,
      payment_methods: paymentMethodBreakdown({ ...range, paidOnly: true, keyByPaidAt: true }).map(
        ({ method, total }) => ({ method: String(method || 'unknown'), total: published(total) }),
      ),
    },
    daily: days.map((day) => ({ business_date: day.date, ...figuresOf([day], digits) })),
    taxes,
    items: finalizeItemRows(
      days.flatMap((day) => day.items),
      orderDiscounts,
      digits,
    ),
    payments: days.flatMap((day) => day.payments),
  };
}

/** Unrounded, so that a range is rounded only once. */
function readDay(day: ReportDay, refunded: Minor, { timezone, currencyFractionDigits: digits }: RegionalSnapshot) {
  const bills = listPaidBills(day);
  const total = (amountOf: (bill: BillRow) => number | null) => taxSum(bills.map((bill) => amountOf(bill) ?? 0));
  const factor = 10 ** digits;
  const tolerance = getMinorUnitRoundingTolerance(factor);
  const entries = mapBillsWithOrders(bills, (bill, order) =>
    resolveBillHistoricalTaxEntries(bill, order, digits, tolerance),
  );
  return {
    date: day.date,
    orderCount: new Set(bills.map(({ order_id }) => order_id)).size,
    billCount: bills.length,
    gross: total((bill) => bill.paid_amount),
    refunds: new TaxDecimal(refunded).div(factor),
    orderDiscounts: total((bill) => bill.discount_amount),
    serviceCharges: total((bill) => bill.service_charge),
    packagingCharges: total((bill) => bill.packaging_charge),
    deliveryCharges: total((bill) => bill.delivery_charge),
    taxes: aggregateDailyTaxRows(day.date, [...entries].flat()),
    items: readItemSums(day),
    payments: readPaymentRows(day, timezone),
  };
}

/** What a day's row and the summary have in common. */
function figuresOf(days: readonly SalesDay[], fractionDigits: number) {
  const total = (amountsOf: (day: SalesDay) => Decimal | Decimal.Value[]) => published(taxSum(days.flatMap(amountsOf)));
  return {
    order_count: sumOf(days, (day) => day.orderCount),
    paid_bill_count: sumOf(days, (day) => day.billCount),
    gross_collected: total((day) => day.gross),
    refunds_issued: total((day) => day.refunds),
    net_collected: total((day) => day.gross.minus(day.refunds)),
    tax_total: total((day) => day.taxes.map((row) => row.tax_amount)),
    discount_total: total((day) => [day.orderDiscounts, ...day.items.map((item) => item.item_discounts)]),
    service_charge_total: total((day) => day.serviceCharges),
    packaging_charge_total: total((day) => day.packagingCharges),
    delivery_charge_total: total((day) => day.deliveryCharges),
    ...computeProfitabilityMetrics(
      days.flatMap((day) => day.items),
      fractionDigits,
    ),
  };
}
