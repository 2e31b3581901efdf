import { withTxn } from '../../db/connection.ts';
import type { CustomerRow } from '../../db/rows/customers.ts';
import { sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { stripPhoneDigits } from '../../rules/customers/phones.ts';
import { type Fields, toText, whenSent } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { validateCustomerAddress } from '../settings/text-limits.ts';
import {
  type GuardedFields,
  NO_GUARDED_FIELDS,
  permitGuardedFields,
  readGuardedFields,
  recordBirthdayChange,
  recordPersonalDiscountChange,
} from './guarded-fields.ts';
import {
  findCustomerByPhone,
  insertCustomer,
  parseStorePhone,
  recordCustomerAudit,
  requireCustomer,
} from './records.ts';
import { grantWelcomeBonus } from './welcome-bonus.ts';

const INVALID_PHONE = 'Phone number is not valid. Use international format (e.g. +919876543210).';
const DUPLICATE_PHONE = 'Customer with this phone already exists';

type PhoneColumns = Pick<CustomerRow, 'phone' | 'country_code'>;

/** The phone of a deleted customer brings that customer back, with their card, history and balances. */
export function createCustomer(fields: Fields, userId: string): CustomerRow {
  const sent = readGuardedFields(fields);
  const name = readName(fields.name);
  checkAddress(toText(fields.address ?? ''));
  const details = {
    name,
    ...(readPhone(fields.phone) ?? { phone: null, country_code: optionalText(fields.country_code) }),
    email: optionalText(fields.email),
    address: optionalText(fields.address),
    notes: optionalText(fields.notes),
  };

  const holder = details.phone && findCustomerByPhone(details.phone, toText(fields.phone));
  if (holder) {
    if (holder.is_active !== 0) refuse(409, DUPLICATE_PHONE);
    // The form does not show the saved birthday, so an empty field does not clear it.
    const guarded = permitGuardedFields(holder, { ...sent, birthday: sent.birthday ?? undefined }, userId);
    return saveChanges(holder, { ...details, ...guarded, is_active: 1 }, userId);
  }

  const guarded = permitGuardedFields(NO_GUARDED_FIELDS, sent, userId);
  return withTxn(() => {
    const change = { at: now(), actorUserId: userId };
    const id = insertCustomer({ ...details, ...guarded }, change.at);
    recordPersonalDiscountChange(id, null, guarded.personal_discount_percent, change);
    // A customer without a phone is easy to invent, so gets no bonus.
    if (details.phone) grantWelcomeBonus({ id, phone: details.phone }, change);
    recordBirthdayChange(id, null, guarded.birthday, change);
    return requireCustomer(id);
  });
}

/** What is not sent stays as it is, and a deleted customer stays deleted. */
export function updateCustomer(id: string, fields: Fields, userId: string): CustomerRow {
  const sent = readGuardedFields(fields);
  const saved = requireCustomer(id);
  const guarded = permitGuardedFields(saved, sent, userId);
  const phone = whenSent(fields.phone, (value) => readNewPhone(value, id));
  const details = {
    ...(phone ?? { country_code: whenSent(fields.country_code, optionalText) }),
    name: whenSent(fields.name, readName),
    email: whenSent(fields.email, optionalText),
    address: whenSent(fields.address, optionalText),
    notes: whenSent(fields.notes, optionalText),
  };
  checkAddress(details.address);
  return saveChanges(saved, { ...details, ...guarded }, userId);
}

/** Hides the customer. The row stays, and keeps its phone, its card number and all that points at it. */
export function deleteCustomer(id: string, userId: string): void {
  if (requireCustomer(id).is_active === 0) refuse(404, 'Customer not found');
  withTxn(() => {
    const change = { at: now(), actorUserId: userId };
    updateRow<CustomerRow>('customers', id, { is_active: 0, updated_at: change.at });
    recordCustomerAudit(id, 'deleted', null, change);
  });
}

function saveChanges(saved: CustomerRow, changes: Partial<CustomerRow> & GuardedFields, userId: string): CustomerRow {
  return withTxn(() => {
    const change = { at: now(), actorUserId: userId };
    const birthday_set_at = changes.birthday === saved.birthday ? undefined : change.at;
    updateRow<CustomerRow>('customers', saved.id, { ...changes, birthday_set_at, updated_at: change.at });
    recordPersonalDiscountChange(saved.id, saved.personal_discount_percent, changes.personal_discount_percent, change);
    recordBirthdayChange(saved.id, saved.birthday, changes.birthday, change);
    return requireCustomer(saved.id);
  });
}

function optionalText(value: unknown): string | null {
  return value ? toText(value).trim() : null;
}

function readName(value: unknown): string {
  return toText(value ?? '').trim() || rejectInput('Name is required', 'name_required');
}

/** Null for a blank field. */
function readPhone(value: unknown): { phone: string; country_code: string } | null {
  const text = toText(value ?? '').trim();
  if (!text) return null;
  const { e164, countryCode } = parseStorePhone(text) ?? rejectInput(INVALID_PHONE, 'phone_invalid');
  return { phone: e164, country_code: countryCode };
}

function readNewPhone(value: unknown, customerId: string): PhoneColumns {
  const columns = readPhone(value);
  if (!columns) return { phone: null, country_code: null };
  // The number itself comes first: a deleted customer may hold it while this one holds its misread form.
  const holderOfDigits = sql<CustomerRow>("SELECT * FROM customers WHERE phone_digits = ? AND phone_digits != ''");
  const holder = holderOfDigits.get(stripPhoneDigits(columns.phone)) ?? findCustomerByPhone(columns.phone);
  return holder && holder.id !== customerId ? refuse(409, DUPLICATE_PHONE) : columns;
}

/** The delivery slip prints an address in full. */
function checkAddress(address: string | null | undefined): void {
  try {
    validateCustomerAddress(address);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    rejectInput(error.message || 'Invalid address', 'address_invalid');
  }
}

function rejectInput(message: string, validation_code: 'name_required' | 'address_invalid' | 'phone_invalid'): never {
  refuse(400, message, {}, { facts: { validation_code } });
}
