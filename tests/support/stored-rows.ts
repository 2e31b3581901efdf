/** Cash records written straight into the tables, in shapes and at times that the routes would not produce today. */

import { randomUUID } from 'node:crypto';
import type { BillRow, PaymentMethodRow, RefundRow } from '../../src/db/rows/billing.ts';
import type { CashClosureRow } from '../../src/db/rows/cash.ts';
import type { OrderRow } from '../../src/db/rows/sales.ts';
import { nextZNumber } from '../../src/db/sequences.ts';
import { insertRow, sql } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { businessDayWindow } from '../../src/shop/drawer/business-days.ts';

/** The business date on which every test begins. */
export const TODAY = '2026-03-10';

export function storeBill(payments: unknown, bill: Partial<BillRow> = {}, order: Partial<OrderRow> = {}): number {
  return insertRow<BillRow>('bills', {
    bill_number: randomUUID(),
    order_id: insertRow<OrderRow>('orders', { order_number: randomUUID(), type: 'takeaway', ...order }),
    payment_details: JSON.stringify(payments),
    ...bill,
  });
}

export function storeRefund(userId: string, refund: Partial<RefundRow>): number {
  return insertRow<RefundRow>('refunds', {
    method: 'cash',
    approved_by: userId,
    created_by: userId,
    created_at: now(),
    ...refund,
  });
}

export function storeMethod(name: string, is_active = 1): number {
  return insertRow<PaymentMethodRow>('payment_methods', { name, is_active });
}

/** A day's Z with all figures zero but those given, also beside an open shift. */
export function storeDayClose(userId: string, business_date = TODAY, figures: Partial<CashClosureRow> = {}): void {
  const [period_start, period_end] = businessDayWindow(business_date);
  insertRow<CashClosureRow>('cash_closures', {
    business_date,
    period_start,
    period_end,
    expected_cash_cents: 0,
    counted_cash_cents: 0,
    variance_cents: 0,
    gross_collected_cents: 0,
    refunded_cents: 0,
    net_collected_cents: 0,
    bill_count: 0,
    refund_count: 0,
    z_number: nextZNumber(),
    closed_by: userId,
    ...figures,
  });
}

/** Leaves the open shift closed without a Z. */
export function endShiftWithoutZ(): void {
  sql("UPDATE cash_sessions SET status = 'closed', closed_at = ? WHERE status = 'open'").run(now());
}
