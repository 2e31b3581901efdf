/** Gives money back on a bill. Refunds are only ever added, and never change the totals of a bill or its order. */
import { withReportedTxn } from '../../../db/connection.ts';
import type { BillRow, RefundRow } from '../../../db/rows/billing.ts';
import { insertRow, one, sql } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { type Fields, toText } from '../../../rules/fields.ts';
import { toMajor } from '../../../rules/money.ts';
import { addLedgerEntry } from '../../customers/wallet.ts';
import { openSessionId } from '../../drawer/gate.ts';
import { emit } from '../../events.ts';
import {
  type ApprovalRule,
  attemptKey,
  INVALID_MANAGER_PIN,
  isStillApprover,
  matchApprover,
  offersPin,
  TOO_MANY_PIN_ATTEMPTS,
  type VerifiedApprover,
} from '../../identity/approvals.ts';
import {
  checkPinRateLimit,
  clearPinRateLimit,
  isPinRateLimited,
  withPinVerificationLock,
} from '../../identity/pin-attempts.ts';
import { recordOrderAudit } from '../../orders/audit.ts';
import { reconcileActiveOrderStatusFromItems } from '../../orders/status.ts';
import { getTenantMinorUnitFactor } from '../../settings/regional.ts';
import { LOYALTY_REDEMPTION_RATE } from '../cashback.ts';
import { updateBill } from '../records.ts';
import { findStoredAnswer, type KeyedRequest, storeAnswer } from '../stored-answers.ts';
import { takeGoodsBack } from './goods.ts';
import { type RefundPlan, validateRefundPreconditions } from './preconditions.ts';
import { type RefundRequest, rejectRefund } from './request.ts';

/**
 * Runs a refund from request to stored answer. A resent request is answered from the stored
 * answers; otherwise the preconditions are checked and pick the approval rule, and the PIN is
 * verified under a lock for that attempt key. One transaction then looks for a stored answer
 * again, repeats the preconditions, rechecks the approver, writes the refund and stores the
 * answer. The key built from address and approval rule must be the same for the lock, the failure
 * count and the final clearing.
 */
interface Approval extends ApprovalRule {
  readonly pinRequired: string;
  readonly pinInvalid: string;
}

const PROMPT_APPROVAL: Approval = {
  action: 'refund',
  pinRequired: 'Manager PIN required to process a refund',
  pinInvalid: INVALID_MANAGER_PIN,
};

/**
 * Late refunds narrow the approver to owners. The object is also compared by identity in
 * assertStillApproved, so it must stay one shared constant and not be copied.
 */
const LATE_APPROVAL: Approval = {
  action: 'refund',
  roles: ['owner'],
  pinRequired: 'Owner PIN required to process a refund on a completed order',
  pinInvalid: 'Invalid owner PIN',
};

/**
 * A null idempotencyKey means that no answer is looked up under a key, so a resent request is
 * handled as a new refund.
 */
interface Issuer {
  readonly userId: string;
  readonly address: string;
  readonly idempotencyKey: string | null;
}

/** The bill's JSON columns stay text. */
type RefundResult = { refund: RefundRow; bill: BillRow };

/** Other requests run while the PIN is compared, so nothing that was read before is trusted in the transaction. */
export async function issueRefund(request: RefundRequest, issuer: Issuer): Promise<RefundResult | Fields> {
  const { userId, address, idempotencyKey: key } = issuer;
  const keyed: KeyedRequest | null =
    key === null ? null : { kind: 'refund', userId, key, billId: toText(request.billId), hash: request.requestHash };
  // This comes before the preconditions because the first run may have used up the balance. A
  // resend would then fail with "nothing left to refund" instead of getting its answer.
  const stored = findStoredAnswer(keyed);
  if (stored) return stored;

  // This first check decides whose PIN is needed and refuses a hopeless request before any PIN is
  // compared. Its plan is dropped; only the approval rule is kept.
  const approval = approvalFor(validateRefundPreconditions(request));
  const attempts = attemptKey(address, approval);
  const verdict = await withPinVerificationLock(attempts, () => verifyPinOrReplay(request, approval, address, keyed));
  if ('replay' in verdict) return verdict.replay;

  const result = withReportedTxn(() => {
    // A duplicate may have committed between the PIN check and this transaction, so looking again
    // here keeps one key from refunding twice.
    const replay = findStoredAnswer(keyed);
    if (replay) return replay;
    // The balance, the line's status or the refund window may have changed during the PIN check,
    // so the amounts written come from this fresh plan.
    const plan = validateRefundPreconditions(request);
    assertStillApproved(verdict, approval, approvalFor(plan));
    const written = createRefund(plan, request, userId, verdict.id);
    // Stored in the same transaction as the refund, so that neither can be kept without the other.
    storeAnswer(keyed, written);
    return written;
  });
  // Cleared only now, so that a correct PIN on a refused refund does not reset the count of wrong guesses.
  clearPinRateLimit(attempts);
  return result;
}

