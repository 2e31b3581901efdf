/**
 * The one operation that sends a scheduled or pay-first order to the kitchen. Its checks and writes are one synchronous
 * transaction. So if the sweep, a payment and a member of staff all release one order, only the first takes its stock.
 */
import { setMaxListeners } from 'node:events';
import { withTxn } from '../../db/connection.ts';
import { hasActiveUnservedOrderItems } from '../../db/kitchen-lines.ts';
import type { OrderRow } from '../../db/rows/sales.ts';
import { isKdsEnabled } from '../../db/settings/switches.ts';
import { sqlValue, updateRow } from '../../db/sql.ts';
import { parseDbTimestamp, toDbTimestamp } from '../../db/timestamps.ts';
import { PendingWork } from '../../platform/pending-work.ts';
import { seam } from '../../platform/seam.ts';
import { isOneOf } from '../../rules/fields.ts';
import { hasEnded } from '../../rules/orders/item-statuses.ts';
import { emit } from '../events.ts';
import { recordOrderAudit } from '../orders/audit.ts';
import { requireOrder } from '../orders/records.ts';
import { isOrderPaidFor } from './order-payments.ts';
import { isCatalogOrStockHoldError, releaseLines } from './release-lines.ts';
import { requireScheduledOrder, ScheduledOrderError } from './schedule.ts';

/** Prints a released order's kitchen tickets if the store wants that, and tells whether all printed. Never fails. */
export const releasedOrderPrinter = seam<(orderId: number, signal: AbortSignal) => Promise<boolean>>(
  'the kitchen ticket of a released order',
);

/** The tickets on their way to the kitchen, for which nobody may be waiting any more. */
export const ticketsUnderWay = new PendingWork();
/** Passes when a shutdown has waited long enough for them, and cancels the rest. */
export const ticketDeadline = new AbortController();
// However many wait for a printer that is off, they are no leak.
setMaxListeners(0, ticketDeadline.signal);

export type SweepTrigger = 'startup' | 'sweep' | 'resume';

interface ReleaseOptions {
  /** All but "manual" are automatic: they skip an order where staff would be refused, and wait for its time. */
  readonly trigger: 'manual' | 'payment' | SweepTrigger;
  readonly actorUserId?: string | null;
  readonly nowMs?: number;
}

type Attempt = ReleaseOptions & { readonly nowMs: number };

type SkipReason = 'terminal_order_status' | 'awaiting_payment' | 'already_blocked' | 'not_due';

type Decision =
  | { outcome: 'released' | 'already_released'; reason?: undefined }
  | { outcome: 'blocked'; reason: string }
  | { outcome: 'skipped'; reason: SkipReason };

export type Release = Decision & { order: OrderRow };

export async function releaseScheduledOrder(orderId: number | string, options: ReleaseOptions): Promise<Release> {
  const release = releaseWithoutTicket(orderId, options);
  await printReleased(release);
  return release;
}

/** An order that the catalog no longer allows is not refused but blocked, and then moves on only by a manual release. */
export function releaseWithoutTicket(orderId: number | string, options: ReleaseOptions): Release {
  const attempt = { ...options, nowMs: options.nowMs ?? Date.now() };
  return withTxn(() => {
    const order = requireScheduledOrder(orderId);
    const decision = reasonToLeave(order, attempt) ?? releaseOrBlock(order, attempt);
    return { ...decision, order: requireOrder(order.id) };
  });
}

/** Uses the database only before it first waits. */
export async function printReleased({ outcome, order }: Release): Promise<boolean> {
  return outcome === 'released' && ticketsUnderWay.track(releasedOrderPrinter.get()(order.id, ticketDeadline.signal));
}

export function blockOrder(orderId: number, reason: string, at: string): void {
  updateRow<OrderRow>('orders', orderId, { release_status: 'blocked', release_blocked_reason: reason, updated_at: at });
  emit('orderChanged', { orderId, change: 'order.release_blocked' });
}

