import type { CustomerRow } from '../../db/rows/customers.ts';
import { one, type SqlValue, sql, sqlValue } from '../../db/sql.ts';
import { normalizeCustomerCode } from '../../rules/customers/card-numbers.ts';
import { type Fields, isOneOf, ownValue, trimmedText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { getStampSettings } from '../settings/loyalty.ts';
import { loadOrderStatistics, VISITS } from './order-history.ts';
import { invalidPhonePredicate } from './records.ts';
import { customerPhoneSearch } from './search.ts';
import { getStampBalances, stampsPerReward } from './stamps/balances.ts';
import { getWalletBalances, LEDGER_BALANCE } from './wallet.ts';

const DEFAULT_PER_PAGE = 50;
const MAX_PER_PAGE = 500;

const BY_NAME = 'name COLLATE NOCASE';

/** Only the figure that is sorted by is worked out for every customer; the others for the page alone. */
const SORT_EXPRESSIONS = {
  phone: 'phone_digits',
  visits: `(SELECT COUNT(*) FROM ${VISITS} AND customer_id = c.id)`,
  spent: `(SELECT TOTAL(total) FROM ${VISITS} AND customer_id = c.id)`,
  last_visit: `(SELECT MAX(created_at) FROM ${VISITS} AND customer_id = c.id)`,
  loyalty: `(SELECT ${LEDGER_BALANCE} FROM loyalty_ledger WHERE customer_id = c.id)`,
};

interface Search {
  match: string;
  matchParams: SqlValue[];
  /** Leading terms of the order, each followed by a comma. */
  rank: string;
  rankParams: SqlValue[];
}

export function listCustomers(query: Fields) {
  const { page, perPage } = readPaging(query);
  const { match, matchParams, rank, rankParams } = searchOf(query.search);
  const filter = query.filter === 'invalid_phones' ? invalidPhonePredicate : 'is_active = 1';
  const matching = `customers c WHERE ${filter} AND (${match})`;
  const sort = (typeof query.sort === 'string' && ownValue(SORT_EXPRESSIONS, query.sort)) || BY_NAME;

  const rows = sql<CustomerRow>(
    `SELECT * FROM ${matching} ORDER BY ${rank} ${sort} ${query.order === 'desc' ? 'DESC' : 'ASC'}, id LIMIT ? OFFSET ?`,
  ).all(...matchParams, ...rankParams, perPage, BigInt((page - 1) * perPage));
  const total = one(sqlValue<number>(`SELECT COUNT(*) FROM ${matching}`).get(...matchParams));

  const settings = getStampSettings();
  return {
    stamp_card: { enabled: settings.enabled, stamps_per_reward: stampsPerReward(settings) },
    data: withListFigures(rows),
    page,
    per_page: perPage,
    total,
    has_more: page * perPage < total,
  };
}

/** Such a list reads every customer's orders or ledger entries. */
export function isSortedByHistory({ sort }: Fields): boolean {
  return isOneOf(['visits', 'spent', 'last_visit', 'loyalty'], sort);
}

export function countInvalidPhones(): number {
  return one(sqlValue<number>(`SELECT COUNT(*) FROM customers WHERE ${invalidPhonePredicate}`).get());
}

function readPaging({ page = '1', per_page = String(DEFAULT_PER_PAGE) }: Fields) {
  const wholeNumber = (value: unknown) => (/^\d+$/.test(trimmedText(value)) ? Number(value) : 0);
  const paging = { page: wholeNumber(page), perPage: Math.min(wholeNumber(per_page), MAX_PER_PAGE) };
  if (paging.page < 1 || !Number.isSafeInteger(paging.page)) {
    refuse(400, 'Invalid page parameter. Must be a positive integer.');
  }
  if (paging.perPage < 1) refuse(400, 'Invalid per_page parameter. Must be a positive integer.');
  return paging;
}

function searchOf(search: unknown): Search {
  const text = trimmedText(search);
  if (!text) return { match: '1', matchParams: [], rank: '', rankParams: [] };
  const inWords = 'orders_search_contains(name, ?) OR orders_search_contains(email, ?)';
  const phone = customerPhoneSearch(text);
  if (!phone) return { match: inWords, matchParams: [text, text], rank: '', rankParams: [] };

  const cardNumber = normalizeCustomerCode(text);
  return {
    match: `${inWords} OR ${phone.match} OR loyalty_code = ?`,
    matchParams: [text, text, ...phone.matchParams, cardNumber],
    rank: `CASE WHEN loyalty_code = ? THEN -1 ELSE ${phone.rank} END,`,
    rankParams: [cardNumber, ...phone.rankParams],
  };
}

function withListFigures(rows: CustomerRow[]) {
  const ids = rows.map((row) => row.id);
  const statisticsOf = loadOrderStatistics(ids);
  const wallets = getWalletBalances(ids);
  const stampCards = getStampBalances(ids);
  return rows.map((row) => {
    const stamps = stampCards.get(row.id);
    return {
      ...row,
      ...statisticsOf(row.id),
      wallet_balance: wallets.get(row.id) ?? 0,
      stamps_balance: stamps?.balance ?? 0,
      stamps_progress: stamps?.progress ?? 0,
      stamps_rewards_available: stamps?.rewardsAvailable ?? 0,
    };
  });
}
