/** What a shift or a day sold. An order paid in parts is listed once, where its last payment was taken. */

import type { CashClosureRow, CashSessionRow } from '../../db/rows/cash.ts';
import { sql } from '../../db/sql.ts';
import { type Major, type Minor, toMinor } from '../../rules/money.ts';
import { selectPaymentLines } from '../drawer/payment-lines.ts';
import { PAID_IN_WINDOW } from '../drawer/settled-bills.ts';
import {
  ownedByShift,
  prepareBillsSettledByShift,
  prepareShiftLines,
  shiftBindings,
} from '../drawer/shift-ownership.ts';
import { getTenantMinorUnitFactor } from '../settings/regional.ts';

interface ItemSold {
  name: string;
  quantity: number;
  total_cents: Minor;
}

const ORDERS_SETTLED_IN_WINDOW = `
  SELECT b.order_id FROM bills AS b WHERE ${PAID_IN_WINDOW}
    AND NOT EXISTS (SELECT 1 FROM bills AS later WHERE later.order_id = b.order_id AND +later.paid_at >= @end)`;

export function closureItemsSold(closure: CashClosureRow): ItemSold[] {
  const { period_start: start, period_end: end } = closure;
  const shift = shiftOfClosure(closure);
  return shift
    ? itemsOf(prepareOrdersFinishedByShift(), { sessionId: shift.id, start, end })
    : itemsOf(ORDERS_SETTLED_IN_WINDOW, { start, end });
}

export function itemsSoldInOpenShift(session: CashSessionRow, until: string): ItemSold[] {
  const orders = `SELECT order_id FROM bills WHERE id IN (${prepareBillsSettledByShift()})`;
  return itemsOf(orders, shiftBindings(session, until));
}

export function shiftOfClosure({ id, scope }: CashClosureRow): CashSessionRow | undefined {
  return scope === 'session'
    ? sql<CashSessionRow>('SELECT * FROM cash_sessions WHERE closure_id = ?').get(id)
    : undefined;
}

/** The orders whose last payment belongs to the shift. Only orders with a payment in the shift are examined. */
function prepareOrdersFinishedByShift(): string {
  return `
    WITH ${prepareShiftLines()},
    order_lines AS MATERIALIZED (${selectPaymentLines('b.order_id IN (SELECT order_id FROM shift_lines)')})
    SELECT order_id FROM (
      SELECT order_id, cash_session_id, line_time,
        ROW_NUMBER() OVER (PARTITION BY order_id ORDER BY line_time DESC, bill_id DESC, position DESC) AS recency
      FROM order_lines)
    WHERE recency = 1 AND ${ownedByShift('cash_session_id', 'line_time')}`;
}

/** A voided or refunded line is left out together with the adjustment that mirrors it. */
function itemsOf(orders: string, bindings: object): ItemSold[] {
  const factor = getTenantMinorUnitFactor();
  return sql<{ name: string; quantity: number; total: Major }>(
    `SELECT COALESCE(product_name, '') AS name, TOTAL(quantity) AS quantity, TOTAL(total) AS total FROM order_items
     WHERE order_id IN (${orders})
       AND COALESCE(status, '') NOT IN ('cancelled', 'void_adjustment') AND voided_at IS NULL
     GROUP BY product_name ORDER BY 2 DESC, 3 DESC, 1`,
  )
    .all(bindings)
    .map(({ name, quantity, total }) => ({ name, quantity, total_cents: toMinor(total, factor) }));
}
