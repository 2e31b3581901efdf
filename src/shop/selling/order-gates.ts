/** The checks shared by the commands on a placed order. Each command has its own messages and order of checks. */
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import type { Fields } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { toMinor } from '../../rules/money.ts';
import { refuse } from '../../rules/refusal.ts';
import { billedAmounts } from '../billing/creation.ts';
import { isRefundedBill } from '../billing/records.ts';
import type { PinOffer } from '../identity/approvals.ts';
import { findOrderItem, requireOrder } from '../orders/records.ts';
import { readOptionalId } from '../orders/validation.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';

/** A line as the path of a request names it. */
export interface LinePath {
  orderId: string;
  itemId: string;
}

/** Who asks for a change that may need an approval, and from where: wrong PINs are counted by address. */
export interface Requester {
  userId: string;
  address: string;
}

export interface OrderAndLine {
  order: OrderRow;
  line: OrderItemRow;
}

export function requireOrderAndLine({ orderId, itemId }: LinePath): OrderAndLine {
  const order = requireOrder(orderId);
  return { order, line: findOrderItem(order.id, itemId) ?? refuse(404, 'Item not found in this order') };
}

export function isSplitCheck({ split_group_id }: BillRow): boolean {
  return Boolean(split_group_id);
}

export function isPaidOrRefunded(bill: BillRow): boolean {
  return bill.payment_status === 'paid' || isRefundedBill(bill);
}

/** Whether the bill has been split, paid in part or in full, or refunded. */
export function isBillInSettlement(bill: BillRow): boolean {
  return isSplitCheck(bill) || bill.paid_amount > 0 || (bill.payment_status ?? 'unpaid') !== 'unpaid';
}

/** Whether the order, as it has just been re-priced, asks for less than these bills have already taken. */
export function isBelowCollected(order: OrderRow, bills: readonly BillRow[]): boolean {
  const factor = getTenantMinorUnitFactor();
  const collected = sumOf(bills, ({ paid_amount }) => toMinor(paid_amount ?? 0, factor));
  return toMinor(billedAmounts(order).total, factor) < collected;
}

/** The approver is taken from the first of `approverFields` that has a value. */
export function readPinOffer(
  body: Fields,
  { address }: Requester,
  approverFields = ['approver_id', 'manager_id', 'user_id'],
): PinOffer {
  const approverId = approverFields.map((field) => readOptionalId(body[field], field)?.trim()).find(Boolean);
  return { pin: body.override_pin, address, approverId };
}

/** The slow PIN comparison before the transaction is done only for a PIN that is non-empty text. */
export function offersTextPin({ pin }: PinOffer): boolean {
  return typeof pin === 'string' && pin !== '';
}
