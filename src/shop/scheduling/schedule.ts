/** Which orders may wait for a kitchen time, and what may still be done to one that does. */

import type { OrderRow } from '../../db/rows/sales.ts';
import { requireTenantTimezone } from '../../db/settings/business-day.ts';
import { isOneOf } from '../../rules/fields.ts';
import { isUnreleasedOrderRow } from '../../rules/orders/item-statuses.ts';
import { parseScheduledForInput, type ScheduledTimeFault } from '../../rules/orders/scheduled-time.ts';
import { Refusal } from '../../rules/refusal.ts';
import { findOrder } from '../orders/records.ts';
import { hasRecordedOrderPayment } from './order-payments.ts';

const ALLOWED_SCHEDULED_ORDER_TYPES = ['takeaway', 'delivery'];

type ScheduledOrderCode =
  | ScheduledTimeFault
  | 'ORDER_NOT_FOUND'
  | 'INVALID_ORDER_STATUS'
  | 'ORDER_NOT_PAID'
  | 'INVALID_RELEASE_STATUS'
  | 'ALREADY_RELEASED'
  | 'UNSUPPORTED_ORDER_TYPE'
  | 'SCHEDULED_ORDER_PAID';

export class ScheduledOrderError extends Refusal {
  constructor(
    status: number,
    message: string,
    readonly code: ScheduledOrderCode,
  ) {
    super(status, message, { code });
    this.name = 'ScheduledOrderError';
  }
}

export interface KitchenTime {
  scheduledForUtc: string;
  /** The zone in which the time was read. */
  timezone: string;
}

export function requireScheduledOrder(id: number | string): OrderRow {
  const order = findOrder(id);
  if (!order) throw new ScheduledOrderError(404, 'Order not found', 'ORDER_NOT_FOUND');
  return order;
}

/** An order that once had a time keeps counting as scheduled after its release. */
export function isScheduledOrderRow(order: Pick<OrderRow, 'release_status' | 'scheduled_for'> | undefined): boolean {
  return order !== undefined && (Boolean(order.scheduled_for) || isUnreleasedOrderRow(order));
}

export function isKitchenTimeGiven(input: unknown): boolean {
  return (input ?? '') !== '';
}

/** Null when no time was asked for. */
export function validateScheduledOrderRequest(
  orderType: unknown,
  scheduledForInput: unknown,
  nowMs = Date.now(),
): KitchenTime | null {
  return isKitchenTimeGiven(scheduledForInput) ? readKitchenTime(orderType, scheduledForInput, nowMs) : null;
}

export function readKitchenTime(orderType: unknown, input: unknown, nowMs = Date.now()): KitchenTime {
  const type = typeof orderType === 'string' && orderType ? orderType : 'takeaway';
  if (!isOneOf(ALLOWED_SCHEDULED_ORDER_TYPES, type)) {
    throw new ScheduledOrderError(
      400,
      'Scheduled orders are supported for takeaway and delivery orders only.',
      'UNSUPPORTED_ORDER_TYPE',
    );
  }
  const timezone = requireTenantTimezone();
  const time = parseScheduledForInput(input, timezone, nowMs);
  if (!time.ok) throw new ScheduledOrderError(400, time.message, time.code);
  return { scheduledForUtc: time.isoUtc, timezone };
}

/** Once money has been taken for a scheduled or pay-first order, its lines and amounts are fixed. */
export function assertScheduledOrderUnpaidForEdit(order: OrderRow): void {
  const guarded =
    isScheduledOrderRow(order) || order.dispatch_policy === 'on_payment' || order.checkout_stage === 'awaiting_payment';
  if (guarded && hasRecordedOrderPayment(order.id)) {
    throw new ScheduledOrderError(
      409,
      'Item and financial edits are locked after payment is recorded on a scheduled or awaiting-payment order. Use the refund or payment correction flow instead.',
      'SCHEDULED_ORDER_PAID',
    );
  }
}
