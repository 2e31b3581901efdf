/** The one discount on a line: typed in by hand, or one unit given as a stamp-card gift. */
import { withTxn } from '../../db/connection.ts';
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, isFiniteNumber } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { isTerminalItemStatus } from '../../rules/orders/item-statuses.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { type Discount, discountAmount } from '../billing/discount-policy.ts';
import type { KitchenOverride } from '../billing/kitchen-gate.ts';
import { listOrderBills } from '../billing/records.ts';
import {
  assertStampRewardRedeemable,
  hasStampRedemption,
  recordStampRedemption,
  removeStampRedemption,
  StampRewardError,
} from '../customers/stamps/gifts.ts';
import { emit } from '../events.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { findOrder, findOrderItem, requireOrder } from '../orders/records.ts';
import { repriceOrder } from '../orders/repricing.ts';
import { assertScheduledOrderUnpaidForEdit } from '../scheduling/schedule.ts';
import { getTenantFractionDigits } from '../settings/regional.ts';
import {
  admitDiscount,
  assertNotEnded,
  assertNotRefunded,
  assertNotSplit,
  confirmDiscountApproval,
  readDiscountType,
  syncDiscountedBill,
} from './discount-rules.ts';
import type { LinePath, OrderAndLine, Requester } from './order-gates.ts';
import { lineAnswer, lineBase, retaxedColumns } from './placed-lines.ts';

/**
 * What writeLineDiscount needs to set a line's discount to a new amount. Typed discounts, gifts
 * and the taking back of a gift all pass through it, and an amount of 0 clears the discount.
 */
interface LineDiscountChange {
  /** For the whole line. It replaces the earlier one. */
  amount: Major;
  actorUserId: string;
  action: 'item_discount_applied' | 'item_discount_removed';
  /**
   * Ends up in the audit log. For an applied discount, line-quantity.ts reads discount_type and
   * discount_value back from there when the quantity changes, so those two keys must keep their
   * names and meaning.
   */
  details: object;
  kitchenOverride?: KitchenOverride;
}

/**
 * The line is checked twice. The first check refuses an impossible request before approval is
 * sought. The order can change during the await, so the transaction confirms the approval and
 * reads order and line again.
 */
export async function setLineDiscount(path: LinePath, body: Fields, requester: Requester) {
  const seen = requireDiscountableLine(path);
  const discount = readLineDiscount(body);
  const approval = await admitDiscount(seen.order, discount, { body, requester, action: 'item-discount' });

  return withTxn(() => {
    confirmDiscountApproval(approval);
    const target = requireDiscountableLine(path);
    // A line holds a single discount amount. A typed one would overwrite the gift's amount while
    // the redemption stayed on record, so the gift has to be taken back first.
    if (hasStampRedemption(target.line.id)) {
      throw new StampRewardError(409, 'This item is a stamp-card gift', 'STAMPS_ALREADY_REWARDED');
    }
    // The amount is worked out from the line read inside the transaction, not from the earlier
    // read, so it fits the quantity and price that are being written.
    return writeLineDiscount(target, {
      amount: discountAmount(discount, lineBase(target.line), getTenantFractionDigits()),
      actorUserId: requester.userId,
      action: 'item_discount_applied',
      details: { discount_type: discount.type, discount_value: discount.value, approved_by: approval.approver?.id },
      kitchenOverride: approval.kitchenOverride,
    });
  });
}

/** It is logged as a fixed amount, so that a later change of quantity carries exactly one free unit. */
export function giveStampGift(path: LinePath, actorUserId: string) {
  // Eligibility, redemption, line, bill and audit entry share one transaction, so stamps are not
  // spent without the free unit being granted.
  return withTxn(() => {
    const { order, line } = requireDiscountableLine(path);
    const { customerId, stampsPerReward, unitValue } = assertStampRewardRedeemable(order.id, line);
    const amount = discountAmount({ type: 'amount', value: unitValue }, lineBase(line), getTenantFractionDigits());
    // Recorded before the bill is updated: if the gift settles the order, the free unit must not earn a stamp.
    recordStampRedemption({
      customerId,
      orderId: order.id,
      orderItemId: line.id,
      stamps: stampsPerReward,
      actorUserId,
    });
    // The logged value is the amount actually granted, not the raw unitValue. A later quantity
    // edit reads it back as a fixed amount: a gift of 4.50 on two units is still 4.50 on three.
    const details = { discount_type: 'amount', discount_value: amount, stamp_reward: true };
    return writeLineDiscount({ order, line }, { amount, actorUserId, action: 'item_discount_applied', details });
  });
}

