/*
 * Builds the requests and reads the stored rows that the tests of order changes share. The path
 * and discount builders feed a client call, and the stored readers fetch the row afterwards, so a
 * test can compare the answer with the database. Refusals go through one check that compares the
 * sale tables before and after the request.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import type { Call, Client, Json } from '../support/client.ts';
import { rows } from '../support/rows.ts';
import { saleTables } from './stored.ts';

type Changes = Record<string, unknown>;

export const LATER_TODAY = { scheduled_for: '2026-03-10T15:00' };

export const orderPath = (order: Json, action: string) => `/api/orders/${order.id}/${action}`;
export const linePath = (item: Json, action: string) => `/api/orders/${item.order_id}/items/${item.id}/${action}`;

export const percent = (discount_value: number, rest: Changes = {}) => ({
  discount_type: 'percentage',
  discount_value,
  ...rest,
});
export const flat = (discount_value: number, rest: Changes = {}) => ({
  discount_type: 'amount',
  discount_value,
  ...rest,
});

export const storedOrder = (order: Json) => rows('SELECT * FROM orders WHERE id = ?', order.id)[0];
export const storedLine = (item: Json) => rows('SELECT * FROM order_items WHERE id = ?', item.id)[0];
/**
 * The lowest id wins when an order has several bills; with none the result is undefined.
 */
export const storedBill = (order: Json) => rows('SELECT * FROM bills WHERE order_id = ? ORDER BY id', order.id)[0];

/** Moves a line as a kitchen screen does. */
export const cook = (by: Client, item: Json, status: string, rest: Changes = {}) =>
  by.patch(`/api/order-items/${item.id}/status`, { status, ...rest });

/** Names the line's current version and a new key unless given others. */
export function edit(by: Client, item: Json, changes: Changes, key: string = randomUUID()): Call {
  // TOTAL turns the NULL of a line without audit rows into 0, so such a line sends version 0.
  const [{ version }] = rows(
    'SELECT TOTAL((SELECT MAX(id) FROM order_audit_log WHERE order_item_id = ?)) AS version',
    item.id,
  );
  // The changes are spread last so that a test can send its own expected_edit_version.
  return by.patch(linePath(item, 'edit'), { expected_edit_version: version, ...changes }, { 'Idempotency-Key': key });
}

/** Also checks that the refusal wrote nothing, and gives its body. */
export async function expectRefusal(send: () => Call, status: number, error: string): Promise<Json> {
  // The request arrives as a function because it must not start until this snapshot is taken.
  const before = saleTables();
  const reply = await send();
  expect({ status: reply.status, error: reply.body.error }).toEqual({ status, error });
  expect(saleTables()).toEqual(before);
  return reply.body;
}
