/*
 * Holds the SQL behind sales: print logs, number sequences, held orders, split checks, refunds,
 * the order audit log and counters, along with their indexes and a trigger. Nearly all of it is
 * guarded by IF NOT EXISTS and can be run again without effect. The exception that loses data is
 * rekeySequences, which drops its table and leaves a flag in the settings. The index statements
 * need their tables and columns to exist beforehand.
 */
import type { Database } from 'better-sqlite3';
import { overwriteSetting } from '../setting-edits.ts';

/**
 * printed_at defaults to CURRENT_TIMESTAMP, which SQLite gives in UTC.
 */
export const PRINT_LOGS = `
  CREATE TABLE IF NOT EXISTS print_logs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    bill_id INTEGER NOT NULL REFERENCES bills(id),
    user_id TEXT NOT NULL REFERENCES users(id),
    printed_at TEXT DEFAULT CURRENT_TIMESTAMP,
    print_type TEXT DEFAULT 'receipt'
  );
`;

/**
 * With the name alone as key there is one row per sequence, so moving to a new date means
 * overwriting the counter of the previous one.
 */
export const SEQUENCES_BY_NAME = `
  CREATE TABLE IF NOT EXISTS sequences (
    name TEXT PRIMARY KEY,
    date TEXT NOT NULL,
    current_value INTEGER NOT NULL DEFAULT 0
  );
`;

/**
 * Each name now has a counter per date, so a new day gets its own row and earlier days remain. The
 * DROP has to come first, because CREATE TABLE IF NOT EXISTS would otherwise keep the old table
 * and its key.
 */
const SEQUENCES_BY_NAME_AND_DATE = `
  DROP TABLE IF EXISTS sequences;
  CREATE TABLE IF NOT EXISTS sequences (
    name TEXT NOT NULL,
    date TEXT NOT NULL,
    current_value INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (name, date)
  );
`;

/** The counters are lost with the old table. The flag makes the next open rebuild them from the numbers issued. */
export function rekeySequences(db: Database): void {
  db.exec(SEQUENCES_BY_NAME_AND_DATE);
  overwriteSetting(db, 'sequence_repair_pending', '1');
}

/**
 * An integer id 7 becomes the text 'tbl-7'. Text ids fail the typeof test, so a second run does
 * not add the prefix again.
 */
export const PREFIX_INTEGER_TABLE_IDS = "UPDATE tables SET id = 'tbl-' || id WHERE typeof(id) = 'integer'";

/**
 * table_id is neither unique nor a foreign key, so one table can have several held orders and the
 * schema does not check that the table exists.
 */
export const HELD_ORDERS = `
  CREATE TABLE IF NOT EXISTS held_orders (
    id TEXT PRIMARY KEY,
    table_id TEXT NOT NULL,
    items TEXT NOT NULL,
    customer_id TEXT,
    guest_count INTEGER DEFAULT 1,
    order_notes TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
`;

/**
 * Column order matters: the index on payment_status and paid_at suits a status with a range of
 * times, while a range of paid_at alone needs idx_bills_paid_at. print_logs and loyalty_ledger
 * must exist already, as CREATE INDEX fails on a missing table.
 */
export const LOOKUP_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_orders_customer ON orders (customer_id);
  CREATE INDEX IF NOT EXISTS idx_orders_table_id ON orders (table_id);
  CREATE INDEX IF NOT EXISTS idx_orders_type ON orders (type);
  CREATE INDEX IF NOT EXISTS idx_bills_created_at ON bills (created_at);
  CREATE INDEX IF NOT EXISTS idx_bills_paid_status_paid_at ON bills (payment_status, paid_at);
  CREATE INDEX IF NOT EXISTS idx_bills_customer_id ON bills (customer_id);
  CREATE INDEX IF NOT EXISTS idx_print_logs_bill_id ON print_logs (bill_id);
  CREATE INDEX IF NOT EXISTS idx_ledger_bill_id_type ON loyalty_ledger (bill_id, type);
  CREATE INDEX IF NOT EXISTS idx_order_items_product_id ON order_items (product_id);
  CREATE INDEX IF NOT EXISTS idx_customers_created_at ON customers (created_at);
  CREATE INDEX IF NOT EXISTS idx_bills_paid_at ON bills (paid_at);
`;

/**
 * Spreads order lines over several bills: a line of 5 can stand as 2 on one bill and 3 on another.
 * The key allows one row per bill and line, and deleting a bill removes its rows through the
 * cascade. Quantities must be above zero, so a line with no share in a bill has no row.
 */
export const SPLIT_CHECKS = `
  CREATE TABLE IF NOT EXISTS bill_items (
    bill_id INTEGER NOT NULL REFERENCES bills(id) ON DELETE CASCADE,
    order_item_id INTEGER NOT NULL REFERENCES order_items(id),
    quantity INTEGER NOT NULL CHECK (quantity > 0),
    PRIMARY KEY (bill_id, order_item_id)
  );
  CREATE INDEX IF NOT EXISTS idx_bill_items_order_item ON bill_items (order_item_id);
  CREATE INDEX IF NOT EXISTS idx_bills_split_group ON bills (split_group_id);
