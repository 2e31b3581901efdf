import { MINUTE_MS } from '../rules/durations.ts';
import { sqlValue } from './sql.ts';
import { parseDbTimestamp } from './timestamps.ts';

/** How long a voided line stays on the kitchen's boards, so that the cook sees it struck out. */
export const KDS_VOIDED_ITEM_VISIBILITY_MS = 15 * MINUTE_MS;

export const UNRELEASED_KDS_ORDER_ITEM_ERROR = 'Scheduled order has not been released to the kitchen yet';

export function isVoidedItemKdsVisible(voidedAt: string | null | undefined): boolean {
  return !voidedAt || Math.abs(Date.now() - parseDbTimestamp(voidedAt).getTime()) < KDS_VOIDED_ITEM_VISIBILITY_MS;
}

export function hasActiveUnservedOrderItems(orderId: number | string): boolean {
  const activeLine = sqlValue<1>(
    "SELECT 1 FROM order_items WHERE order_id = ? AND status IN ('pending', 'preparing', 'ready') LIMIT 1",
  );
  return activeLine.get(orderId) !== undefined;
}
