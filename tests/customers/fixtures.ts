import { randomUUID } from 'node:crypto';
import { insertRow } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';

type Columns = Record<string, unknown>;

export const BISHKEK = { country: 'KG', currency: 'KGS', timezone: 'Asia/Bishkek' };

/** A row as an older version or another program left it. */
export function storeCustomer(id: string, phone: string | null, columns: Columns = {}): void {
  insertRow<Columns>('customers', { id, name: id, phone, ...columns });
}

/** An order in any state, also one that takes many requests or a former version to reach. */
export function storeOrder(order: Columns, ...lines: Columns[]) {
  const id = insertRow<Columns>('orders', {
    order_number: randomUUID(),
    status: 'completed',
    created_at: now(),
    ...order,
  });
  const line = { order_id: id, product_id: 'gone', product_name: 'Mocha', unit_price: 4, subtotal: 4, total: 4 };
  return { id, lineIds: lines.map((columns) => insertRow<Columns>('order_items', { ...line, ...columns })) };
}

export function storeBill(orderId: number, columns: Columns = {}): number {
  const paid = { total: 10, paid_amount: 10, payment_status: 'paid', paid_at: now() };
  return insertRow<Columns>('bills', { bill_number: randomUUID(), order_id: orderId, ...paid, ...columns });
}
