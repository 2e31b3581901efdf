/*
 * Lists, finds, creates and updates expense categories, and keeps their names distinct whatever
 * the letter case. Each name is stored twice, as typed for display and in lower case as
 * `name_key`, which the lookups and the conflict check compare. A create or an update first
 * validates its input, then passes a summary of it to `runExpenseMutation` with a callback that
 * does the checks against stored rows and the write. Both answer with the category read back from
 * the table.
 */
import { randomUUID } from 'node:crypto';
import type { ExpenseCategoryRow } from '../../db/rows/cash.ts';
import { insertRow, sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { requireBoolean, requireTrimmedText } from './field-rules.ts';
import { type Author, runExpenseMutation } from './mutations.ts';
import { badRequest, conflict, ExpenseServiceError } from './refusals.ts';

const EXPENSE_CATEGORY_LIST_LIMIT = 500;
export const CATEGORY_NAME_LIMIT = 80;

export type ExpenseCategory = ExpenseCategoryRow;

interface CategoryRequest extends Author {
  readonly name?: unknown;
  readonly is_active?: unknown;
}

export function listExpenseCategories({ includeInactive = false } = {}) {
  // Reads one row beyond the limit to learn whether more exist: 501 rows return 500 and
  // `truncated` true, exactly 500 return all and false. Active categories sort first, so inactive
  // ones are cut first.
  const rows = sql<ExpenseCategory>(`
    SELECT * FROM expense_categories WHERE is_active = 1 OR ?
    ORDER BY is_active DESC, name COLLATE NOCASE, id LIMIT ?`).all(
    Number(includeInactive),
    EXPENSE_CATEGORY_LIST_LIMIT + 1,
  );
  return {
    categories: rows.slice(0, EXPENSE_CATEGORY_LIST_LIMIT),
    truncated: rows.length > EXPENSE_CATEGORY_LIST_LIMIT,
  };
}

export function getExpenseCategory(id: string): ExpenseCategory {
  const category = sql<ExpenseCategory>('SELECT * FROM expense_categories WHERE id = ?').get(id);
  if (!category) throw new ExpenseServiceError(404, 'Expense category not found');
  return category;
}

/** The category of this name in any letter case, active or not; made when there is none. */
export function ensureExpenseCategory(name: string, actorUserId: string): ExpenseCategory {
  // The key is built as in `normalizeCategoryName`, so " Fuel " finds "fuel". An inactive match is
  // returned as it is, without being activated.
  return findByNameKey(name.trim().toLowerCase()) ?? createExpenseCategory({ name, actorUserId }).body.category;
}

export function createExpenseCategory(request: CategoryRequest) {
  const name = normalizeCategoryName(request.name);
  // Only a missing flag defaults to active; an explicit false arrives as 0, which `??` keeps.
  const is_active = readActiveFlag(request.is_active) ?? 1;
  const fields = { name: name.name_key, is_active };
  return runExpenseMutation(request, { operation: 'create_expense_category', resourceId: '', fields }, () => {
    const id = `expcat_${randomUUID()}`;
    assertNameFree(name.name_key, id);
    const at = now();
    insertRow<ExpenseCategoryRow>('expense_categories', {
      id,
      ...name,
      is_active,
      created_by: request.actorUserId,
      updated_by: request.actorUserId,
      created_at: at,
      updated_at: at,
    });
    return { status: 201, body: { category: getExpenseCategory(id) } };
  });
}

export function updateExpenseCategory(id: string, request: CategoryRequest) {
  // Only undefined means left out. A null passes this check and goes to the field's own
  // validation.
  if (request.name === undefined && request.is_active === undefined) throw badRequest('name or is_active is required');
  const name = request.name === undefined ? undefined : normalizeCategoryName(request.name);
  const is_active = readActiveFlag(request.is_active);
  // Null records a field that the request left out, which keeps it distinct from an `is_active` of
  // 0.
  const fields = { name: name?.name_key ?? null, is_active: is_active ?? null };
  return runExpenseMutation(request, { operation: 'update_expense_category', resourceId: id, fields }, () => {
    // Called for its 404, so that an unknown id is refused before the name check and the write.
    getExpenseCategory(id);
    if (name) assertNameFree(name.name_key, id);
    // Without a new name the spread adds nothing; with one, `name` and `name_key` change together
    // and cannot drift apart.
    updateRow<ExpenseCategoryRow>('expense_categories', id, {
      ...name,
      is_active,
      updated_by: request.actorUserId,
      updated_at: now(),
    });
    return { status: 200, body: { category: getExpenseCategory(id) } };
  });
}

function normalizeCategoryName(value: unknown) {
  const name = requireTrimmedText(value, 'name', CATEGORY_NAME_LIMIT);
  return { name, name_key: name.toLowerCase() };
}

function readActiveFlag(value: unknown): number | undefined {
  return value === undefined ? undefined : Number(requireBoolean(value, 'is_active'));
}

function findByNameKey(nameKey: string): ExpenseCategory | undefined {
  return sql<ExpenseCategory>('SELECT * FROM expense_categories WHERE name_key = ?').get(nameKey);
}

/**
 * A category may keep its own key, so renaming "fuel" to "Fuel" passes. An inactive category still
 * holds its name.
 */
function assertNameFree(nameKey: string, ownId: string): void {
  const holder = findByNameKey(nameKey);
  if (holder && holder.id !== ownId) {
    throw conflict('An expense category with this name already exists', 'category_name_taken');
  }
}
