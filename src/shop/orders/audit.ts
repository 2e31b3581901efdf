/** The append-only log of who changed an order. Its ids rise with time, so they also serve as versions of a line. */
import type { OrderAuditRow } from '../../db/rows/sales.ts';
import { JSON_LIST, sql, sqlValue } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { fieldsOf, parseJson } from '../../rules/fields.ts';

type OrderAuditAction =
  | 'converted_to_takeaway'
  | 'customer_updated'
  | 'item_cancelled'
  | 'item_discount_applied'
  | 'item_discount_removed'
  | 'item_edited'
  | 'item_price_overridden'
  | 'item_restored'
  | 'item_voided'
  | 'items_added'
  | 'kitchen_delivery_override'
  | 'offline_sale_synced'
  | 'order_charge_updated'
  | 'order_discount_applied'
  | 'order_released'
  | 'order_scheduled'
  | 'order_sent_to_payment'
  | 'refund_issued'
  | 'release_blocked'
  | 'schedule_updated'
  | 'status_changed';

interface OrderAuditEvent {
  orderId: number;
  orderItemId?: number | null;
  actorUserId: string;
  action: OrderAuditAction;
  details?: object;
}

/** What the log says of a set of lines, by line id. */
interface LineHistory {
  editVersions: Map<number, number>;
  /** The lines that an edit replaced. */
  superseded: Set<number>;
  /** From a replacement to the line it replaced. */
  predecessors: Map<number, number>;
}

/** Call it in the transaction of the change, so that both are stored or neither. */
export function recordOrderAudit({ orderId, orderItemId, actorUserId, action, details }: OrderAuditEvent): void {
  sql(
    `INSERT INTO order_audit_log (order_id, order_item_id, actor_user_id, action, details_json, created_at)
     VALUES (?, ?, ?, ?, ?, ?)`,
  ).run(orderId, orderItemId ?? null, actorUserId, action, details ? JSON.stringify(details) : null, now());
}

export function getOrderItemEditVersion(orderId: number, itemId: number): number {
  const newest = sqlValue<number | null>(
    'SELECT MAX(id) FROM order_audit_log WHERE order_id = ? AND order_item_id = ?',
  );
  return newest.get(orderId, itemId) ?? 0;
}

export function isOrderItemSuperseded(itemId: number): boolean {
  return readLineHistory([itemId]).superseded.has(itemId);
}

export function readLineHistory(itemIds: readonly number[]): LineHistory {
  const history: LineHistory = { editVersions: new Map(), superseded: new Set(), predecessors: new Map() };
  const events = sql<Pick<OrderAuditRow, 'id' | 'action' | 'details_json'> & { order_item_id: number }>(
    `SELECT id, order_item_id, action, details_json FROM order_audit_log WHERE order_item_id IN ${JSON_LIST} ORDER BY +id`,
  ).all(JSON.stringify(itemIds));

  for (const { id, order_item_id, action, details_json } of events) {
    history.editVersions.set(order_item_id, id);
    if (action !== 'item_edited') continue;
    const { superseded, new_item_id } = fieldsOf(parseJson(details_json));
    if (superseded !== true) continue;
    history.superseded.add(order_item_id);
    if (typeof new_item_id === 'number') history.predecessors.set(new_item_id, order_item_id);
  }
  return history;
}
