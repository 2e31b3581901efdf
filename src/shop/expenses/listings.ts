/*
 * Lists expenses page by page and sums the active ones by currency and category. Both paths start
 * from buildExpenseFilterSql, whose WHERE clause expects the expenses table under the alias `e`
 * and comes with its bound values. The list adds a cursor condition and reads one row beyond the
 * limit. The summary runs two aggregate queries over the same filter and keeps sums as text until
 * withDue has checked them.
 */
import { sql } from '../../db/sql.ts';
import { isValidBusinessDate } from '../../rules/business-date.ts';
import { isOneOf } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { requireBusinessDate, requireCurrencyCode } from './field-rules.ts';
import { decodeCursor, normalizeExpenseLimit, type PageRequest, pageOf } from './paging.ts';
import { HAS_SUCCESSOR_SQL, NET_PAID_SQL, selectExpenses } from './records.ts';
import { badRequest } from './refusals.ts';
import { type ExactTotal, INCURRED_TOTAL, PAID_TOTAL, requireSafeTotal, runAggregateQuery } from './safe-totals.ts';

const EXPENSE_STATUS_FILTERS = ['active', 'voided', 'replaced', 'all'] as const;
type StatusFilter = (typeof EXPENSE_STATUS_FILTERS)[number];

/**
 * Mirrors the status that the expense projection computes: a voided expense with a successor is
 * replaced, not voided, so the first three sets never overlap. `TRUE` keeps the WHERE clause valid
 * when no other filter is given.
 */
const STATUS_CONDITIONS: Record<StatusFilter, string> = {
  active: 'e.voided_at IS NULL',
  voided: `e.voided_at IS NOT NULL AND NOT ${HAS_SUCCESSOR_SQL}`,
  replaced: `e.voided_at IS NOT NULL AND ${HAS_SUCCESSOR_SQL}`,
  all: 'TRUE',
};

export interface ExpenseFilters extends PageRequest {
  readonly from?: string | null;
  readonly to?: string | null;
  readonly categoryId?: string | null;
  readonly currencyCode?: string | null;
  readonly status?: StatusFilter | null;
}

/**
 * Total is ExactTotal as read from SQLite and Minor once withDue has checked the range.
 */
interface Sums<Total> {
  currency_code: string;
  expense_count: number;
  incurred_minor: Total;
  net_paid_minor: Total;
}

export function requireStatusFilter(value: unknown): StatusFilter {
  if (isOneOf(EXPENSE_STATUS_FILTERS, value)) return value;
  throw badRequest(`status must be one of: ${EXPENSE_STATUS_FILTERS.join(', ')}`);
}

/** Latest date first. Ids are random, so the order within a date is stable but says nothing about time. */
export function listExpenses(filters: ExpenseFilters) {
  const { where, values } = buildExpenseFilterSql(filters);
  const limit = normalizeExpenseLimit(filters.limit);
  const after = filters.cursor ? decodeCursor(filters.cursor, isValidBusinessDate) : [];
  // The bound values must follow the placeholders: filters, cursor pair, limit. The pair compares
  // date first, then id, so after ('2024-03-05', 'exp_b') come smaller ids of that date and then
  // earlier dates.
  const rows = selectExpenses(
    `${where} ${after.length > 0 ? 'AND (e.incurred_on, e.id) < (?, ?)' : ''}
     ORDER BY e.incurred_on DESC, e.id DESC LIMIT ?`,
    ...values,
    ...after,
    limit + 1,
  );
  const { page, nextCursor } = pageOf(rows, limit, (expense) => [expense.incurred_on, expense.id]);
  return { expenses: page, nextCursor, limit };
}

/** Active expenses of the range with all that has been paid on them, whenever. Currencies are never added together. */
export function summarizeExpenses(filters: ExpenseFilters) {
  // Overrides any status the caller gave, and `applied` reports 'active' accordingly.
  const { where, values, applied } = buildExpenseFilterSql({ ...filters, status: 'active' });
  // Net paid is a subquery per expense, not a join, which would repeat the amount for each
  // payment. An expense of 1000 with payments of 300 and 200 adds 1000 incurred and 500 paid.
  const sums = `COUNT(*) AS expense_count, CAST(SUM(e.amount_minor) AS TEXT) AS incurred_minor,
    CAST(SUM(${NET_PAID_SQL}) AS TEXT) AS net_paid_minor`;
  const aggregate = (text: string) =>
    runAggregateQuery(INCURRED_TOTAL, () => sql<Sums<ExactTotal>>(text).all(...values)).map(withDue);
  return {
    basis: 'active_expenses_incurred_in_range_paid_to_date',
    filters: applied,
    groups: aggregate(`
      SELECT e.currency_code, e.category_id, COALESCE(c.name, e.category_name) AS category_name, ${sums}
      FROM expenses e LEFT JOIN expense_categories c ON c.id = e.category_id ${where}
      GROUP BY e.currency_code, e.category_id ORDER BY e.currency_code, 3 COLLATE NOCASE`),
    totals: aggregate(`
      SELECT e.currency_code, ${sums} FROM expenses e ${where} GROUP BY e.currency_code ORDER BY e.currency_code`),
  };
}

/**
 * Subtracts before converting, so the due amount is exact. One sum out of range refuses the whole
 * summary.
 */
function withDue(row: Sums<ExactTotal>): Sums<Minor> & { due_minor: Minor } {
  const incurred = BigInt(row.incurred_minor);
  const paid = BigInt(row.net_paid_minor);
  return {
    ...row,
    incurred_minor: requireSafeTotal(incurred, INCURRED_TOTAL),
    net_paid_minor: requireSafeTotal(paid, PAID_TOTAL),
    due_minor: requireSafeTotal(incurred - paid, 'Expense due total'),
  };
}

function buildExpenseFilterSql({ from = null, to = null, categoryId, currencyCode, status }: ExpenseFilters) {
  if (from !== null) requireBusinessDate(from, 'from');
  if (to !== null) requireBusinessDate(to, 'to');
  // Equal dates are allowed and select a single day, since both bounds are inclusive.
  if (from && to && from > to) throw badRequest('from must not be after to');
  const applied = {
    from,
    to,
    category_id: categoryId || null,
    currency_code: currencyCode ? requireCurrencyCode(currencyCode) : null,
    status: status ?? 'active',
  };

  const conditions = [STATUS_CONDITIONS[applied.status]];
  const values: string[] = [];
  // Adds a condition and its value together, so placeholders and values stay in the same order.
  const keep = (condition: string, value: string | null) => {
    if (value === null) return;
    conditions.push(condition);
    values.push(value);
  };
  keep('e.incurred_on >= ?', from);
  keep('e.incurred_on <= ?', to);
  keep('e.category_id = ?', applied.category_id);
  keep('e.currency_code = ?', applied.currency_code);
  return { where: `WHERE ${conditions.join(' AND ')}`, values, applied };
}
