/** The conditions that block closing an order by hand, and the approval that overrides them. */
import type { OrderRow } from '../../db/rows/sales.ts';
import type { PermissionId } from '../../rules/access/permissions.ts';
import { isOneOf } from '../../rules/fields.ts';
import { toMajor } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import { checkKitchenDeliveryStatus } from '../billing/kitchen-gate.ts';
import { type ApprovalRule, confirmApprover, type PinOffer, type VerifiedApprover } from '../identity/approvals.ts';
import { listOrderItems } from '../orders/records.ts';
import { evaluateOrderStatusPaymentBlock, type PaymentEvaluation } from '../scheduling/payment-evaluation.ts';
import { offersTextPin } from './order-gates.ts';

export type ClosingStatus = 'completed' | 'cancelled';

type Safeguard = 'unsettled_payment' | 'kitchen_undelivered' | 'order_in_progress' | 'collected_funds';

const STARTED_STATUSES = ['preparing', 'ready', 'served', 'completed'];

/** To approve the completion of an unpaid order, the approver also needs the permission to take payments. */
export function closingRule(target: ClosingStatus, { paymentBlocksCompletion }: PaymentEvaluation): ApprovalRule {
  const permissions: PermissionId[] = ['orders.status.update'];
  if (target === 'cancelled') return { action: 'order-cancel', permissions: [...permissions, 'orders.item.cancel'] };
  return {
    action: 'order-complete',
    permissions: paymentBlocksCompletion ? [...permissions, 'payments.take'] : permissions,
  };
}

/** Runs in the transaction. Returns the override's details for the audit log, or `{}` when none was needed. */
export function passSafeguards(
  order: OrderRow,
  target: ClosingStatus,
  { offer, verified, actorUserId }: { offer: PinOffer; verified?: VerifiedApprover; actorUserId: string },
): object {
  const payment = evaluateOrderStatusPaymentBlock(order);
  const undelivered = target === 'completed' ? checkKitchenDeliveryStatus(order.id).items : [];
  const safeguards = holdingSafeguards(order, target, payment, undelivered);
  if (safeguards.length === 0) return {};
  if (!offersTextPin(offer)) throw new Refusal(400, missingPinMessage(safeguards));
  const approver = confirmApprover(offer, closingRule(target, payment), verified);

  const { evaluatedBills, minorFactor } = payment;
  return {
    actor_user_id: actorUserId,
    approved_by: approver.id,
    overridden_safeguards: safeguards,
    bill_ids: evaluatedBills.map(({ id }) => id),
    outstanding_amount: toMajor(payment.totalOutstandingMinor, minorFactor),
    outstanding_amounts: evaluatedBills.map((bill) => ({
      bill_id: bill.id,
      outstanding_amount: toMajor(bill.unpaidBalanceMinor, minorFactor),
      collected_amount: toMajor(bill.effectiveCollectedMinor, minorFactor),
    })),
    collected_amount: toMajor(payment.totalCollectedMinor, minorFactor),
    ...(undelivered.length > 0 && { undelivered_items: undelivered }),
  };
}

function holdingSafeguards(order: OrderRow, target: ClosingStatus, payment: PaymentEvaluation, undelivered: string[]) {
  const holding: Safeguard[] = [];
  if (target === 'completed') {
    if (payment.paymentBlocksCompletion) holding.push('unsettled_payment');
    if (undelivered.length > 0) holding.push('kitchen_undelivered');
  } else {
    const isStarted = [order, ...listOrderItems(order.id)].some(({ status }) => isOneOf(STARTED_STATUSES, status));
    if (isStarted) holding.push('order_in_progress');
    if (payment.hasCollectedFunds) holding.push('collected_funds');
  }
  return holding;
}

function missingPinMessage(safeguards: readonly Safeguard[]): string {
  if (safeguards.includes('order_in_progress')) return 'Manager PIN required to cancel order in progress';
  if (safeguards.includes('collected_funds')) return 'Manager PIN required to cancel order with collected payment';
  if (!safeguards.includes('kitchen_undelivered')) return 'Manager PIN required to complete unpaid order';
  return safeguards.includes('unsettled_payment')
    ? 'Manager PIN required to complete unpaid order with undelivered kitchen items'
    : 'Manager PIN required to complete order with undelivered kitchen items';
}
