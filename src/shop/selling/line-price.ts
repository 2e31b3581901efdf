/** Sells one placed line at another price. Its add-ons, its discount, its stock and its kitchen status stay. */
import { withTxn } from '../../db/connection.ts';
import type { OrderItemRow } from '../../db/rows/sales.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { hasEnded, isTerminalItemStatus } from '../../rules/orders/item-statuses.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { roundToPlaces } from '../../rules/rounding.ts';
import { listOrderBills } from '../billing/records.ts';
import { emit } from '../events.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { markItemPriceOverridden, parsePriceOverrideInput } from '../orders/price-overrides.ts';
import { findOrderItem, requireOrder } from '../orders/records.ts';
import { repriceOrder } from '../orders/repricing.ts';
import { assertScheduledOrderUnpaidForEdit } from '../scheduling/schedule.ts';
import { getTenantFractionDigits } from '../settings/regional.ts';
import { findUnpaidBill, followOrderFigures } from './open-bill.ts';
import { isBillInSettlement, type LinePath, type OrderAndLine } from './order-gates.ts';
import { lineAnswer, lineBase, retaxedColumns } from './placed-lines.ts';

/**
 * Rebuilds the line from its base at the new price, then brings the order and its unpaid bill into
 * step. The input is parsed before the transaction, so a bad price or reason touches no rows.
 */
export function overrideLinePrice(path: LinePath, body: unknown, actorUserId: string) {
  const decimals = getTenantFractionDigits();
  const { price, reason } = parsePriceOverrideInput(body, decimals);

  return withTxn(() => {
    const { order, line } = requireOverridableLine(path);
    // Only the unit price is swapped in this copy. Add-ons and quantity still count towards the
    // base as before.
    const base = lineBase({ ...line, unit_price: price });
    // The discount keeps its amount, but cannot exceed the new base. With a discount of 5, a base
    // of 12 gives a subtotal of 7, while a base of 3 cuts the discount to 3 and the subtotal to 0.
    // No discount counts as 0.
    const discount = roundToPlaces(Math.min(line.discount_amount ?? 0, base), decimals);
    const subtotal = Math.max(0, roundToPlaces(base - discount, decimals));
    const at = now();
    updateRow<OrderItemRow>('order_items', line.id, {
      ...retaxedColumns(order, line, subtotal),
      unit_price: price,
      discount_amount: discount,
      updated_at: at,
    });
    // The original price survives repeated overrides. Going from 10 to 8 and then to 6, the second
    // override still records 10 as the original and 8 as the previous price. The line object still
    // holds the values read before the update, so unit_price here is the old price.
    const originalUnitPrice = (line.price_overridden ? line.original_unit_price : null) ?? line.unit_price;
    markItemPriceOverridden(line.id, { originalUnitPrice, reason, actorUserId, at });

    const repriced = repriceOrder(order);
    // Looked up after repricing so that the bill takes the new figures. An order without an unpaid
    // bill is simply repriced.
    const bill = findUnpaidBill(order);
    if (bill) followOrderFigures(bill, repriced);
    const details = {
      original_unit_price: originalUnitPrice,
      previous_unit_price: line.unit_price,
      new_unit_price: price,
      reason,
    };
    recordOrderAudit({
      orderId: order.id,
      orderItemId: line.id,
      actorUserId,
      action: 'item_price_overridden',
      details,
    });
    emit('orderChanged', { orderId: order.id, change: 'order.updated' });
    return lineAnswer(line);
  });
}

/**
 * Order and bill conditions come before the line lookup, so an ended or settling order is refused
 * whatever item was named. The checks run inside the transaction, which keeps them valid for the
 * write that follows.
 */
function requireOverridableLine({ orderId, itemId }: LinePath): OrderAndLine {
  const order = requireOrder(orderId);
  if (hasEnded(order)) throw new Refusal(400, 'Cannot override prices on a completed or cancelled order');
  assertScheduledOrderUnpaidForEdit(order);
  if (listOrderBills(order.id).some(isBillInSettlement)) {
    throw new Refusal(409, 'Prices cannot be overridden once a bill has payments, a split, or a refund');
  }
  const line = findOrderItem(order.id, itemId) ?? refuse(404, 'Item not found');
  if (isTerminalItemStatus(line.status))
    throw new Refusal(400, 'Cannot override the price of a cancelled or voided item');
  return { order, line };
}
