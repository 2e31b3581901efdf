import { expect, it, vi } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { report } from '../support/reports.ts';
import { useShop } from '../support/shop.ts';
import { ringUpDay } from './trading-day.ts';

const shop = useShop({ prepare: ringUpDay });

const ONE_DAY_REPORTS = [
  'daily-stats',
  'summary',
  'financial-summary',
  'tax-components',
  'price-exceptions',
  'sales',
  'topProducts',
  'recentOrders?date=2026-03-10',
  'tables',
  'insights?days=1',
  'staff-analytics',
  'accounting-check',
  'x-report',
  'day-reconcile?profit=1',
  'money-day',
  'daily-sales/export?format=csv&part=items',
  'customer-sales/export?format=csv',
];

/** A step that walks a table of sales, or enters it by a column that a shop's whole history shares. */
const READS_HISTORY =
  /^SCAN (o|orders|b|bill|bills|i|order_items|r|refunds)\b|idx_orders_(type|user|table_id)|idx_order_items_product_id|created_at<\?\)(?<!AND created_at<\?\))/;

it('reads only the rows of the day for a report of one day', async () => {
  const db = getDatabase();
  const prepare = vi.spyOn(db, 'prepare');
  for (const path of ONE_DAY_REPORTS) await report(shop.owner, path);
  const queries = prepare.mock.calls.map(([text]) => text).filter((text) => /^\s*(SELECT|WITH)/.test(text));
  prepare.mockRestore();

  expect(queries.length).toBeGreaterThan(40);
  const offenders = queries.flatMap((query) => {
    const unbound = query.replace(/@\w+|\?/g, "'1'");
    const steps = db.prepare<[], { detail: string }>(`EXPLAIN QUERY PLAN ${unbound}`).all();
    const isHistoric = ({ detail }: { detail: string }) =>
      READS_HISTORY.test(detail) || (detail.includes('idx_orders_status') && !query.includes("status IN ('pending'"));
    return steps.filter(isHistoric).map(({ detail }) => `${detail}: ${query}`);
  });
  expect(offenders).toEqual([]);
});
