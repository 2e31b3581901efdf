import { statSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { getCurrentSchemaVersion } from '../../../db/connection.ts';
import { getDbPath } from '../../../db/paths.ts';
import {
  currentBusinessDate,
  requireTenantTimezone,
  tenantBusinessDayStartTime,
} from '../../../db/settings/business-day.ts';
import { JSON_LIST, sql, sqlValue } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { host } from '../../../platform/host.ts';
import { isOfflineMode } from '../../../platform/offline-mode.ts';
import { addCalendarDays } from '../../../rules/business-date.ts';
import { type Fields, fieldsOf, isList } from '../../../rules/fields.ts';
import { HAS_SUCCESSOR_SQL } from '../../../shop/expenses/records.ts';
import { loadBonusHistory } from '../../../shop/payroll/bonus-rule.ts';
import type { SnapshotChannel } from '../channels.ts';
import { countWaitingTickets } from '../tickets/outbox.ts';
import { SNAPSHOT_SETTING_KEYS } from './allow-lists.ts';
import { closureRecord, selectClosures } from './closures.ts';
import { maskContacts } from './masking.ts';
import { payrollSection, staffSection } from './pay.ts';

const MAX_SHIFTS = 90;
const MAX_PRODUCTS = 3000;
const EXPENSE_DAYS = 62;
const MAX_EXPENSES = 1000;
const CLOSURES_PER_TURN = 10;

interface SnapshotOptions {
  readonly reasons: readonly string[];
  readonly closuresAfterId: number;
  readonly channel: SnapshotChannel['kind'];
}

/** Only reads, and lets the tills have their turn between sections. Throws until the store has a country. */
export async function buildSupportSnapshotInParts({ reasons, closuresAfterId, channel }: SnapshotOptions) {
  const asOf = now();
  const store = storeSection();
  const staff = staffSection();
  const bonus_rules = loadBonusHistory().filter(({ rule }) => isList(fieldsOf(rule).tiers));
  await nextTurn();
  const payroll = payrollSection(store.today, asOf, bonus_rules);
  await nextTurn();
  const shifts = shiftsSection();
  const closures = [];
  for (const row of selectClosures(closuresAfterId, store.today)) {
    if (closures.length % CLOSURES_PER_TURN === 0) await nextTurn();
    closures.push(closureRecord(row));
  }
  await nextTurn();
  const catalog = catalogSection();
  await nextTurn();
  const expenses = expensesSection(store.today);
  await nextTurn();
  return {
    v: 1,
    generated_at: new Date().toISOString(),
    reasons,
    app: { version: host().version, platform: process.platform, schema_version: getCurrentSchemaVersion(), channel },
    store,
    staff,
    bonus_rules,
    payroll,
    shifts,
    closures,
    catalog,
    expenses,
    diagnostics: diagnosticsSection(),
  };
}

function storeSection() {
  const settings = sql<{ key: string; value: string | null }>(
    `SELECT key, value FROM settings WHERE key IN ${JSON_LIST}`,
  ).all(JSON.stringify(SNAPSHOT_SETTING_KEYS));
  return {
    today: currentBusinessDate(),
    timezone: requireTenantTimezone(),
    business_day_start_time: tenantBusinessDayStartTime(),
    settings: Object.fromEntries(settings.map(({ key, value }) => [key, value])),
  };
}

function shiftsSection(): Fields[] {
  return sql<Fields>(
    `SELECT id, opened_by, opened_by_name, opened_at, opening_float_cents, status, closed_at, closed_by, closure_id
     FROM cash_sessions ORDER BY id DESC LIMIT ${MAX_SHIFTS}`,
  )
    .all()
    .reverse();
}

function catalogSection() {
  const categories = sql<Fields>(
    'SELECT id, name, is_active, parent_id FROM categories WHERE deleted_at IS NULL ORDER BY sort_order, name',
  ).all();
  return {
    categories: categories.map((category) => ({ ...category, is_active: category.is_active !== 0 })),
    products: sql<Fields>(
      `SELECT id, category_id, name, price, cost, sale_unit, is_active, track_inventory, stock_quantity
       FROM products WHERE deleted_at IS NULL ORDER BY is_active DESC, name LIMIT ${MAX_PRODUCTS}`,
    ).all(),
    product_count: sqlValue<number>('SELECT COUNT(*) FROM products WHERE deleted_at IS NULL').get(),
  };
}

function expensesSection(today: string): Fields[] {
  return sql<Fields>(
    `SELECT id, incurred_on, category_name, description, amount_minor, currency_code, created_at FROM expenses e
     WHERE incurred_on >= ? AND voided_at IS NULL AND NOT ${HAS_SUCCESSOR_SQL}
     ORDER BY incurred_on DESC, id LIMIT ${MAX_EXPENSES}`,
  )
    .all(addCalendarDays(today, -EXPENSE_DAYS))
    .map((expense) => ({ ...expense, description: maskContacts(expense.description) }));
}

function diagnosticsSection() {
  // Separate subqueries, so that each figure is read from an index instead of the orders table.
  const orders = sql<Fields>(
    `SELECT (SELECT COUNT(*) FROM orders) AS orders_total,
       (SELECT MAX(created_at) FROM orders) AS last_order_at,
       (SELECT COUNT(*) FROM orders WHERE status NOT IN ('completed', 'cancelled')) AS open_orders`,
  ).get();
  return {
    offline_mode: isOfflineMode(),
    ...orders,
    support_tickets_waiting: countWaitingTickets(),
    db_size_bytes: databaseSize(),
  };
}

function databaseSize(): number | null {
  try {
    return statSync(getDbPath()).size;
  } catch {
    return null;
  }
}
