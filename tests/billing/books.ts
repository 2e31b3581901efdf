import { expect } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { on, type ShopEvents } from '../../src/shop/events.ts';
import type { Call, Json } from '../support/client.ts';

const TABLES = [
  'orders',
  'order_items',
  'bills',
  'bill_items',
  'refunds',
  'payment_transaction_refs',
  'payment_idempotency',
  'refund_idempotency',
  'loyalty_ledger',
  'inventory_movements',
  'order_audit_log',
  'sequences',
];

export function rows(table: string, where = 'TRUE'): Json[] {
  return sql(`SELECT * FROM ${table} WHERE ${where}`).all();
}

export function stored(table: string, { id }: { id: string | number }): Json {
  return sql(`SELECT * FROM ${table} WHERE id = ?`).get(id);
}

/** The call is refused in these words and leaves the books as they were. Gives the answer's body. */
export async function expectRefusal(call: () => Call, status: number, error: string, display_code?: string) {
  const before = TABLES.map((table) => rows(table));
  const reply = await call();
  expect([reply.status, reply.body.error, reply.body.display_code]).toEqual([status, error, display_code]);
  expect(TABLES.map((table) => rows(table))).toEqual(before);
  return reply.body;
}

/** The events of this name from now on. */
export function heard<Name extends keyof ShopEvents>(name: Name): ShopEvents[Name][] {
  const events: ShopEvents[Name][] = [];
  on(name, (event) => events.push(event));
  return events;
}

export function closeDay(date = '2026-03-10'): void {
  sql(
    `INSERT INTO cash_closures (business_date, period_start, period_end, expected_cash_cents, counted_cash_cents,
       variance_cents, gross_collected_cents, refunded_cents, net_collected_cents, bill_count, refund_count,
       payment_methods_json, staff_sales_json, tax_components_json, z_number, closed_by, created_at, opening_float_cents)
     VALUES (?, '', '', 0, 0, 0, 0, 0, 0, 0, 0, '[]', '[]', '[]', 1, (SELECT id FROM users), '', 0)`,
  ).run(date);
}

export function closeShifts(): void {
  sql("UPDATE cash_sessions SET status = 'closed', closed_at = CURRENT_TIMESTAMP").run();
}
