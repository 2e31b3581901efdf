import type { CustomerRow } from '../../../db/rows/customers.ts';
import { sql } from '../../../db/sql.ts';
import { IS_REACHABLE } from '../../../reads/customer-visits.ts';
import { parsePhoneE164 } from '../../../rules/customers/phones.ts';
import { findCustomer } from '../../../shop/customers/records.ts';
import { getStoredCountry } from '../../../shop/settings/regional.ts';

export type Recipient = Pick<CustomerRow, 'id' | 'phone' | 'country_code'>;

/** The customer as they are now, or undefined for one who can no longer be written to. */
export function findRecipient(customerId: string): Recipient | undefined {
  return sql<Recipient>(`SELECT c.id, c.phone, c.country_code FROM customers c WHERE c.id = ? AND ${IS_REACHABLE}`).get(
    customerId,
  );
}

export function phoneOf({ phone, country_code }: Recipient): string | undefined {
  return parsePhoneE164(phone, getStoredCountry() || country_code)?.e164;
}

/** The number of a customer who exists, has not been deactivated and has a valid one. */
export function activeCustomerPhone(customerId: string): string | undefined {
  const customer = findCustomer(customerId);
  return customer && customer.is_active !== 0 ? phoneOf(customer) : undefined;
}
