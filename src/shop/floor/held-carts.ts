/** Carts saved on a table before they become orders, at most one for each table. */
import { randomUUID } from 'node:crypto';
import { withTxn } from '../../db/connection.ts';
import type { HeldOrderRow } from '../../db/rows/sales.ts';
import { insertRow, sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { isPositiveInteger, isRecord, parseJson } from '../../rules/fields.ts';
import { type Cart, isCartSized, sanitizeChargeSelection } from './held-cart-input.ts';
import { activeOrdersOn, findHeldCart, findTable, setTableStatus } from './occupancy.ts';

interface HeldCart extends Cart {
  id: string;
  /** When the table's cart was first saved. */
  heldAt: string;
}

/** The newest save first. A row that cannot be read stays where it is and is only counted. */
export function listHeldCarts(): { orders: HeldCart[]; skippedCount: number } {
  const rows = sql<HeldOrderRow>('SELECT * FROM held_orders ORDER BY updated_at DESC').all();
  const orders = rows.flatMap((row) => parseStoredHeldOrder(row) ?? []);
  return { orders, skippedCount: rows.length - orders.length };
}

/** Every save gives the cart a new id, so that a till which resumed an older version cannot delete this one. */
export function holdCart(cart: Cart): string {
  const saved = {
    id: `ho-${randomUUID().slice(0, 8)}`,
    items: JSON.stringify(cart.items),
    customer_id: cart.customerId,
    guest_count: cart.guestCount,
    order_notes: cart.orderNotes,
    waived_charge_ids: JSON.stringify(cart.waivedChargeIds),
    opted_in_charge_ids: JSON.stringify(cart.optedInChargeIds),
    updated_at: now(),
  };
  withTxn(() => {
    const previous = findHeldCart(cart.tableId);
    if (previous) updateRow<HeldOrderRow>('held_orders', previous.id, saved);
    else insertRow<HeldOrderRow>('held_orders', { ...saved, table_id: cart.tableId, created_at: saved.updated_at });
    setTableStatus(cart.tableId, 'held');
  });
  return saved.id;
}

/** Deletes the table's cart only if it is still the one named, and tells whether it was. */
export function deleteHeldCart(tableId: string, heldOrderId: string | undefined): boolean {
  if (!heldOrderId) return false;
  return withTxn(() => {
    if (findHeldCart(tableId)?.id !== heldOrderId) return false;
    sql('DELETE FROM held_orders WHERE table_id = ?').run(tableId);
    if (findTable(tableId)?.status === 'held') {
      setTableStatus(tableId, activeOrdersOn(tableId).length > 0 ? 'occupied' : 'available');
    }
    return true;
  });
}

function parseStoredHeldOrder(row: HeldOrderRow): HeldCart | undefined {
  const items = parseJson(row.items);
  if (!isCartSized(items) || !items.every(isRecord)) {
    log.warn(`[API] Skipping malformed held order ${row.id}`);
    return undefined;
  }
  return {
    id: row.id,
    tableId: row.table_id,
    items,
    customerId: row.customer_id,
    guestCount: isPositiveInteger(row.guest_count) ? row.guest_count : 1,
    orderNotes: row.order_notes ?? '',
    waivedChargeIds: storedSelection(row.waived_charge_ids),
    optedInChargeIds: storedSelection(row.opted_in_charge_ids),
    heldAt: row.created_at,
  };
}

function storedSelection(text: string): string[] {
  try {
    return sanitizeChargeSelection(parseJson(text), 'stored charge selection');
  } catch {
    return [];
  }
}
