/** Writes one payment request to one bill, inside the caller's transaction. */
import type { BillRow, PaymentTransactionRefRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { insertRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { sumOf } from '../../rules/lists.ts';
import { type Major, toMajor, toMinor } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import { assertLapsedGiftsCovered } from '../customers/stamps/gifts.ts';
import { addLedgerEntry } from '../customers/wallet.ts';
import { requireOpenSessionForCashTender } from '../drawer/gate.ts';
import { NO_CASH_SESSION_ID } from '../drawer/records.ts';
import { emit } from '../events.ts';
import { parseRowJson } from '../orders/records.ts';
import { LOYALTY_REDEMPTION_RATE } from './cashback.ts';
import { checkKitchenDeliveryStatus, type KitchenOverride, recordKitchenOverride } from './kitchen-gate.ts';
import { offlinePaymentSessionId, offlineRecordTime } from './offline-dating.ts';
import { methodKey, type Payment, paymentValidationError } from './payment-lines.ts';
import { type PaymentRequest, type PreparedPayment, preparePaymentBatch, type Tender } from './payment-preparation.ts';
import { type Bill, balanceOf, paymentEntriesOf, updateBill } from './records.ts';
import { markPaid, settlePaidBill } from './settlement.ts';

/**
 * Carries out a PreparedPayment: the gates come first, then the tenders are recorded or an empty
 * batch closes the bill, and a bill that is now paid is settled. Recording debits the wallet,
 * files the transaction references, appends the entries and updates the bill's totals. The steps
 * write one after another, so a refusal midway relies on the caller's transaction to undo the
 * earlier writes. The updated bill row is handed from step to step, since the prepared one is out
 * of date after the first change.
 */
export const NO_SHIFT_FOR_OFFLINE_SALE = 'No open shift: open a shift to record this offline sale';

/** One element of a bill's `payment_details`. */
interface PaymentEntry extends Payment {
  /** On every entry, not only on cash. */
  cash_session_id: number;
  /** Applied to the bill, change excluded. */
  amount: Major;
  /**
   * What the line asked for, kept so that transactionPaymentMatches can recognise the same request
   * when it is sent again.
   */
  requested_amount: Major;
  amount_omitted: boolean;
  /**
   * Present on cash only, as is the change; tendered less change gives the amount.
   */
  tendered_amount?: Major;
  change_amount?: Major;
  /**
   * The time the payment was taken, which for an offline sale can be earlier than the time of
   * writing.
   */
  timestamp: string;
  offline_sale?: true;
  offline_sold_at?: string | null;
}

export interface PaymentBatchResult {
  bill: Bill;
  walletDebited: boolean;
  loyaltyPointsEarned: Major;
  /** Absent when the request changed nothing. */
  orderFullyPaid?: boolean;
  kitchenDeliveryOverridden?: true;
}

export function applyPaymentBatch(
  prepared: PreparedPayment,
  actorUserId: string,
  override?: KitchenOverride,
): PaymentBatchResult {
  const { order, tenders } = prepared;
  // Returns before the gates and without writing. A paid bill gets this far only when the request
  // asked for no money.
  if (prepared.idempotentReplay || prepared.bill.payment_status === 'paid') {
    return { bill: parseRowJson(prepared.bill), walletDebited: false, loyaltyPointsEarned: 0 };
  }
  const overridden = passGates(prepared.bill, actorUserId, override);

  // Only recorded tenders can be dated back to an offline sale; a bill closed without tenders gets
  // the current time.
  const saleTime = tenders.length > 0 ? offlineRecordTime(order) : null;
  const at = saleTime ?? now();
  const bill = tenders.length > 0 ? recordTenders(prepared, at) : markPaid(withCustomer(prepared), at);
  // After a partial payment there is no settlement, so the result shows no points earned and an
  // order not fully paid.
  const settlement = bill.payment_status === 'paid' ? settlePaidBill(bill, order, actorUserId, at) : undefined;
  // An offline sale is settled like any other, but its payment announces no event.
  if (settlement && !order.offline_sale_id) {
    emit('billPaid', { billId: bill.id, orderId: order.id, pointsEarned: settlement.pointsEarned });
  }
  return {
    bill: parseRowJson(bill),
    walletDebited: tenders.some(isFromWallet),
    loyaltyPointsEarned: settlement?.pointsEarned ?? 0,
    orderFullyPaid: settlement?.orderFullyPaid ?? false,
    ...(overridden && { kitchenDeliveryOverridden: true }),
  };
}

/** A refused payment refuses the whole upload, with the display code as `code`. */
export function recordOfflineSalePayment(billId: number, lines: PaymentRequest['lines'], actorUserId: string) {
  try {
    // Neither a customer nor an override is passed on: the customer can come only from the bill or
    // order, and undelivered kitchen items refuse the sale.
    return applyPaymentBatch(preparePaymentBatch({ billId: String(billId), lines }), actorUserId);
  } catch (error) {
    // Other errors, and refusals without a display code, pass through unchanged.
    if (!(error instanceof Refusal) || !error.diagnosis.displayCode) throw error;
    // Keeps the status and message, but the details of the first refusal, such as the list of
    // undelivered items, are replaced by the code alone.
    throw new Refusal(error.status, error.message, { code: error.diagnosis.displayCode });
  }
}

/** Tells whether a manager had to override the kitchen-delivery gate. */
function passGates(bill: BillRow, actorUserId: string, override: KitchenOverride | undefined): boolean {
  const kitchen = checkKitchenDeliveryStatus(bill.order_id, bill.id, override);
  if (!kitchen.allowed) {
    throw new Refusal(
      409,
      'Kitchen items must be delivered before billing',
      { code: 'KITCHEN_ITEMS_UNDELIVERED', undeliveredCount: kitchen.count, undeliveredItems: kitchen.items },
      { displayCode: 'kitchen_undelivered' },
    );
  }
  // Runs before the override is recorded, so a refusal over gifts leaves no override behind.
  assertLapsedGiftsCovered(bill.order_id);
  recordKitchenOverride(bill.order_id, kitchen, actorUserId);
  return kitchen.managerUserId !== undefined;
}

/** A customer named with the payment becomes the customer of a bill that has none. */
function withCustomer({ bill, customerId }: PreparedPayment): BillRow {
  // The customer may also come from the order, in which case it is copied to the bill here.
  return bill.customer_id || !customerId ? bill : updateBill(bill, { customer_id: customerId });
}

function recordTenders(prepared: PreparedPayment, takenAt: string): BillRow {
  const { order, tenders, customerId, factor } = prepared;
  // Asked before the first write of this method.
  requireOpenSessionForCashTender(tenders.map(({ payment }) => payment));
  const sessionId = shiftOfPayment(order);
  // Must come before the update at the end, which builds its result from this row; starting from
  // the prepared bill would return a row without the new customer.
  const bill = withCustomer(prepared);
  // The time of writing, used for the ledger, the references and updated_at. The entries and
  // paid_at use takenAt instead, which may be the time of an offline sale.
  const at = now();

  for (const tender of tenders) {
    // Debits what was applied to the bill, in major units.
    if (customerId && isFromWallet(tender)) debitWallet(customerId, bill, toMajor(tender.applied, factor), at);
    fileReference(tender.payment, bill, at);
  }
  // A field of the payment that is undefined disappears when the entries are turned into JSON, so
  // the stored entry has no empty keys.
  const entries = tenders.map(
    (tender): PaymentEntry => ({
      ...tender.payment,
      cash_session_id: sessionId,
      ...amountsOf(tender, factor),
      timestamp: takenAt,
      ...(order.offline_sale_id ? { offline_sale: true, offline_sold_at: order.offline_sold_at } : {}),
    }),
  );
  // Added in minor units and converted once: 4.10 already paid and 620 applied give 410 + 620 =
  // 1030, or 10.30.
  const paid = toMajor(toMinor(bill.paid_amount, factor) + sumOf(tenders, ({ applied }) => applied), factor);
  const balance = balanceOf(bill.total, paid, factor);
  // New entries go after the old ones, and a single entry on an old bill becomes the first of a
  // list. Until the balance reaches zero, paid_at keeps its earlier value.
  return updateBill(bill, {
    paid_amount: paid,
    balance,
    payment_status: balance === 0 ? 'paid' : 'partial',
    payment_details: JSON.stringify([...paymentEntriesOf(bill), ...entries]),
    paid_at: balance === 0 ? takenAt : bill.paid_at,
    updated_at: at,
  });
}

/** An offline sale made during a shift must be paid into a shift, or it would be missing from every shift report. */
function shiftOfPayment(order: OrderRow): number {
  // Null for an ordinary sale and for an offline one made outside a shift. Those may be paid
  // without a session; only a sale made in a shift is refused for lack of one.
  const soldIn = order.offline_sale_id ? order.offline_cash_session_id : null;
  const sessionId = offlinePaymentSessionId(soldIn);
  if (soldIn === null || sessionId !== NO_CASH_SESSION_ID) return sessionId;
  throw paymentValidationError(NO_SHIFT_FOR_OFFLINE_SALE, 'cash_session_required', 409);
}

/**
 * For cash with 1000 requested and 600 applied at factor 100, this gives an amount of 6, 10
 * tendered and 4 change. Other tenders get no change fields.
 */
function amountsOf({ applied, requested, amountOmitted, isCash }: Tender, factor: number) {
  const requested_amount = toMajor(requested, factor);
  return {
    amount: toMajor(applied, factor),
    requested_amount,
    amount_omitted: amountOmitted,
    ...(isCash && { tendered_amount: requested_amount, change_amount: toMajor(requested - applied, factor) }),
  };
}

function isFromWallet({ payment }: Tender): boolean {
  return payment.method === 'wallet';
}

function debitWallet(customerId: string, bill: BillRow, paid: Major, at: string): void {
  // Uses the same rate as assertWalletCovers, so the points debited are reckoned like the points
  // that were checked.
  const amount = paid * LOYALTY_REDEMPTION_RATE;
  const description = `Payment for bill ${bill.bill_number}`;
  addLedgerEntry({ customer_id: customerId, bill_id: bill.id, type: 'debit', amount, description }, at);
}

function fileReference(payment: Payment, bill: BillRow, at: string): void {
  // A payment without a reference needs no row, as there is nothing to find again.
  if (payment.transaction_id === undefined) return;
  insertRow<PaymentTransactionRefRow>('payment_transaction_refs', {
    method: methodKey(payment),
    transaction_id: payment.transaction_id,
    bill_id: String(bill.id),
    created_at: at,
  });
}
