/** Writes priced lines into an order and draws their stock. The order's totals are left to the caller. */
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { insertRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import { getCurrencyFractionDigits } from '../../rules/regional/currencies.ts';
import type { ItemTaxResult } from '../../rules/tax/document.ts';
import { calculateItemTax } from '../tax/document-taxes.ts';
import { getTenantTaxContext } from '../tax/tax-settings.ts';
import { insertOrderItemAddons } from './addons.ts';
import { recordOrderAudit } from './audit.ts';
import { type PricedLine, priceLine } from './line-pricing.ts';
import type { LineRequest } from './line-requests.ts';
import { drawLineStock, lineStockColumns, planLineStock, type StockPlan } from './line-stock.ts';
import { lineTaxColumns } from './line-taxes.ts';
import { markItemPriceOverridden } from './price-overrides.ts';
import { findOrderCustomer } from './records.ts';

type ReceivingOrder = Pick<OrderRow, 'id' | 'type' | 'release_status'>;

interface LineOrigin {
  order: ReceivingOrder;
  actorUserId: string;
  /** Dates the line and all that is recorded with it. */
  at: string;
  /** Runs as soon as the row exists, ahead of the line's other records. */
  onInserted?: (itemId: number) => void;
}

const NO_DRAW: StockPlan = { deduction: null, recipe: null };

/** Prices, taxes and writes lines into an order that exists, one by one, and gives their ids. */
export function insertOrderItems(
  order: OrderRow,
  requests: readonly LineRequest[],
  { actorUserId, canOverridePrice = false }: { actorUserId: string; canOverridePrice?: boolean },
): number[] {
  const tenantInfo = getTenantTaxContext();
  const customer = findOrderCustomer(order);
  const decimals = getCurrencyFractionDigits(tenantInfo.currency);
  return requests.map((request) => {
    const line = priceLine(request, { isOnlineOrder: Boolean(order.online_platform), canOverridePrice, decimals });
    const tax = calculateItemTax(tenantInfo, line.product, line.subtotal, customer);
    return writeLine(line, tax, { order, actorUserId, at: now() });
  });
}

/** An order that is held back from the kitchen takes no stock until it is released. */
export function writeLine(line: PricedLine, tax: ItemTaxResult, origin: LineOrigin): number {
  const { order, at } = origin;
  const isDeferred = isUnreleasedOrderRow(order);
  const kept = line.request.preserveSelections;
  const plan = isDeferred ? { ...kept, ...NO_DRAW } : (kept ?? planLineStock(line, order.type));
  const itemId = insertRow<OrderItemRow>('order_items', {
    order_id: order.id,
    ...saleColumns(line),
    ...lineTaxColumns(line.subtotal, tax),
    ...lineStockColumns(line, plan),
    status: 'pending',
    created_at: at,
    updated_at: at,
  });
  insertOrderItemAddons(itemId, line.request.addons, at);
  origin.onInserted?.(itemId);
  if (line.overrideReason) recordOverride(itemId, line, line.overrideReason, origin);
  if (!isDeferred) drawLineStock(itemId, plan, line.request.addons, origin);
  return itemId;
}

function saleColumns(line: PricedLine): Partial<OrderItemRow> {
  const { request, product, variant } = line;
  return {
    product_id: product.id,
    variant_id: variant?.id ?? null,
    product_name: product.name,
    product_sku: product.sku,
    unit_price: line.unitPrice,
    quantity: line.quantity,
    subtotal: line.subtotal,
    discount_amount: line.discount,
    variant_selection: variantSelectionSnapshot(line),
    modifier_selection: JSON.stringify(request.modifier_selection || null),
    special_instructions: request.special_instructions || null,
  };
}

/** A catalog variant is recorded with its base price, also on a line that was sold at its online price. */
function variantSelectionSnapshot({ request, variant }: PricedLine): string {
  if (!variant || request.preserveSelections) return JSON.stringify(request.variant_selection || null);
  return JSON.stringify({ id: variant.id, name: variant.name, price: Number(variant.price), sku: variant.sku });
}

function recordOverride(itemId: number, line: PricedLine, reason: string, { order, actorUserId, at }: LineOrigin) {
  markItemPriceOverridden(itemId, { originalUnitPrice: line.menuUnitPrice, reason, actorUserId, at });
  recordOrderAudit({
    orderId: order.id,
    orderItemId: itemId,
    actorUserId,
    action: 'item_price_overridden',
    details: { original_unit_price: line.menuUnitPrice, new_unit_price: line.unitPrice, reason },
  });
}
