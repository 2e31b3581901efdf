/** Puts a discount on the whole of an open, unsplit bill and its order, or takes it off again. */
import { withTxn } from '../../db/connection.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { type Fields, isFiniteNumber } from '../../rules/fields.ts';
import { toMinor } from '../../rules/money.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { emit } from '../events.ts';
import { assertScheduledOrderUnpaidForEdit, hasEnded } from '../floor/scheduling.ts';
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
import { getDiscountSettings } from '../settings/discount.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { isSettingTrue } from '../settings/values.ts';
import { billedAmounts, discountOf } from './creation.ts';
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

/** A refusal over who approves, which the till handles by asking again. It is no failure of the discount. */
export class ApprovalRefusal extends Refusal {}

const DISCOUNT_APPROVAL: ApprovalRule = {
  action: 'bill-discount',
  permissions: ['bills.discount.apply'],
  refusal: ApprovalRefusal,
};

interface Discount {
  readonly discount_type: 'percentage' | 'amount';
  /** 0 takes the discount off. */
  readonly discount_value: number;
  readonly discount_reason: string | null;
}

export async function discountBill(billId: string, body: Fields, actorUserId: string, address: string): Promise<Bill> {
  const [approverId, conflicting] = namedApprovers(body);
  if (conflicting) throw new ApprovalRefusal(400, 'Conflicting approver identifiers');
  const discount = readDiscount(body);
  const { id, order_id } = requireDiscountable(billId).bill;

  const offer: PinOffer = { pin: body.override_pin, address, approverId };
  const approver = await approve(discount, offer);
  const override = approver ? { ...offer, verified: approver } : await preVerifyKitchenDeliveryPin(order_id, id, offer);
  assertWithinPolicy(discount);

  return withTxn(() => {
    if (approver && !isStillApprover(approver, DISCOUNT_APPROVAL)) refuse(403, INVALID_MANAGER_PIN);
    const { bill, order } = requireDiscountable(billId);
    assertScheduledOrderUnpaidForEdit(order);
    settleIfCovered(writeDiscount(bill, order, discount), override, actorUserId);
    const { discount_type, discount_value } = discount;
    const details = { discount_type, discount_value, approved_by: approver?.id };
    recordOrderAudit({ orderId: order.id, actorUserId, action: 'order_discount_applied', details });
    emit('orderChanged', { orderId: order.id, kitchenVisible: true });
    return loadBill(bill.id);
  });
}

function reject(status: number, message: string, displayCode: string): never {
  return refuse(status, message, {}, { displayCode });
}

function readDiscount({ type, value, reason = null }: Fields): Discount {
  if (type !== 'percentage' && type !== 'amount') {
    reject(400, 'Valid discount type is required (percentage, amount)', 'invalid_type');
  }
  if (!isFiniteNumber(value) || value < 0) reject(400, 'Valid discount value is required', 'invalid_value');
  if (reason !== null && typeof reason !== 'string') refuse(400, 'reason must be a string');
  return { discount_type: type, discount_value: value, discount_reason: reason || null };
}

function requireDiscountable(billId: string): { bill: BillRow; order: OrderRow } {
  const bill = requireBill(billId);
  const order = requireOrder(bill.order_id);
  assertNoPaymentOnSchedule(order, 'paid');
  if (isRefundedBill(bill)) reject(409, 'Cannot apply discount to a refunded bill', 'refunded');
  if (bill.payment_status === 'paid') reject(400, 'Cannot apply discount to a paid bill', 'paid');
  if (bill.split_group_id) reject(409, 'Apply discounts before splitting a bill', 'split_check');
  if (hasEnded(order)) reject(409, `Discounts cannot be changed on a ${order.status} order`, 'order_not_discountable');
  return { bill, order };
}

async function approve({ discount_value }: Discount, offer: PinOffer): Promise<VerifiedApprover | undefined> {
  if (discount_value === 0 || !isSettingTrue('discount_requires_approval')) return undefined;
  if (!offersPin(offer))
    throw new ApprovalRefusal(403, 'Manager PIN required for discounts', { requiresApproval: true });
  return verifyApprover(offer, DISCOUNT_APPROVAL);
}

function assertWithinPolicy({ discount_type: type, discount_value: value }: Discount): void {
  const { discount_mode: mode, discount_max_percentage, discount_max_amount } = getDiscountSettings();
  if (mode === 'none') reject(400, 'Discounts are disabled', 'disabled');
  if (mode === 'flat' && type === 'percentage') reject(400, 'Percentage discounts are disabled', 'type_disabled');
  if (mode === 'percentage' && type === 'amount') reject(400, 'Flat amount discounts are disabled', 'type_disabled');
  const limit = type === 'percentage' ? discount_max_percentage : discount_max_amount;
  if (limit > 0 && value > limit) reject(400, `discount value exceeds maximum ${type} of ${limit}`, 'limit_exceeded');
}

/** The order is priced with the bill's charges and customer, since the bill is what the guest has seen. */
function writeDiscount(bill: BillRow, order: OrderRow, discount: Discount): BillRow {
  const { discount_type: type, discount_value: value } = discount;
  const { customer_id, delivery_charge, packaging_charge, service_charge } = bill;
  const charges_breakdown = bill.charges_breakdown ?? order.charges_breakdown;
  const priced = repriceOrder(
    { ...order, customer_id, delivery_charge, packaging_charge, service_charge, charges_breakdown },
    {
      changes: discount,
      discount: (subtotal, decimals) =>
        Number((type === 'percentage' ? (subtotal * value) / 100 : Math.min(value, subtotal)).toFixed(decimals)),
    },
  );

  const factor = getTenantMinorUnitFactor();
  const amounts = billedAmounts(priced);
  if (toMinor(amounts.total, factor) < toMinor(bill.paid_amount, factor)) {
    reject(409, 'Discount cannot reduce bill total below collected payments', 'below_collected_funds');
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
