/** Checks a payment request as a whole and works out what each tender applies. Only reads. */
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { one, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { toText } from '../../rules/fields.ts';
import { groupBy, indexBy, sumOf } from '../../rules/lists.ts';
import { type Major, type Minor, toMajor, toMinor } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import { getCurrencyMinorUnitFactor } from '../../rules/regional/currencies.ts';
import { findCustomer } from '../customers/records.ts';
import { LEDGER_BALANCE } from '../customers/wallet.ts';
import { isCashTender } from '../drawer/gate.ts';
import { requireOrder } from '../orders/records.ts';
import { getTenantCurrency } from '../settings/regional.ts';
import { LOYALTY_REDEMPTION_RATE } from './cashback.ts';
import {
  asksForMoney,
  assertCardReferences,
  methodKey,
  type Payment,
  type PaymentLine,
  paymentAmountMinorUnits,
  paymentTransactionKey,
  paymentValidationError,
  readPaymentLines,
  transactionPaymentMatches,
} from './payment-lines.ts';
import { isOpenBill, isRefundedBill, readablePaymentEntries, requireBill } from './records.ts';

/**
 * Turns a request into a PreparedPayment, which applyPaymentBatch then writes. The steps run in a
 * fixed order: load the bill and order, read the lines, settle the customer, check the transaction
 * references, find the remaining balance, divide it among the tenders and test the wallet.
 * References come before the balance because a repeated request may find its bill paid by the
 * first attempt, and must be recognised rather than refused. Balances and tenders are reckoned in
 * minor units, and any refusal is thrown. An empty tender list means either such a repeat or a
 * bill with nothing left to pay.
 */
export interface PaymentRequest {
  /** As written in the path. */
  readonly billId: string;
  readonly lines: readonly unknown[];
  /** A customer named with the payment, as sent. */
  readonly customerId?: unknown;
}

export interface Tender {
  readonly payment: Payment;
  /** For cash, what was handed over. */
  readonly requested: Minor;
  /**
   * Above zero in every tender that allocateTenders returns. It equals the requested sum except
   * for cash, where the difference is the change.
   */
  readonly applied: Minor;
  readonly isCash: boolean;
  /** The line sent no amount, and so asked for the rest of the balance. */
  readonly amountOmitted: boolean;
}

export interface PreparedPayment {
  readonly bill: BillRow;
  readonly order: OrderRow;
  /** The bill's, else the order's, else the one named with the payment. */
  readonly customerId: string | null;
  /**
   * Minor units in one major unit, for example 100 for a currency with cents.
   */
  readonly factor: number;
  /** None when nothing is left to pay. */
  readonly tenders: readonly Tender[];
  /** Every line is on the bill already. */
  readonly idempotentReplay: boolean;
}

export function preparePaymentBatch(request: PaymentRequest): PreparedPayment {
  const bill = requireBill(request.billId);
  const order = requireOrder(bill.order_id);
  const currency = getTenantCurrency();
  const factor = getCurrencyMinorUnitFactor(currency);
  const lines = readPaymentLines(request.lines, currency);
  const customerId = resolveCustomer(bill.customer_id || order.customer_id, request.customerId, lines);
  // Both early returns build on this record without tenders; the replay flag is what tells them
  // apart.
  const prepared = { bill, order, customerId, factor, tenders: [], idempotentReplay: false };
  if (checkReferences(bill, lines, currency) === 'replay') return { ...prepared, idempotentReplay: true };

  const remaining = payableRemainder(bill, order, lines, factor);
  // Reached only when no line asks for money. applyPaymentBatch then closes the bill without
  // recording a tender.
  if (remaining === 0) return prepared;
  const tenders = allocateTenders(lines, remaining, currency);
  assertWalletCovers(tenders, customerId, factor);
  return { ...prepared, tenders };
}

function resolveCustomer(associated: string | null, named: unknown, lines: readonly PaymentLine[]): string | null {
  // An absent or null customer counts as none named, so it cannot clash with the one already
  // associated.
  const requested = toText(named ?? '');
  if (associated && requested && associated !== requested) {
    throw paymentValidationError('Payment customer does not match the bill customer', 'customer_mismatch');
  }
  const customerId = associated || requested || null;
  if (!customerId && lines.some(({ payment }) => payment.method === 'wallet')) {
    const message = 'Wallet payment requires a customer associated with the bill';
    throw paymentValidationError(message, 'wallet_customer_required');
  }
  // A customer taken from the bill or order is looked up too, so a link to a customer who cannot
  // be found refuses the payment.
  if (customerId && !findCustomer(customerId))
    throw paymentValidationError('Customer not found', 'customer_unavailable');
  return customerId;
}

/** 'replay' when every line is on the bill already. Any other use of a known transaction reference is refused. */
function checkReferences(bill: BillRow, lines: readonly PaymentLine[], currency: string): 'replay' | 'new' {
  const entries = indexBy(readablePaymentEntries(bill), paymentTransactionKey);
  const referenced = lines.map(({ payment }) => payment).filter(({ transaction_id }) => transaction_id !== undefined);
  // Known references come from two places, the bill's own entries and the reference table, and one
  // found in either counts as used.
  const used = new Set(entries.keys());
  for (const payment of referenced) {
    const billId = findBillOfReference(payment);
    if (billId === undefined) continue;
    // The reference table holds the bill id as text, hence the conversion.
    if (billId !== String(bill.id)) {
      const message = 'Payment transaction_id has already been used for another bill';
      throw paymentValidationError(message, 'transaction_reference_used', 409);
    }
    // Not refused yet, because the same reference on the same bill may turn out to be a replay.
    used.add(paymentTransactionKey(payment));
  }
  // "A1" on a card line and again on a wallet line is refused here. "A1" on two card lines passes,
  // and the last loop refuses the second unless the batch is a replay.
  for (const sharing of groupBy(referenced, ({ transaction_id }) => transaction_id).values()) {
    if (new Set(sharing.map(methodKey)).size === 1) continue;
    const message = 'A transaction_id cannot be reused across payment methods in one batch';
    throw paymentValidationError(message, 'transaction_reference_reused');
  }

  const isRecorded = (line: PaymentLine) => {
    const entry = entries.get(paymentTransactionKey(line.payment));
    return entry !== undefined && transactionPaymentMatches(entry, line, currency);
  };
  // Lines without a reference cannot prove that they are repeats, so a single one rules out a
  // replay. A batch that is only partly recorded goes on to the loop below and is refused there.
  if (referenced.length === lines.length && lines.every(isRecorded)) return 'replay';

  assertCardReferences(lines);
  for (const key of referenced.map(paymentTransactionKey)) {
    if (used.has(key)) {
      const message = 'Payment transaction_id has already been used for this bill';
      throw paymentValidationError(message, 'transaction_reference_reused', 409);
    }
    // Adding the key as the loop goes makes a second line with the same key fail the same test.
    used.add(key);
  }
  return 'new';
}

/**
 * Gives undefined for an unused reference. The method column is searched by methodKey, the form in
 * which fileReference writes it.
 */
function findBillOfReference(payment: Payment): string | undefined {
  const query = 'SELECT bill_id FROM payment_transaction_refs WHERE method = ? AND transaction_id = ?';
  return sqlValue<string>(query).get(methodKey(payment), payment.transaction_id ?? null);
}

function payableRemainder(bill: BillRow, order: OrderRow, lines: readonly PaymentLine[], factor: number): Minor {
  // Comes first, so a refunded bill is refused even when the lines ask for nothing.
  if (isRefundedBill(bill))
    throw paymentValidationError('Cannot accept payment on a refunded bill', 'bill_refunded', 409);
  // A cancelled order keeps its bill, but its stock has gone back and the kitchen will never make it.
  if (isOpenBill(bill) && order.status === 'cancelled') {
    throw new Refusal(409, 'Cannot accept payment on a cancelled order');
  }
  const isPaid = bill.payment_status === 'paid';
  // Both sums become whole minor units before the subtraction, which avoids decimal rounding
  // errors: 10.30 less 4.10 is 1030 - 410 = 620. An overpaid bill gives 0 rather than a negative
  // remainder.
  const remaining = isPaid ? 0 : Math.max(0, toMinor(bill.total, factor) - toMinor(bill.paid_amount, factor));
  // With nothing left to pay, lines that ask for no money may still close the bill; a line that
  // asks for some is refused below.
  if (remaining > 0 || !lines.some(({ amount }) => asksForMoney(amount))) return remaining;
  throw isPaid
    ? paymentValidationError('Bill is already paid', 'bill_already_paid')
    : paymentValidationError('Payment exceeds remaining balance', 'payment_exceeds_balance');
}

/** Non-cash tenders apply in full. The cash tenders, in request order, cover the remainder; any excess is change. */
function allocateTenders(lines: readonly PaymentLine[], remaining: Minor, currency: string): Tender[] {
  const asked = lines.map(({ payment, amount }) => {
    // Only a sole line may leave out its amount, as several could not each claim the whole
    // remainder.
    const amountOmitted = lines.length === 1 && (amount === undefined || amount === null);
    if (!amountOmitted && amount === undefined) {
      throw paymentValidationError('Payment amount is required for split payments', 'amount_required');
    }
    const requested = amountOmitted ? remaining : paymentAmountMinorUnits(amount, currency);
    return { payment, requested, amountOmitted, isCash: isCashTender(payment) };
  });

  // With 1000 remaining, a card line of 400 leaves 600 due in cash. A cash line of 1000 then
  // applies 600, and 400 is change.
  let dueInCash = remaining - sumOf(asked, ({ isCash, requested }) => (isCash ? 0 : requested));
  if (dueInCash < 0)
    throw paymentValidationError('Non-cash payment exceeds the bill balance', 'non_cash_exceeds_balance');
  return asked.flatMap((tender) => {
    const applied = tender.isCash ? Math.min(tender.requested, dueInCash) : tender.requested;
    // Later cash lines see only what earlier ones left, so this step relies on the lines being
    // visited in order.
    if (tender.isCash) dueInCash -= applied;
    if (applied > 0) return [{ ...tender, applied }];
    // A line that applies nothing is dropped and leaves no entry. With a reference it is refused
    // instead, since the reference would be lost with it.
    if (tender.payment.transaction_id === undefined) return [];
    throw paymentValidationError(
      'A zero-applied cash line cannot carry a transaction_id',
      'cash_reference_zero_applied',
    );
  });
}

function assertWalletCovers(tenders: readonly Tender[], customerId: string | null, factor: number): void {
  // Wallet tenders are added up first, so two of them cannot both count on the same points.
  const spent = sumOf(tenders, ({ payment, applied }) => (payment.method === 'wallet' ? applied : 0));
  if (spent === 0) return;
  const required = toMajor(spent, factor) * LOYALTY_REDEMPTION_RATE;
  // Debits always count, while other ledger rows count only until they expire. The customer is
  // known here, because resolveCustomer refuses a wallet line without one.
  const available = one(
    sqlValue<Major>(
      `SELECT ${LEDGER_BALANCE} FROM loyalty_ledger
       WHERE customer_id = ? AND (type = 'debit' OR expires_at IS NULL OR datetime(expires_at) > ?)`,
    ).get(customerId, now()),
  );
  if (available >= required) return;
  const message = `Insufficient wallet balance. Available: ${available} points, Required: ${required}`;
  throw paymentValidationError(message, 'wallet_insufficient');
}