/** The reason not to release the order; undefined when it may be released. */
function reasonToLeave(order: OrderRow, { trigger, nowMs }: Attempt): Decision | undefined {
  const manual = trigger === 'manual';
  if (hasEnded(order)) {
    if (!manual) return skipped('terminal_order_status');
    throw new ScheduledOrderError(409, `Cannot release a ${order.status} order`, 'INVALID_ORDER_STATUS');
  }
  if (order.release_status === 'released') return { outcome: 'already_released' };

  if (order.dispatch_policy === 'on_payment' && !isOrderPaidFor(order.id)) {
    if (!manual) return skipped('awaiting_payment');
    throw new ScheduledOrderError(
      409,
      'Multi-counter orders cannot be released to the kitchen before full payment is completed.',
      'ORDER_NOT_PAID',
    );
  }

  if (manual) {
    if (isOneOf(['scheduled', 'blocked'], order.release_status)) return undefined;
    const message = `Order cannot be released from state "${order.release_status}"`;
    throw new ScheduledOrderError(409, message, 'INVALID_RELEASE_STATUS');
  }
  if (order.release_status !== 'scheduled') return skipped('already_blocked');
  const isDue = !order.scheduled_for || parseDbTimestamp(order.scheduled_for).getTime() <= nowMs;
  return isDue ? undefined : skipped('not_due');
}

function skipped(reason: SkipReason): Decision {
  return { outcome: 'skipped', reason };
}

function releaseOrBlock(order: OrderRow, { trigger, actorUserId: asker, nowMs }: Attempt): Decision {
  const at = toDbTimestamp(nowMs);
  const actorUserId = resolveReleaseActorUserId(asker ?? null, order.user_id);
  const audit = (action: 'order_released' | 'release_blocked', outcome: object) => {
    const origin = { trigger, initiated_by: asker ? 'staff' : 'server_sweep', scheduled_for: order.scheduled_for };
    if (actorUserId) recordOrderAudit({ orderId: order.id, actorUserId, action, details: { ...origin, ...outcome } });
  };

  try {
    withTxn(() => releaseLines(order, actorUserId, at));
  } catch (error) {
    if (!isCatalogOrStockHoldError(error)) throw error;
    const reason = error.message || 'Scheduled release blocked due to stock or catalog issue.';
    blockOrder(order.id, reason, at);
    audit('release_blocked', { reason });
    return { outcome: 'blocked', reason };
  }

  const released_at = new Date(nowMs).toISOString();
  updateRow<OrderRow>('orders', order.id, {
    release_status: 'released',
    released_at,
    release_blocked_reason: null,
    ...(completesAtRelease(order)
      ? { status: 'completed', completed_at: order.completed_at ?? at }
      : { status: 'pending' }),
    updated_at: at,
  });
  audit('order_released', { released_at });
  emit('orderChanged', { orderId: order.id, change: 'order.released' });
  return { outcome: 'released' };
}

/** A paid order that is not for a table and needs no more kitchen work is completed at its release. */
function completesAtRelease({ id, type, table_id }: OrderRow): boolean {
  const kitchenIsDone = !isKdsEnabled() || !hasActiveUnservedOrderItems(id);
  return isOrderPaidFor(id) && kitchenIsDone && type !== 'dine_in' && !table_id;
}

/** The stock ledgers must name someone: whoever asked, else the order's creator, else the most senior of the staff. */
function resolveReleaseActorUserId(preferredActorId: string | null, orderCreatorId: string | null): string | undefined {
  return sqlValue<string>(
    `SELECT id FROM users
     ORDER BY id IS ? DESC, id IS ? DESC, CASE role WHEN 'owner' THEN 0 WHEN 'manager' THEN 1 ELSE 2 END,
       is_active DESC, rowid
     LIMIT 1`,
  ).get(preferredActorId, orderCreatorId);
}
