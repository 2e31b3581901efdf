import { TERMINAL_ITEM_STATUSES } from '../../rules/orders/item-statuses.ts';
import { COST_KNOWN, LINE_REVENUE } from './settled-lines.ts';

/** The orders `o` that were created in [`@start`, `@end`) and not cancelled. */
export const PLACED_IN_WINDOW = "o.created_at >= @start AND o.created_at < @end AND o.status <> 'cancelled'";

/**
 * Defines `live_lines` in a WITH clause: what those orders hold now, paid or not. Unlike `settled_lines`, whose cost
 * columns it shares, it dates a line by its order and leaves a refunded one out.
 */
export const LIVE_LINES = `live_lines AS (
  SELECT i.order_id, o.user_id, i.product_id, i.product_name, i.quantity, i.subtotal, ${LINE_REVENUE} AS revenue,
    ${COST_KNOWN} AS cost_known, IIF(${COST_KNOWN}, i.ingredient_cost, NULL) AS cost
  FROM orders AS o CROSS JOIN order_items AS i ON i.order_id = o.id
  WHERE ${PLACED_IN_WINDOW} AND COALESCE(i.status, '') NOT IN ('${TERMINAL_ITEM_STATUSES.join("', '")}'))`;
