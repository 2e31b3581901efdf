import { expect, onTestFinished, vi } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { serializeOperationFailure } from '../../src/rules/diagnostics/operation-failure.ts';
import * as diagnostics from '../../src/shop/diagnostics/capture.ts';
import type { Call } from '../support/client.ts';

const TABLES = [
  'categories',
  'products',
  'product_variants',
  'addon_groups',
  'addons',
  'addon_group_product',
  'category_addon_groups',
  'inventory_movements',
];

/** Every row that a catalog write can touch. */
export function storedCatalog() {
  return TABLES.map((table) => sql<object>(`SELECT * FROM ${table}`).all());
}

/** The whole ledger, oldest first: change, level after it, reference type and reason. */
export function movements(): unknown[][] {
  return sql<object>('SELECT quantity_delta, stock_after, reference_type, reason FROM inventory_movements ORDER BY id')
    .all()
    .map(Object.values);
}

/** Gives what has been recorded since, as far as the registry accepts it: capture point, outcome and facts. */
export function watchCaptures(): () => string[] {
  const spy = vi.spyOn(diagnostics, 'captureOperationFailure');
  onTestFinished(() => spy.mockRestore());
  const before = spy.mock.calls.length;
  return () =>
    spy.mock.calls
      .slice(before)
      .flatMap(([report]) => serializeOperationFailure(report) ?? [])
      .map((record) => [record.capture_point, record.outcome, ...Object.values(record.facts)].join(' '));
}

/** Expects exactly this answer, and that no row has changed. */
export async function expectRefused(send: () => Call, answer: string | object, status = 400): Promise<void> {
  const before = storedCatalog();
  const reply = await send();
  expect([reply.status, reply.body]).toEqual([status, typeof answer === 'string' ? { error: answer } : answer]);
  expect(storedCatalog()).toEqual(before);
}
