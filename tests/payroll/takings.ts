/*
 * Inserts sales and refunds as finished rows, so a test fixes each figure instead of having the
 * shop compute it. A sale becomes an order, its lines and one paid bill; the returned bill id is
 * what a refund needs. Sales take currency units, refunds take cents.
 */
import { randomUUID } from 'node:crypto';
import type { BillRow } from '../../src/db/rows/billing.ts';
import type { OrderItemRow } from '../../src/db/rows/sales.ts';
import { insertRow } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { openSessionId } from '../../src/shop/drawer/gate.ts';
import type { Staff } from '../support/shop.ts';

/** Stores a settled sale with exactly these figures, in the open shift. Its lines need a `product_id`. */
export function storeSale(
  seller: Staff,
  total: number,
  lines: Partial<OrderItemRow>[] = [],
  bill: Partial<BillRow> & { method?: string } = {},
) {
  // `method` is not a column of the bill; it goes into the payment details, and the rest overrides
  // the defaults below.
  const { method = 'cash', ...columns } = bill;
  const order_id = insertRow('orders', {
    order_number: randomUUID(),
    user_id: seller.id,
    status: 'completed',
    total,
    created_at: now(),
  });
  // The ids keep the order of `lines`, so a caller can pick a line by its index.
  const lineIds = lines.map((line) =>
    insertRow('order_items', {
      order_id,
      product_name: 'Item',
      unit_price: 0,
      quantity: 1,
      subtotal: 0,
      total: 0,
      ...line,
    }),
  );
  const billId = insertRow<BillRow>('bills', {
    bill_number: randomUUID(),
    order_id,
    total,
    paid_amount: total,
    payment_status: 'paid',
    payment_details: JSON.stringify([{ method, amount: total, cash_session_id: openSessionId(), timestamp: now() }]),
    paid_at: now(),
    created_at: now(),
    ...columns,
  });
  return { billId, lineIds };
}

export function storeRefund(by: Staff, bill_id: number, amount_cents: number, method = 'cash'): void {
  // Adds the refund row alone and leaves the bill as it was.
  insertRow('refunds', {
    bill_id,
    amount_cents,
    method,
    approved_by: by.id,
    created_by: by.id,
    created_at: now(),
    cash_session_id: openSessionId(),
  });
}
