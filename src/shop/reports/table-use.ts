/** How the dining room is used today. */

import type { DiningTableRow } from '../../db/rows/sales.ts';
import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { ensureTempIndex } from '../../db/temp-index.ts';
import { now } from '../../db/timestamps.ts';
import type { Major } from '../../rules/money.ts';
import { ACTIVE_ORDERS } from '../floor/occupancy.ts';
import { PLACED_IN_WINDOW } from './live-lines.ts';
import { type Bounds, dayBounds } from './report-dates.ts';

// An order completed today may have been opened at any time, and no stored index holds `completed_at`.
const indexTurnsOf = (condition: string) => `INSERT INTO table_turns (order_id, completed_at)
  SELECT id, completed_at FROM orders WHERE ${condition} AND type = 'dine_in' AND completed_at IS NOT NULL`;

export const TABLE_TURNS = {
  table: 'table_turns',
  fill: indexTurnsOf('TRUE'),
  schema: `
    CREATE TEMP TABLE IF NOT EXISTS table_turns (order_id INTEGER, completed_at TEXT);
    CREATE INDEX IF NOT EXISTS temp.table_turns_order ON table_turns (order_id);
    CREATE INDEX IF NOT EXISTS temp.table_turns_time ON table_turns (completed_at);

    CREATE TEMP TRIGGER IF NOT EXISTS table_turns_ai AFTER INSERT ON main.orders
    BEGIN DELETE FROM table_turns WHERE order_id = NEW.id; ${indexTurnsOf('id = NEW.id')}; END;

    CREATE TEMP TRIGGER IF NOT EXISTS table_turns_au AFTER UPDATE OF id, type, completed_at ON main.orders
    BEGIN DELETE FROM table_turns WHERE order_id IN (OLD.id, NEW.id); ${indexTurnsOf('id = NEW.id')}; END;`,
};

/** The mean of the minutes between two times over some rows, in whole minutes. Null without a row. */
export function averageMinutes(from: string, to: string, rows: string, bindings: object): number | null {
  const minutes = sqlValue<number | null>(
    `SELECT AVG(unixepoch(${to}, 'subsec') - unixepoch(${from}, 'subsec')) / 60.0 FROM ${rows}`,
  ).get(bindings);
  return typeof minutes === 'number' ? Math.round(minutes) : null;
}

export function averageTableTurnMinutes(bounds: Bounds): number | null {
  ensureTempIndex(TABLE_TURNS);
  const turns = `temp.table_turns AS turn CROSS JOIN orders AS o ON o.id = turn.order_id
    WHERE turn.completed_at >= @start AND turn.completed_at < @end AND +o.status = 'completed'`;
  return averageMinutes('o.created_at', 'o.completed_at', turns, bounds);
}

/** The average covers every active order on an occupied table. */
export function averageCurrentOccupancyMinutes(): number | null {
  const seated = `(${ACTIVE_ORDERS} AND +table_id IN (SELECT id FROM tables WHERE status = 'occupied'))`;
  return averageMinutes('created_at', '@now', seated, { now: now() });
}

export function tableReport() {
  const tableStats = sql<
    DiningTableRow & { total_orders: number; total_revenue: Major; last_order_at: string | null }
  >(`
    WITH today AS MATERIALIZED (
      SELECT table_id, COUNT(*) AS orders, TOTAL(total) AS revenue, MAX(created_at) AS last_order_at
      FROM orders AS o WHERE ${PLACED_IN_WINDOW} GROUP BY +table_id)
    SELECT t.*, COALESCE(orders, 0) AS total_orders, COALESCE(revenue, 0) AS total_revenue, last_order_at
    FROM tables AS t LEFT JOIN today ON today.table_id = t.id`).all(dayBounds(currentBusinessDate()));
  const total = tableStats.length;
  const count = (status: string) => (total === 0 ? null : tableStats.filter((table) => table.status === status).length);
  return {
    tableStats,
    tableUtilization: {
      occupied: count('occupied'),
      available: count('available'),
      reserved: count('reserved'),
      cleaning: count('cleaning'),
      total,
    },
  };
}
