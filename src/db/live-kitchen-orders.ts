import { MINUTE_MS } from '../rules/durations.ts';
import { sqlValue } from './sql.ts';
import { parseDbTimestamp } from './timestamps.ts';

/** How long a voided line stays on the kitchen's boards, so that the cook sees it struck out. */
export const KDS_VOIDED_ITEM_VISIBILITY_MS = 15 * MINUTE_MS;

export const UNRELEASED_KDS_ORDER_ITEM_ERROR = 'Scheduled order has not been released to the kitchen yet';

/**
 * Selects the `id` of every order that is live in the kitchen: the open ones, and the settled ones that are still being
 * cooked. Neither half may start from the order history, so the second is joined in a fixed order from the partial index
 * of active lines, and "+" keeps the planner off the indexes of `release_status`, which nearly every order shares.
 */
export const ACTIVE_RELEASED_KDS_ORDER_IDS_SQL = `
  SELECT id FROM orders
  WHERE +release_status = 'released' AND status IN ('pending', 'preparing', 'ready', 'served')
  UNION ALL
  SELECT DISTINCT settled.id FROM order_items AS active CROSS JOIN orders AS settled ON settled.id = active.order_id
  WHERE active.status IN ('pending', 'preparing', 'ready')
    AND +settled.release_status = 'released'
    AND settled.status NOT IN ('pending', 'preparing', 'ready', 'served', 'cancelled')`;

export function isVoidedItemKdsVisible(voidedAt: string | null | undefined): boolean {
  return !voidedAt || Date.now() - parseDbTimestamp(voidedAt).getTime() < KDS_VOIDED_ITEM_VISIBILITY_MS;
}

export function hasActiveUnservedOrderItems(orderId: number | string): boolean {
  const activeLine = sqlValue<1>(
    "SELECT 1 FROM order_items WHERE order_id = ? AND status IN ('pending', 'preparing', 'ready') LIMIT 1",
  );
  return activeLine.get(orderId) !== undefined;
}
