/** The tender lines of a payment request: their fields, their methods and their transaction references. */

import { isSettingTrue } from '../../db/settings/settings-store.ts';
import { type Fields, isList, isOneOf, isRecord, toNumber, toText } from '../../rules/fields.ts';
import { type Minor, toMinor } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import { getCurrencyMinorUnitFactor } from '../../rules/regional/currencies.ts';
import { isAmount } from '../../rules/tax/records.ts';
import { customMethodKey, findActiveMethodById, findActiveMethodByName, MAX_METHOD_LENGTH } from './payment-methods.ts';
import { readTenderAmount } from './tender-amounts.ts';

/**
 * Turns the raw lines of a payment request into payment lines in two passes: the first checks the
 * shape, sizes and amount of a line, the second replaces what was sent for a custom method with
 * the stored method. The key helpers accept request payments and stored entries alike, because
 * both use the same field names, so a repeated request can be compared with what a bill holds.
 * Amounts travel unparsed through both passes, and refusals are thrown with a display code.
 */
const PAYMENT_METHODS = ['cash', 'card', 'wallet'];
const MAX_PAYMENT_LINES = 100;
const MAX_PAYMENT_METADATA_BYTES = 8192;
const MAX_TRANSACTION_ID_LENGTH = 256;
const MAX_NOTES_LENGTH = 1024;
const INPUT_INVALID = 'payment_input_invalid';

/** The fields of a request line that are copied to the stored entry. */
export interface Payment {
  /** A built-in key, or the name that a custom method has now. */
  readonly method: string;
  /**
   * After readPaymentLines, a built-in method has no id here and a custom method has the id of its
   * stored row.
   */
  readonly payment_method_id?: number;
  readonly transaction_id?: string;
  readonly notes?: string;
}

export interface PaymentLine {
  readonly payment: Payment;
  /** As sent: absent and null are not the same. */
  readonly amount: unknown;
}

export function paymentValidationError(message: string, displayCode = INPUT_INVALID, status = 400): Refusal {
  return new Refusal(status, message, {}, { displayCode });
}

export function paymentAmountMinorUnits(value: unknown, currency: string, displayCode?: string): Minor {
  return readTenderAmount(value, currency, 'Payment amount', displayCode);
}

export function requirePaymentList(lines: unknown): unknown[] {
  if (!isList(lines) || lines.length === 0) throw paymentValidationError('payments must be a non-empty array');
  return lines;
}

/** Every line's fields are checked before the first method is looked up. */
export function readPaymentLines(lines: readonly unknown[], currency: string): PaymentLine[] {
  // Tested before the passes below, so an oversized list costs no work per line and no lookup.
  if (lines.length > MAX_PAYMENT_LINES) {
    throw paymentValidationError(`A maximum of ${MAX_PAYMENT_LINES} payment lines is allowed`);
  }
  return lines
    .map((line, index) => validatePaymentFields(line, index + 1, currency))
    .map(({ payment, amount }, index) => ({ payment: resolveMethod(payment, index + 1), amount }));
}

/**
 * payableRemainder uses this to tell a request that merely closes a bill from one that brings
 * money to it.
 */
export function asksForMoney(amount: unknown): boolean {
  return toNumber(amount) > 0;
}

/**
 * Needs resolved lines: by then a custom method has its id, which exempts it from the card rule.
 */
export function assertCardReferences(lines: readonly PaymentLine[]): void {
  lines.forEach(({ payment }, index) => {
    if (!payment.transaction_id && payment.payment_method_id === undefined)
      assertNoReferenceDue(payment.method, index + 1);
  });
}

/** The key of a payment method. A transaction reference must be unique within one such key. */
export function methodKey({ method, payment_method_id }: { method?: unknown; payment_method_id?: unknown }): string {
  // A built-in method gives its own name, such as "cash", while a custom method with id 7 gives
  // "custom:7", so renaming it leaves the key as it was.
  return payment_method_id === undefined || payment_method_id === null
    ? toText(method)
    : customMethodKey(payment_method_id);
}

export function paymentTransactionKey(payment: Payment | Fields): string | undefined {
  const { transaction_id } = payment;
  // Encoding the pair as JSON keeps the border between method and reference clear, as in
  // ["card","A1"]; plain joining could give two different pairs the same key.
  return typeof transaction_id === 'string' ? JSON.stringify([methodKey(payment), transaction_id]) : undefined;
}

