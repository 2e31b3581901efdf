/** Makes a bill of an order. The order keeps its exact total; only the bill is rounded to what can be paid. */
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { insertRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Major } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import type { BillAmounts } from '../../rules/splitting/checks.ts';
import { applyPayableRounding } from '../../rules/tax/payable.ts';
import { generateBillNumber } from '../orders/numbers.ts';
import { findOrder, parseRowJson } from '../orders/records.ts';
import { getStoredCountry, getTenantCurrency } from '../settings/regional.ts';
import { getActiveCountryPack } from '../tax/active-pack.ts';
import { offlineRecordTime } from './offline-dating.ts';
import { type Bill, findFirstBill, requireBill } from './records.ts';

type Discount = Pick<BillRow, 'discount_type' | 'discount_value' | 'discount_reason'>;

function payableTotal(exact: Major): { total: Major; adjustment: Major } {
  return applyPayableRounding(exact, getActiveCountryPack(getStoredCountry()), getTenantCurrency());
}

/** What a bill of this order says. An offline sale is not rounded: the till has collected its total already. */
export function billedAmounts(order: OrderRow): BillAmounts {
  const exact = order.total ?? 0;
  const { total, adjustment } = order.offline_sale_id ? { total: exact, adjustment: 0 } : payableTotal(exact);
  return {
    subtotal: order.subtotal ?? 0,
    tax_amount: order.tax_amount ?? 0,
    tax_breakdown: order.tax_breakdown,
    tax_snapshot: order.tax_snapshot,
    discount_amount: order.discount_amount ?? 0,
    delivery_charge: order.delivery_charge ?? 0,
    packaging_charge: order.packaging_charge ?? 0,
    service_charge: order.service_charge ?? 0,
    charges_breakdown: order.charges_breakdown || null,
    round_off: adjustment,
    total,
  };
}

export function discountOf({ discount_type, discount_value, discount_reason }: Discount): Discount {
  return { discount_type, discount_value, discount_reason };
}

/** Takes the next bill number, so call it inside a transaction. */
export function insertBill(columns: Partial<BillRow> & Pick<BillRow, 'order_id' | 'total'>): BillRow {
  const at = now();
  const id = insertRow<BillRow>('bills', {
    bill_number: generateBillNumber(),
    paid_amount: 0,
    balance: columns.total,
    payment_status: 'unpaid',
    created_at: at,
    updated_at: at,
    ...columns,
  });
  return requireBill(id);
}

export function createBill(order: OrderRow): BillRow {
  return insertBill({
    order_id: order.id,
    customer_id: order.customer_id,
    ...billedAmounts(order),
    ...discountOf(order),
    created_at: offlineRecordTime(order) ?? now(),
  });
}

/** The order's bill, created now if it has none. An existing bill is returned unchanged. */
export function createOrSyncBillForOrder(orderId: number): Bill {
  return parseRowJson(
    findFirstBill(orderId) ?? createBill(findOrder(orderId) ?? refuse(404, `Order ${orderId} not found`)),
  );
}
