/** What order and line discounts share: their gates, the approval, and the bill that follows. */
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { isSettingTrue } from '../../db/settings/settings-store.ts';
import { type Fields, isOneOf } from '../../rules/fields.ts';
import { hasEnded } from '../../rules/orders/item-statuses.ts';
import { Refusal } from '../../rules/refusal.ts';
import {
  ApprovalRefusal,
  assertWithinStoreRules,
  DISCOUNT_TYPES,
  type Discount,
  discountRefusal,
} from '../billing/discount-policy.ts';
import {
  checkKitchenDeliveryStatus,
  type KitchenOverride,
  preVerifyKitchenDeliveryPin,
  recordKitchenOverride,
} from '../billing/kitchen-gate.ts';
import { isExactlyCovered, isRefundedBill, updateBill } from '../billing/records.ts';
import { completeExactBalanceSettlement } from '../billing/settlement.ts';
import {
  type ApprovalRule,
  INVALID_MANAGER_PIN,
  isStillApprover,
  namedApprovers,
  type VerifiedApprover,
  verifyApprover,
} from '../identity/approvals.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { findUnpaidBill, followOrderFigures } from './open-bill.ts';
import { isBelowCollected, isSplitCheck, type Requester, readPinOffer } from './order-gates.ts';

export interface DiscountApproval {
  approver?: VerifiedApprover;
  /** The same PIN also overrides the kitchen-delivery gate if the discount settles the bill. */
  kitchenOverride: KitchenOverride;
}

interface BillSync {
  actorUserId: string;
  /** The changed line, for a line discount. */
  orderItemId?: number;
  kitchenOverride?: KitchenOverride;
  changes?: Partial<BillRow>;
}

const APPROVERS = { permissions: ['orders.discount.apply'], refusal: ApprovalRefusal } as const;

export function assertNotSplit(bills: readonly BillRow[]): void {
  if (!bills.some(isSplitCheck)) return;
  throw discountRefusal(409, 'Discounts cannot be changed after a check has been split', 'split_check');
}

export function assertNotRefunded(bills: readonly BillRow[]): void {
  if (bills.some(isRefundedBill)) throw discountRefusal(409, 'Cannot apply discount to a refunded bill', 'refunded');
}

export function assertNotEnded(order: OrderRow): void {
  if (!hasEnded(order)) return;
  throw discountRefusal(400, 'Cannot apply discount to a completed or cancelled order', 'order_not_discountable');
}

export function readDiscountType(type: unknown): Discount['type'] {
  if (isOneOf(DISCOUNT_TYPES, type)) return type;
  throw discountRefusal(400, 'discount_type must be "percentage" or "amount"', 'invalid_type');
}

/**
 * The checks that run before the transaction. `entered` is the discount if somebody typed it in. A removal and a
 * customer's personal discount need no approval and have no limit. The limits apply even with an approval.
 */
export async function admitDiscount(
  order: OrderRow,
  entered: Discount | null,
  { body, requester, action }: { body: Fields; requester: Requester; action: ApprovalRule['action'] },
): Promise<DiscountApproval> {
  const offer = readPinOffer(body, requester);
  if (namedApprovers(body).length > 1) throw new ApprovalRefusal(400, 'Conflicting approver identifiers');
  const needsApproval = entered !== null && isSettingTrue('discount_requires_approval');
  if (needsApproval && !offer.pin) {
    throw new ApprovalRefusal(403, 'Manager PIN required for discounts', { requiresApproval: true });
  }

  const approver = needsApproval ? await verifyApprover(offer, { ...APPROVERS, action }) : undefined;
  const kitchenOverride = approver
    ? { ...offer, verified: approver }
    : await preVerifyKitchenDeliveryPin(order.id, findUnpaidBill(order)?.id ?? null, offer);
  if (entered) assertWithinStoreRules(entered, 'discount_value');
  return { approver, kitchenOverride };
}

/** In the transaction: the approver may have been changed while the PIN was being compared. */
export function confirmDiscountApproval({ approver }: DiscountApproval): void {
  if (approver && !isStillApprover(approver, { ...APPROVERS, action: 'discount' })) {
    throw new Refusal(403, INVALID_MANAGER_PIN);
  }
}

/**
 * Takes the re-priced order. If earlier payments now cover the bill exactly, the bill is settled, unless the
 * kitchen-delivery gate blocks it.
 */
export function syncDiscountedBill(
  order: OrderRow,
  { actorUserId, orderItemId, kitchenOverride, changes }: BillSync,
): void {
  const bill = findUnpaidBill(order);
  if (!bill) return;
  if (isBelowCollected(order, [bill])) {
    throw discountRefusal(409, 'Discount cannot reduce bill total below collected payments', 'below_collected_funds');
  }
  const gate = checkKitchenDeliveryStatus(order.id, bill.id, kitchenOverride);
  const synced = followOrderFigures(bill, order);
  if (changes) updateBill(synced, changes);
  if (!gate.allowed || !isExactlyCovered(synced, getTenantMinorUnitFactor())) return;
  completeExactBalanceSettlement(bill.id, kitchenOverride);
  recordKitchenOverride(order.id, gate, actorUserId, orderItemId);
}
