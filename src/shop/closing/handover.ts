/** Taking over the counter: what the books expect on the shelf and in the drawer, and what the newcomer counted. */
import type { CashSessionRow } from '../../db/rows/cash.ts';
import { sql, updateRow } from '../../db/sql.ts';
import { fieldsOf, isList, toNumber } from '../../rules/fields.ts';
import { indexBy } from '../../rules/lists.ts';
import type { Minor } from '../../rules/money.ts';
import { Refusal } from '../../rules/refusal.ts';
import type { ShiftHandover } from '../drawer/handover-record.ts';
import { AUTO_CLOSE_NOTE_PREFIX } from '../drawer/records.ts';
import { recordSupplyCounts, SHIFT_HANDOVER_REASON } from '../stock/counts.ts';
import { shownQuantity } from './stock-movement.ts';

/** Whether the whole drawer was counted when shift `s` opened. A float that was only typed in cannot be compared. */
export const DRAWER_COUNTED_SQL =
  "IIF(json_valid(s.handover_json), json_type(s.handover_json, '$.drawer_counted') IS 'true', FALSE)";

class HandoverError extends Refusal {
  constructor(message: string) {
    super(400, message);
  }
}

interface ShelfProduct {
  id: string;
  name: string;
  expected: number;
}

export interface ClosedShift {
  session_id: number;
  cashier_name: string;
  drawer_counted: number;
  /** These three come from the closure, and are null when its row is missing. */
  closed_at: string | null;
  counted_cash_cents: Minor | null;
  notes: string | null;
}

/** Selects `ClosedShift` rows as `s`, with their closures as `c`. A caller may add conditions and an order. */
export const CLOSED_SHIFTS = `
  SELECT s.id AS session_id, COALESCE(s.opened_by_name, '') AS cashier_name, ${DRAWER_COUNTED_SQL} AS drawer_counted,
    c.period_end AS closed_at, c.counted_cash_cents, c.notes
  FROM cash_sessions AS s LEFT JOIN cash_closures AS c ON c.id = s.closure_id
  WHERE s.status = 'closed'`;

export function handoverExpected(): { products: ShelfProduct[]; previous: ShiftHandover['previous'] } {
  const products = sql<ShelfProduct>(
    `SELECT id, name, stock_quantity AS expected FROM products
     WHERE is_active = 1 AND deleted_at IS NULL AND track_inventory = 1 AND inventory_product_id IS NULL
     ORDER BY name COLLATE NOCASE`,
  ).all();
  return {
    products: products.map((product) => ({ ...product, expected: shownQuantity(Number(product.expected) || 0) })),
    previous: previousShift(),
  };
}

/** Stores every counted line with the shift, and books those that differ as one stock count. Runs inside the opening. */
export function recordShiftHandover(sessionId: number, input: unknown, actor: { id: string; name: string }): void {
  if (!isList(input)) throw new HandoverError('handover_counts must be an array');
  if (input.length === 0) return;
  const { products, previous } = handoverExpected();
  const rows = readCounts(input, products);

  const productCounts = rows
    .filter(({ counted, expected }) => counted !== expected)
    .map(({ product_id, counted }) => ({ product_id, quantity: counted }));
  if (productCounts.length > 0) {
    recordSupplyCounts({ productCounts, reason: SHIFT_HANDOVER_REASON, actorUserId: actor.id });
  }
  const handover: ShiftHandover = { previous, counted_by: actor.name, rows };
  updateRow<CashSessionRow>('cash_sessions', sessionId, { handover_json: JSON.stringify(handover) });
}

export function markDrawerCounted(sessionId: number): void {
  sql(
    `UPDATE cash_sessions SET handover_json = json_set(COALESCE(handover_json, '{}'), '$.drawer_counted', json('true'))
     WHERE id = ?`,
  ).run(sessionId);
}

export function isClosedBySystem({ notes }: { notes: string | null }): boolean {
  return notes?.startsWith(AUTO_CLOSE_NOTE_PREFIX) ?? false;
}

/** The cash that a shift handed on. Null unless its drawer was counted both at its opening and at its close. */
export function drawerLeftAtClose(shift: ClosedShift): Minor | null {
  return shift.drawer_counted && !isClosedBySystem(shift) ? shift.counted_cash_cents : null;
}

function previousShift(): ShiftHandover['previous'] {
  const shift = sql<ClosedShift>(
    `${CLOSED_SHIFTS} ORDER BY COALESCE(c.period_end, s.opened_at) DESC, s.id DESC LIMIT 1`,
  ).get();
  if (!shift) return null;
  const { session_id, cashier_name, closed_at } = shift;
  return { session_id, cashier_name, closed_at, drawer_left_cents: drawerLeftAtClose(shift) };
}

function readCounts(entries: unknown[], products: ShelfProduct[]): ShiftHandover['rows'] {
  const shelf = indexBy<ShelfProduct, unknown>(products, ({ id }) => id);
  const seen = new Set<ShelfProduct>();
  return entries.map(fieldsOf).map(({ product_id, quantity }, index) => {
    const entry = `handover_counts[${index}]`;
    const product = shelf.get(product_id);
    if (!product) throw new HandoverError(`${entry} is not a counted product`);
    if (seen.has(product)) throw new HandoverError(`${entry} repeats a product`);
    seen.add(product);
    const counted = toNumber(quantity);
    if (!Number.isFinite(counted) || counted < 0) throw new HandoverError(`${entry}.quantity must be zero or more`);
    return { product_id: product.id, name: product.name, expected: product.expected, counted: shownQuantity(counted) };
  });
}