function approvalFor({ lateRefund }: RefundPlan): Approval {
  return lateRefund ? LATE_APPROVAL : PROMPT_APPROVAL;
}

/** A duplicate of this request may finish at any moment. Then its answer is returned, and no PIN attempt is counted. */
async function verifyPinOrReplay(
  { pin, approverId }: RefundRequest,
  approval: Approval,
  address: string,
  keyed: KeyedRequest | null,
): Promise<VerifiedApprover | { replay: Fields }> {
  // The wait for the lock may have been long enough for a duplicate to finish, so the lookup is
  // repeated before the PIN is even required.
  const before = findStoredAnswer(keyed);
  if (before) return { replay: before };
  const attempts = attemptKey(address, approval);
  if (!offersPin({ pin })) rejectRefund(400, 'approver_pin_required', approval.pinRequired);
  // A blocked key is refused before the comparison, so even a correct PIN does not pass while the
  // limit holds.
  if (isPinRateLimited(attempts)) rejectRefund(429, 'pin_rate_limited', TOO_MANY_PIN_ATTEMPTS);

  const approver = await matchApprover({ pin, address, approverId }, approval);
  if (approver) return approver;
  // The duplicate may also have finished while matchApprover was awaited. Only when there is still
  // no answer does the failure reach checkPinRateLimit.
  const after = findStoredAnswer(keyed);
  if (after) return { replay: after };
  checkPinRateLimit(attempts);
  return rejectRefund(403, 'approver_pin_invalid', approval.pinInvalid);
}

function assertStillApproved(approver: VerifiedApprover, given: Approval, needed: Approval): void {
  // The hour may run out between the two checks. An approval given under the prompt rule does not
  // carry over to a late refund, while one given under the late rule is still tested against the
  // rule now needed.
  if (needed === LATE_APPROVAL && given !== LATE_APPROVAL)
    rejectRefund(403, 'approver_pin_invalid', needed.pinRequired);
  if (!isStillApprover(approver, needed)) rejectRefund(403, 'approver_pin_invalid', needed.pinInvalid);
}

function createRefund(plan: RefundPlan, request: RefundRequest, actorUserId: string, approvedBy: string): RefundResult {
  const { amountCents, method, lateRefund } = plan;
  const { billId, orderItemId, reason, restock } = request;
  const orderId = plan.bill.order_id;
  const at = now();

  // The same timestamp goes to the stock movements, the refund row, the bill and the wallet entry,
  // so all records of one refund can be matched by time.
  takeGoodsBack(plan, request, actorUserId, at);
  const refundId = insertRow<RefundRow>('refunds', {
    bill_id: plan.bill.id,
    order_item_id: orderItemId,
    amount_cents: amountCents,
    method,
    reason,
    shift_id: request.shiftId,
    approved_by: approvedBy,
    created_by: actorUserId,
    created_at: at,
    cash_session_id: openSessionId(),
  });
  // The comparison is with what was left before this refund, not with the bill's total. With 5000
  // paid and 2000 refunded earlier, 3000 is left: a refund of 3000 gives "refunded", one of 1000
  // gives "partially_refunded".
  const payment_status = amountCents >= plan.refundableCents ? 'refunded' : 'partially_refunded';
  const bill = updateBill(plan.bill, { payment_status, updated_at: at });
  if (method === 'wallet') giveStoreCredit(plan, at);

  const details = { refundId, billId, amountCents, method, lateRefund, approvedBy, reason, restock };
  recordOrderAudit({ orderId, orderItemId, actorUserId, action: 'refund_issued', details });
  // Only a line refund changes the order's lines through refundLine, so only then is the order's
  // status worked out again. If it stays the same, listeners still get "order.item_refunded".
  if (plan.item) {
    const { changed, status } = reconcileActiveOrderStatusFromItems(orderId, actorUserId);
    emit('orderChanged', {
      orderId,
      change: changed ? `order.${status}` : 'order.item_refunded',
    });
  }
  return { refund: one(sql<RefundRow>('SELECT * FROM refunds WHERE id = ?').get(refundId)), bill };
}

function giveStoreCredit({ bill, amountCents }: RefundPlan, at: string): void {
  if (!bill.customer_id) return;
  // The ledger takes major units: at a factor of 100, 1250 cents become 12.5 before the redemption
  // rate is applied.
  const amount = toMajor(amountCents, getTenantMinorUnitFactor()) * LOYALTY_REDEMPTION_RATE;
  const description = `Refund credit for bill ${bill.bill_number}`;
  addLedgerEntry({ customer_id: bill.customer_id, bill_id: bill.id, type: 'credit', amount, description }, at);
}
