/** An optional store rule: a bill cannot be settled while it has undelivered lines, unless a manager overrides it. */
import { getSettingValue, isSettingTrue } from '../../db/settings/settings-store.ts';
import { isKdsEnabled } from '../../db/settings/switches.ts';
import { sqlValue } from '../../db/sql.ts';
import { isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import {
  type ApprovalRule,
  confirmApprover,
  offersPin,
  type PinOffer,
  type VerifiedApprover,
  verifyApprover,
} from '../identity/approvals.ts';
import { recordOrderAudit } from '../orders/audit.ts';

const KITCHEN_DELIVERY: ApprovalRule = { action: 'kitchen-delivery' };

export interface KitchenOverride extends PinOffer {
  /** The approver whose PIN was verified before the transaction, for this gate or for a discount. */
  readonly verified?: VerifiedApprover;
}

export interface KitchenDeliveryStatus {
  readonly allowed: boolean;
  /** Lines, not units. */
  readonly count: number;
  /** The product name of each undelivered line. */
  readonly items: string[];
  /** The manager who overrode the gate, if any. */
  readonly managerUserId?: string;
}

/** A guest check waits only for its own lines. Throws 403 or 429 when an override is needed and its PIN is refused. */
export function checkKitchenDeliveryStatus(
  orderId: number,
  billId: number | null = null,
  override?: KitchenOverride,
): KitchenDeliveryStatus {
  const items = gateApplies(orderId) ? undeliveredLines(orderId, billId) : [];
  const count = items.length;
  if (count === 0 || !override || !offersPin(override)) return { allowed: count === 0, count, items };
  const { id } = confirmApprover(override, KITCHEN_DELIVERY, override.verified);
  return { allowed: true, count, items, managerUserId: id };
}

/** Call it before the transaction. An offered PIN is checked only when the gate blocks the bill. */
export async function preVerifyKitchenDeliveryPin(
  orderId: number,
  billId: number | null,
  offer: PinOffer,
): Promise<KitchenOverride> {
  if (!offersPin(offer) || checkKitchenDeliveryStatus(orderId, billId).allowed) return offer;
  return { ...offer, verified: await verifyApprover(offer, KITCHEN_DELIVERY) };
}

/** Writes nothing unless the gate was overridden. */
export function recordKitchenOverride(
  orderId: number,
  status: KitchenDeliveryStatus,
  actorUserId: string,
  orderItemId?: number,
): void {
  if (status.managerUserId === undefined) return;
  const details = { manager_user_id: status.managerUserId, undelivered_count: status.count };
  recordOrderAudit({ orderId, orderItemId, actorUserId, action: 'kitchen_delivery_override', details });
}

function gateApplies(orderId: number): boolean {
  if (!isSettingTrue('require_kitchen_delivered_before_settlement')) return false;
  if (!isKdsEnabled() || getSettingValue('billing_type') === 'prepaid') return false;
  const release_status = sqlValue<string | null>('SELECT release_status FROM orders WHERE id = ?').get(orderId);
  return !isUnreleasedOrderRow({ release_status });
}

function undeliveredLines(orderId: number, billId: number | null): string[] {
  return sqlValue<string>(
    `SELECT product_name FROM order_items line
     WHERE order_id = @orderId AND +status IN ('pending', 'preparing', 'ready')
       AND (NOT EXISTS (SELECT 1 FROM bill_items WHERE bill_id = @billId)
         OR EXISTS (SELECT 1 FROM bill_items WHERE bill_id = @billId AND order_item_id = line.id))
     ORDER BY id`,
  ).all({ orderId, billId });
}
