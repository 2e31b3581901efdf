/** What the commands on a placed line share: its amount, its tax at a new amount, and the forms of their answers. */
import type { OrderItemAddonRow, OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { one } from '../../db/sql.ts';
import type { Major } from '../../rules/money.ts';
import { lineGrossAmount, type PricedAddon } from '../../rules/orders/line-amounts.ts';
import { listLineAddons } from '../orders/addons.ts';
import { getOrderItemEditVersion } from '../orders/audit.ts';
import { lineTaxColumns, loadProductForTax, recalcItemTaxFromSavedSnapshot } from '../orders/line-taxes.ts';
import { findOrderCustomer, findOrderItem, getEffectiveOrderItems, requireOrder } from '../orders/records.ts';
import { calculateItemTax } from '../tax/document-taxes.ts';
import { getTenantTaxContext } from '../tax/tax-settings.ts';

/** An old row may lack its price or its quantity. */
export function pricedAddon({ price, quantity }: OrderItemAddonRow): PricedAddon {
  return { price: price ?? 0, quantity: quantity || 1 };
}

/** All units with their add-ons, before any discount. */
export function lineBase({ id, unit_price, quantity }: OrderItemRow): Major {
  return lineGrossAmount(unit_price, quantity, listLineAddons(id).map(pricedAddon));
}

/** Uses the tax rules that the line was sold with. Today's catalog is used only when those are not available. */
export function retaxedColumns(order: OrderRow, line: OrderItemRow, subtotal: Major): Partial<OrderItemRow> {
  const tenantInfo = getTenantTaxContext();
  const customer = findOrderCustomer(order);
  const tax =
    recalcItemTaxFromSavedSnapshot(tenantInfo, line.tax_snapshot, subtotal, customer) ??
    calculateItemTax(tenantInfo, loadProductForTax(line.product_id), subtotal, customer);
  return { subtotal, ...lineTaxColumns(subtotal, tax) };
}

/** The line as it is now stored, with the version that an edit of it must name. */
export function lineAnswer({ id, order_id }: OrderItemRow) {
  return { item: { ...one(findOrderItem(order_id, id)), edit_version: getOrderItemEditVersion(order_id, id) } };
}

/** The order's own JSON columns stay text here; those of its lines are decoded. */
export function storedOrderAnswer(orderId: number) {
  return { order: { ...requireOrder(orderId), items: getEffectiveOrderItems(orderId) } };
}
