/*
 * Serves expenses, their categories and their payments. Reads need expenses.view and turn query
 * parameters into filters; writes need that permission and one more. A write passes through
 * keyed(), which joins the body with the acting user and an idempotency key, then through a
 * service function, and answer() turns the outcome into the response. Payments and reversals that
 * touch cash also need the cash drawer permission. Unexpected errors meet the router-wide
 * translation at the end.
 */
import { log } from '../../platform/log.ts';
import type { PermissionId } from '../../rules/access/permissions.ts';
import { errorCode } from '../../rules/errors.ts';
import { isOneOf } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { createExpenseCategory, listExpenseCategories, updateExpenseCategory } from '../../shop/expenses/categories.ts';
import { getExpenseContext } from '../../shop/expenses/entry-context.ts';
import { createExpense, replaceExpense, voidExpense } from '../../shop/expenses/expenses.ts';
import {
  type ExpenseFilters,
  listExpenses,
  requireStatusFilter,
  summarizeExpenses,
} from '../../shop/expenses/listings.ts';
import { type Author, type MutationOutcome, normalizeIdempotencyKey } from '../../shop/expenses/mutations.ts';
import { EXPENSE_LIST_MAX_LIMIT } from '../../shop/expenses/paging.ts';
import {
  normalizeExpensePaymentMethod,
  recordExpensePayment,
  reverseExpensePayment,
} from '../../shop/expenses/payments.ts';
import { getExpense, getExpensePayment, listExpensePayments } from '../../shop/expenses/records.ts';
import { badRequest, ExpenseServiceError } from '../../shop/expenses/refusals.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { Answer } from '../http/answer.ts';
import { permissionGuard, requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, param, userIdOf, userOf } from '../http/request.ts';
import { router } from '../http/router.ts';

/**
 * Bounds each text parameter read by queryString. The limits for paging bypass it and are passed
 * on raw.
 */
const MAX_QUERY_TEXT_LENGTH = 256;

const mayView = requirePermission('expenses.view');

/** A write answers with the record, so whoever writes must be allowed to read as well. */
const requireExpenseAuthority = (permission: PermissionId) =>
  [permissionGuard(['expenses.view']), permissionGuard([permission])] as const;
const requireExpenseWrite = requireExpenseAuthority('expenses.manage');

/**
 * /categories, /context and /summary stand before /:id, whose pattern would also fit them in
 * first-match order.
 */
export const expenseRoutes = router(
  [
    ['GET', '/categories', mayView, getCategories],
    ['POST', '/categories', ...requireExpenseWrite, (req) => answer(createExpenseCategory(keyed(req)))],
    ['PATCH', '/categories/:id', ...requireExpenseWrite, (req) => answer(updateExpenseCategory(idOf(req), keyed(req)))],
    ['GET', '/context', mayView, getExpenseContext],
    ['GET', '/summary', mayView, (req) => summarizeExpenses(listFiltersFromQuery(req))],
    ['GET', '/', mayView, getExpenses],
    ['GET', '/:id', mayView, getExpenseWithPayments],
    ['POST', '/', ...requireExpenseWrite, (req) => answer(createExpense(keyed(req)))],
    ['POST', '/:id/void', ...requireExpenseWrite, (req) => answer(voidExpense(idOf(req), keyed(req)))],
    ['POST', '/:id/replace', ...requireExpenseWrite, (req) => answer(replaceExpense(idOf(req), keyed(req)))],
    ['POST', '/:id/payments', ...requireExpenseAuthority('expenses.pay'), postPayment],
    ['POST', '/:id/payments/:paymentId/reverse', ...requireExpenseAuthority('expenses.reverse'), postReversal],
  ],
  { failures: { translate: withOwnCode } },
);

function getCategories(req: ApiRequest) {
  // Only the texts true and 1 include inactive categories; a missing parameter or other text
  // leaves them out.
  return listExpenseCategories({ includeInactive: isOneOf(['true', '1'], req.query.include_inactive) });
}

function getExpenses(req: ApiRequest) {
  const { expenses, limit, nextCursor } = listExpenses(listFiltersFromQuery(req));
  // JSON drops undefined fields, so on the last page nextCursor is absent instead of null.
  return { expenses, limit, maxLimit: EXPENSE_LIST_MAX_LIMIT, nextCursor: nextCursor ?? undefined };
}

