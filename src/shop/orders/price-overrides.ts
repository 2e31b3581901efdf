/** Lines sold at another price than the menu's: the request, the marks on the line, and the report of them. */
import type { CashSessionRow } from '../../db/rows/cash.ts';
import type { OrderItemRow } from '../../db/rows/sales.ts';
import { JSON_LIST, sql, updateRow } from '../../db/sql.ts';
import { fieldsOf, isFiniteNumber, toNumber, trimmedText } from '../../rules/fields.ts';
import type { Major } from '../../rules/money.ts';
import { TERMINAL_ITEM_STATUSES } from '../../rules/orders/item-statuses.ts';
import { normalizeOverridePrice } from '../../rules/orders/line-amounts.ts';
import { Refusal } from '../../rules/refusal.ts';

export const ITEM_PRICE_OVERRIDE_PERMISSION = 'orders.item.price_override';

const MAX_PRICE_OVERRIDE_REASON_LENGTH = 200;
const MAX_LISTED_SHIFTS = 20;

const OVERRIDE_COLUMNS =
  'price_overridden, original_unit_price, price_override_reason, price_overridden_by, price_overridden_at';
const SELECT_SHIFT_WINDOW = 'SELECT id, opened_by_name, opened_at, closed_at FROM cash_sessions';

export interface PriceOverride {
  price: Major;
  reason: string;
}

interface OverrideMark {
  /** The unit price before the line's first override. */
  originalUnitPrice: Major;
  reason: string;
  actorUserId: string;
  at: string;
}

interface PriceException {
  order_id: number;
  order_number: string;
  item_id: number;
  product_name: string;
  quantity: number;
  original_unit_price: Major;
  billed_unit_price: Major;
  /** For one unit; negative for a markdown. */
  difference: Major;
  reason: string | null;
  changed_by_id: string | null;
  changed_by_name: string | null;
  changed_at: string;
}

type ShiftWindow = Pick<CashSessionRow, 'id' | 'opened_by_name' | 'opened_at' | 'closed_at'>;

export function parsePriceOverrideInput(raw: unknown, decimals: number): PriceOverride {
  const fields = fieldsOf(raw);
  const price = typeof fields.price === 'string' ? toNumber(fields.price) : fields.price;
  if (!isFiniteNumber(price) || price < 0) throw new Refusal(400, 'price must be a non-negative number');
  const reason = trimmedText(fields.reason);
  if (!reason) throw new Refusal(400, 'A reason is required for a price override');
  if (reason.length > MAX_PRICE_OVERRIDE_REASON_LENGTH) {
    throw new Refusal(400, `reason must be at most ${MAX_PRICE_OVERRIDE_REASON_LENGTH} characters`);
  }
  return { price: normalizeOverridePrice(price, decimals), reason };
}

export function markItemPriceOverridden(itemId: number, mark: OverrideMark): void {
  updateRow<OrderItemRow>('order_items', itemId, {
    price_overridden: 1,
    original_unit_price: mark.originalUnitPrice,
    price_override_reason: mark.reason,
    price_overridden_by: mark.actorUserId,
    price_overridden_at: mark.at,
  });
}

/** Hands the marks of a line on to the line that replaces it. */
export function carryPriceOverride(replacedItemId: number, successorItemId: number): void {
  sql(
    `UPDATE order_items SET (${OVERRIDE_COLUMNS}) = (SELECT ${OVERRIDE_COLUMNS} FROM order_items WHERE id = ?)
     WHERE id = ?`,
  ).run(replacedItemId, successorItemId);
}

/** The active lines whose latest override lies at or after `start` and before `end`. */
export function listPriceExceptions(start: string, end: string): PriceException[] {
  return sql<PriceException>(
    `SELECT line.order_id, orders.order_number, line.id AS item_id, line.product_name, line.quantity,
            COALESCE(line.original_unit_price, line.unit_price) AS original_unit_price,
            line.unit_price AS billed_unit_price,
            line.unit_price - COALESCE(line.original_unit_price, line.unit_price) AS difference,
            line.price_override_reason AS reason, line.price_overridden_by AS changed_by_id,
            users.name AS changed_by_name, line.price_overridden_at AS changed_at
     FROM order_items AS line
     JOIN orders ON orders.id = line.order_id
     LEFT JOIN users ON users.id = line.price_overridden_by
     WHERE line.price_overridden = 1 AND line.price_overridden_at >= ? AND line.price_overridden_at < ?
       AND COALESCE(line.status, '') NOT IN ${JSON_LIST}
     ORDER BY line.price_overridden_at, line.id`,
  ).all(start, end, JSON.stringify(TERMINAL_ITEM_STATUSES));
}

/** The latest shifts that touch the window. One that is still open counts as closing at its end. */
export function listShiftsOverlapping(start: string, end: string): ShiftWindow[] {
  return sql<ShiftWindow>(
    `${SELECT_SHIFT_WINDOW} WHERE opened_at < @end AND COALESCE(closed_at, @end) >= @start
     ORDER BY opened_at DESC, id DESC LIMIT ${MAX_LISTED_SHIFTS}`,
  ).all({ start, end });
}

export function getShiftWindow(shiftId: number): ShiftWindow | undefined {
  return sql<ShiftWindow>(`${SELECT_SHIFT_WINDOW} WHERE id = ?`).get(shiftId);
}
