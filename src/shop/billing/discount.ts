/** Puts a discount on the whole of an open, unsplit bill and its order, or takes it off again. */
import { withTxn } from '../../db/connection.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { isSettingTrue } from '../../db/settings/settings-store.ts';
import { type Fields, isFiniteNumber, isOneOf } from '../../rules/fields.ts';
import { toMinor } from '../../rules/money.ts';
import { hasEnded } from '../../rules/orders/item-statuses.ts';
import { refuse } from '../../rules/refusal.ts';
import { emit } from '../events.ts';
import {
  type ApprovalRule,
  INVALID_MANAGER_PIN,
  isStillApprover,
  namedApprovers,
  offersPin,
  type PinOffer,
  type VerifiedApprover,
  verifyApprover,
} from '../identity/approvals.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { requireOrder } from '../orders/records.ts';
import { repriceOrder } from '../orders/repricing.ts';
import { assertScheduledOrderUnpaidForEdit } from '../scheduling/schedule.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { billedAmounts, discountOf } from './creation.ts';
import {
  ApprovalRefusal,
  assertWithinStoreRules,
  DISCOUNT_TYPES,
  type Discount,
  discountAmount,
  discountRefusal,
} from './discount-policy.ts';
import {
  checkKitchenDeliveryStatus,
  type KitchenOverride,
  preVerifyKitchenDeliveryPin,
  recordKitchenOverride,
} from './kitchen-gate.ts';
import {
  type Bill,
  balanceOf,
  isExactlyCovered,
  isRefundedBill,
  loadBill,
  requireBill,
  updateBill,
} from './records.ts';
import { assertNoPaymentOnSchedule } from './schedule-lock.ts';
import { completeExactBalanceSettlement } from './settlement.ts';

const DISCOUNT_APPROVAL: ApprovalRule = {
  action: 'bill-discount',
  permissions: ['bills.discount.apply'],
  refusal: ApprovalRefusal,
};

/** A value of 0 takes the discount off. */
interface BillDiscount extends Discount {
  reason: string | null;
}

export async function discountBill(billId: string, body: Fields, actorUserId: string, address: string): Promise<Bill> {
  const [approverId, conflicting] = namedApprovers(body);
  if (conflicting) throw new ApprovalRefusal(400, 'Conflicting approver identifiers');
  const discount = readDiscount(body);
  const { id, order_id } = requireDiscountable(billId).bill;

  const offer: PinOffer = { pin: body.override_pin, address, approverId };
  const approver = await approve(discount, offer);
  const override = approver ? { ...offer, verified: approver } : await preVerifyKitchenDeliveryPin(order_id, id, offer);
  assertWithinStoreRules(discount, 'discount value');

  return withTxn(() => {
    if (approver && !isStillApprover(approver, DISCOUNT_APPROVAL)) refuse(403, INVALID_MANAGER_PIN);
    const { bill, order } = requireDiscountable(billId);
    assertScheduledOrderUnpaidForEdit(order);
    settleIfCovered(writeDiscount(bill, order, discount), override, actorUserId);
    const details = { discount_type: discount.type, discount_value: discount.value, approved_by: approver?.id };
    recordOrderAudit({ orderId: order.id, actorUserId, action: 'order_discount_applied', details });
    emit('orderChanged', { orderId: order.id });
    return loadBill(bill.id);
  });
}

function readDiscount({ type, value, reason = null }: Fields): BillDiscount {
  if (!isOneOf(DISCOUNT_TYPES, type)) {
    throw discountRefusal(400, 'Valid discount type is required (percentage, amount)', 'invalid_type');
  }
  if (!isFiniteNumber(value) || value < 0)
    throw discountRefusal(400, 'Valid discount value is required', 'invalid_value');
  if (reason !== null && typeof reason !== 'string') refuse(400, 'reason must be a string');
  return { type, value, reason: reason || null };
}

function requireDiscountable(billId: string): { bill: BillRow; order: OrderRow } {
  const bill = requireBill(billId);
  const order = requireOrder(bill.order_id);
  assertNoPaymentOnSchedule(order, 'paid');
  if (isRefundedBill(bill)) throw discountRefusal(409, 'Cannot apply discount to a refunded bill', 'refunded');
  if (bill.payment_status === 'paid') throw discountRefusal(400, 'Cannot apply discount to a paid bill', 'paid');
  if (bill.split_group_id) throw discountRefusal(409, 'Apply discounts before splitting a bill', 'split_check');
  if (hasEnded(order))
    throw discountRefusal(409, `Discounts cannot be changed on a ${order.status} order`, 'order_not_discountable');
  return { bill, order };
}

async function approve({ value }: Discount, offer: PinOffer): Promise<VerifiedApprover | undefined> {
  if (value === 0 || !isSettingTrue('discount_requires_approval')) return undefined;
  if (!offersPin(offer))
    throw new ApprovalRefusal(403, 'Manager PIN required for discounts', { requiresApproval: true });
  return verifyApprover(offer, DISCOUNT_APPROVAL);
}

/** The order is priced with the bill's charges and customer, since the bill is what the guest has seen. */
function writeDiscount(bill: BillRow, order: OrderRow, discount: BillDiscount): BillRow {
  const { customer_id, delivery_charge, packaging_charge, service_charge } = bill;
  const charges_breakdown = bill.charges_breakdown ?? order.charges_breakdown;
  const priced = repriceOrder(
    { ...order, customer_id, delivery_charge, packaging_charge, service_charge, charges_breakdown },
    {
      changes: { discount_type: discount.type, discount_value: discount.value, discount_reason: discount.reason },
      discount: (subtotal, decimals) => discountAmount(discount, subtotal, decimals),
    },
  );

  const factor = getTenantMinorUnitFactor();
  const amounts = billedAmounts(priced);
  if (toMinor(amounts.total, factor) < toMinor(bill.paid_amount, factor)) {
    throw discountRefusal(409, 'Discount cannot reduce bill total below collected payments', 'below_collected_funds');
  }
  const balance = balanceOf(amounts.total, bill.paid_amount, factor);
  return updateBill(bill, { ...amounts, ...discountOf(priced), balance, updated_at: priced.updated_at });
}

function settleIfCovered(bill: BillRow, override: KitchenOverride, actorUserId: string): void {
  const kitchen = checkKitchenDeliveryStatus(bill.order_id, bill.id, override);
  if (!kitchen.allowed || !isExactlyCovered(bill, getTenantMinorUnitFactor())) return;
  completeExactBalanceSettlement(bill.id, override);
  recordKitchenOverride(bill.order_id, kitchen, actorUserId);
}
