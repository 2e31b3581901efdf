/** Bills an order on request, or brings its open bill back in line with it. */
import { withTxn } from '../../db/connection.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { now } from '../../db/timestamps.ts';
import { completing, refuse } from '../../rules/refusal.ts';
import { emit } from '../events.ts';
import { parseRowJson, requireOrder } from '../orders/records.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';
import { getOrderWithItems } from './bill-lines.ts';
import { billedAmounts, createBill, discountOf } from './creation.ts';
import { balanceOf, findFirstBill, isExactlyCovered, isOpenBill, requireBill, updateBill } from './records.ts';
import { completeExactBalanceSettlement } from './settlement.ts';

/**
 * Billing an order happens in one transaction: the order is loaded, then its first bill is either
 * created or caught up with the order. Catching up recomputes the amounts and writes the row only
 * when one of the columns below, or the charges breakdown, differs. A bill that its payments cover
 * exactly can then be settled in that transaction. The answer, with the order and its lines, is
 * read after the transaction.
 */
const COMPARED_AMOUNTS = [
  'discount_amount',
  'subtotal',
  'tax_amount',
  'delivery_charge',
  'packaging_charge',
  'service_charge',
  'total',
] as const;

export function generateBill(orderId: unknown) {
  if (!orderId) refuse(400, 'Order ID is required');
  // Zero and an empty string already got 400; an object, a list or `true` ends here as an order
  // that does not exist.
  if (typeof orderId !== 'number' && typeof orderId !== 'string') refuse(404, 'Order not found');
  const { bill, isNew } = withTxn(() => {
    const order = requireOrder(orderId);
    const existing = findFirstBill(order.id);
    emit('orderChanged', { orderId: order.id });
    return { bill: existing ? catchUp(existing, order) : createBill(order), isNew: !existing };
  });
  return completing(() => ({
    isNew,
    bill: { ...parseRowJson(bill), order: getOrderWithItems(bill.order_id, bill.id) },
  }));
}

/** Updates an open bill from its order. Split checks are skipped: `syncUnpaidBillsForOrder` updates them together. */
function catchUp(stored: BillRow, order: OrderRow): BillRow {
  if (stored.split_group_id || !isOpenBill(stored)) return stored;
  const factor = getTenantMinorUnitFactor();
  const amounts = billedAmounts(order);
  // A null amount counts as 0 and an empty breakdown as null, so these differences alone cause no
  // write.
  const changed =
    COMPARED_AMOUNTS.some((column) => (stored[column] ?? 0) !== amounts[column]) ||
    (stored.charges_breakdown || null) !== amounts.charges_breakdown;
  const balance = balanceOf(amounts.total, stored.paid_amount, factor);
  const bill = changed ? updateBill(stored, { ...amounts, ...discountOf(order), balance, updated_at: now() }) : stored;

  // Also when nothing changed: the kitchen-delivery gate may have blocked an earlier settlement.
  if (isExactlyCovered(bill, factor) && (changed || bill.payment_status !== 'unpaid')) {
    completeExactBalanceSettlement(bill.id);
  }
  // Read again, because settlement gets only the id and `bill` would still hold the row from
  // before it.
  return requireBill(bill.id);
}
