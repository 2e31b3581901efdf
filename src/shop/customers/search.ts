import type { CustomerRow } from '../../db/rows/customers.ts';
import { sql } from '../../db/sql.ts';
import { normalizeCustomerCode } from '../../rules/customers/card-numbers.ts';
import { type PhoneSearchFragment, phoneSearchSql } from '../../rules/customers/phone-search.ts';
import { refuse } from '../../rules/refusal.ts';
import { getStoredCountry } from '../settings/regional.ts';
import { findActiveCustomerByCode } from './card-numbers.ts';
import { findCustomerByPhone, parseCustomer, parseStorePhone } from './records.ts';
import { getWalletBalances } from './wallet.ts';

const MIN_QUICK_SEARCH_LENGTH = 2;
const QUICK_SEARCH_LIMIT = 20;

/** The phone half of a search whose text has a digit and no letter; null for any other text. */
export function customerPhoneSearch(text: string): PhoneSearchFragment | null {
  if (!/\d/.test(text) || /\p{L}/u.test(text)) return null;
  return phoneSearchSql("REPLACE(phone_digits, '/', '')", text, getStoredCountry());
}

/** The till's search while the cashier types. The owner of a card number always comes first. */
export function quickSearchCustomers(query = '') {
  const text = query.trim();
  if (text.length < MIN_QUICK_SEARCH_LENGTH) return [];
  const cardNumber = normalizeCustomerCode(text);
  const owner = cardNumber && findActiveCustomerByCode(cardNumber);
  const matches = findMatches(text);
  const found = owner ? [owner, ...matches.filter(({ id }) => id !== owner.id)].slice(0, QUICK_SEARCH_LIMIT) : matches;
  const balances = getWalletBalances(found.map(({ id }) => id));
  return found.map((row) => ({ ...parseCustomer(row), wallet_balance: balances.get(row.id) ?? 0 }));
}

function findMatches(text: string): CustomerRow[] {
  const byName = { match: '0', matchParams: [], rank: 'name NOT LIKE ?', rankParams: [`${text}%`] };
  const { match, matchParams, rank, rankParams } = customerPhoneSearch(text) ?? byName;
  return sql<CustomerRow>(
    `SELECT * FROM customers WHERE is_active = 1 AND (${match} OR name LIKE ? OR email LIKE ?)
     ORDER BY ${rank}, name COLLATE NOCASE LIMIT ${QUICK_SEARCH_LIMIT}`,
  ).all(...matchParams, `%${text}%`, `%${text}%`, ...rankParams);
}

/** A text that is no valid number still finds a row that was stored in that form before phones were normalised. */
export function lookUpCustomerByPhone(phone: string | undefined) {
  if (!phone) refuse(400, 'Phone number required');
  const customer = findCustomerByPhone(parseStorePhone(phone)?.e164 ?? phone);
  return customer?.is_active === 1 ? { found: true, customer } : { found: false, customer: null };
}
