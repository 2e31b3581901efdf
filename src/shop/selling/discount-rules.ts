/** What order and line discounts share: the store's rules, the approval, the amount, and the bill that follows. */
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { type Fields, isOneOf } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import { roundToPlaces } from '../../rules/stock/units.ts';
import {
  checkKitchenDeliveryStatus,
  type KitchenOverride,
  preVerifyKitchenDeliveryPin,
  recordKitchenOverride,
} from '../billing/kitchen-gate.ts';
import { isExactlyCovered, isRefundedBill, listOrderBills, updateBill } from '../billing/records.ts';
import { completeExactBalanceSettlement } from '../billing/settlement.ts';
import { hasEnded } from '../floor/scheduling.ts';
import {
  type ApprovalRule,
  INVALID_MANAGER_PIN,
  isStillApprover,
  namedApprovers,
  type VerifiedApprover,
  verifyApprover,
} from '../identity/approvals.ts';
import { getDiscountSettings } from '../settings/discount.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { isSettingTrue } from '../settings/values.ts';
import { followOrderFigures } from './open-bill.ts';
import { isBelowCollected, isSplitCheck, type Requester, readPinOffer } from './order-gates.ts';

export const DISCOUNT_TYPES = ['percentage', 'amount'] as const;

export interface Discount {
  type: (typeof DISCOUNT_TYPES)[number];
  /** A percentage, or an amount in major units. */
  value: number;
}

/** The till answers these by asking for a PIN again, so they are not reported as failures of the discount. */
export class ApprovalRefusal extends Refusal {}

export interface DiscountApproval {
  approver?: VerifiedApprover;
  /** The same PIN also lifts the kitchen-delivery gate, should the discount settle the bill. */
  kitchenOverride: KitchenOverride;
}

interface BillSync {
  actorUserId: string;
  /** The line whose change this is, if it is a line's. */
  orderItemId?: number;
  kitchenOverride?: KitchenOverride;
  changes?: Partial<BillRow>;
}

const APPROVERS = { permissions: ['orders.discount.apply'], refusal: ApprovalRefusal } as const;

export function discountRefusal(status: number, words: string, displayCode: string): Refusal {
  return new Refusal(status, words, {}, { displayCode });
}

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

/** Rounded as the double lies, so 1.005 gives 1.00. */
export function discountAmount({ type, value }: Discount, base: Major, decimals: number): Major {
  return roundToPlaces(type === 'percentage' ? (base * value) / 100 : Math.min(value, base), decimals);
}

/**
 * Everything that comes before the transaction. `entered` is the discount if somebody typed it in; a removal and a
 * customer's personal discount need no approval and know no limit. An approval lifts no limit.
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
  if (entered) assertWithinStoreRules(entered);
  return { approver, kitchenOverride };
}

/** In the transaction: the approver may have been changed while the PIN was being compared. */
export function confirmDiscountApproval({ approver }: DiscountApproval): void {
  if (approver && !isStillApprover(approver, { ...APPROVERS, action: 'discount' })) {
    throw new Refusal(403, INVALID_MANAGER_PIN);
  }
}

function assertWithinStoreRules({ type, value }: Discount): void {
  const { discount_mode: mode, discount_max_percentage, discount_max_amount } = getDiscountSettings();
  if (mode === 'none') throw discountRefusal(400, 'Discounts are disabled', 'disabled');
  if (mode === 'flat' && type === 'percentage')
    throw discountRefusal(400, 'Percentage discounts are disabled', 'type_disabled');
  if (mode === 'percentage' && type === 'amount')
    throw discountRefusal(400, 'Flat amount discounts are disabled', 'type_disabled');
  const limit = type === 'percentage' ? discount_max_percentage : discount_max_amount;
  if (limit > 0 && value > limit) {
    throw discountRefusal(400, `discount_value exceeds maximum ${type} of ${limit}`, 'limit_exceeded');
  }
}

export function findUnpaidBill(order: OrderRow): BillRow | undefined {
  return listOrderBills(order.id).find(({ payment_status }) => payment_status !== 'paid');
}

/** Takes the re-priced order. A part payment that now covers the bill exactly settles it, if the kitchen lets it. */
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
