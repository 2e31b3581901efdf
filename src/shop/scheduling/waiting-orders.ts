/** What staff do with an order that waits for the kitchen: give it another time, or send it now. */
import { withTxn } from '../../db/connection.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { hasEnded, isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import { Refusal } from '../../rules/refusal.ts';
import { emit } from '../events.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { type HydratedOrder, hydrateOrder } from '../orders/hydration.ts';
import { requireOrder } from '../orders/records.ts';
import { printReleased, releaseWithoutTicket } from './release.ts';
import { isKitchenTimeGiven, readKitchenTime, requireScheduledOrder, ScheduledOrderError } from './schedule.ts';

/** A blocked order takes the new time but stays blocked: the sweep would block it again for the same reason. */
export function rescheduleOrder(orderId: string, scheduledFor: unknown, actorUserId: string): HydratedOrder {
  if (!isKitchenTimeGiven(scheduledFor)) {
    throw new ScheduledOrderError(
      400,
      'scheduled_for is required. Use Release now to send the order to the kitchen immediately.',
      'INVALID_FORMAT',
    );
  }
  withTxn(() => {
    const order = requireScheduledOrder(orderId);
    assertWaiting(order);
    const { scheduledForUtc, timezone } = readKitchenTime(order.type, scheduledFor);
    updateRow<OrderRow>('orders', order.id, {
      scheduled_for: scheduledForUtc,
      release_blocked_reason: order.release_status === 'blocked' ? order.release_blocked_reason : null,
      updated_at: now(),
    });
    recordOrderAudit({
      orderId: order.id,
      actorUserId,
      action: 'schedule_updated',
      details: {
        previous_scheduled_for: order.scheduled_for,
        scheduled_for: scheduledForUtc,
        previous_release_status: order.release_status,
        release_status: order.release_status,
        timezone,
      },
    });
    emit('orderChanged', { orderId: order.id, change: 'order.schedule_updated' });
  });
  return hydrateOrder(requireOrder(orderId));
}

/** Uses the database only before it first waits, which is for the kitchen's printer. A shutdown ends that wait. */
export async function releaseOrderNow(orderId: string, actorUserId: string, shutdown?: AbortSignal) {
  const release = releaseWithoutTicket(orderId, { trigger: 'manual', actorUserId });
  const order = hydrateOrder(release.order);
  if (release.outcome === 'blocked') throw new Refusal(409, release.reason, { code: 'RELEASE_BLOCKED', order });
  const cutShort = new Promise<false>((resolve) => shutdown?.addEventListener('abort', () => resolve(false)));
  const kot_auto_printed = await Promise.race([printReleased(release), cutShort]);
  return { order, already_released: release.outcome === 'already_released', kot_auto_printed };
}

function assertWaiting(order: OrderRow): void {
  if (hasEnded(order)) {
    throw new ScheduledOrderError(409, `Cannot reschedule a ${order.status} order`, 'INVALID_ORDER_STATUS');
  }
  if (!isUnreleasedOrderRow(order)) {
    throw new ScheduledOrderError(
      409,
      'Order has already been released to the kitchen and can no longer be rescheduled.',
      'ALREADY_RELEASED',
    );
  }
}
