/** The statuses of orders and their lines, and the status that an order takes from its lines. */
import { fieldsOf, isList, isOneOf, toNumber } from '../fields.ts';

/** A line with one of these statuses is neither cooked nor charged. Only "cancelled" can be undone, by a restore. */
export const TERMINAL_ITEM_STATUSES = ['cancelled', 'voided', 'void_adjustment', 'refunded'] as const;

/** In the order in which an order passes through them. */
export const OPEN_ORDER_STATUSES = ['pending', 'preparing', 'ready', 'served'] as const;

export const ORDER_TYPES = ['dine_in', 'takeaway', 'delivery', 'online'] as const;

export type OpenOrderStatus = (typeof OPEN_ORDER_STATUSES)[number];
export type BoardStatus = Exclude<OpenOrderStatus, 'served'>;

export function isTerminalItemStatus(status: unknown): boolean {
  return isOneOf(TERMINAL_ITEM_STATUSES, status);
}

export function isLiveLine({ status }: { readonly status: string }): boolean {
  return !isTerminalItemStatus(status);
}

/** A refunded line was paid for and the bill's total counts it, so it stays on the receipt. */
export function isExcludedFromBillReceipt(status: unknown): boolean {
  return isTerminalItemStatus(status) && status !== 'refunded';
}

/** Nothing moves an order out of these two. */
export function hasEnded({ status }: { readonly status: string | null }): boolean {
  return status === 'completed' || status === 'cancelled';
}

/** The order has not been sent to the kitchen, so no stock has been deducted yet. */
export function isUnreleasedOrderRow({ release_status }: { readonly release_status?: string | null }): boolean {
  return Boolean(release_status) && release_status !== 'released';
}

/** Null when no line is live, that is, active and with a quantity. */
export function deriveOrderStatusFromItems(lines: unknown): OpenOrderStatus | null {
  const statuses = (isList(lines) ? lines : [])
    .map(fieldsOf)
    .filter(({ status, quantity }) => !isTerminalItemStatus(status) && toNumber(quantity) > 0)
    .map(({ status }) => status);
  const isHandedOver = (status: unknown) => status === 'served' || status === 'completed';
  const isFinished = (status: unknown) => status === 'ready' || isHandedOver(status);

  if (statuses.length === 0) return null;
  if (statuses.every(isHandedOver)) return 'served';
  if (statuses.every(isFinished)) return 'ready';
  return statuses.some((status) => status === 'preparing' || isFinished(status)) ? 'preparing' : 'pending';
}

/** A board shows only what is still to be handed over. */
export function projectBoardStatusFromItems(lines: unknown): BoardStatus | null {
  const status = deriveOrderStatusFromItems(lines);
  return status === 'served' ? null : status;
}
