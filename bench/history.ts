/**
 * Gives a shop its years of trade. One day is traded through the API, so that every row is as the register writes it,
 * and is then copied to each earlier date and removed.
 */
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { openSqlite } from '../src/platform/sqlite.ts';
import { type Cafe, enableLoyalty, signIn } from './cafe.ts';
import { options } from './options.ts';
import { launchRegister } from './processes.ts';
import { Till } from './till.ts';

const DAYS = options.days;
const ORDERS_A_DAY = 220;
const CUSTOMERS = 20_000;
const DAY_MS = 86_400_000;

/** The first names and the last names of each script. */
const NAMES = [
  ['Anna Ben Carla David Elena Farid Grace Hugo Iris Jonas Kira', 'Adams Baker Costa Diaz Evans Fox Garcia'],
  ['José Zoë İpek Søren Łukasz Hélène Nguyễn', 'Müller Yılmaz Núñez Dvořák Ångström'],
  ['Анна Борис Дарья Иван Ольга Павел Юлия', 'Ким Коваленко Шевченко Черных Бондарь'],
  ['أحمد فاطمة ليلى عمر مريم', 'حسن خليل منصور'],
  ['王 李 张 刘 陈', '伟 芳 秀英'],
  ['สมชาย มาลี อนันต์', 'ใจดี สุขใจ'],
].map((lists) => lists.map((list) => list.split(' ')));

/** Added to the ids for each further copy. It is more than the rows that any table gains in the model day. */
const ID_STEP = 10_000;

const movedId = (column: string) => `${column} + @offset`;
/** In UTC a business day begins or ends on the date next to its own. */
const movedDates = (column: string) =>
  ['-1 day', '0 days', '1 day'].reduce(
    (text, step) => `replace(${text}, date(@today, '${step}'), date(@date, '${step}'))`,
    column,
  );
const movedNumber = (column: string) => `replace(${column}, replace(@today, '-', ''), replace(@date, '-', ''))`;
const someCustomer = (orderId: string) =>
  `iif(customer_id IS NULL, NULL, 'customer-' || ((${orderId} + @offset) * 7919 / 4 % ${CUSTOMERS}))`;

/** What the register keeps of each keyed request, so that it can repeat the answer. */
const KEPT_ANSWERS = {
  changes: { idempotency_key: "idempotency_key || '-' || @offset", bill_id: movedId('bill_id') },
};

const DATED_COLUMN = /_at$|^period_|^business_date$|_json$/;

/** A restore checks that each movement's stock follows from the one before. Every order takes the same from a pool. */
const SOLD_STOCK = {
  where: "reference_type = 'order_item'",
  changes: {
    reference_id: movedId('reference_id'),
    stock_after: `stock_after + quantity_delta * ${ORDERS_A_DAY} * (@offset / ${ID_STEP} - 1)`,
  },
};

/** For each table: what a copy changes besides ids and dates, and, if not all rows, which belong to the model day. */
const DAY_TABLES: Record<string, { changes: Record<string, string>; where?: string }> = {
  orders: { changes: { order_number: movedNumber('order_number'), customer_id: someCustomer('id') } },
  order_items: { changes: { order_id: movedId('order_id') } },
  order_item_addons: { changes: { order_item_id: movedId('order_item_id') } },
  bills: {
    changes: {
      bill_number: movedNumber('bill_number'),
      order_id: movedId('order_id'),
      customer_id: someCustomer('order_id'),
      payment_details: `json_set(${movedDates('payment_details')}, '$[0].cash_session_id', 1 + @offset)`,
    },
  },
  print_logs: { changes: { bill_id: movedId('bill_id') } },
  refunds: {
    changes: {
      bill_id: movedId('bill_id'),
      order_item_id: movedId('order_item_id'),
      cash_session_id: movedId('cash_session_id'),
    },
  },
  order_audit_log: { changes: { order_id: movedId('order_id'), order_item_id: movedId('order_item_id') } },
  loyalty_ledger: {
    changes: {
      bill_id: movedId('bill_id'),
      customer_id: someCustomer('(SELECT order_id FROM model_bills WHERE model_bills.id = bill_id)'),
      description: movedNumber('description'),
    },
  },
  loyalty_stamp_events: {
    changes: {
      order_id: movedId('order_id'),
      order_item_id: movedId('order_item_id'),
      customer_id: someCustomer('order_id'),
    },
  },
  inventory_movements: SOLD_STOCK,
  supply_movements: SOLD_STOCK,
  cash_closures: { changes: { z_number: movedId('z_number') } },
  cash_sessions: { changes: { closure_id: movedId('closure_id') } },
  cash_drawer_movements: { changes: { cash_session_id: movedId('cash_session_id') } },
  order_idempotency: KEPT_ANSWERS,
  payment_idempotency: KEPT_ANSWERS,
  refund_idempotency: KEPT_ANSWERS,
};

