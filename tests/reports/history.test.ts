/*
 * Makes sure that a report on one day does not walk the sales of the shop's whole history. It
 * records the SQL text that the reports prepare, asks SQLite for the plan of each query, and
 * collects the steps that match READS_HISTORY. A failure names the step and its query.
 */
import { expect, it, vi } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { LONG_READS } from '../../src/reads/catalogue.ts';
import { report } from '../support/reports.ts';
import { useShop } from '../support/shop.ts';
import { ringUpDay } from './trading-day.ts';

const shop = useShop({ prepare: ringUpDay });

const ONE_DAY_REPORTS = [
  'daily-stats',
  'summary',
  'recentOrders?date=2026-03-10',
  'tables',
  'x-report',
  'day-reconcile?profit=1',
  'money-day',
];

/** Run here and not in a reader process, where their statements could not be seen. */
function runLongReadsOfOneDay() {
  const range = { startDate: '2026-03-10', endDate: '2026-03-10' };
  for (const name of ['financialSummary', 'taxComponents', 'priceExceptions', 'sales', 'staffAnalytics'] as const) {
    LONG_READS[name]({});
  }
  LONG_READS.topProducts({}, true);
  LONG_READS.insights({ days: '1' }, true);
  LONG_READS.accountingCheck();
  LONG_READS.dailySalesCsv({ range, key: '' }, 'items');
  // Walked to the end, because an iterable may prepare further statements only while it is being
  // read.
  Array.from(LONG_READS.customerSalesCsv(range));
}

/** A step that walks a table of sales, or enters it by a column that a shop's whole history shares. */
const READS_HISTORY =
  /^SCAN (o|orders|b|bill|bills|i|order_items|r|refunds)\b|idx_orders_(type|user|table_id)|idx_order_items_product_id|created_at<\?\)(?<!AND created_at<\?\))/;

it('reads only the rows of the day for a report of one day', async () => {
  const db = getDatabase();
  const prepare = vi.spyOn(db, 'prepare');
  for (const path of ONE_DAY_REPORTS) await report(shop.owner, path);
  runLongReadsOfOneDay();
  const queries = prepare.mock.calls.map(([text]) => text).filter((text) => /^\s*(SELECT|WITH)/.test(text));
  // The texts have been copied by now. With the spy gone, the EXPLAIN statements below go to the
  // plain method.
  prepare.mockRestore();

  // Without this floor, the test would also pass if the spy had seen nothing.
  expect(queries.length).toBeGreaterThan(40);
  const offenders = queries.flatMap((query) => {
    // Parameters become a literal, since the plan is asked for without binding values.
    const unbound = query.replace(/@\w+|\?/g, "'1'");
    const steps = db.prepare<[], { detail: string }>(`EXPLAIN QUERY PLAN ${unbound}`).all();
    // The status index is accepted for queries that ask for pending orders and counts as history
    // anywhere else.
    const isHistoric = ({ detail }: { detail: string }) =>
      READS_HISTORY.test(detail) || (detail.includes('idx_orders_status') && !query.includes("status IN ('pending'"));
    return steps.filter(isHistoric).map(({ detail }) => `${detail}: ${query}`);
  });
  expect(offenders).toEqual([]);
});
