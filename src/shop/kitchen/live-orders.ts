/**
 * Which orders the kitchen is shown. An unpaid one stays until it is paid. A paid one that is still being cooked leaves
 * after a day: a shop without kitchen screens never marks a line as served, and its boards would grow without end.
 */
import { sql } from '../../db/sql.ts';
import { ensureTempIndex } from '../../db/temp-index.ts';
import { OPEN_ORDER_STATUSES } from '../../rules/orders/item-statuses.ts';
import { completedKdsProjectionCutoff, completedKdsProjectionSpan } from '../orders/status.ts';

const IS_OPEN = `status IN ('${OPEN_ORDER_STATUSES.join("', '")}')`;
const IS_PAID = `(SELECT COUNT(*) = SUM(payment_status IN ('paid', 'refunded', 'partially_refunded'))
  FROM bills WHERE order_id = orders.id) IS TRUE`;

/** In place of a time, and later than each. */
const UNPAID = '~';

// `released_at` is ISO 8601, and the others are in the stored form.
const noteDayOf = (condition: string) => `INSERT INTO kitchen_days (order_id, day_from)
  SELECT id, CASE WHEN ${IS_OPEN} AND NOT ${IS_PAID} THEN '${UNPAID}'
    ELSE MAX(created_at, COALESCE(datetime(released_at), ''), COALESCE(completed_at, '')) END
  FROM orders WHERE ${condition}`;

const renote = (orderIds: string) =>
  `BEGIN DELETE FROM kitchen_days WHERE order_id IN (${orderIds}); ${noteDayOf(`id IN (${orderIds})`)}; END`;

/**
 * The time from which each order's day is counted: when it was placed, released or completed, whichever came last. So
 * neither a pre-order that was paid last week is missed, nor the last dish of a table that was opened yesterday.
 */
export const KITCHEN_DAYS = {
  table: 'kitchen_days',
  schema: `
    CREATE TEMP TABLE IF NOT EXISTS kitchen_days (order_id INTEGER PRIMARY KEY, day_from TEXT);
    CREATE INDEX IF NOT EXISTS temp.kitchen_days_time ON kitchen_days (day_from);

    CREATE TEMP TRIGGER IF NOT EXISTS kitchen_days_ai AFTER INSERT ON main.orders ${renote('NEW.id')};
    CREATE TEMP TRIGGER IF NOT EXISTS kitchen_days_ad AFTER DELETE ON main.orders ${renote('OLD.id')};
    CREATE TEMP TRIGGER IF NOT EXISTS kitchen_days_au
    AFTER UPDATE OF id, status, created_at, released_at, completed_at ON main.orders ${renote('OLD.id, NEW.id')};

    CREATE TEMP TRIGGER IF NOT EXISTS kitchen_days_bill_ai AFTER INSERT ON main.bills ${renote('NEW.order_id')};
    CREATE TEMP TRIGGER IF NOT EXISTS kitchen_days_bill_ad AFTER DELETE ON main.bills ${renote('OLD.order_id')};
    CREATE TEMP TRIGGER IF NOT EXISTS kitchen_days_bill_au
    AFTER UPDATE OF order_id, payment_status ON main.bills ${renote('OLD.order_id, NEW.order_id')};`,
  fill: noteDayOf('TRUE'),
};

interface LiveOrders {
  /** JSON list, as `JSON_LIST` takes it. */
  readonly ids: string;
  /** The time from which the first day to end is counted. Null when no order will leave by itself. */
  readonly firstDayFrom: string | null;
}

/** The open orders and the completed ones that are still being cooked. Neither are looked for in the whole history. */
export function findLiveOrders(): LiveOrders {
  ensureTempIndex(KITCHEN_DAYS);
  const live = sql<{ id: number; day_from: string }>(
    `SELECT orders.id, day_from FROM temp.kitchen_days AS shown CROSS JOIN orders ON orders.id = shown.order_id
     WHERE (day_from BETWEEN ? AND ? OR day_from = '${UNPAID}') AND +release_status = 'released'
       AND (${IS_OPEN} OR status != 'cancelled' AND EXISTS (
       SELECT 1 FROM order_items AS line
       WHERE line.order_id = orders.id AND line.status IN ('pending', 'preparing', 'ready')))
     ORDER BY day_from`,
  ).all(...completedKdsProjectionSpan());
  const first = live[0]?.day_from ?? UNPAID;
  return { ids: JSON.stringify(live.map(({ id }) => id)), firstDayFrom: first === UNPAID ? null : first };
}

/** Whether an order's day has ended since the live orders were read, which no event announces. */
export function hasOrderLeft({ firstDayFrom }: Pick<LiveOrders, 'firstDayFrom'>): boolean {
  return firstDayFrom !== null && firstDayFrom < completedKdsProjectionCutoff();
}
