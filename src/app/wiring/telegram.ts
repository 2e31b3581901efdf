/*
 * Schedules a low-stock check after answered writes, and gives notice of a closed shift by its
 * session id.
 */
import { notifyShiftClosed, scheduleLowStockCheck } from '../../links/telegram/notices.ts';
import { on } from '../../shop/events.ts';

export function wireTelegram(): void {
  on('writeAnswered', scheduleLowStockCheck);
  on('shiftClosed', ({ sessionId }) => notifyShiftClosed(sessionId));
}
