/** Puts a cancelled line back. The kitchen sees it as a new one. */
import { withTxn } from '../../db/connection.ts';
import type { BillRow } from '../../db/rows/billing.ts';
import type { OrderItemAddonRow, OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { hasEnded, isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import { Refusal } from '../../rules/refusal.ts';
import { listOrderBills } from '../billing/records.ts';
import { syncUnpaidBillsForOrder } from '../billing/resync.ts';
import { findAddon } from '../catalog/lookups.ts';
import { loadProductVariant } from '../catalog/variant-resolution.ts';
import { assertRestoredGiftAffordable, assertRestoredGiftOwned } from '../customers/stamps/gifts.ts';
import { emit } from '../events.ts';
import { findAccount } from '../identity/accounts.ts';
import { hasPermission } from '../identity/authorization.ts';
import { listLineAddons, orderItemAddonStockLines } from '../orders/addons.ts';
import { isOrderItemSuperseded, recordOrderAudit } from '../orders/audit.ts';
import { drawLineStock, lineStockColumns, planLineStock } from '../orders/line-stock.ts';
import { loadProductForTax } from '../orders/line-taxes.ts';
import { repriceOrder } from '../orders/repricing.ts';
import { reconcileActiveOrderStatusFromItems } from '../orders/status.ts';
import { assertScheduledOrderUnpaidForEdit } from '../scheduling/schedule.ts';
import { type LinePath, requireOrderAndLine } from './order-gates.ts';
import { pricedAddon, storedOrderAnswer } from './placed-lines.ts';
import { moveRecordedStock } from './recorded-stock.ts';

export function restoreLine(path: LinePath, actorUserId: string) {
  return withTxn(() => {
    const { order, line } = requireOrderAndLine(path);
    assertMayRestore(order, actorUserId);
    if (line.status !== 'cancelled') return storedOrderAnswer(order.id);
    if (isOrderItemSuperseded(line.id)) throw new Refusal(400, 'Superseded order items cannot be restored');

    if (!isUnreleasedOrderRow(order)) takeStock(order, line, actorUserId);
    updateRow<OrderItemRow>('order_items', line.id, { status: 'pending', updated_at: now() });
    assertRestoredGiftOwned(order.id, line.id);
    assertRestoredGiftAffordable(line.id);

    repriceOrder(order);
    syncUnpaidBillsForOrder(order.id);
    recordOrderAudit({ orderId: order.id, orderItemId: line.id, actorUserId, action: 'item_restored' });
    reconcileActiveOrderStatusFromItems(order.id, actorUserId);
    emit('orderChanged', { orderId: order.id, change: 'order.item_restored' });
    return storedOrderAnswer(order.id);
  });
}

function assertMayRestore(order: OrderRow, userId: string): void {
  if (findAccount(userId)?.is_active !== 1 || !hasPermission(userId, 'orders.item.restore')) {
    throw new Refusal(403, 'Only owner or manager can restore items');
  }
  if (hasEnded(order)) throw new Refusal(400, 'Cannot restore items on completed or cancelled orders');
  assertScheduledOrderUnpaidForEdit(order);
  if (listOrderBills(order.id).some(blocksRestore)) throw new Refusal(400, 'Cannot restore items on a paid order');
}

/** A check of a split that was closed at a total of zero opens again when its line comes back. */
function blocksRestore({ payment_status, paid_amount, split_group_id, total }: BillRow): boolean {
  if (paid_amount > 0) return true;
  return payment_status === 'paid' ? !split_group_id || total > 0 : (payment_status ?? 'unpaid') !== 'unpaid';
}

function takeStock(order: OrderRow, line: OrderItemRow, actorUserId: string): void {
  if (missedTheRelease(line)) drawFromCatalog(order, line, actorUserId);
  else moveRecordedStock(line, { direction: 'deplete', reason: 'Cancelled item restored', actorUserId });
}

/**
 * Whether the line was cancelled before the order's release, and so has no stock deduction on record. Audit ids are
 * compared, because timestamps can be equal.
 */
function missedTheRelease({ id, order_id }: OrderItemRow): boolean {
  const missed = sqlValue<0 | 1 | null>(
    `SELECT MAX(id) FILTER (WHERE action = 'item_cancelled' AND order_item_id = @id)
          < MAX(id) FILTER (WHERE action = 'order_released')
     FROM order_audit_log WHERE order_id = @order_id`,
  );
  return missed.get({ id, order_id }) === 1;
}

function drawFromCatalog(order: OrderRow, line: OrderItemRow, actorUserId: string): void {
  const variant = line.variant_id ? loadProductVariant(line.variant_id) : undefined;
  const sold = { product: loadProductForTax(line.product_id), variant: variant ?? null, quantity: line.quantity };
  const plan = planLineStock(sold, order.type);
  updateRow<OrderItemRow>('order_items', line.id, lineStockColumns(sold, plan));
  for (const row of listLineAddons(line.id)) {
    const isTracked = row.addon_id !== null && findAddon(row.addon_id)?.track_inventory === 1;
    const inventory_deducted_quantity = isTracked ? line.quantity * pricedAddon(row).quantity : 0;
    updateRow<OrderItemAddonRow>('order_item_addons', row.id, { inventory_deducted_quantity });
  }
  drawLineStock(line.id, plan, orderItemAddonStockLines(line.id), { actorUserId, at: now() });
}
