/*
 * Records payments on expenses and reverses them. The ledger is only added to: a reversal is
 * another row with the same positive amount that names the payment it undoes. Both operations make
 * their checks inside runExpenseMutation's transaction and end in appendEntry, which may also move
 * drawer money and then keeps the movement's id. The due amount is not stored but follows from the
 * ledger when the expense is read back.
 */
import { randomUUID } from 'node:crypto';
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { insertRow, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { isOneOf } from '../../rules/fields.ts';
import { getOpenSession } from '../drawer/gate.ts';
import { insertCashDrawerMovement, MAX_MOVEMENT_REASON_LENGTH } from '../drawer/movement-store.ts';
import { getTenantCurrency } from '../settings/regional.ts';
import {
  currencyOrNull,
  optionalTrimmedText,
  REASON_LIMIT,
  requireCurrencyCode,
  requirePositiveMinorUnits,
  requireReason,
  textOrNull,
} from './field-rules.ts';
import { type Author, runExpenseMutation } from './mutations.ts';
import { type Expense, type ExpensePayment, getExpense, getExpensePayment, requireActiveExpense } from './records.ts';
import { badRequest, conflict, ExpenseServiceError } from './refusals.ts';

const PAYMENT_METHODS = ['cash', 'card', 'bank_transfer', 'other'] as const;
const REFERENCE_LIMIT = 200;
/**
 * Takes 22 characters of the stored reason, so a reason of the full 500 keeps its first 478.
 */
const WRONG_METHOD_REASON_PREFIX = 'Wrong payment method: ';

interface PaymentRequest extends Author {
  readonly amount_minor?: unknown;
  readonly method?: unknown;
  readonly reference?: unknown;
  /** The currency that the form showed. It is only checked: the payment is always in the expense's currency. */
  readonly currency_code?: unknown;
}

interface ReversalRequest extends Author {
  readonly reason?: unknown;
  /** True when the payment was booked as cash although none left the drawer. */
  readonly wrong_method?: unknown;
  /**
   * Not part of the request hash. Anything but true counts as not being the owner.
   */
  readonly actorIsOwner?: boolean;
}

/**
 * What the two operations decide for themselves; appendEntry adds the id, date, drawer movement
 * and time. A set reversal_of is what makes an entry a reversal.
 */
type Entry = Pick<ExpensePayment, 'amount_minor' | 'method' | 'created_by'> &
  Partial<Pick<ExpensePayment, 'reference' | 'reversal_of' | 'reason'>>;

export function normalizeExpensePaymentMethod(value: unknown): ExpensePayment['method'] {
  if (isOneOf(PAYMENT_METHODS, value)) return value;
  throw badRequest(`method must be one of: ${PAYMENT_METHODS.join(', ')}`);
}

export function recordExpensePayment(expenseId: string, request: PaymentRequest) {
  // Read before the key lookup because the hash needs the currency: leaving it out and naming the
  // expense's own are the same request. An unknown expense is thus refused even on a repeat.
  const { currency_code } = getExpense(expenseId);
  const fields = {
    amount_minor: request.amount_minor,
    method: request.method,
    reference: textOrNull(request.reference),
    currency_code: currencyOrNull(request.currency_code) ?? currency_code,
  };
  return runExpenseMutation(request, { operation: 'record_expense_payment', resourceId: expenseId, fields }, () => {
    // Read again inside the transaction, so the payment is measured against the amount due at the
    // time of writing.
    const expense = requireActiveExpense(expenseId);
    const entry = {
      amount_minor: requirePositiveMinorUnits(request.amount_minor, 'amount_minor'),
      method: normalizeExpensePaymentMethod(request.method),
      reference: optionalTrimmedText(request.reference, 'reference', REFERENCE_LIMIT),
      created_by: request.actorUserId,
    };
    requireStoreCurrency(expense);
    requireExpectedCurrency(expense, request.currency_code);
    // With 1000 incurred and 700 paid, 300 is accepted and 301 refused. A null due amount is
    // beyond exact range, so nothing can be compared with it and the payment is refused.
    if (expense.due_minor === null || entry.amount_minor > expense.due_minor) {
      throw conflict('Payment exceeds the amount due', 'expense_overpaid');
    }
    return appendEntry(expense, entry, entry.method === 'cash');
  });
}

export function reverseExpensePayment(expenseId: string, paymentId: string, request: ReversalRequest) {
  const reason = requireReason(request.reason);
  const wrongMethod = request.wrong_method === true;
  // The flag enters the hash only when true, so omitting it and sending false are the same
  // request.
  const fields = wrongMethod ? { reason, wrong_method: true } : { reason };
  return runExpenseMutation(request, { operation: 'reverse_expense_payment', resourceId: paymentId, fields }, () => {
    const expense = requireActiveExpense(expenseId);
    const payment = requireReversiblePayment(expenseId, paymentId);
    requireStoreCurrency(expense);

    // The flag matters for cash only. On a card payment it changes neither the stored reason nor
    // the drawer.
    const neverLeftDrawer = payment.method === 'cash' && wrongMethod;
    // A closed shift was counted with the wrong pay-out in it; a pay-in now would only unbalance another shift.
    const settledByCount = neverLeftDrawer && !isPayingShiftOpen(payment);
    if (settledByCount && request.actorIsOwner !== true) {
      const message = 'Only the owner can correct a cash payout after its shift has closed';
      throw new ExpenseServiceError(403, message, 'owner_required');
    }
    const entry = {
      amount_minor: payment.amount_minor,
      method: payment.method,
      reversal_of: payment.id,
      reason: neverLeftDrawer ? `${WRONG_METHOD_REASON_PREFIX}${reason}`.slice(0, REASON_LIMIT) : reason,
      created_by: request.actorUserId,
    };
    // An ordinary cash reversal pays into whichever shift is open now, even if another shift paid
    // out. A wrong-method one pays in only while the paying shift is still open; otherwise just
    // the ledger changes. Other methods never touch the drawer.
    return appendEntry(expense, entry, payment.method === 'cash' && !settledByCount);
  });
}

/**
 * A payment is reversed whole and at most once. The lookup runs in the same transaction as the
 * insert that follows.
 */
function requireReversiblePayment(expenseId: string, paymentId: string): ExpensePayment {
  const payment = getExpensePayment(expenseId, paymentId);
  if (payment.reversal_of) throw conflict('A reversal entry cannot be reversed', 'reversal_not_reversible');
  if (sqlValue('SELECT 1 FROM expense_payments WHERE reversal_of = ?').get(paymentId)) {
    throw conflict('This payment has already been reversed', 'payment_already_reversed');
  }
  return payment;
}

function isPayingShiftOpen(payment: ExpensePayment): boolean {
  const payingShift = sqlValue<number | null>('SELECT cash_session_id FROM cash_drawer_movements WHERE id = ?').get(
    payment.cash_movement_id,
  );
  // Without the first test, a payment with no movement and a shop with no open shift would compare
  // undefined with undefined and pass as open.
  return payingShift !== undefined && payingShift === getOpenSession()?.id;
}

/**
 * New expenses take the store currency, so this stops settlements once the store has changed to
 * another one.
 */
function requireStoreCurrency(expense: Expense): void {
  const currency = getTenantCurrency();
  if (expense.currency_code !== currency) {
    const message = `Expense settlements require the expense currency to match the store currency (${currency})`;
    throw conflict(message, 'currency_mismatch');
  }
}

function requireExpectedCurrency({ currency_code }: Expense, shown: unknown): void {
  if (currencyOrNull(shown) !== null && requireCurrencyCode(shown) !== currency_code) {
    throw badRequest(`currency_code must match the expense currency (${currency_code})`);
  }
}

/**
 * The drawer movement is made while the row is being built, so its id is ready for the insert. If
 * it is refused, no ledger row is written.
 */
function appendEntry(expense: Expense, entry: Entry, movesDrawer: boolean) {
  const id = `exppay_${randomUUID()}`;
  const business_date = currentBusinessDate();
  insertRow<ExpensePayment>('expense_payments', {
    id,
    expense_id: expense.id,
    ...entry,
    business_date,
    cash_movement_id: movesDrawer ? moveDrawer(expense, entry, business_date) : null,
    created_at: now(),
  });
  return { status: 201, body: { expense: getExpense(expense.id), payment: getExpensePayment(expense.id, id) } };
}

/** A cash payment or reversal needs an open shift, even in a shop that sells without one. */
function moveDrawer(expense: Expense, entry: Entry, businessDate: string): number {
  const shift = getOpenSession();
  if (!shift) {
    const message = 'No open cash session: open a shift before moving drawer money for an expense';
    throw conflict(message, 'cash_session_required');
  }
  const label = entry.reversal_of ? 'Expense payment reversal' : 'Expense payment';
  // The amount is positive either way; the movement type carries the direction. The description is
  // cut so that a long one cannot exceed the drawer's limit.
  return insertCashDrawerMovement({
    businessDate,
    movementType: entry.reversal_of ? 'pay_in' : 'pay_out',
    amountCents: entry.amount_minor,
    reason: `${label}: ${expense.description}`.slice(0, MAX_MOVEMENT_REASON_LENGTH),
    createdBy: entry.created_by,
    cashSessionId: shift.id,
  });
}
