/** Sets, replaces or removes the one discount on a whole order. */
import { withTxn } from '../../db/connection.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { type Fields, isFiniteNumber } from '../../rules/fields.ts';
import { completing } from '../../rules/refusal.ts';
import { type Discount, discountAmount, discountRefusal } from '../billing/discount-policy.ts';
import { listOrderBills } from '../billing/records.ts';
import { resolveOrderCustomerId } from '../customers/stamps/earning.ts';
import { emit } from '../events.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { parseRowJson, requireOrder } from '../orders/records.ts';
import { repriceOrder } from '../orders/repricing.ts';
import { readOptionalId, readOptionalText } from '../orders/validation.ts';
import { assertScheduledOrderUnpaidForEdit } from '../scheduling/schedule.ts';
import {
  admitDiscount,
  assertNotEnded,
  assertNotRefunded,
  assertNotSplit,
  confirmDiscountApproval,
  readDiscountType,
  syncDiscountedBill,
} from './discount-rules.ts';
import type { Requester } from './order-gates.ts';
import { guestBoundByPersonalDiscount, personalDiscountHolder } from './personal-discount.ts';

export async function setOrderDiscount(orderId: string, body: Fields, requester: Requester) {
  const actorUserId = requester.userId;
  const seen = requireDiscountableOrder(orderId);
  const { discount, reason, guestId, releaseId } = readOrderDiscount(body);
  const holderId = discount && personalDiscountHolder(seen.id, discount, guestId);
  const approval = await admitDiscount(seen, holderId ? null : discount, { body, requester, action: 'discount' });

  withTxn(() => {
    confirmDiscountApproval(approval);
    const order = requireDiscountableOrder(orderId);
    assertNotRefunded(listOrderBills(order.id));
    const attached = holderId && holderId === guestId && !resolveOrderCustomerId(order.id) ? holderId : undefined;
    const released = !discount && releaseId && guestBoundByPersonalDiscount(order, releaseId) ? releaseId : undefined;

    const terms = {
      discount_type: discount?.type ?? null,
      discount_value: discount?.value ?? null,
      discount_reason: discount && reason,
    };
    const repriced = repriceOrder(order, {
      changes: { ...terms, customer_id: released ? null : (attached ?? order.customer_id) },
      discount: (subtotal, decimals) => (discount ? discountAmount(discount, subtotal, decimals) : 0),
    });
    syncDiscountedBill(repriced, { actorUserId, kitchenOverride: approval.kitchenOverride, changes: terms });

    const details = {
      discount_type: body.discount_type,
      discount_value: body.discount_value,
      ...(holderId && { personal_discount: true, personal_customer_id: resolveOrderCustomerId(order.id) }),
      attached_customer_id: attached,
      released_customer_id: released,
      approved_by: approval.approver?.id,
    };
    recordOrderAudit({ orderId: order.id, actorUserId, action: 'order_discount_applied', details });
    emit('orderChanged', { orderId: order.id });
  });
  return completing(() => ({ order: parseRowJson(requireOrder(orderId)) }));
}

function requireDiscountableOrder(orderId: string): OrderRow {
  const order = requireOrder(orderId);
  assertScheduledOrderUnpaidForEdit(order);
  assertNotSplit(listOrderBills(order.id));
  assertNotEnded(order);
  return order;
}

function readOrderDiscount(body: Fields) {
  return {
    discount: readDiscountOrRemoval(body),
    reason: readOptionalText(body.discount_reason, 'discount_reason'),
    guestId: readOptionalId(body.customer_id, 'customer_id')?.trim() || null,
    releaseId: readOptionalId(body.release_customer_id, 'release_customer_id'),
  };
}

function readDiscountOrRemoval({ discount_type, discount_value: value }: Fields): Discount | null {
  if (value === 0) return null;
  const type = readDiscountType(discount_type);
  if (isFiniteNumber(value) && value > 0) return { type, value };
  throw discountRefusal(400, 'discount_value must be a non-negative number', 'invalid_value');
}