/**
 * Removes the redemption and then writes a discount of 0, which restores the full base. A line
 * with a base of 12 and a gift of 4 goes from 8 back to 12.
 */
export function takeBackStampGift(path: LinePath, actorUserId: string) {
  return withTxn(() => {
    const target = requireGiftLine(path);
    removeStampRedemption(target.order.id, target.line.id);
    const details = { stamp_reward: true };
    return writeLineDiscount(target, { amount: 0, actorUserId, action: 'item_discount_removed', details });
  });
}

/**
 * Must run inside the caller's transaction, with an order and line read there. The subtotal starts
 * from the undiscounted base, not from the stored subtotal, so discounts replace each other
 * instead of adding up: on a base of 20, a discount of 5 gives 15, and a later one of 8 gives 12,
 * not 7.
 */
function writeLineDiscount({ order, line }: OrderAndLine, change: LineDiscountChange) {
  const { amount, actorUserId, action, details, kitchenOverride } = change;
  // The subtotal stops at zero, and the tax columns are derived from that same reduced figure, so
  // both have to be written together.
  updateRow<OrderItemRow>('order_items', line.id, {
    ...retaxedColumns(order, line, Math.max(0, lineBase(line) - amount)),
    discount_amount: amount,
    updated_at: now(),
  });
  // Repricing is handed the order alone, so the line row must already be written. The bill then
  // follows the repriced order.
  syncDiscountedBill(repriceOrder(order), { actorUserId, orderItemId: line.id, kitchenOverride });
  recordOrderAudit({ orderId: order.id, orderItemId: line.id, actorUserId, action, details });
  emit('orderChanged', { orderId: order.id });
  return lineAnswer(line);
}

/**
 * Zero is refused along with negative values, so this path can set a discount but not clear one.
 * The type is read before the value is checked.
 */
function readLineDiscount({ discount_type, discount_value: value }: Fields): Discount {
  const type = readDiscountType(discount_type);
  return isFiniteNumber(value) && value > 0 ? { type, value } : refuse(400, 'discount_value must be a positive number');
}

/**
 * Shared by both gates below, so a gift can be taken back only under the same bill conditions
 * under which a discount can be given.
 */
function assertBillsTakeDiscount(order: OrderRow): void {
  assertScheduledOrderUnpaidForEdit(order);
  const bills = listOrderBills(order.id);
  assertNotSplit(bills);
  assertNotRefunded(bills);
}

/**
 * Conditions on the order and its bills are checked before the line is looked up. The lookup takes
 * the order's id as well as the item's.
 */
function requireDiscountableLine({ orderId, itemId }: LinePath): OrderAndLine {
  const order = requireOrder(orderId);
  assertBillsTakeDiscount(order);
  assertNotEnded(order);
  const line = findOrderItem(order.id, itemId) ?? refuse(404, 'Item not found');
  if (isTerminalItemStatus(line.status)) {
    throw new Refusal(400, 'Cannot apply discount to a cancelled, voided, or refunded item');
  }
  return { order, line };
}

/** The error codes tell the till whether the stamps have already been returned to the card. */
function requireGiftLine({ orderId, itemId }: LinePath): OrderAndLine {
  // Uses findOrder rather than requireOrder, so that a missing order is answered with a stamp
  // error code like the other refusals here.
  const order = findOrder(orderId);
  if (!order) throw new StampRewardError(404, 'Order not found', 'STAMPS_NO_GIFT');
  // Order status comes before the bill checks. Otherwise a cancelled order with a refunded bill
  // would be refused for the refund, and the till would not learn that the gift was returned.
  if (order.status === 'cancelled') {
    throw new StampRewardError(409, 'The order was cancelled and its gift returned', 'STAMPS_GIFT_RETURNED');
  }
  if (order.status === 'completed') {
    throw new StampRewardError(409, 'A gift cannot be taken back from a completed order', 'STAMPS_ORDER_CLOSED');
  }
  assertBillsTakeDiscount(order);
  const line = findOrderItem(order.id, itemId);
  if (!line) throw new StampRewardError(404, 'Item not found', 'STAMPS_NO_GIFT');
  if (isTerminalItemStatus(line.status)) {
    throw new StampRewardError(409, 'The line was cancelled and its gift returned', 'STAMPS_GIFT_RETURNED');
  }
  return { order, line };
}
