/**
 * The money of a period, under two attributions that stay apart. Takings follow settlement: a bill belongs to the period
 * of its `paid_at`, and a refund follows its bill. The drawer follows the cash: each line and refund counts when it moved.
 * Bills of orders cancelled after payment stay in both, since their cash is in the drawer until it is counted.
 */

import type { BillRow } from '../../db/rows/billing.ts';
import { one, sql, sqlValue } from '../../db/sql.ts';
import { seam } from '../../platform/seam.ts';
import { groupBy, sumOf } from '../../rules/lists.ts';
import { type Major, type Minor, toMinor } from '../../rules/money.ts';
import { aggregateTaxComponents, type TaxComponent, type TaxDocument } from '../../rules/tax/components.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { businessDayWindow } from './business-days.ts';
import { prepareLinesAroundWindow, prepareRefundsInWindow } from './cash-indexes.ts';
import {
  type ListedMovement,
  listCashDrawerMovements,
  type MovementTotals,
  sumCashMovements,
} from './movement-store.ts';
import { IS_CASH_REFUND, IS_DRAWER_CASH } from './payment-lines.ts';
import { paymentMethodBreakdown } from './payment-methods.ts';
import { listPaidBills, PAID_IN_WINDOW, sumPaidBills, sumRefundsOfPaidBills } from './settled-bills.ts';

export const MAX_STAFF_ROWS = 20;

/** By bill id, the order with its lines as that bill carries them: a guest check holds only its share of each. */
export const billLines =
  seam<(bills: BillRow[]) => ReadonlyMap<number, Pick<TaxDocument, 'items'>>>('the lines of bills');

export interface MethodTotal {
  method: string;
  count: number;
  total_cents: Minor;
}

export interface StaffSales {
  user_id: string;
  name: string;
  role: string;
  revenue_cents: Minor;
  orderCount: number;
}

/** What a day or a shift took. A closure stores and prints either kind the same way. */
export interface Takings {
  billCount: number;
  refundCount: number;
  grossCollectedCents: Minor;
  refundedCents: Minor;
  netCollectedCents: Minor;
  paymentMethods: MethodTotal[];
  staffSales: StaffSales[];
}

export interface DrawerFlows extends MovementTotals {
  cashSalesCents: Minor;
  cashRefundsByCreatedAtCents: Minor;
}

export interface DayAggregates extends Takings, DrawerFlows {
  cashMovements: ListedMovement[];
  taxComponents: TaxComponent[];
}

/** Movements are chosen by their business date, sales and refunds by the day's window. */
export function computeDayAggregates(businessDate: string): DayAggregates {
  const movements = listCashDrawerMovements(businessDate, { includeVoided: false });
  return computePeriodAggregates(...businessDayWindow(businessDate), movements, null);
}

/**
 * `movements` are the period's active ones. A float override, even 0, replaces their opening floats. `taxed` are the bills
 * whose taxes count.
 */
export function computePeriodAggregates(
  start: string,
  end: string,
  movements: ListedMovement[],
  floatOverride: Minor | null,
  taxed = listPaidBills({ start, end }),
): DayAggregates {
  const cash = cashDrawerSalesAndRefunds(start, end, getTenantMinorUnitFactor());
  const totals = sumCashMovements(movements, floatOverride !== null);
  return {
    ...settledTakings(start, end),
    cashSalesCents: cash.salesCents,
    cashRefundsByCreatedAtCents: cash.refundsCents,
    ...totals,
    openingFloatCents: floatOverride ?? totals.openingFloatCents,
    cashMovements: movements,
    taxComponents: taxComponentsOf(taxed),
  };
}

/** What the drawer should hold. The result can be negative. */
export function expectedCashFromAggregates(flows: DrawerFlows): Minor {
  const cameIn = flows.openingFloatCents + flows.cashSalesCents + flows.payInCents;
  return cameIn - flows.payOutCents - flows.safeDropCents - flows.cashRefundsByCreatedAtCents;
}

/** The cash that was taken and refunded in the window, whichever bill or shift it belongs to. */
function cashDrawerSalesAndRefunds(start: string, end: string, factor: number) {
  const sales = sqlValue<number>(
    `WITH ${prepareLinesAroundWindow()}
     SELECT TOTAL(amount * @factor) FROM payment_lines
     WHERE ${IS_DRAWER_CASH} AND line_time >= @start AND line_time < @end`,
  ).get({ start, end, factor });
  const refunds = sqlValue<Minor>(
    `SELECT TOTAL(amount_cents) FROM refunds AS r WHERE ${IS_CASH_REFUND} AND ${prepareRefundsInWindow()}`,
  ).get({ start, end });
  return { salesCents: Math.round(one(sales)), refundsCents: one(refunds) };
}

/** One entry a method, largest total first. */
export function mergeMethodTotals(entries: readonly MethodTotal[]): MethodTotal[] {
  return [...groupBy(entries, ({ method }) => method)]
    .map(([method, group]) => ({
      method,
      count: sumOf(group, ({ count }) => count),
      total_cents: sumOf(group, ({ total_cents }) => total_cents),
    }))
    .sort((a, b) => b.total_cents - a.total_cents);
}

export function settledTakings(start: string, end: string): Takings {
  const factor = getTenantMinorUnitFactor();
  const { billCount, paid } = sumPaidBills({ start, end });
  const { refundCount, refundedCents } = sumRefundsOfPaidBills({ start, end });
  const methods = paymentMethodBreakdown({
    explicitWindow: [start, end],
    paidOnly: true,
    attributeRefundsToBillDate: true,
    keyByPaidAt: true,
  });

  const grossCollectedCents = toMinor(paid, factor);
  return {
    billCount,
    refundCount,
    grossCollectedCents,
    refundedCents,
    netCollectedCents: grossCollectedCents - refundedCents,
    paymentMethods: methods.map(({ method, count, total }) => ({ method, count, total_cents: toMinor(total, factor) })),
    staffSales: settledStaffSales(start, end, factor),
  };
}

function settledStaffSales(start: string, end: string, factor: number): StaffSales[] {
  return sql<Omit<StaffSales, 'revenue_cents'> & { revenue: Major }>(
    `SELECT u.id AS user_id, u.name, u.role, TOTAL(b.paid_amount) AS revenue, COUNT(*) AS orderCount
     FROM bills AS b CROSS JOIN orders AS o ON o.id = b.order_id CROSS JOIN users AS u ON u.id = o.user_id
     WHERE ${PAID_IN_WINDOW} GROUP BY u.id ORDER BY revenue DESC, u.id LIMIT ${MAX_STAFF_ROWS}`,
  )
    .all({ start, end })
    .map(({ revenue, orderCount, ...member }) => ({ ...member, revenue_cents: toMinor(revenue, factor), orderCount }));
}

function taxComponentsOf(bills: BillRow[]): TaxComponent[] {
  const orders = billLines.get()(bills);
  return aggregateTaxComponents(
    bills.map(({ id, tax_amount, tax_snapshot, tax_breakdown }) => ({
      tax_amount,
      tax_snapshot,
      tax_breakdown,
      items: orders.get(id)?.items ?? [],
    })),
  );
}
