/** Names, replaces or clears an open order's customer. Its discount stays as it is, whoever it was given for. */
import { withTxn } from '../../db/connection.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import type { CustomerRow } from '../../db/rows/customers.ts';
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, fieldsOf } from '../../rules/fields.ts';
import { hasEnded } from '../../rules/orders/item-statuses.ts';
import { Refusal } from '../../rules/refusal.ts';
import { readSnapshot } from '../../rules/tax/records.ts';
import { isOpenBill, listOrderBills, updateBill } from '../billing/records.ts';
import { syncUnpaidBillsForOrder } from '../billing/resync.ts';
import { getOrderStampRedemptionCustomer, StampRewardError } from '../customers/stamps/gifts.ts';
import { emit } from '../events.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { lineTaxColumns, recalcItemTaxFromSavedSnapshot } from '../orders/line-taxes.ts';
import { findOrderCustomer, parseRowJson, requireOrder } from '../orders/records.ts';
import { repriceOrder } from '../orders/repricing.ts';
import { calculateOrderTotals } from '../orders/totals.ts';
import { readOptionalId } from '../orders/validation.ts';
import { assertScheduledOrderUnpaidForEdit } from '../scheduling/schedule.ts';
import { getTenantTaxContext } from '../tax/tax-settings.ts';
import { isBillInSettlement } from './order-gates.ts';

export function changeOrderCustomer(orderId: string, body: Fields, actorUserId: string) {
  return withTxn(() => {
    const order = requireOrder(orderId);
    const customer_id = readOptionalId(body.customer_id, 'customer_id');
    const customer = findOrderCustomer({ customer_id });
    if (customer_id && !customer) throw new Refusal(404, 'Customer not found');
    const bills = listOrderBills(order.id);
    assertCustomerMayChange(order, bills, customer_id);

    retaxIncompleteOrder(order, customer);
    const { updated_at } = repriceOrder(order, { changes: { customer_id } });
    // Cashback and stamps go to the bill's customer.
    for (const bill of bills.filter(isOpenBill)) updateBill(bill, { customer_id, updated_at });
    syncUnpaidBillsForOrder(order.id);

    const details = { previous_customer_id: order.customer_id, customer_id };
    recordOrderAudit({ orderId: order.id, actorUserId, action: 'customer_updated', details });
    emit('orderChanged', { orderId: order.id, change: 'order.updated' });
    return { order: { ...parseRowJson(requireOrder(order.id)), customer } };
  });
}

function assertCustomerMayChange(order: OrderRow, bills: readonly BillRow[], customerId: string | null): void {
  if (hasEnded(order)) throw new Refusal(400, 'Cannot update customer on a completed or cancelled order');
  assertScheduledOrderUnpaidForEdit(order);
  if (bills.some(isBillInSettlement)) {
    throw new Refusal(409, 'Cannot change customer once a bill has payments, a split, or a refund');
  }
  const giftOwner = getOrderStampRedemptionCustomer(order.id);
  if (giftOwner && giftOwner !== customerId) {
    const message = 'This order has a stamp-card gift for its customer; cancel that line first';
    throw new StampRewardError(409, message, 'STAMPS_GIFT_ON_ORDER');
  }
}

/** Runs only when some line has no usable tax snapshot. The lines that have one are then taxed again from it. */
function retaxIncompleteOrder(order: OrderRow, customer: CustomerRow | null): void {
  const tenantInfo = getTenantTaxContext();
  if (!tenantInfo.taxes_enabled) return;
  const { activeItems } = calculateOrderTotals(order.id);
  if (activeItems.every(({ tax_snapshot }) => fieldsOf(readSnapshot(tax_snapshot)?.lines[0]).categoryId)) return;
  for (const line of activeItems) {
    const subtotal = line.subtotal ?? 0;
    const tax = recalcItemTaxFromSavedSnapshot(tenantInfo, line.tax_snapshot, subtotal, customer);
    if (tax) updateRow<OrderItemRow>('order_items', line.id, { ...lineTaxColumns(subtotal, tax), updated_at: now() });
  }
}
