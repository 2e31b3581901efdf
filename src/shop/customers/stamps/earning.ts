import type { LoyaltyStampEventRow } from '../../../db/rows/customers.ts';
import { insertRow, JSON_LIST, sql, sqlValue } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { getStampSettings, type StampSettings } from '../../settings/loyalty.ts';
import { LINE_IS_LIVE } from './standing.ts';

/** Whether the line `oi` carries an event of this kind. */
export function lineHasEvent(kind: 'earn' | 'redeem'): string {
  return `EXISTS (SELECT 1 FROM loyalty_stamp_events WHERE order_item_id = oi.id AND kind = '${kind}')`;
}

/** The settings with the chosen categories followed by all that descend from them. */
export function withSubcategories(settings: StampSettings): StampSettings {
  if (settings.categoryIds.length === 0) return settings;
  const descendants = sqlValue<string>(
    `WITH RECURSIVE family(id) AS (
       SELECT id FROM categories WHERE parent_id IN ${JSON_LIST}
       UNION SELECT c.id FROM categories c JOIN family ON c.parent_id = family.id
     ) SELECT id FROM family`,
  ).all(JSON.stringify(settings.categoryIds));
  return { ...settings, categoryIds: [...new Set([...settings.categoryIds, ...descendants])] };
}

/** Empty means that every item counts. */
export function getQualifyingCategoryIds(): string[] {
  return withSubcategories(getStampSettings()).categoryIds;
}

/** Takes the settings as `withSubcategories` gives them. */
export function isStampQualifying({ categoryIds }: StampSettings, categoryId: string | null): boolean {
  return categoryIds.length === 0 || (categoryId !== null && categoryIds.includes(categoryId));
}

/** The customer who gets an order's stamps: that of its first bill with a customer, else the order's own. */
export function resolveOrderCustomerId(orderId: number): string | null {
  const customerId = sqlValue<string | null>(
    `SELECT COALESCE(
       (SELECT customer_id FROM bills WHERE order_id = @orderId AND customer_id != '' ORDER BY id LIMIT 1),
       (SELECT customer_id FROM orders WHERE id = @orderId))`,
  ).get({ orderId });
  return customerId || null;
}

/** A stamp for each whole paid unit that qualifies. Safe to repeat: a line earns once. */
export function awardStampsForOrder(
  orderId: number,
  at = now(),
  actorUserId: string | null = null,
): { customerId: string | null; stampsAdded: number } {
  const settings = withSubcategories(getStampSettings());
  const customerId = settings.enabled ? resolveOrderCustomerId(orderId) : null;
  if (!customerId) return { customerId: null, stampsAdded: 0 };

  const lines = sql<{ id: number; quantity: number; category_id: string | null; gifts: 0 | 1 }>(
    `SELECT oi.id, oi.quantity, p.category_id, ${lineHasEvent('redeem')} AS gifts
     FROM order_items oi LEFT JOIN products p ON p.id = oi.product_id
     WHERE oi.order_id = ? AND ${LINE_IS_LIVE} AND NOT ${lineHasEvent('earn')} ORDER BY oi.id`,
  ).all(orderId);
  let stampsAdded = 0;
  for (const line of lines) {
    const quantity = Math.floor(line.quantity) - line.gifts;
    if (quantity <= 0 || !isStampQualifying(settings, line.category_id)) continue;
    insertRow<LoyaltyStampEventRow>('loyalty_stamp_events', {
      customer_id: customerId,
      kind: 'earn',
      quantity,
      order_id: orderId,
      order_item_id: line.id,
      actor_user_id: actorUserId,
      created_at: at,
    });
    stampsAdded += quantity;
  }
  return { customerId, stampsAdded };
}
