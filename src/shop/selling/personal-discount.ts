/** A customer's own discount percentage. Using it for a guest named at checkout attaches that guest to the order. */
import type { OrderRow } from '../../db/rows/sales.ts';
import { sqlValue } from '../../db/sql.ts';
import { fieldsOf, parseJson } from '../../rules/fields.ts';
import type { Discount } from '../billing/discount-policy.ts';
import { listOrderBills } from '../billing/records.ts';
import { resolveOrderCustomerId } from '../customers/stamps/earning.ts';
import { getOrderStampRedemptionCustomer } from '../customers/stamps/gifts.ts';
import { findOrderCustomer } from '../orders/records.ts';

const PERCENT_TOLERANCE = 0.005;

/** The customer whose personal discount this is, or null when it is nobody's. */
export function personalDiscountHolder(orderId: number, discount: Discount, guestId: string | null): string | null {
  if (discount.type !== 'percentage') return null;
  const personal = customerPersonalDiscount(orderId, guestId);
  return personal && Math.abs(personal.percent - discount.value) < PERCENT_TOLERANCE ? personal.customerId : null;
}

/** The order's own customer takes priority over the guest. */
function customerPersonalDiscount(orderId: number, guestId: string | null) {
  const customer = findOrderCustomer({ customer_id: resolveOrderCustomerId(orderId) ?? guestId });
  const percent = Number(customer?.personal_discount_percent);
  return customer?.is_active === 1 && percent > 0 ? { customerId: customer.id, percent } : null;
}

/** Whether the guest was attached to the order only for the discount, and so may be removed together with it. */
export function guestBoundByPersonalDiscount(order: OrderRow, customerId: string): boolean {
  if (order.customer_id !== customerId || getOrderStampRedemptionCustomer(order.id) === customerId) return false;
  if (listOrderBills(order.id).some((bill) => bill.customer_id || bill.paid_amount > 0)) return false;
  const lastBinding = sqlValue<string | null>(
    "SELECT details_json FROM order_audit_log WHERE order_id = ? AND +action = 'order_discount_applied' ORDER BY id DESC",
  )
    .all(order.id)
    .map((details) => fieldsOf(parseJson(details)))
    .find((details) => 'attached_customer_id' in details || 'released_customer_id' in details);
  return lastBinding?.attached_customer_id === customerId;
}
