import { isOneOf } from './fields.ts';

/** An order line in one of these statuses has left the order for good: nothing is cooked or delivered for it. */
const TERMINAL_ITEM_STATUSES = ['cancelled', 'voided', 'void_adjustment', 'refunded'] as const;

export function isTerminalItemStatus(status: unknown): boolean {
  return isOneOf(TERMINAL_ITEM_STATUSES, status);
}
