import { isOneOf } from './fields.ts';

/** A line in one of these is neither cooked nor charged. */
export const TERMINAL_ITEM_STATUSES = ['cancelled', 'voided', 'void_adjustment', 'refunded'] as const;

export function isTerminalItemStatus(status: unknown): boolean {
  return isOneOf(TERMINAL_ITEM_STATUSES, status);
}

/** A refunded line was paid for, so it stays on the receipt. */
export function isExcludedFromBillReceipt(status: unknown): boolean {
  return isTerminalItemStatus(status) && status !== 'refunded';
}
