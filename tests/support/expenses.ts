/*
 * Writes expenses and payments through the HTTP API, but gets the category of an expense by
 * calling the shop code directly. The expense helpers therefore need the register's database open
 * in this process, and a staff member whose id can be passed along.
 */
import { randomUUID } from 'node:crypto';
import { currentBusinessDate } from '../../src/db/settings/business-day.ts';
import { ensureExpenseCategory } from '../../src/shop/expenses/categories.ts';
import type { Client, Json } from './client.ts';
import { rowCounts } from './rows.ts';
import type { Staff } from './shop.ts';

/**
 * The calendar date of TEST_START, in UTC as in New York; the two must change together.
 */
export const TODAY = '2026-03-10';

/** A write to the ledger, under a new key unless one is given. */
export function write(by: Client, path: string, body: object, key: string = randomUUID()) {
  // Passing one key to two calls repeats a write, while the random default makes each call a write
  // of its own.
  return by.post(`/api/expenses${path}`, body, { 'Idempotency-Key': key });
}

export function expenseBody(by: Staff, amount_minor: number, category = 'Rent', changes: object = {}) {
  const category_id = ensureExpenseCategory(category, by.id).id;
  // The changes come last, so they can replace any field, even the category.
  return { category_id, description: category, amount_minor, incurred_on: currentBusinessDate(), ...changes };
}

export async function addExpense(by: Staff, amount: number, category?: string, changes?: object): Promise<Json> {
  return (await write(by, '', expenseBody(by, amount, category, changes)).ok()).expense;
}

export async function pay(by: Client, expense: { id: string }, amount_minor: number, method = 'cash'): Promise<Json> {
  return (await write(by, `/${expense.id}/payments`, { amount_minor, method }).ok()).payment;
}

export async function expectedCash(by: Client): Promise<number> {
  return (await by.get('/api/cash-sessions/current').ok()).expected_cash_cents;
}

export const expenseRowCounts = () =>
  rowCounts(
    'expenses',
    'expense_categories',
    'expense_payments',
    'expense_mutations',
    'cash_drawer_movements',
    'payroll_payouts',
  );
