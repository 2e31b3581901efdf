/** One order as a viewer in the kitchen sees it. */
import { isVoidedItemKdsVisible } from '../../db/kitchen-lines.ts';
import type { OrderItemRow } from '../../db/rows/sales.ts';
import { sql } from '../../db/sql.ts';
import { isOneOf } from '../../rules/fields.ts';
import { findTable } from '../floor/occupancy.ts';
import { attachEffectiveAddons, parseItemJson, requireOrder } from '../orders/records.ts';
import { projectKdsItem, projectKdsOrder, projectKdsTable } from './projections.ts';
import { isLineInScope, type KitchenScope } from './scope.ts';

export function loadKitchenOrder(orderId: number, scope: KitchenScope) {
  const order = requireOrder(orderId);
  const table = order.table_id ? findTable(order.table_id) : undefined;
  const lines = sql<OrderItemRow & { category_id: string | null }>(
    `SELECT line.*, products.category_id FROM order_items AS line LEFT JOIN products ON products.id = line.product_id
     WHERE line.order_id = ? ORDER BY line.id`,
  )
    .all(orderId)
    .filter(
      (line) => isShownInKitchen(line) && isLineInScope(scope, table?.kitchen_station_id ?? null, line.category_id),
    );

  return {
    ...projectKdsOrder(order, scope.restricted),
    items: attachEffectiveAddons(lines.map(parseItemJson)).map((line) => projectKdsItem(line, scope.restricted)),
    table: projectKdsTable(table, scope.restricted),
  };
}

/** A voided line stays visible for a while, so that the cook notices and stops making it. */
export function isShownInKitchen({ status, voided_at }: Pick<OrderItemRow, 'status' | 'voided_at'>): boolean {
  if (status === 'voided') return isVoidedItemKdsVisible(voided_at);
  return !isOneOf(['completed', 'cancelled', 'void_adjustment', 'refunded'], status);
}
