/** The rules of a gift. Each runs in the transaction that writes the gift or the payment. */
import type { LoyaltyStampEventRow } from '../../../db/rows/customers.ts';
import type { OrderItemRow } from '../../../db/rows/sales.ts';
import { insertRow, one, sql, sqlValue } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import type { Major } from '../../../rules/money.ts';
import { Refusal } from '../../../rules/refusal.ts';
import { getStampSettings, type StampSettings } from '../../settings/loyalty.ts';
import { getStampBalance } from './balances.ts';
import { isStampQualifying, lineHasEvent, resolveOrderCustomerId, withSubcategories } from './earning.ts';
import { GIFT_HAS_LAPSED, giftReservationCutoff, LINE_IS_LIVE, orderHasBill } from './standing.ts';

const LINES = 'orders o JOIN order_items oi ON oi.order_id = o.id';
const GIFTS = `${LINES} JOIN loyalty_stamp_events e ON e.order_item_id = oi.id AND e.kind = 'redeem'`;
const ORDER_IS_OPEN = "COALESCE(o.status, '') NOT IN ('completed', 'cancelled')";
const ORDER_HAS_PAYMENT = orderHasBill("b.paid_amount > 0 OR b.payment_status = 'paid'");

type PricedLine = Pick<OrderItemRow, 'id' | 'unit_price' | 'price_overridden' | 'original_unit_price'>;

export class StampRewardError extends Refusal {
  constructor(
    status: number,
    message: string,
    readonly code: `STAMPS_${string}`,
  ) {
    super(status, message, { code });
    this.name = 'StampRewardError';
  }
}

/** Gives the stamp settings with the subcategories included. */
export function assertGiftEligible(customerId: string | null, productId: string): StampSettings {
  return checkEligibility(customerId, productId).settings;
}

function checkEligibility(customerId: string | null, productId: string) {
  const settings = withSubcategories(getStampSettings());
  if (!settings.enabled) throw new StampRewardError(400, 'Stamp card is turned off', 'STAMPS_DISABLED');
  if (!customerId) throw new StampRewardError(400, 'Attach a customer to the order first', 'STAMPS_CUSTOMER_REQUIRED');
  const categoryId = sqlValue<string | null>('SELECT category_id FROM products WHERE id = ?').get(productId);
  if (!isStampQualifying(settings, categoryId ?? null)) {
    throw new StampRewardError(400, 'This item is not part of the stamp card', 'STAMPS_ITEM_NOT_ELIGIBLE');
  }
  return { customerId, settings };
}

/** Gives the stamps that the gift costs. */
export function assertGiftAffordable(customerId: string, settings: StampSettings): number {
  const { rewardsAvailable, stampsPerReward } = getStampBalance(customerId, settings);
  if (rewardsAvailable < 1) throw new StampRewardError(409, 'No gift available yet', 'STAMPS_NOT_ENOUGH');
  return stampsPerReward;
}

/** For a line that has been placed already. The value is neither capped nor rounded. */
export function assertStampRewardRedeemable(
  orderId: number,
  line: PricedLine & Pick<OrderItemRow, 'product_id' | 'discount_amount'>,
): { customerId: string; stampsPerReward: number; unitValue: Major } {
  const { customerId, settings } = checkEligibility(resolveOrderCustomerId(orderId), line.product_id);
  if (hasStampRedemption(line.id)) {
    throw new StampRewardError(409, 'This item is already a gift', 'STAMPS_ALREADY_REWARDED');
  }
  if (line.discount_amount > 0) {
    const message = 'Remove the discount on this item before giving it as a gift';
    throw new StampRewardError(409, message, 'STAMPS_ITEM_DISCOUNTED');
  }
  return { customerId, stampsPerReward: assertGiftAffordable(customerId, settings), unitValue: unitValueOf(line) };
}

/** One unit with its add-ons. Raising a line's price by hand does not make its gift worth more. */
function unitValueOf({ id, unit_price, price_overridden, original_unit_price }: PricedLine): Major {
  const menuPrice = price_overridden ? Math.min(unit_price, original_unit_price ?? unit_price) : unit_price;
  const addons = sqlValue<Major>(
    'SELECT TOTAL(price * COALESCE(quantity, 1)) FROM order_item_addons WHERE order_item_id = ?',
  ).get(id);
  return menuPrice + one(addons);
}

export function recordStampRedemption(gift: {
  customerId: string;
  orderId: number;
  orderItemId: number;
  stamps: number;
  actorUserId?: string | null;
  at?: string;
}): void {
  insertRow<LoyaltyStampEventRow>('loyalty_stamp_events', {
    customer_id: gift.customerId,
    kind: 'redeem',
    quantity: gift.stamps,
    order_id: gift.orderId,
    order_item_id: gift.orderItemId,
    actor_user_id: gift.actorUserId,
    created_at: gift.at ?? now(),
  });
}

