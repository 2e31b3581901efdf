/** Turns a dine-in order into a takeaway: it leaves its table, and takes the charges of its new type. */
import { withTxn } from '../../db/connection.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { serializeAppliedCharges } from '../../rules/charges/breakdown.ts';
import { hasEnded } from '../../rules/orders/item-statuses.ts';
import { Refusal } from '../../rules/refusal.ts';
import { listOrderBills } from '../billing/records.ts';
import { syncUnpaidBillsForOrder } from '../billing/resync.ts';
import { emit } from '../events.ts';
import { freeTable } from '../floor/occupancy.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { asTakeaway, resolveEngineCharges } from '../orders/charges.ts';
import { loadOrderWithItems, requireOrder } from '../orders/records.ts';
import { repriceOrder } from '../orders/repricing.ts';
import { isBelowCollected, isPaidOrRefunded, isSplitCheck } from './order-gates.ts';

const BELOW_COLLECTED = { code: 'below_collected_funds', display_code: 'below_collected_funds' };

export function convertToTakeaway(orderId: string, actorUserId: string) {
  return withTxn(() => {
    const order = requireOrder(orderId);
    const bills = listOrderBills(order.id);
    assertConvertible(order, bills);

    const discount = order.discount_amount ?? 0;
    const takeaway = asTakeaway(order);
    const hasCharges = resolveEngineCharges(takeaway, order.subtotal, discount) !== null;
    const noCharges = { service_charge: 0, packaging_charge: 0, charges_breakdown: serializeAppliedCharges([]) };
    const repriced = repriceOrder(hasCharges ? takeaway : { ...takeaway, ...noCharges }, {
      changes: { type: 'takeaway', table_id: null },
      discount: () => discount,
    });
    if (isBelowCollected(repriced, bills)) {
      throw new Refusal(409, 'Cannot convert order below already collected payment amount', BELOW_COLLECTED);
    }
    syncUnpaidBillsForOrder(order.id);

    const details = { from_type: order.type, to_type: 'takeaway', previous_table_id: order.table_id || undefined };
    recordOrderAudit({ orderId: order.id, actorUserId, action: 'converted_to_takeaway', details });
    freeTable(order.table_id, order.id);
    emit('orderChanged', { orderId: order.id, change: 'order.type_changed' });
    return { order: { ...loadOrderWithItems(order.id), table: null } };
  });
}

function assertConvertible(order: OrderRow, bills: readonly BillRow[]): void {
  if (order.type !== 'dine_in') throw new Refusal(400, 'Only dine-in orders can be converted to takeaway');
  if (hasEnded(order)) throw new Refusal(400, 'Cannot convert a completed or cancelled order');
  if (bills.some(isSplitCheck)) throw new Refusal(409, 'A split dine-in check cannot be converted to takeaway');
  if (bills.some(isPaidOrRefunded)) throw new Refusal(409, 'Cannot convert an order with a paid or refunded bill');
}
