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
