/** Keeps an open order's status in step with the kitchen's work on its lines. */
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { isKdsEnabled } from '../../db/settings/switches.ts';
import { sql, updateRow } from '../../db/sql.ts';
import { now, toDbTimestamp } from '../../db/timestamps.ts';
import { DAY_MS } from '../../rules/durations.ts';
import { isOneOf } from '../../rules/fields.ts';
import {
  deriveOrderStatusFromItems,
  OPEN_ORDER_STATUSES,
  type OpenOrderStatus,
  ORDER_TYPES,
} from '../../rules/orders/item-statuses.ts';
import { recordOrderAudit } from './audit.ts';

const COMPLETED_KDS_PROJECTION_WINDOW_MS = DAY_MS;

type OrderProgress = Pick<OrderRow, 'id' | 'type' | 'status' | 'cooking_started_at' | 'served_at'>;
type StartedStatus = Exclude<OpenOrderStatus, 'pending'>;

interface Reconciliation {
  changed: boolean;
  /** Both statuses are null when there is no such order. */
  previousStatus: OrderRow['status'] | null;
  status: OrderRow['status'] | null;
}

/** An order that was paid before its food was out stays in the kitchen's view if it was placed at or after this. */
export function completedKdsProjectionCutoff(time = Date.now()): string {
  return toDbTimestamp(time - COMPLETED_KDS_PROJECTION_WINDOW_MS);
}

/**
 * The first and the last time at which such an order was placed. After a power cut, the clock of a computer with an empty
 * battery starts years back, and all orders of those years would count as placed after the first.
 */
export function completedKdsProjectionSpan(time = Date.now()): [from: string, to: string] {
  return [completedKdsProjectionCutoff(time), toDbTimestamp(time + COMPLETED_KDS_PROJECTION_WINDOW_MS)];
}

/** Runs in the caller's transaction and announces nothing. */
export function reconcileActiveOrderStatusFromItems(orderId: number, actorUserId: string): Reconciliation {
  const order = sql<OrderProgress>(
    'SELECT id, type, status, cooking_started_at, served_at FROM orders WHERE id = ?',
  ).get(orderId);
  const previousStatus = order?.status ?? null;
  const status = order && statusFromLines(order);
  if (!order || !status || status === previousStatus) return { changed: false, previousStatus, status: previousStatus };

  const at = now();
  updateRow<OrderRow>('orders', orderId, { status, ...progressTimes(order, status, at), updated_at: at });
  const details = { from: previousStatus, to: status, source: 'kds_reconciliation' };
  recordOrderAudit({ orderId, actorUserId, action: 'status_changed', details });
  return { changed: true, previousStatus, status };
}

function statusFromLines(order: OrderProgress): StartedStatus | null {
  if (!isKdsEnabled() || !isOneOf(OPEN_ORDER_STATUSES, order.status) || !isOneOf(ORDER_TYPES, order.type)) return null;
  const derived = deriveOrderStatusFromItems(
    sql<Pick<OrderItemRow, 'status' | 'quantity'>>('SELECT status, quantity FROM order_items WHERE order_id = ?').all(
      order.id,
    ),
  );
  if (derived !== 'pending') return derived;
  // An order that the kitchen has started never returns to "pending".
  return order.status === 'pending' ? null : 'preparing';
}

function progressTimes(order: OrderProgress, status: StartedStatus, at: string): Partial<OrderRow> {
  switch (status) {
    case 'preparing':
      return { cooking_started_at: order.cooking_started_at || at, ready_at: null, served_at: null };
    case 'ready':
      return { ready_at: at, served_at: null };
    case 'served':
      return { served_at: order.served_at || at };
  }
}