function getExpenseWithPayments(req: ApiRequest) {
  const expense = getExpense(idOf(req));
  const page = { limit: req.query.payments_limit, cursor: queryString(req, 'payments_cursor') };
  // Uses the id of the expense just loaded, so payments are listed only after getExpense has
  // returned a record.
  const { payments, nextCursor } = listExpensePayments(expense.id, page);
  return { expense, payments, paymentsNextCursor: nextCursor ?? undefined };
}

function postPayment(req: ApiRequest) {
  // Runs before anything is recorded and looks at the normalized method, so the drawer check does
  // not depend on how the client spelled it.
  requireCashDrawerAuthority(req, normalizeExpensePaymentMethod(bodyOf(req).method) === 'cash');
  return answer(recordExpensePayment(idOf(req), keyed(req)));
}

function postReversal(req: ApiRequest) {
  // The stored payment, not the body, tells whether cash is involved. It is looked up with both
  // ids from the path.
  const payment = getExpensePayment(idOf(req), param(req, 'paymentId'));
  requireCashDrawerAuthority(req, payment.method === 'cash');
  const actorIsOwner = userOf(req).role === 'owner';
  // actorIsOwner comes after the spread, so a body field of that name is overwritten by the value
  // derived from the user's role.
  return answer(reverseExpensePayment(payment.expense_id, payment.id, { ...keyed(req), actorIsOwner }));
}

function requireCashDrawerAuthority(req: ApiRequest, needsDrawer: boolean): void {
  // This comes on top of the route's own guards: someone with expenses.pay but without
  // cash.movements.manage can record a card payment, not a cash one.
  if (needsDrawer && !hasPermission(userIdOf(req), 'cash.movements.manage')) {
    throw new ExpenseServiceError(403, 'Insufficient permissions', 'permission_denied');
  }
}

/** The body with its author and key, which come last so that no field of the body can replace them. */
function keyed(req: ApiRequest): Author {
  // keyed() is evaluated as an argument, so without a usable key the request ends before the
  // service function is called.
  const idempotencyKey = normalizeIdempotencyKey(req.get('Idempotency-Key'));
  if (!idempotencyKey) {
    throw badRequest('Idempotency-Key header is required for this operation', 'idempotency_key_required');
  }
  return { ...bodyOf(req), actorUserId: userIdOf(req), idempotencyKey };
}

function answer({ status, body, replayed }: MutationOutcome<object>): Answer {
  // The header marks a replayed outcome for the client; status and body are passed on as the
  // outcome gives them.
  return new Answer(status, body, replayed ? { 'Idempotent-Replay': 'true' } : {});
}

function listFiltersFromQuery(req: ApiRequest): ExpenseFilters {
  const status = queryString(req, 'status');
  return {
    status: status === null ? null : requireStatusFilter(status),
    from: queryString(req, 'from'),
    to: queryString(req, 'to'),
    categoryId: queryString(req, 'category_id'),
    currencyCode: queryString(req, 'currency'),
    limit: req.query.limit,
    cursor: queryString(req, 'cursor'),
  };
}

function queryString(req: ApiRequest, field: string): string | null {
  const value = req.query[field] ?? '';
  // A parameter given twice, as in ?from=a&from=b, arrives as a list and is refused. The length
  // counts before trimming: 256 characters pass and 257 do not.
  if (typeof value !== 'string' || value.length > MAX_QUERY_TEXT_LENGTH) {
    throw badRequest(`${field} must be a string of at most ${MAX_QUERY_TEXT_LENGTH} characters`);
  }
  // Text of spaces alone becomes null, the same as a missing parameter.
  return value.trim() || null;
}

/** The message of an unexpected failure is only logged. Its code, such as the database's, is sent to the client. */
function withOwnCode(error: unknown): Refusal | undefined {
  // A Refusal already carries its status and message, so it is neither translated nor logged here.
  if (error instanceof Refusal) return undefined;
  log.error('[API] Internal error:', error);
  return new ExpenseServiceError(500, 'Internal server error', errorCode(error));
}
