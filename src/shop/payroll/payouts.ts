/*
 * Records pay handed to staff, and lists, sums and deletes those records. A payout from the drawer
 * is also booked as an expense with a cash payment. The only link between the two is a marker in
 * the expense's notes, built from the payout's id. Deleting a payout finds the expense by that
 * marker, reverses its payments and voids it.
 */
import { withTxn } from '../../db/connection.ts';
import type { PayrollPayoutRow } from '../../db/rows/payroll.ts';
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { insertRow, sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { isValidBusinessDate } from '../../rules/business-date.ts';
import { type Fields, trimmedText } from '../../rules/fields.ts';
import type { Minor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { CATEGORY_NAME_LIMIT, ensureExpenseCategory, listExpenseCategories } from '../expenses/categories.ts';
import { createExpense, voidExpense } from '../expenses/expenses.ts';
import { recordExpensePayment, reverseExpensePayment } from '../expenses/payments.ts';
import { listExpensePayments } from '../expenses/records.ts';
import { findAccount } from '../identity/accounts.ts';
import { MAX_HOURLY_RATE_CENTS, requireWholeNumber } from './input.ts';
import { isSalaryCategory, PAYROLL_PAYOUT_NOTE_PREFIX } from './salary.ts';

const MAX_PAYOUT_CENTS = 100 * MAX_HOURLY_RATE_CENTS;
const MAX_NOTE_LENGTH = 200;

interface PayoutRequest {
  payout: Omit<PayrollPayoutRow, 'id' | 'paid_at' | 'paid_by'>;
  fromDrawer: boolean;
  /** Used only when the shop has no salary category yet. */
  salaryCategoryName: string;
}

/**
 * Who undoes a payout and why, passed on to each reversal and to the voiding.
 */
interface Undo {
  readonly actorUserId: string;
  readonly reason: string;
}

export function readPayout(body: Fields): PayoutRequest {
  const { user_id, start_date, end_date } = body;
  // The dates are compared as text. A period of one day, with equal dates, is valid.
  const hasPeriod = isValidBusinessDate(start_date) && isValidBusinessDate(end_date) && start_date <= end_date;
  if (typeof user_id !== 'string' || !user_id || !hasPeriod)
    refuse(400, 'user_id, start_date and end_date are required');
  const amount_cents = requireWholeNumber(
    body.amount_cents,
    1,
    MAX_PAYOUT_CENTS,
    'amount_cents must be a whole number above 0',
  );
  const note = body.note ?? '';
  // The length is checked before trimming, so surrounding spaces count. A note that is too long is
  // refused, while a long category name below is cut.
  if (typeof note !== 'string' || note.length > MAX_NOTE_LENGTH) {
    refuse(400, `note must be at most ${MAX_NOTE_LENGTH} characters`);
  }
  // Only a literal true takes cash from the drawer; 1 or "true" does not.
  return {
    payout: { user_id, start_date, end_date, amount_cents, note: note.trim() || null },
    fromDrawer: body.from_drawer === true,
    salaryCategoryName: trimmedText(body.salary_category_name).slice(0, CATEGORY_NAME_LIMIT) || 'Salary',
  };
}

/** Records pay as given. Without the drawer that is only a row: no money moves and no expense is booked. */
export function recordPayout(request: PayoutRequest, actorUserId: string): { id: number; expense_id?: string } {
  // The payout, expense and payment belong to one transaction, so that a refusal during booking
  // does not leave a payout without its expense.
  return withTxn(() => {
    // Only a missing account is refused. An inactive one passes, so someone who has left can still
    // be paid.
    const staff = findAccount(request.payout.user_id) ?? refuse(404, 'Staff member not found');
    // The row comes first because the expense's marker needs its id.
    const id = insertRow<PayrollPayoutRow>('payroll_payouts', {
      ...request.payout,
      paid_at: now(),
      paid_by: actorUserId,
    });
    return request.fromDrawer ? { id, expense_id: payPayrollFromDrawer(id, request, staff.name, actorUserId) } : { id };
  });
}

/** Deletes a payout. Cash that it took goes back into the shift that is open now. */
export function deletePayrollPayout(id: number, undo: Undo): void {
  withTxn(() => {
    if (sql('DELETE FROM payroll_payouts WHERE id = ?').run(id).changes === 0) refuse(404, 'Not found');
    // The whole note must match, so payout 1 does not find the expense of payout 12. A payout made
    // without the drawer finds none, and deleting its row is all that happens.
    const linked = sqlValue<string>('SELECT id FROM expenses WHERE notes = ? AND voided_at IS NULL').all(markerOf(id));
    for (const expenseId of linked) {
      // Payments are reversed before the voiding, so that no voided expense keeps an open payment.
      reverseOpenPayments(expenseId, undo);
      voidExpense(expenseId, undo);
    }
  });
}

/** The payouts whose whole period lies within the dates. */
export function listPayoutsWithin(startDate: string, endDate: string) {
  // A payout for 28 January to 3 February is in neither month's list, because it crosses the
  // boundary.
  return sql<Omit<PayrollPayoutRow, 'paid_by'> & { name: string | null }>(`
    SELECT p.id, p.user_id, u.name, p.start_date, p.end_date, p.amount_cents, p.note, p.paid_at
    FROM payroll_payouts p LEFT JOIN users u ON u.id = p.user_id
    WHERE p.start_date >= ? AND p.end_date <= ? ORDER BY p.paid_at, p.id`).all(startDate, endDate);
}

/** What each person was handed in [start, end), whichever period it was for. */
export function sumPayoutsMadeIn(start: string, end: string) {
  // The end is excluded, so a payout made exactly then counts only in the range that starts there.
  // A person without a user row gets an empty name.
  return sql<{ user_id: string; name: string; paid_cents: Minor }>(`
    SELECT p.user_id, COALESCE(u.name, '') AS name, SUM(p.amount_cents) AS paid_cents
    FROM payroll_payouts p LEFT JOIN users u ON u.id = p.user_id
    WHERE p.paid_at >= ? AND p.paid_at < ? GROUP BY p.user_id`).all(start, end);
}

/** Books the payout as a salary expense and pays that in cash, so that the shift accounts for the money. */
function payPayrollFromDrawer(
  payoutId: number,
  request: PayoutRequest,
  staffName: string,
  actorUserId: string,
): string {
  const { start_date, end_date, amount_cents: amount_minor } = request.payout;
  // An existing salary category is preferred, whatever name the request gives.
  const category =
    listExpenseCategories().categories.find(({ name }) => isSalaryCategory(name)) ??
    ensureExpenseCategory(request.salaryCategoryName, actorUserId);
  // The expense falls on the current business day, when the cash leaves, and the pay period
  // appears only in the description.
  const { expense } = createExpense({
    category_id: category.id,
    description: `${category.name}: ${staffName}, ${start_date} – ${end_date}`,
    amount_minor,
    incurred_on: currentBusinessDate(),
    payee: staffName,
    notes: markerOf(payoutId),
    actorUserId,
  }).body;
  // The payment is for the full amount, so nothing of the expense stays owing.
  recordExpensePayment(expense.id, { amount_minor, method: 'cash', actorUserId });
  return expense.id;
}

function reverseOpenPayments(expenseId: string, undo: Undo): void {
  const { payments } = listExpensePayments(expenseId);
  // The list holds payments and their reversals together. With A, B and a reversal of A, only B is
  // reversed: A is in this set, and the reversal itself has `reversal_of`.
  const reversed = new Set(payments.map((payment) => payment.reversal_of));
  for (const payment of payments) {
    if (!payment.reversal_of && !reversed.has(payment.id)) reverseExpensePayment(expenseId, payment.id, undo);
  }
}

/**
 * Booking and deletion must build the same text. With a changed format, deleting an older payout
 * would no longer find its expense.
 */
function markerOf(payoutId: number): string {
  return `${PAYROLL_PAYOUT_NOTE_PREFIX}${payoutId}`;
}
