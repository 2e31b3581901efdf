import type { CustomerRow } from '../../../db/rows/customers.ts';
import { parsePhoneE164 } from '../../../rules/customers/phones.ts';
import { findCustomer } from '../../../shop/customers/records.ts';
import { getStoredCountry } from '../../../shop/settings/regional.ts';

export type Recipient = Pick<CustomerRow, 'id' | 'phone' | 'country_code'>;

/** A bill belongs to its own customer, else to its order's. */
const PAID_BILLS = `(
  SELECT b.id, b.order_id, COALESCE(b.customer_id, o.customer_id) AS customer_id,
    COALESCE(b.paid_at, b.created_at) AS paid_at
  FROM bills b LEFT JOIN orders o ON o.id = b.order_id WHERE b.payment_status = 'paid')`;

export const CUSTOMER_VISITS = `(
  SELECT customer_id, COUNT(DISTINCT order_id) AS visits, MAX(paid_at) AS last_visit
  FROM ${PAID_BILLS} WHERE customer_id IS NOT NULL GROUP BY customer_id)`;

/** A condition on `customers c`. */
export const IS_REACHABLE = "c.is_active = 1 AND c.phone != ''";

export function phoneOf({ phone, country_code }: Recipient): string | undefined {
  return parsePhoneE164(phone, getStoredCountry() || country_code)?.e164;
}

/** The number of a customer who exists, has not been deactivated and has a valid one. */
export function activeCustomerPhone(customerId: string): string | undefined {
  const customer = findCustomer(customerId);
  return customer && customer.is_active !== 0 ? phoneOf(customer) : undefined;
}