/** Whether a request line describes exactly the payment in this stored entry. */
export function transactionPaymentMatches(entry: Fields, { payment, amount }: PaymentLine, currency: string): boolean {
  // A null note in the stored entry counts as no note.
  if (entry.method !== payment.method || (entry.notes ?? undefined) !== payment.notes) return false;
  const omitted = amount === undefined || amount === null;
  // An entry without this flag skips the test. When neither side has an amount, there is no figure
  // to compare and the line matches.
  if (entry.amount_omitted !== undefined && Boolean(entry.amount_omitted) !== omitted) return false;
  if (omitted) return true;
  // What was asked for comes before what was applied, since cash may exceed the balance. If 20 was
  // handed over for a bill of 15, the entry holds 20 as requested and 15 as amount, and a repeat
  // of the request sends 20 again.
  const requested = toNumber(entry.requested_amount ?? entry.tendered_amount ?? entry.amount);
  return paymentAmountMinorUnits(amount, currency) === toMinor(requested, getCurrencyMinorUnitFactor(currency));
}

function validatePaymentFields(line: unknown, position: number, currency: string): PaymentLine {
  const unsupported = () => paymentValidationError(`Unsupported payment method at line ${position}`);
  if (!isRecord(line)) throw unsupported();
  const { method, amount } = line;
  if (!method) throw paymentValidationError('Payment method is required');
  if (typeof method !== 'string' || method.length > MAX_METHOD_LENGTH) throw unsupported();
  // An id is read only beside the literal method "custom". With another method it is dropped, and
  // a name that is not built in is looked up by resolveMethod.
  const payment_method_id = method === 'custom' ? readMethodId(line.payment_method_id, position) : undefined;
  // Measures the whole line as sent, including fields that are not copied to the payment.
  if (JSON.stringify(line).length > MAX_PAYMENT_METADATA_BYTES) {
    throw paymentValidationError(`Payment metadata at line ${position} is too large`);
  }

  const transaction_id = readText(line, 'transaction_id', MAX_TRANSACTION_ID_LENGTH);
  // A blank reference on a card line gets the more exact refusal when the setting demands one;
  // otherwise the call returns and the general refusal follows.
  if (transaction_id?.trim() === '') {
    assertNoReferenceDue(method, position);
    throw invalidField('transaction_id');
  }
  const notes = readText(line, 'notes', MAX_NOTES_LENGTH);
  // Zero is let through: on a bill with nothing left to pay, it asks for no money.
  if (!isOneOf([undefined, null, 0, '0'], amount)) paymentAmountMinorUnits(amount, currency, INPUT_INVALID);
  return { payment: { method, payment_method_id, transaction_id, notes }, amount };
}

function readMethodId(value: unknown, position: number): number {
  // The empty string is excluded because Number('') is 0, which would pass as an id. NaN fails the
  // integer test below, so both kinds of bad input end in the same refusal.
  const id = isAmount(value) && value !== '' ? Number(value) : Number.NaN;
  if (Number.isSafeInteger(id)) return id;
  throw paymentValidationError(`Custom payment method is required at line ${position}`, 'payment_method_unavailable');
}

function readText(line: Fields, field: string, maxLength: number): string | undefined {
  // Absent is allowed but null is refused, and accepted text is returned untrimmed.
  const value = line[field];
  if (value === undefined || (typeof value === 'string' && value.length <= maxLength)) return value;
  throw invalidField(field);
}

function invalidField(field: string): Refusal {
  return paymentValidationError(`${field} is invalid or too long`);
}

function assertNoReferenceDue(method: string, position: number): void {
  if (method === 'card' && isSettingTrue('card_transaction_id_required')) {
    throw paymentValidationError(`Card transaction_id is required at line ${position}`, 'card_transaction_id_required');
  }
}

function resolveMethod(payment: Payment, position: number): Payment {
  const { method, payment_method_id: id } = payment;
  if (PAYMENT_METHODS.includes(method)) return payment;
  const custom = id === undefined ? findActiveMethodByName(method) : findActiveMethodById(id);
  // The stored name and id replace what was sent, so a method chosen by name and the same method
  // chosen by id end up with one key.
  if (custom) return { ...payment, method: custom.name, payment_method_id: custom.id };
  const message = `Unsupported or inactive custom payment method at line ${position}`;
  throw paymentValidationError(message, 'payment_method_unavailable');
}
