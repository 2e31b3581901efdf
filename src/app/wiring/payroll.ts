/*
 * Marks the seller of a placed order as on shift, at the current time.
 */
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { on } from '../../shop/events.ts';
import { markOnShiftFromSale } from '../../shop/payroll/attendance.ts';

export function wirePayroll(): void {
  on('orderPlaced', ({ sellerUserId }) => {
    try {
      markOnShiftFromSale(sellerUserId, now());
    } catch (error) {
      // Logged and not rethrown, so the sender of the event does not see the failure.
      log.error('[Orders] Could not mark the seller on the open shift:', error);
    }
  });
}
