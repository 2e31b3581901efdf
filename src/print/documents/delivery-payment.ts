import { isPositiveInteger, isRecord, parseJson } from '../../rules/fields.ts';
import type { PrintConceptId } from '../labels/concepts.ts';
import { PAYMENT_METHOD_CONCEPTS } from '../labels/vocabulary.ts';
import { optionalPaymentAmount } from './payments.ts';

export const SLIP_PAYMENT_STATUSES = ['paid', 'unpaid', 'refunded', 'partially_refunded'] as const;

export type SlipPaymentStatus = (typeof SLIP_PAYMENT_STATUSES)[number];

/** What a courier must know of an order's bills. Amounts are in major units. */
export interface DeliverySlipPaymentSummary {
  readonly status: SlipPaymentStatus;
  /** The method of an order paid with one. */
  readonly method?: string;
  /** The methods of an order paid with several. */
  readonly methods?: readonly string[];
  /** What was paid, or what is to collect; 0 once anything was refunded. */
  readonly amount: number;
  readonly amountDue: number;
}

export interface SlipBill {
  readonly payment_status?: unknown;
  readonly balance?: unknown;
  readonly total?: unknown;
  readonly payment_details?: unknown;
  readonly payment_method?: unknown;
}

const MAX_METHOD_CHARS = 60;

/** Braces are removed too: on a printer line they would be read as style tokens. */
export function sanitizeDeliverySlipPaymentMethod(value: unknown): string {
  if (typeof value !== 'string') return '';
  return (
    value
      // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what is removed
      .replace(/[\u0000-\u001f\u007f{}\s]+/g, ' ')
      .trim()
      .slice(0, MAX_METHOD_CHARS)
  );
}

/** No summary when an amount cannot be read: a slip without a payment line is safer than one with a guess. */
export function resolveDeliverySlipPaymentSummary(
  orderTotal: unknown,
  billOrBills: SlipBill | readonly SlipBill[] | null | undefined,
  minorUnitFactor = 100,
): DeliverySlipPaymentSummary | undefined {
  const bills: readonly SlipBill[] = [billOrBills ?? []].flat();
  const factor = isPositiveInteger(minorUnitFactor) ? minorUnitFactor : 100;
  // The order's total can replace a bill's own amount only when the bill is the whole order.
  const wholeOrder = bills.length === 1 ? orderTotal : undefined;

  const balances = bills.map((bill) => bill.balance ?? (isPaid(bill) || hasRefund(bill) ? 0 : wholeOrder));
  const amountDue = exactSum(bills.length > 0 ? balances : [orderTotal], factor);
  if (amountDue === undefined) return undefined;

  if (bills.some(hasRefund)) {
    const whollyRefunded = bills.every((bill) => bill.payment_status === 'refunded');
    return { status: whollyRefunded ? 'refunded' : 'partially_refunded', amount: 0, amountDue };
  }
  if (bills.length === 0 || !bills.every(isPaid)) return { status: 'unpaid', amount: amountDue, amountDue };

  const totals = bills.map((bill) => bill.total ?? wholeOrder);
  const amount = exactSum(totals, factor);
  if (amount === undefined) return undefined;
  const methods = paidMethods(bills);
  return {
    status: 'paid',
    ...(methods.length > 1 && { methods }),
    ...(methods.length === 1 && { method: methods[0] }),
    amount,
    amountDue,
  };
}

function isPaid(bill: SlipBill): boolean {
  return bill.payment_status === 'paid';
}

function hasRefund(bill: SlipBill): boolean {
  return bill.payment_status === 'refunded' || bill.payment_status === 'partially_refunded';
}

function exactSum(values: readonly unknown[], factor: number): number | undefined {
  let minorUnits = 0;
  for (const value of values) {
    const amount = optionalPaymentAmount(value);
    if (amount === undefined || amount < 0) return undefined;
    minorUnits += Math.round(amount * factor);
  }
  return minorUnits / factor;
}

/** Each method once, whatever its letter case, in the order and spelling of its first use. */
function paidMethods(bills: readonly SlipBill[]): string[] {
  const methods = new Map<string, string>();
  const collect = (value: unknown) => {
    const method = sanitizeDeliverySlipPaymentMethod(value);
    if (method && !methods.has(method.toLowerCase())) methods.set(method.toLowerCase(), method);
  };
  for (const bill of bills) {
    const before = methods.size;
    for (const line of paymentLinesOf(bill)) collect(line.method);
    if (methods.size === before) collect(bill.payment_method);
  }
  return [...methods.values()];
}

function paymentLinesOf({ payment_details: stored }: SlipBill): Record<string, unknown>[] {
  const details = typeof stored === 'string' ? parseJson(stored) : stored;
  return [details].flat().filter(isRecord);
}

/** How the courier should expect to be paid. A method of the shop's own prints its name, whatever that is. */
export function deliverySlipExpectedPaymentText(
  expectedMethod: unknown,
  textOf: (conceptId: PrintConceptId) => string,
  isCustom = false,
): string {
  const method = sanitizeDeliverySlipPaymentMethod(expectedMethod);
  const standard = isCustom ? '' : method.toLowerCase();
  if (standard === 'cash') return textOf('print.deliverySlip.cashOnDelivery');
  const conceptId = standard === 'pending' ? 'orders.pending' : PAYMENT_METHOD_CONCEPTS.get(standard);
  const name = conceptId ? textOf(conceptId) : method || textOf('common.unknown');
  return `${textOf('print.deliverySlip.expectedPayment')}: ${name}`;
}
