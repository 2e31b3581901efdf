/** Finds orders by a part of their number, or of their customer's name or phone. */

import { getDatabase } from '../../db/connection.ts';
import type { SqlValue } from '../../db/sql.ts';
import { hasTable } from '../../db/tables.ts';

/** A condition on `orders`, followed by the values that it takes. */
export type Condition = readonly [text: string, ...values: SqlValue[]];

/** Trigrams need three characters. The index also folds "İ" otherwise than we do, which shows after a final "i". */
const INDEXABLE = /^[\x20-\x7e]{3,}(?<![iI])$/;

/** All order numbers begin alike, and to look that beginning up would walk the index of the whole history. */
const TELLING_TAIL = 10;

const NAME_MATCHES = 'orders_search_contains(name, ?)';
const PHONE_MATCHES = 'orders_search_digits_contains(phone_digits, ?) OR orders_search_digits_contains(phone, ?)';

export function searchConditions(text: string): Condition[] {
  const digits = text.replace(/\D/g, '');
  const isPhoneSearch = digits !== '' && !/\p{L}/u.test(text);
  const [customerMatches, ...customerValues]: Condition = isPhoneSearch
    ? [`(${NAME_MATCHES} OR ${PHONE_MATCHES})`, text, digits, digits]
    : [NAME_MATCHES, text];
  const matchRule: Condition = [
    `(orders_search_contains(orders.order_number, ?)
      OR EXISTS (SELECT 1 FROM customers WHERE customers.id = orders.customer_id AND ${customerMatches}))`,
    text,
    ...customerValues,
  ];
  if (!INDEXABLE.test(text) || !isSearchIndexAvailable()) return [matchRule];

  // The indexes only narrow the rows on which the rule is tried. They cannot see past the punctuation of a phone number.
  const [isCandidate, ...candidateValues]: Condition = isPhoneSearch
    ? [customerMatches, ...customerValues]
    : [
        'customers.rowid IN (SELECT rowid FROM customers_search_fts WHERE customers_search_fts MATCH ?)',
        phraseOf(text),
      ];
  const candidates: Condition = [
    `orders.id IN (
      SELECT rowid FROM orders_search_fts WHERE orders_search_fts MATCH ?
      UNION ALL
      SELECT theirs.id FROM customers CROSS JOIN orders AS theirs ON theirs.customer_id = customers.id
      WHERE ${isCandidate})`,
    phraseOf(text.slice(-TELLING_TAIL)),
    ...candidateValues,
  ];
  return [candidates, matchRule];
}

function phraseOf(text: string): string {
  return `"${text.replaceAll('"', '""')}"`;
}

function isSearchIndexAvailable(): boolean {
  return hasTable(getDatabase(), 'orders_search_fts');
}
