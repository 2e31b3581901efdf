/** Moving an active order to another table. Its bills, lines and kitchen state are not touched. */
import { withTxn } from '../../db/connection.ts';
import type { DiningTableRow, OrderRow } from '../../db/rows/sales.ts';
import { updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { type Fields, toNumber, toText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { emit } from '../events.ts';
import { listOrderItems, parseRowJson, requireOrder } from '../orders/records.ts';
import { activeOrdersOn, findHeldCart, findTable, freeTable, occupyTable } from './occupancy.ts';
import { requireTable, type Viewer, viewTable } from './table-views.ts';

export interface TableMove {
  readonly sourceId: string;
  readonly targetId: string;
  /** Without one, the source's newest active order moves. */
  readonly orderId?: number;
}

export function readTableMove(sourceId: string, { target_table_id, order_id }: Fields): TableMove {
  if (!target_table_id) throw new Refusal(400, 'target_table_id is required');
  // Converted before the comparison, so that an id sent as a number is still recognised as the
  // source table.
  const targetId = toText(target_table_id);
  if (targetId === sourceId) throw new Refusal(400, 'Order is already on this table');
  // An empty order_id, 0 included, selects the newest order. A value that converts to NaN equals
  // no id, and orderToMove then answers 404.
  return { sourceId, targetId, orderId: order_id ? toNumber(order_id) : undefined };
}

export function moveOrder(move: TableMove, viewer: Viewer) {
  // Checks and writes share one transaction, so the vacancy found by assertVacant still holds when
  // the order is written, and a refusal leaves both tables as they were.
  return withTxn(() => {
    const source = findTable(move.sourceId) ?? refuse(404, 'Source table not found');
    const target = findTable(move.targetId) ?? refuse(404, 'Target table not found');
    if (!target.is_active) throw new Refusal(400, 'Target table is not active');
    const { id } = orderToMove(move);
    assertVacant(target);

    updateRow<OrderRow>('orders', id, { table_id: target.id, updated_at: now() });
    // The source does not simply become available. If orders 11 and 12 are active there and 12
    // moves, order 11 keeps the status as it is; with no order left, a held cart makes the table
    // held.
    freeTable(source.id, id);
    occupyTable(target.id);
    emit('orderChanged', { orderId: id, change: 'order.table_moved' });

    // Read again because target was loaded before occupyTable and still carries the old status.
    const table = { ...requireTable(target.id), name: target.number };
    return {
      order: { ...parseRowJson(requireOrder(id)), items: listOrderItems(id), table },
      sourceTable: viewTable(source.id, viewer),
      targetTable: viewTable(target.id, viewer),
    };
  });
}

function orderToMove({ sourceId, orderId }: TableMove): OrderRow {
  const active = activeOrdersOn(sourceId);
  // activeOrdersOn sorts newest first, so the first entry is the order the floor screens show for
  // this table.
  if (orderId === undefined) return active[0] ?? refuse(404, 'Source table has no active order');
  // Searching the source's active orders, and not all orders, keeps a closed order or one from
  // another table from being moved.
  return active.find(({ id }) => id === orderId) ?? refuse(404, 'Active order not found on source table');
}

/**
 * A status of cleaning, or of occupied with no active order behind it, does not block the move.
 */
function assertVacant({ id, status }: DiningTableRow): void {
  if (activeOrdersOn(id).length > 0) throw new Refusal(409, 'Target table already has an active order');
  // Either sign is enough: a held cart blocks the move even if the status says something else.
  if (status === 'held' || findHeldCart(id)) throw new Refusal(409, 'Target table has a held order');
  if (status === 'reserved') throw new Refusal(409, 'Target table is reserved');
}
