/*
 * Books a purchase as an expense, with the shop's currency and the current business date. The
 * category is settled first: the requested one, or else a category named in the shop's language.
 */
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { printLabel } from '../../print/labels/catalogue.ts';
import { isNone } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { ensureExpenseCategory } from '../expenses/categories.ts';
import { createExpense } from '../expenses/expenses.ts';
import type { Expense } from '../expenses/records.ts';
import { getTenantCurrency } from '../settings/regional.ts';
import { notAString } from '../stock/suppliers.ts';

/**
 * Longer descriptions are cut to this length, not refused.
 */
const MAX_DESCRIPTION_LENGTH = 200;

export interface Purchase {
  readonly description: string;
  readonly amount: Minor;
  readonly payee: string | null;
  readonly notes?: string | null;
  /** As the request gave it; without one, the shop's category for purchases. */
  readonly categoryId?: unknown;
}

/** Books a purchase in the expense ledger, dated today and unpaid. */
export function bookPurchaseExpense(purchase: Purchase, actorUserId: string): Expense {
  return createExpense({
    category_id: resolvePurchaseExpenseCategory(purchase.categoryId, actorUserId),
    description: purchase.description.slice(0, MAX_DESCRIPTION_LENGTH),
    amount_minor: purchase.amount,
    currency_code: getTenantCurrency(),
    incurred_on: currentBusinessDate(),
    payee: purchase.payee,
    notes: purchase.notes,
    actorUserId,
  }).body.expense;
}

function resolvePurchaseExpenseCategory(requested: unknown, actorUserId: string): string {
  if (isNone(requested)) {
    // The name follows the language setting at the time of booking, so after a change of language
    // purchases go under the new language's label.
    const name = printLabel(getSettingValue('language'), 'print.restock.expenseCategory');
    return ensureExpenseCategory(name, actorUserId).id;
  }
  // A category that is given but is not text is refused instead of replaced by the default. The id
  // is only trimmed here, not looked up.
  if (typeof requested !== 'string') throw notAString('expense_category_id');
  return requested.trim();
}
