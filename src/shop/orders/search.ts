/** Finds orders by a part of their number, or of their customer's name or phone. */

import { getDatabase } from '../../db/connection.ts';
import { JSON_LIST, one, type SqlValue, sql, sqlValue } from '../../db/sql.ts';
import { hasTable } from '../../db/tables.ts';
import { ensureTempIndex } from '../../db/temp-index.ts';

/** A piece of SQL, followed by the values that it takes. */
type Fragment = readonly [text: string, ...values: SqlValue[]];

/** A condition on `orders`. */
export type Condition = Fragment;

/** Trigrams need three characters. The index also lower-cases "İ" differently, which matters after a final "i". */
const INDEXABLE = /^[\x20-\x7e]{3,}(?<![iI])$/;

/** Only this many last characters are looked up. All order numbers begin alike, so the beginning matches them all. */
const TELLING_TAIL = 10;

/** Up to this many candidates are read and sorted. With more, scanning back from the newest order is quicker. */
const FEW_CANDIDATES = 500;

const NAME_MATCHES = 'orders_search_contains(name, ?)';
const PHONE_MATCHES = 'orders_search_digits_contains(phone_digits, ?) OR orders_search_digits_contains(phone, ?)';

/** What is left of an order number without its date and counter. */
const prefixOf = (number: string) => `rtrim(${number}, '0123456789-')`;

const NOTE_PREFIX = `BEGIN
  INSERT INTO order_number_prefixes SELECT ${prefixOf('NEW.order_number')} EXCEPT SELECT prefix FROM order_number_prefixes;
END`;

/** Every prefix that an order has had, usually one or two. They show quickly that no number can contain a name. */
export const NUMBER_PREFIXES = {
  table: 'order_number_prefixes',
  schema: `
    CREATE TEMP TABLE IF NOT EXISTS order_number_prefixes (prefix TEXT);
    CREATE TEMP TRIGGER IF NOT EXISTS order_number_prefixes_ai AFTER INSERT ON main.orders ${NOTE_PREFIX};
    CREATE TEMP TRIGGER IF NOT EXISTS order_number_prefixes_au AFTER UPDATE OF order_number ON main.orders ${NOTE_PREFIX};`,
  fill: `INSERT INTO order_number_prefixes SELECT DISTINCT ${prefixOf('order_number')} FROM orders`,
};

export function searchConditions(text: string): Condition[] {
  const digits = text.replace(/\D/g, '');
  const isPhoneSearch = digits !== '' && !/\p{L}/u.test(text);
  const customerRule: Fragment = isPhoneSearch
    ? [`(${NAME_MATCHES} OR ${PHONE_MATCHES})`, text, digits, digits]
    : [NAME_MATCHES, text];
  const [customerMatches, ...customerValues] = customerRule;
  const matchRule: Condition = [
    `(orders_search_contains(orders.order_number, ?)
      OR EXISTS (SELECT 1 FROM customers WHERE customers.id = orders.customer_id AND ${customerMatches}))`,
    text,
    ...customerValues,
  ];

  // The candidates only reduce the rows to test. `matchRule` decides what matches.
  if (INDEXABLE.test(text) && isSearchIndexAvailable()) {
    // The index cannot ignore the punctuation of a phone number.
    const customers = isPhoneSearch ? customerRule : indexedCustomers(text);
    return [isCandidate(indexedNumbers(text), ordersOf(customers)), matchRule];
  }
  return mayBeInOrderNumber(text) ? [matchRule] : [isCandidate(ordersOf(customerRule)), matchRule];
}

/** Each query gives ids of orders. With many ids, "+" stops the planner from looking them up one by one. */
function isCandidate(...queries: Fragment[]): Condition {
  const { count, ids } = one(
    sql<{ count: number; ids: string }>(
      `SELECT COUNT(*) AS count, json_group_array(id) AS ids FROM (${queries.map(([text]) => text).join(' UNION ALL ')})`,
    ).get(...queries.flatMap(([, ...values]) => values)),
  );
  return [`${count > FEW_CANDIDATES ? '+' : ''}orders.id IN ${JSON_LIST}`, ids];
}

function ordersOf([isCustomer, ...values]: Fragment): Fragment {
  return [
    `SELECT theirs.id FROM customers CROSS JOIN orders AS theirs ON theirs.customer_id = customers.id WHERE ${isCustomer}`,
    ...values,
  ];
}

function indexedNumbers(text: string): Fragment {
  return [
    'SELECT rowid AS id FROM orders_search_fts WHERE orders_search_fts MATCH ?',
    phraseOf(text.slice(-TELLING_TAIL)),
  ];
}

function indexedCustomers(text: string): Fragment {
  return [
    'customers.rowid IN (SELECT rowid FROM customers_search_fts WHERE customers_search_fts MATCH ?)',
    phraseOf(text),
  ];
}

/** If a number contains the text, then the number's prefix contains the text without its final digits and hyphens. */
function mayBeInOrderNumber(text: string): boolean {
  ensureTempIndex(NUMBER_PREFIXES);
  const match = sqlValue<1>(
    `SELECT 1 FROM temp.order_number_prefixes WHERE orders_search_contains(prefix, ${prefixOf('?')})`,
  );
  return match.get(text) !== undefined;
}

function phraseOf(text: string): string {
  return `"${text.replaceAll('"', '""')}"`;
}

function isSearchIndexAvailable(): boolean {
  return hasTable(getDatabase(), 'orders_search_fts');
}
