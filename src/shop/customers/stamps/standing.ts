/**
 * Nothing is subtracted or rewritten when a sale is undone. Every read decides again which events still count, by the
 * conditions here. They name an event `e`, its line `oi` and the line's order `o`.
 */

import { requireTenantTimezone, tenantBusinessDayStartTime } from '../../../db/settings/business-day.ts';
import { ago } from '../../../db/timestamps.ts';
import { log } from '../../../platform/log.ts';
import { businessDateForInstant, dayBoundsInTimezone } from '../../../rules/business-date.ts';
import { DAY_MS } from '../../../rules/durations.ts';
import { TERMINAL_ITEM_STATUSES } from '../../../rules/orders/item-statuses.ts';

export const EVENTS_WITH_SALES = `loyalty_stamp_events e
  LEFT JOIN order_items oi ON oi.id = e.order_item_id
  LEFT JOIN orders o ON o.id = oi.order_id`;

export const LINE_IS_LIVE = `COALESCE(oi.status, '') NOT IN ('${TERMINAL_ITEM_STATUSES.join("', '")}')`;

/** Whether the order has a bill `b` that meets the condition. */
export function orderHasBill(condition: string): string {
  // The unary plus stops the planner from using the index of payment statuses, which holds every paid bill.
  return `EXISTS (SELECT 1 FROM bills b WHERE b.order_id = o.id AND +(${condition}))`;
}

export const ORDER_IS_REFUNDED = `(${orderHasBill('1')} AND NOT ${orderHasBill("b.payment_status IS NOT 'refunded'")})`;

/**
 * A gift on an unpaid order is a reservation that ends with its business day. An order that holds only the gift
 * completes without a bill, and that gift has been handed over. Takes `@cutoff`.
 */
export const GIFT_HAS_LAPSED = `(o.created_at < @cutoff AND o.status IS NOT 'completed'
  AND NOT ${orderHasBill("b.paid_amount > 0 OR b.payment_status != 'unpaid'")})`;

/** Takes `@cutoff`. */
export const EVENT_IS_ACTIVE = `(e.order_item_id IS NULL OR (
  o.id IS NOT NULL AND ${LINE_IS_LIVE} AND o.status IS NOT 'cancelled' AND NOT ${ORDER_IS_REFUNDED}
  AND NOT (e.kind = 'redeem' AND ${GIFT_HAS_LAPSED})))`;

/** The start of the current business day. */
export function giftReservationCutoff(): string {
  try {
    const timezone = requireTenantTimezone();
    const startTime = tenantBusinessDayStartTime();
    const today = businessDateForInstant({ instant: Date.now(), timezone, startTime });
    return dayBoundsInTimezone(today, timezone, startTime)[0];
  } catch (error) {
    log.warn('[Stamps] Business day unavailable; unpaid gifts are held for 24 hours:', error);
    return ago(DAY_MS);
  }
}
