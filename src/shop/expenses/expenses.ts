/*
 * Creates, voids and replaces expenses. Each operation reduces the request to the fields that
 * identify it and hands its write to runExpenseMutation, which runs it in a transaction or answers
 * from a stored receipt. That is why most fields are validated only inside the callback, by
 * insertExpense. No row is deleted here: voiding stamps it, and a replacement is a new row
 * pointing back at the one it voids.
 */
import { randomUUID } from 'node:crypto';
import type { ExpenseRow } from '../../db/rows/cash.ts';
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { insertRow, one, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { trimmedIfText } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { getTenantCurrency } from '../settings/regional.ts';
import { getExpenseCategory } from './categories.ts';
import {
  currencyOrNull,
  optionalTrimmedText,
  requireBusinessDate,
  requireCurrencyCode,
  requirePositiveMinorUnits,
  requireReason,
  requireTrimmedText,
  textOrNull,
} from './field-rules.ts';
import { type Author, runExpenseMutation } from './mutations.ts';
import { type Expense, getExpense, requireActiveExpense } from './records.ts';
import { badRequest, conflict } from './refusals.ts';
import { type ExactTotal, INCURRED_TOTAL, requireSafeTotal, runAggregateQuery } from './safe-totals.ts';

/**
 * These limits count UTF-16 units after trimming, so many emoji take two.
 */
const CATEGORY_ID_LIMIT = 128;
const DESCRIPTION_LIMIT = 200;
const PAYEE_LIMIT = 200;
const NOTES_LIMIT = 500;

/** The fields stay unchecked until the key has been looked up, since a repeat is answered whatever has changed since. */
interface ExpenseRequest extends Author {
  readonly category_id?: unknown;
  readonly description?: unknown;
  readonly amount_minor?: unknown;
  readonly currency_code?: unknown;
  readonly incurred_on?: unknown;
  readonly payee?: unknown;
  readonly notes?: unknown;
  readonly replaces_expense_id?: unknown;
}

interface Correction extends Author {
  readonly reason?: unknown;
}

export function createExpense(request: ExpenseRequest) {
  // Undefined and null both pass. Any other value is refused because insertExpense gets null below
  // and would silently drop the link.
  if ((request.replaces_expense_id ?? null) !== null) {
    throw badRequest('replaces_expense_id can only be set by the replace operation');
  }
  const fields = expenseMutationFields(request);
  return runExpenseMutation(request, { operation: 'create_expense', resourceId: '', fields }, () => ({
    status: 201,
    body: { expense: insertExpense(request, null) },
  }));
}

export function voidExpense(id: string, request: Correction) {
  // Checked before the key lookup, so a repeat needs a valid reason too. The trimmed text is what
  // gets hashed and stored.
  const reason = requireReason(request.reason);
  return runExpenseMutation(request, { operation: 'void_expense', resourceId: id, fields: { reason } }, () => {
    requireUnpaidOpenExpense(id);
    markVoided(id, reason, request);
    return { status: 200, body: { expense: getExpense(id) } };
  });
}

/** The successor copies nothing: every field comes from the request. */
export function replaceExpense(id: string, request: ExpenseRequest & Correction) {
  const reason = requireReason(request.reason);
  const fields = { reason, ...expenseMutationFields(request) };
  return runExpenseMutation(request, { operation: 'replace_expense', resourceId: id, fields }, () => {
    // Must come first: markVoided checks nothing itself, and the new row must not succeed an
    // expense that is already voided or still has money paid on it.
    requireUnpaidOpenExpense(id);
    // The old expense is still active here, so its id serves twice: as the link, and to keep its
    // amount out of the currency total.
    const expense = insertExpense(request, id);
    markVoided(id, reason, request);
    return { status: 201, body: { expense, replaced_expense_id: id } };
  });
}

/**
 * These values feed the request hash, so they are normalised but not validated. A blank payee
 * equals a missing one, and ' eur ' equals 'EUR'. Changing a field or its normalisation makes
 * repeats of stored keys end in a conflict.
 */
function expenseMutationFields(request: ExpenseRequest) {
  return {
    category_id: trimmedIfText(request.category_id),
    description: trimmedIfText(request.description),
    amount_minor: request.amount_minor,
    currency_code: currencyOrNull(request.currency_code),
    incurred_on: request.incurred_on,
    payee: textOrNull(request.payee),
    notes: textOrNull(request.notes),
  };
}

/**
 * Reads the row back after writing, so that the answer carries the derived status, paid and due
 * amounts.
 */
function insertExpense(request: ExpenseRequest, replacedId: string | null): Expense {
  const fields = validateExpenseFields(request);
  ensureSupportedActiveCurrencyTotal(fields.currency_code, fields.amount_minor, replacedId);
  const id = `exp_${randomUUID()}`;
  insertRow<ExpenseRow>('expenses', {
    id,
    ...fields,
    created_by: request.actorUserId,
    created_at: now(),
    replaces_expense_id: replacedId,
  });
  return getExpense(id);
}

function validateExpenseFields(request: ExpenseRequest) {
  const category = getExpenseCategory(requireTrimmedText(request.category_id, 'category_id', CATEGORY_ID_LIMIT));
  // Applies to replacements too: the successor of an expense whose category has since become
  // inactive needs another category.
  if (!category.is_active) throw conflict('Expense category is inactive', 'category_inactive');
  return {
    category_id: category.id,
    category_name: category.name,
    description: requireTrimmedText(request.description, 'description', DESCRIPTION_LIMIT),
    amount_minor: requirePositiveMinorUnits(request.amount_minor, 'amount_minor'),
    currency_code: resolveExpenseCurrency(request.currency_code),
    incurred_on: requireIncurredDate(request.incurred_on),
    payee: optionalTrimmedText(request.payee, 'payee', PAYEE_LIMIT),
    notes: optionalTrimmedText(request.notes, 'notes', NOTES_LIMIT),
  };
}

/**
 * A missing currency means the store's. With a store in EUR, ' eur ' passes and 'USD' is refused.
 */
function resolveExpenseCurrency(requested: unknown): string {
  const currency = getTenantCurrency();
  if (currencyOrNull(requested) !== null && requireCurrencyCode(requested) !== currency) {
    throw badRequest(`currency_code must match the store currency (${currency})`);
  }
  return currency;
}

function requireIncurredDate(value: unknown): string {
  const date = requireBusinessDate(value, 'incurred_on');
  // YYYY-MM-DD dates sort as text, so a string comparison is enough. The current business date
  // itself is allowed.
  if (date > currentBusinessDate()) throw badRequest('incurred_on cannot be in the future');
  return date;
}

/** Keeps the sum of a currency's active expenses, and so every summary, within what a double holds exactly. */
function ensureSupportedActiveCurrencyTotal(currency: string, amount: Minor, replacedId: string | null): void {
  // A plain creation passes null, and `id IS NOT NULL` keeps every row, whereas `id <> NULL` would
  // match none.
  const others = runAggregateQuery(INCURRED_TOTAL, () =>
    sqlValue<ExactTotal>(`
      SELECT CAST(COALESCE(SUM(amount_minor), 0) AS TEXT) FROM expenses
      WHERE voided_at IS NULL AND currency_code = ? AND id IS NOT ?`).get(currency, replacedId),
  );
  // Added as BigInt, so the check itself cannot round. With 9007199254740000 already active, 991
  // more is accepted and 992 is refused.
  requireSafeTotal(BigInt(one(others)) + BigInt(amount), INCURRED_TOTAL);
}

/**
 * Looks at the net amount: 500 paid and 500 reversed leaves 0, and the expense can be voided.
 */
function requireUnpaidOpenExpense(id: string): void {
  if (requireActiveExpense(id).paid_minor !== 0) {
    throw conflict('Expense has recorded payments; reverse them before voiding or replacing', 'expense_has_payments');
  }
}

function markVoided(id: string, reason: string, { actorUserId }: Author): void {
  updateRow<ExpenseRow>('expenses', id, { voided_at: now(), voided_by: actorUserId, void_reason: reason });
}