`;

/**
 * order_item_id may be null, so a refund can apply to a bill without naming a line. Amounts are
 * positive cents, even though money goes out. refund_idempotency is keyed by user and key
 * together, so two users may send the same key without a clash.
 */
export const REFUNDS = `
  CREATE TABLE IF NOT EXISTS refunds (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    bill_id INTEGER NOT NULL REFERENCES bills(id),
    order_item_id INTEGER REFERENCES order_items(id),
    amount_cents INTEGER NOT NULL CHECK (amount_cents > 0),
    method TEXT NOT NULL,
    reason TEXT,
    shift_id TEXT,
    approved_by TEXT NOT NULL REFERENCES users(id),
    created_by TEXT NOT NULL REFERENCES users(id),
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_refunds_bill ON refunds (bill_id);
  CREATE INDEX IF NOT EXISTS idx_refunds_order_item ON refunds (order_item_id);
  CREATE TABLE IF NOT EXISTS refund_idempotency (
    user_id TEXT NOT NULL,
    idempotency_key TEXT NOT NULL,
    bill_id TEXT NOT NULL,
    request_hash TEXT NOT NULL,
    response_json TEXT NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (user_id, idempotency_key)
  );
  CREATE INDEX IF NOT EXISTS idx_refund_idempotency_bill ON refund_idempotency (bill_id);
`;

/**
 * order_item_id may be null for an entry about the whole order, but the order and the acting user
 * are required.
 */
export const ORDER_AUDIT_LOG = `
  CREATE TABLE IF NOT EXISTS order_audit_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    order_id INTEGER NOT NULL REFERENCES orders(id),
    order_item_id INTEGER REFERENCES order_items(id),
    actor_user_id TEXT NOT NULL REFERENCES users(id),
    action TEXT NOT NULL,
    details_json TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_order_audit_log_order ON order_audit_log (order_id);
  CREATE INDEX IF NOT EXISTS idx_order_audit_log_actor ON order_audit_log (actor_user_id);
`;

/**
 * IS NOT also holds for a null status, where <> would give null and the customer would stay. The
 * inner update sets only reservation_customer_id, so it does not fire this trigger again, which
 * watches status.
 */
export const RESERVATION_TRIGGER = `
  CREATE TRIGGER IF NOT EXISTS clear_table_reservation_customer_on_status_change
  AFTER UPDATE OF status ON tables
  WHEN NEW.status IS NOT 'reserved' AND NEW.reservation_customer_id IS NOT NULL
  BEGIN
    UPDATE tables SET reservation_customer_id = NULL WHERE id = NEW.id;
  END;
`;

/**
 * SQLite uses a partial index only when the query's own conditions imply its WHERE, so a lookup
 * must also ask for price_overridden = 1.
 */
export const PRICE_OVERRIDE_INDEX = `
  CREATE INDEX IF NOT EXISTS idx_order_items_price_overridden ON order_items (price_overridden_at)
    WHERE price_overridden = 1;
`;

/**
 * An order drops out of this index once its release_status is neither 'scheduled' nor 'blocked',
 * so finished releases do not make it grow.
 */
export const RELEASE_DUE_INDEX = `
  CREATE INDEX IF NOT EXISTS idx_orders_release_due ON orders (release_status, scheduled_for)
    WHERE release_status IN ('scheduled', 'blocked');
`;

/**
 * The checkout queue index leaves out cancelled and completed orders. An order with a null status
 * is left out too, since NOT IN gives null for it. The columns checkout_stage and release_status
 * must already be on orders.
 */
export const COUNTERS = `
  CREATE TABLE IF NOT EXISTS counters (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    role TEXT NOT NULL CHECK (role IN ('ordering', 'payment', 'combined')),
    is_active INTEGER NOT NULL DEFAULT 1,
    sort_order INTEGER NOT NULL DEFAULT 0,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_counters_active ON counters (is_active, sort_order);
  CREATE INDEX IF NOT EXISTS idx_orders_checkout_queue ON orders (checkout_stage, release_status)
    WHERE status NOT IN ('cancelled', 'completed');
`;

/**
 * A second order with the same offline_sale_id is rejected, so one offline sale cannot be stored
 * twice. Orders without such an id are not indexed and do not clash.
 */
export const OFFLINE_SALE_INDEX = `
  CREATE UNIQUE INDEX IF NOT EXISTS idx_orders_offline_sale_id ON orders (offline_sale_id)
    WHERE offline_sale_id IS NOT NULL;
`;
