/** The one way for the kitchen to change a line's status. Endpoints differ only in messages and order of tests. */
import { withTxn } from '../../db/connection.ts';
import { hasActiveUnservedOrderItems, UNRELEASED_KDS_ORDER_ITEM_ERROR } from '../../db/kitchen-lines.ts';
import type { OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { sql, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, isOneOf } from '../../rules/fields.ts';
import { hasEnded, isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { emit } from '../events.ts';
import { freeTable } from '../floor/occupancy.ts';
import { findOrder } from '../orders/records.ts';
import { reconcileActiveOrderStatusFromItems } from '../orders/status.ts';
import { isOrderPaidFor } from '../scheduling/order-payments.ts';
import { isCategoryAllowed, isKdsStationItemAllowed, type KitchenScope } from './scope.ts';

/** They form no sequence, and each may follow every other, itself included. */
const KITCHEN_STATUSES = ['pending', 'preparing', 'ready', 'served'] as const;

type KitchenStatus = (typeof KITCHEN_STATUSES)[number];

const REFUSALS = {
  item_unavailable: [404, 'Order item not found'],
  item_voided: [400, 'This item has been voided and can no longer be updated'],
  item_immutable: [400, 'This bill adjustment cannot be updated from KDS'],
  item_terminal: [400, 'This terminal item cannot be updated from KDS'],
  orphaned_order: [404, 'Order item is not attached to an order'],
  order_unreleased: [409, UNRELEASED_KDS_ORDER_ITEM_ERROR],
  station_scope_denied: [403, 'Not authorized to update this item'],
  category_scope_denied: [403, 'Not authorized to update this item'],
  status_conflict: [409, 'Item status changed; refresh and try again'],
} as const;

/** Each is also the display code of its refusal. */
type LineFault = keyof typeof REFUSALS;

interface KitchenLine extends Pick<OrderItemRow, 'id' | 'order_id' | 'status'> {
  has_product: 0 | 1;
  category_id: string | null;
  has_order: 0 | 1;
  release_status: string | null;
  kitchen_station_id: string | null;
}

type LineTest = (line: KitchenLine, scope: KitchenScope) => LineFault | false;

const TESTS = {
  product: ({ has_product }) => !has_product && 'item_unavailable',
  lock: ({ status }) => {
    if (status === 'voided') return 'item_voided';
    if (status === 'void_adjustment') return 'item_immutable';
    return isOneOf(['completed', 'cancelled', 'refunded'], status) && 'item_terminal';
  },
  order: (line) => (line.has_order ? isUnreleasedOrderRow(line) && 'order_unreleased' : 'orphaned_order'),
  station: (line, scope) =>
    !isKdsStationItemAllowed(scope, line.kitchen_station_id, line.category_id) && 'station_scope_denied',
  category: (line, scope) => !isCategoryAllowed(scope, line.category_id) && 'category_scope_denied',
} satisfies Record<string, LineTest>;

export interface KitchenEndpoint {
  /** Run in this order. Only "product" may be left out: it treats a line without a product as not found. */
  tests: readonly (keyof typeof TESTS)[];
  /** The messages that differ from the default ones. */
  messages?: Partial<Record<LineFault, string>>;
}

interface StatusChange {
  status: KitchenStatus;
  /** What the screen last saw. The change is refused when the line has moved on since. */
  expectedStatus?: KitchenStatus;
}

/** `invalidStatus` is the endpoint's message for an invalid status. The list of valid ones is appended to it. */
export function readStatusChange({ status, expected_status }: Fields, invalidStatus: string): StatusChange {
  const invalid = (message: string, displayCode: string) =>
    new Refusal(400, `${message}: ${KITCHEN_STATUSES.join(', ')}`, {}, { displayCode });
  if (!isOneOf(KITCHEN_STATUSES, status)) throw invalid(invalidStatus, 'invalid_status');
  if (expected_status === undefined) return { status };
  if (isOneOf(KITCHEN_STATUSES, expected_status)) return { status, expectedStatus: expected_status };
  throw invalid('Invalid expected status. Use', 'expected_status_invalid');
}

/** The caller must check the session and permission, and resolve the scope, in the same turn of the event loop. */
export function changeLineStatus(
  itemId: string | number,
  { status, expectedStatus }: StatusChange,
  scope: KitchenScope,
  endpoint: KitchenEndpoint,
): { itemId: number; orderId: number } {
  const deny = (fault: LineFault) => {
    const [httpStatus, message] = REFUSALS[fault];
    return refuse(httpStatus, endpoint.messages?.[fault] ?? message, {}, { displayCode: fault });
  };

  return withTxn(() => {
    const line = findKitchenLine(itemId) ?? deny('item_unavailable');
    for (const test of endpoint.tests) {
      const fault = TESTS[test](line, scope);
      if (fault) deny(fault);
    }
    if (expectedStatus && line.status !== expectedStatus) deny('status_conflict');

    const at = now();
    const orderId = line.order_id;
    updateRow<OrderItemRow>('order_items', line.id, { status, updated_at: at });
    const followed = reconcileActiveOrderStatusFromItems(orderId, scope.userId);
    const change = followed.changed ? `order.${followed.status}` : undefined;
    emit('orderChanged', { orderId, change });
    if (status === 'served' && completeSettledReleasedOrderIfServed(orderId, at)) {
      emit('orderChanged', { orderId, change: 'order.completed' });
    }
    return { itemId: line.id, orderId };
  });
}

function findKitchenLine(itemId: string | number): KitchenLine | undefined {
  return sql<KitchenLine>(
    `SELECT line.id, line.order_id, line.status, products.id IS NOT NULL AS has_product, products.category_id,
            orders.id IS NOT NULL AS has_order, orders.release_status, tables.kitchen_station_id
     FROM order_items AS line
     LEFT JOIN products ON products.id = line.product_id
     LEFT JOIN orders ON orders.id = line.order_id
     LEFT JOIN tables ON tables.id = orders.table_id
     WHERE line.id = ?`,
  ).get(itemId);
}

/** An order that was paid before its food was out closes when its last line is handed over. */
function completeSettledReleasedOrderIfServed(orderId: number, at: string): boolean {
  const order = findOrder(orderId);
  if (!order || hasEnded(order) || isUnreleasedOrderRow(order) || hasActiveUnservedOrderItems(orderId)) return false;
  const hasServedLine = sqlValue<1>("SELECT 1 FROM order_items WHERE order_id = ? AND status = 'served'").get(orderId);
  if (!hasServedLine || !isOrderPaidFor(orderId)) return false;

  updateRow<OrderRow>('orders', orderId, {
    status: 'completed',
    completed_at: order.completed_at || at,
    updated_at: at,
  });
  freeTable(order.table_id, orderId);
  return true;
}
