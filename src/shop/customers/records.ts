import { randomUUID } from 'node:crypto';
import type { CustomerAuditRow, CustomerRow } from '../../db/rows/customers.ts';
import { insertRow, JSON_LIST, sql } from '../../db/sql.ts';
import { dialCodeFor, type ParsedPhone, parsePhoneE164, stripPhoneDigits } from '../../rules/customers/phones.ts';
import { parseJson } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { generateCustomerCode } from './card-numbers.ts';

/** Active customers whose phone is not stored as "+" and digits. For a query over `customers` alone. */
export const invalidPhonePredicate = "is_active = 1 AND phone != '' AND phone != '+' || phone_digits";

/** Who made a change, and when. */
export interface Change {
  at: string;
  actorUserId: string | null;
}

type AuditAction = 'birthday_changed' | 'personal_discount_changed' | 'deleted' | 'welcome_bonus' | 'loyalty_import';

type NewCustomer = Pick<CustomerRow, 'name' | 'phone' | 'country_code'> &
  Partial<Pick<CustomerRow, 'email' | 'address' | 'notes' | 'birthday' | 'personal_discount_percent'>>;

/** Finds a deleted customer too. */
export function findCustomer(id: string): CustomerRow | undefined {
  return sql<CustomerRow>('SELECT * FROM customers WHERE id = ?').get(id);
}

export function requireCustomer(id: string): CustomerRow {
  return findCustomer(id) ?? refuse(404, 'Customer not found');
}

/** The row with its tag counts read from their JSON text. */
export function parseCustomer(row: CustomerRow) {
  return { ...row, tag_counts: parseJson(row.tag_counts) ?? null };
}

/** Reads a national number as one of the store's country. */
export function parseStorePhone(input: unknown): ParsedPhone | null {
  return parsePhoneE164(input, getStoredCountry());
}

/**
 * The holder of a number, deleted or not, compared by digits. `olderForms` are other ways in which a row from before
 * phones were normalised may hold it. An active customer wins, then the number itself, then the oldest row.
 */
export function findCustomerByPhone(phone: string, ...olderForms: string[]): CustomerRow | undefined {
  const forms = [phone, misreadForm(phone), ...olderForms].map(stripPhoneDigits);
  // SQLite uses the partial index on the digits only when the query repeats its condition.
  return sql<CustomerRow>(
    `SELECT * FROM customers WHERE phone_digits IN ${JSON_LIST} AND phone_digits != ''
     ORDER BY COALESCE(is_active, 1) DESC, phone_digits = ? DESC, created_at, id LIMIT 1`,
  ).get(JSON.stringify(forms), stripPhoneDigits(phone));
}

/** Older versions took a mobile number that was entered without its "+" for a national one, and stored it so. */
export function misreadForm(e164: string): string {
  const digits = stripPhoneDigits(e164);
  return parseStorePhone(digits)?.e164 === e164 ? dialCodeFor(getStoredCountry()) + digits : e164;
}

/** Stores a customer with a fresh card number, and gives the id. */
export function insertCustomer(customer: NewCustomer, at: string): string {
  const id = `cust-${randomUUID()}`;
  insertRow<CustomerRow>('customers', {
    id,
    ...customer,
    birthday_set_at: customer.birthday ? at : null,
    loyalty_code: generateCustomerCode(),
    created_at: at,
    updated_at: at,
  });
  return id;
}

export function recordCustomerAudit(customerId: string, action: AuditAction, details: object | null, change: Change) {
  insertRow<CustomerAuditRow>('customer_audit_log', {
    customer_id: customerId,
    actor_user_id: change.actorUserId,
    action,
    details_json: details && JSON.stringify(details),
    created_at: change.at,
  });
}