export function dateDaysAgo(days: number): string {
  return new Date(Date.now() - days * DAY_MS).toISOString().slice(0, 10);
}

export async function addHistory(dataDir: string, cafe: Cafe): Promise<void> {
  await tradeModelDay(dataDir, cafe);
  addCustomers(dataDir);
  rewrite(dataDir, (db) => {
    copyModelDay(db);
    settleBooks(db);
  });
}

function rewrite(dataDir: string, change: (db: Database) => void): void {
  const db = openSqlite(join(dataDir, 'mirel.db'));
  db.exec(
    'PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; PRAGMA foreign_keys = OFF; PRAGMA cache_size = -200000',
  );
  db.transaction(change)(db);
  db.close();
}

async function tradeModelDay(dataDir: string, cafe: Cafe): Promise<void> {
  const register = await launchRegister(dataDir);
  const till = new Till(await signIn(register), cafe);
  await enableLoyalty(till.client);
  await till.openShift();
  await till.tradeDay(ORDERS_A_DAY);
  await till.closeDay(dateDaysAgo(0), await till.closeShift());
  await register.stop();
}

export function addCustomers(dataDir: string): void {
  rewrite(dataDir, insertCustomers);
}

function insertCustomers(db: Database): void {
  const insert = db.prepare(
    "INSERT INTO customers (id, name, phone, country_code, created_at) VALUES (?, ?, ?, '+1', ?)",
  );
  for (let number = 0; number < CUSTOMERS; number++) {
    const round = Math.floor(number / NAMES.length);
    const name = NAMES[number % NAMES.length]?.map((names) => names[round % names.length]).join(' ');
    insert.run(`customer-${number}`, name, `+1212${5_500_000 + number}`, `${dateDaysAgo(DAYS)} 09:00:00`);
  }
}

function copyModelDay(db: Database): void {
  const today = dateDaysAgo(0);
  for (const [table, { changes, where = 'TRUE' }] of Object.entries(DAY_TABLES)) {
    const columns = db.prepare<[string], string>('SELECT name FROM pragma_table_info(?)').pluck().all(table);
    const isOfModelDay = columns.includes('id') ? `id < ${ID_STEP} AND ${where}` : where;
    db.exec(`CREATE TEMP TABLE model_${table} AS SELECT * FROM ${table} WHERE ${isOfModelDay};
             DELETE FROM ${table} WHERE ${isOfModelDay}`);

    const rules: Record<string, string> = { id: movedId('id'), ...changes };
    const values = columns.map((column) => rules[column] ?? (DATED_COLUMN.test(column) ? movedDates(column) : column));
    const copy = db.prepare(`INSERT INTO ${table} (${columns}) SELECT ${values} FROM model_${table}`);
    for (let day = 1; day <= DAYS; day++) {
      copy.run({ offset: BigInt(day * ID_STEP), today, date: dateDaysAgo(DAYS + 1 - day) });
    }
  }
}

/**
 * Dates the opening stock before the history, restarts today's numbers at 1, continues the Z numbers, and sets the
 * stock to its ledger's total.
 */
function settleBooks(db: Database): void {
  db.exec(`
    UPDATE inventory_movements SET created_at = date(created_at, '-${DAYS} days') || ' 00:00:00' WHERE id < ${ID_STEP};
    UPDATE supply_movements SET created_at = date(created_at, '-${DAYS} days') || ' 00:00:00' WHERE id < ${ID_STEP};
    DELETE FROM sequences WHERE name IN ('orders', 'bills');
    UPDATE sequences SET current_value = (SELECT MAX(z_number) FROM cash_closures) WHERE name = 'z_report';
    UPDATE products SET stock_quantity = (SELECT TOTAL(quantity_delta) FROM inventory_movements WHERE product_id = products.id);
    UPDATE supplies SET stock_quantity = (SELECT TOTAL(quantity_delta) FROM supply_movements WHERE supply_id = supplies.id)`);
}
