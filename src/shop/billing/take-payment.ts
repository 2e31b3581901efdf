/** Takes a till's payment request: once for each key, also while an identical request is still running. */
import { setTimeout as pause } from 'node:timers/promises';
import { withTxn } from '../../db/connection.ts';
import { sha256Hex } from '../../platform/digest.ts';
import { type Fields, fieldsOf } from '../../rules/fields.ts';
import { canonicalizeRequest } from '../../rules/idempotency-keys.ts';
import { emit } from '../events.ts';
import { offersPin, type PinOffer } from '../identity/approvals.ts';
import { type KitchenOverride, preVerifyKitchenDeliveryPin } from './kitchen-gate.ts';
import { asksForMoney } from './payment-lines.ts';
import { type PaymentRequest, preparePaymentBatch } from './payment-preparation.ts';
import { applyPaymentBatch, type PaymentBatchResult } from './payments.ts';
import { findBill } from './records.ts';
import { handlePostPaymentRelease } from './settlement.ts';
import { assertSameRequest, findStoredAnswer, type KeyedRequest, storeAnswer } from './stored-answers.ts';

/** How long an answer waits for the kitchen ticket. A busy or dead printer must not keep the customer at the till. */
const TICKET_PATIENCE_MS = 500;

export interface Payer {
  readonly userId: string;
  readonly idempotencyKey: string | null;
  /** For the kitchen-delivery gate. */
  readonly offer: PinOffer;
}

/** `committed` resolves at the commit, without waiting for the kitchen ticket. After a failure it gives undefined. */
const inFlightPaymentAttempts = new Map<
  string,
  KeyedRequest & { committed: Promise<PaymentBatchResult | undefined> }
>();

export async function takePayment(request: PaymentRequest, payer: Payer): Promise<PaymentBatchResult | Fields> {
  const { userId, idempotencyKey: key } = payer;
  if (key === null) return pay(request, payer, null);
  const keyed: KeyedRequest = {
    kind: 'payment',
    userId,
    key,
    billId: request.billId,
    hash: paymentRequestHash(request),
  };
  const slot = `${userId}:${key}`;

  for (;;) {
    const stored = findStoredAnswer(keyed);
    if (stored) return stored;
    const running = inFlightPaymentAttempts.get(slot);
    if (!running) break;
    assertSameRequest(keyed, running);
    const result = await running.committed;
    if (result) return result;
  }

  let announce: (result?: PaymentBatchResult) => void = () => {};
  const committed = new Promise<PaymentBatchResult | undefined>((resolve) => {
    announce = resolve;
  });
  inFlightPaymentAttempts.set(slot, { ...keyed, committed });
  try {
    return await pay(request, payer, keyed, announce);
  } finally {
    inFlightPaymentAttempts.delete(slot);
    announce();
  }
}

async function pay(
  request: PaymentRequest,
  { userId, offer }: Payer,
  keyed: KeyedRequest | null,
  onCommit?: (result: PaymentBatchResult) => void,
): Promise<PaymentBatchResult> {
  const override = offersPin(offer) ? await verifyOverride(request, offer) : undefined;
  const result = withTxn(() => {
    const prepared = preparePaymentBatch(request);
    const applied = applyPaymentBatch(prepared, userId, override);
    if (!prepared.idempotentReplay) storeAnswer(keyed, applied);
    emit('orderChanged', { orderId: prepared.order.id });
    return applied;
  });
  onCommit?.(result);
  if (result.orderFullyPaid) {
    const released = handlePostPaymentRelease(result.bill.order_id, userId);
    await Promise.race([released, pause(TICKET_PATIENCE_MS, undefined, { ref: false })]);
  }
  return result;
}

/** The PIN is not checked when the bill is already paid and the request adds no money. */
async function verifyOverride({ billId, lines }: PaymentRequest, offer: PinOffer): Promise<KitchenOverride> {
  const bill = findBill(billId);
  const asksForSome = lines.some((line) => asksForMoney(fieldsOf(line).amount));
  if (!bill || (bill.payment_status === 'paid' && !asksForSome)) return offer;
  return preVerifyKitchenDeliveryPin(bill.order_id, bill.id, offer);
}

function paymentRequestHash({ billId, lines, customerId }: PaymentRequest): string {
  return sha256Hex(canonicalizeRequest({ billId, payments: lines, customer_id: customerId }));
}
