import type { OrderRow } from '../../db/rows/sales.ts';
import { refuse } from '../../rules/refusal.ts';
import { hasRecordedOrderPayment } from '../scheduling/order-payments.ts';
import { isScheduledOrderRow } from '../scheduling/schedule.ts';

/** The bill of a scheduled order keeps its amounts once any money has been taken for the order. */
export function assertNoPaymentOnSchedule(order: OrderRow, displayCode: string): void {
  if (!isScheduledOrderRow(order) || !hasRecordedOrderPayment(order.id)) return;
  refuse(
    409,
    'Item and financial edits are locked after payment is recorded on a scheduled order. Use the refund or payment correction flow instead.',
    { code: 'SCHEDULED_ORDER_PAID' },
    { displayCode },
  );
}
