/*
 * Reads expenses and their payments, and derives what the rows do not hold: status, net paid and
 * amount due. Amounts of expenses leave SQLite as text, are computed as BigInt and become numbers
 * only after a range check. Whole expenses come through selectExpenses, on which getExpense and
 * requireActiveExpense build; the write operations use the latter as their precondition. Payments
 * are returned as stored, so reversals also show positive amounts.
 */
import type { ExpensePaymentRow, ExpenseRow } from '../../db/rows/cash.ts';
import { type SqlValue, sql } from '../../db/sql.ts';
import type { Minor } from '../../rules/money.ts';
import { decodeCursor, normalizeExpenseLimit, type PageRequest, pageOf } from './paging.ts';
import { conflict, ExpenseServiceError } from './refusals.ts';
import { type ExactTotal, PAID_TOTAL, requireSafeTotal, runAggregateQuery, safeTotalOrNull } from './safe-totals.ts';

/** An expense with what follows from its ledger. An amount that a double cannot hold exactly is null. */
export interface Expense extends Omit<ExpenseRow, 'amount_minor'> {
  amount_minor: Minor | null;
  created_by_name: string | null;
  status: 'active' | 'voided' | 'replaced';
  /**
   * Never null, unlike the other two amounts: a paid total out of range makes the read fail.
   */
  paid_minor: Minor;
  due_minor: Minor | null;
}

export type ExpensePayment = ExpensePaymentRow;

interface ProjectedRow extends Omit<Expense, 'amount_minor' | 'paid_minor' | 'due_minor'> {
  amount_minor: ExactTotal;
  paid_minor: ExactTotal;
}

/** Payments less reversals of the expense `e`. */
export const NET_PAID_SQL = `(
  SELECT COALESCE(SUM(CASE WHEN p.reversal_of IS NULL THEN p.amount_minor ELSE -p.amount_minor END), 0)
  FROM expense_payments p WHERE p.expense_id = e.id)`;

/**
 * Works only inside a query that names the outer expenses table `e`.
 */
export const HAS_SUCCESSOR_SQL = 'EXISTS (SELECT 1 FROM expenses s WHERE s.replaces_expense_id = e.id)';

/**
 * voided_at is tested first, so an expense whose successor is inserted but which is not yet voided
 * still reads as active. The left join keeps expenses without a matching user, with a null name.
 */
const EXPENSE_PROJECTION = `
  SELECT e.id, e.category_id, e.category_name, e.description, e.payee, e.notes,
    CAST(e.amount_minor AS TEXT) AS amount_minor, e.currency_code, e.incurred_on, e.created_by,
    u.name AS created_by_name, e.created_at, e.replaces_expense_id, e.voided_at, e.voided_by, e.void_reason,
    CASE WHEN e.voided_at IS NULL THEN 'active' WHEN ${HAS_SUCCESSOR_SQL} THEN 'replaced' ELSE 'voided' END AS status,
    CAST(${NET_PAID_SQL} AS TEXT) AS paid_minor
  FROM expenses e LEFT JOIN users u ON u.id = e.created_by`;

/** `clauses` is code, never input: what follows the FROM of the expenses `e`. */
export function selectExpenses(clauses: string, ...values: SqlValue[]): Expense[] {
  const rows = runAggregateQuery(PAID_TOTAL, () =>
    sql<ProjectedRow>(`${EXPENSE_PROJECTION} ${clauses}`).all(...values),
  );
  return rows.map(projectExpenseRow);
}

/**
 * An amount of 10000 with 2500 paid and 500 reversed gives 2000 paid and 8000 due. The spread
 * comes first so that the numbers replace the text amounts.
 */
function projectExpenseRow(row: ProjectedRow): Expense {
  const amount = BigInt(row.amount_minor);
  const paid = BigInt(row.paid_minor);
  const amount_minor = safeTotalOrNull(amount);
  return {
    ...row,
    amount_minor,
    paid_minor: requireSafeTotal(paid, PAID_TOTAL),
    due_minor: amount_minor === null ? null : safeTotalOrNull(amount - paid),
  };
}

export function getExpense(id: string): Expense {
  const [expense] = selectExpenses('WHERE e.id = ?', id);
  if (!expense) throw new ExpenseServiceError(404, 'Expense not found');
  return expense;
}

export function requireActiveExpense(id: string): Expense {
  const expense = getExpense(id);
  if (expense.status === 'replaced') throw conflict('Expense was already replaced', 'expense_replaced');
  if (expense.status === 'voided') throw conflict('Expense is already voided', 'expense_voided');
  return expense;
}

/**
 * Both ids must match, so a payment of another expense is reported as not found.
 */
export function getExpensePayment(expenseId: string, paymentId: string): ExpensePayment {
  const payment = sql<ExpensePayment>('SELECT * FROM expense_payments WHERE id = ? AND expense_id = ?').get(
    paymentId,
    expenseId,
  );
  if (!payment) throw new ExpenseServiceError(404, 'Expense payment not found');
  return payment;
}

/** Payments and reversals, newest first. */
export function listExpensePayments(expenseId: string, request: PageRequest = {}) {
  const limit = normalizeExpenseLimit(request.limit);
  const after = request.cursor ? decodeCursor(request.cursor, isDbTimestamp) : [];
  // Timestamps have whole seconds, so the id settles ties and keeps entries of the same second
  // from being skipped or repeated between pages.
  const rows = sql<ExpensePayment>(`
    SELECT * FROM expense_payments WHERE expense_id = ? ${after.length > 0 ? 'AND (created_at, id) < (?, ?)' : ''}
    ORDER BY created_at DESC, id DESC LIMIT ?`).all(expenseId, ...after, limit + 1);
  const { page, nextCursor } = pageOf(rows, limit, (payment) => [payment.created_at, payment.id]);
  return { payments: page, nextCursor };
}

/**
 * Tests the shape only, which is enough for a value that is bound and compared as text.
 */
function isDbTimestamp(text: string): boolean {
  return /^\d{4}-\d{2}-\d{2} \d{2}:\d{2}:\d{2}$/.test(text);
}
