/** A customer's own percentage. Claiming it for a guest named at checkout binds that guest to the order. */
import type { OrderRow } from '../../db/rows/sales.ts';
import { sqlValue } from '../../db/sql.ts';
import { fieldsOf, parseJson } from '../../rules/fields.ts';
import { listOrderBills } from '../billing/records.ts';
import { resolveOrderCustomerId } from '../customers/stamps/earning.ts';
import { findOrderCustomer } from '../orders/records.ts';
import type { Discount } from './discount-rules.ts';

const PERCENT_TOLERANCE = 0.005;

/** The customer whose personal discount this is, or null when it is nobody's. The order's own goes before the guest. */
export function personalDiscountHolder(orderId: number, discount: Discount, guestId: string | null): string | null {
  if (discount.type !== 'percentage') return null;
  const customer = findOrderCustomer({ customer_id: resolveOrderCustomerId(orderId) ?? guestId });
  const percent = customer?.is_active === 1 ? Number(customer.personal_discount_percent) : 0;
  return customer && percent > 0 && Math.abs(percent - discount.value) < PERCENT_TOLERANCE ? customer.id : null;
}

/** Whether the guest is on the order for the discount's sake alone, and may so leave with it. */
export function guestBoundByPersonalDiscount(order: OrderRow, customerId: string): boolean {
  if (order.customer_id !== customerId) return false;
  if (listOrderBills(order.id).some((bill) => bill.customer_id || bill.paid_amount > 0)) return false;
  const lastBinding = sqlValue<string | null>(
    "SELECT details_json FROM order_audit_log WHERE order_id = ? AND +action = 'order_discount_applied' ORDER BY id DESC",
  )
    .all(order.id)
    .map((details) => fieldsOf(parseJson(details)))
    .find((details) => 'attached_customer_id' in details || 'released_customer_id' in details);
  return lastBinding?.attached_customer_id === customerId;
}