function giftCustomerOf(orderItemId: number): string | undefined {
  return sqlValue<string>(
    "SELECT customer_id FROM loyalty_stamp_events WHERE order_item_id = ? AND kind = 'redeem'",
  ).get(orderItemId);
}

export function hasStampRedemption(orderItemId: number): boolean {
  return giftCustomerOf(orderItemId) !== undefined;
}

/** The customer of a gift on a live line of the order. */
export function getOrderStampRedemptionCustomer(orderId: number): string | null {
  return sqlValue<string>(`SELECT e.customer_id FROM ${GIFTS} WHERE o.id = ? AND ${LINE_IS_LIVE}`).get(orderId) ?? null;
}

/** The order's customer may have changed while the line was cancelled. */
export function assertRestoredGiftOwned(orderId: number, orderItemId: number): void {
  const customerId = giftCustomerOf(orderItemId);
  if (customerId !== undefined && customerId !== resolveOrderCustomerId(orderId)) {
    throw new StampRewardError(409, 'This line was a stamp-card gift for another customer', 'STAMPS_GIFT_ON_ORDER');
  }
}

/** Call it once the line is live again, so that its gift is part of the balance. */
export function assertRestoredGiftAffordable(orderItemId: number): void {
  const customerId = giftCustomerOf(orderItemId);
  if (customerId !== undefined && getStampBalance(customerId).owed > 0) {
    const message = 'This line was a gift and the customer no longer has the stamps for it';
    throw new StampRewardError(409, message, 'STAMPS_NOT_ENOUGH');
  }
}

/** Paying or completing an order makes its expired gifts count again, but their stamps may have been spent since. */
export function lapsedGiftsCovered(orderId: number): boolean {
  const lapsed = sql<{ customer_id: string; stamps: number }>(
    `SELECT e.customer_id, SUM(e.quantity) AS stamps FROM ${GIFTS}
     WHERE o.id = @orderId AND ${LINE_IS_LIVE} AND o.status IS NOT 'cancelled' AND ${GIFT_HAS_LAPSED}
     GROUP BY +e.customer_id`,
  ).all({ orderId, cutoff: giftReservationCutoff() });
  return lapsed.every(({ customer_id, stamps }) => getStampBalance(customer_id).balance >= stamps);
}

export function assertLapsedGiftsCovered(orderId: number): void {
  if (lapsedGiftsCovered(orderId)) return;
  const message =
    'The stamps for this gift were used on another visit. Remove the gift from the order, then take payment';
  throw new StampRewardError(409, message, 'STAMPS_GIFT_NO_LONGER_COVERED');
}

/** Takes a gift back before any payment; its stamps return at once. */
export function removeStampRedemption(orderId: number, orderItemId: number): void {
  if (!hasStampRedemption(orderItemId)) {
    throw new StampRewardError(404, 'This item is not a stamp-card gift', 'STAMPS_NO_GIFT');
  }
  if (sqlValue<1>(`SELECT 1 FROM orders o WHERE o.id = ? AND ${ORDER_HAS_PAYMENT}`).get(orderId)) {
    throw new StampRewardError(409, 'A gift cannot be taken back after payment was recorded', 'STAMPS_GIFT_PAID');
  }
  sql("DELETE FROM loyalty_stamp_events WHERE order_item_id = ? AND kind = 'redeem'").run(orderItemId);
}

/** A gift follows its line when an edit replaces the line. */
export function moveStampRedemption(oldItemId: number, newItemId: number): void {
  sql("UPDATE loyalty_stamp_events SET order_item_id = ? WHERE order_item_id = ? AND kind = 'redeem'").run(
    newItemId,
    oldItemId,
  );
}

export function listUndoableOrderGifts(orderId: number) {
  return sql<{ id: number; productName: string }>(
    `SELECT oi.id, oi.product_name AS productName FROM ${GIFTS}
     WHERE o.id = ? AND ${ORDER_IS_OPEN} AND ${LINE_IS_LIVE} AND NOT ${ORDER_HAS_PAYMENT} ORDER BY oi.id`,
  ).all(orderId);
}

/** The lines that could take a gift, the most valuable first. The customer's balance is not tested. */
export function listGiftableOrderItems(orderId: number, settings = getStampSettings()) {
  if (!settings.enabled) return [];
  const widened = withSubcategories(settings);
  return sql<OrderItemRow & { category_id: string | null }>(
    `SELECT oi.*, p.category_id FROM ${LINES} LEFT JOIN products p ON p.id = oi.product_id
     WHERE o.id = ? AND ${ORDER_IS_OPEN} AND ${LINE_IS_LIVE} AND COALESCE(oi.discount_amount, 0) = 0
       AND NOT ${lineHasEvent('redeem')} ORDER BY oi.id`,
  )
    .all(orderId)
    .filter((line) => isStampQualifying(widened, line.category_id))
    .map((line) => ({
      id: line.id,
      productName: line.product_name,
      quantity: line.quantity,
      unitValue: unitValueOf(line),
    }))
    .sort((a, b) => b.unitValue - a.unitValue);
}
