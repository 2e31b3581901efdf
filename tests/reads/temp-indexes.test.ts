/*
 * Compares long reports run on the live database with the same reports on a read-only snapshot,
 * and watches which temporary tables each connection holds. The shop is rung up once for both
 * tests, and the table names are noted before that day begins. The second test closes the live
 * connection, so the order matters: whatever needs that connection comes before closeDatabase.
 */
import { expect, it } from 'vitest';
import { closeDatabase, getDatabase } from '../../src/db/connection.ts';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { openSnapshot } from '../../src/db/snapshot.ts';
import { sqlValue } from '../../src/db/sql.ts';
import { LONG_READS } from '../../src/reads/catalogue.ts';
import { getOpenSession } from '../../src/shop/drawer/gate.ts';
import { listShiftBills, useShiftBills } from '../../src/shop/drawer/shift-ownership.ts';
import { ringUpDay } from '../reports/trading-day.ts';
import { clock } from '../support/clock.ts';
import type { Menu } from '../support/menu.ts';
import { billOrder, line, payBill, placeOrder } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';

const tempTables = () => sqlValue<string>("SELECT name FROM sqlite_temp_master WHERE type = 'table'").all();

let menu: Menu;
let tablesAtStart: string[];
const shop = useShop({
  async prepare(prepared) {
    // Read before the sales are rung up, so that an index first filled by the day's work or by a
    // report shows up as an extra name.
    tablesAtStart = tempTables();
    menu = await ringUpDay(prepared);
  },
});

it('has filled the indexes of a till’s first looks at the start, and again after the file was replaced', async () => {
  await withDatabaseMaintenanceLock(() => initDatabase());
  expect(tempTables()).toEqual(tablesAtStart);
  for (const path of ['cash-sessions/current', 'reports/daily-stats', 'orders?view=unpaid', 'kitchen/orders']) {
    await shop.owner.get(`/api/${path}`).ok();
  }
  expect(tempTables()).toEqual(tablesAtStart);
});

it('gives the same figures on a snapshot, without filling an index there', async () => {
  // A part of this bill is taken on the day of the reports, and the rest days later.
  const bill = await billOrder(shop.owner, await placeOrder(shop.owner, [line(menu.sandwich)]));
  await payBill(shop.owner, bill, [{ method: 'card', amount: 4 }]);
  clock.advance({ days: 3 });
  await payBill(shop.owner, bill, [{ method: 'card', amount: 7 }]);

  const day = '2026-03-10';
  const range = { startDate: day, endDate: day };
  const query = { start_date: day, end_date: day, from: day, to: day };
  // The two calls pass different keys, so a CSV kept under the first would not be found under the
  // second.
  const figures = (key: string) => [
    LONG_READS.financialSummary(query),
    LONG_READS.sales(query),
    LONG_READS.insights(query, true),
    LONG_READS.staffAnalytics(query),
    LONG_READS.payroll(query),
    LONG_READS.moneyPeriod(range),
    LONG_READS.dayStock(day, true),
    LONG_READS.accountingCheck(),
    LONG_READS.dailySalesCsv({ range, key }, 'summary'),
  ];
  const indexed = figures('live');
  // The open shift and its bills are read here because the live connection closes two lines
  // further on.
  const shift = getOpenSession();
  useShiftBills(shift && listShiftBills(shift));
  closeDatabase();
  openSnapshot(getDbPath());

  expect(getDatabase().readonly).toBe(true);
  expect(figures('snapshot')).toEqual(indexed);
  // Checked after the reports have run, since a report is what could have filled an index.
  expect(tempTables()).toEqual([]);
  useShiftBills(undefined);
});
