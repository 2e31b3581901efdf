/**
 * Builds the SQL for wallet cards: a queue of customers whose card needs syncing, the triggers
 * that fill it, and tables for links and passes. Changes to loyalty entries, order status or a
 * customer's phone reach the queue inside the database, without any call from the application.
 * Times use the ISO form with milliseconds and a "Z", which sorts correctly as text.
 */
const ISO_NOW = "strftime('%Y-%m-%dT%H:%M:%fZ', 'now')";

/** Queues each customer that the query gives. Raising `rev` keeps a change made during a push from being lost. */
const enqueue = (customers: string) => `
    INSERT INTO wallet_card_sync_queue (customer_id, queued_at, next_attempt_at)
    SELECT DISTINCT customer_id, ${ISO_NOW}, ${ISO_NOW} FROM (${customers}) WHERE customer_id IS NOT NULL
    ON CONFLICT (customer_id) DO UPDATE SET
      queued_at = excluded.queued_at, next_attempt_at = excluded.next_attempt_at, attempts = 0, rev = rev + 1;`;

/**
 * A deleted row exists only as OLD and an inserted one only as NEW, so `row` has to suit the
 * event.
 */
const queueRowsCustomer = (name: string, event: string, row: 'NEW' | 'OLD') => `
  CREATE TRIGGER IF NOT EXISTS ${name} AFTER ${event} WHEN ${row}.customer_id IS NOT NULL
  BEGIN ${enqueue(`SELECT ${row}.customer_id AS customer_id`)}
  END;`;

/**
 * The tables that the triggers watch must exist before this runs. A customer has one queue row at
 * most: the first event stores `rev` 1, a second raises it to 2, sets `attempts` back to 0 and
 * makes the row due at once. Status triggers use IS NOT, which also sees changes from or to NULL,
 * and skip updates that leave the status as it was. A phone change records the old number, unless
 * it was blank or NULL, before queueing the customer.
 */
export const WALLET_CARD_QUEUE = `
  CREATE TABLE IF NOT EXISTS wallet_card_sync_queue (
    customer_id TEXT PRIMARY KEY,
    queued_at TEXT NOT NULL,
    rev INTEGER NOT NULL DEFAULT 1,
    attempts INTEGER NOT NULL DEFAULT 0,
    next_attempt_at TEXT NOT NULL,
    last_error TEXT
  );
  CREATE TABLE IF NOT EXISTS wallet_card_phone_tombstones (
    phone TEXT PRIMARY KEY,
    removed_at TEXT NOT NULL
  );
  ${queueRowsCustomer('trg_wallet_card_ledger_ins', 'INSERT ON loyalty_ledger', 'NEW')}
  ${queueRowsCustomer('trg_wallet_card_ledger_upd', 'UPDATE ON loyalty_ledger', 'NEW')}
  ${queueRowsCustomer('trg_wallet_card_ledger_del', 'DELETE ON loyalty_ledger', 'OLD')}
  ${queueRowsCustomer('trg_wallet_card_stamp_ins', 'INSERT ON loyalty_stamp_events', 'NEW')}
  ${queueRowsCustomer('trg_wallet_card_stamp_del', 'DELETE ON loyalty_stamp_events', 'OLD')}
  CREATE TRIGGER IF NOT EXISTS trg_wallet_card_item_status AFTER UPDATE OF status ON order_items
  WHEN NEW.status IS NOT OLD.status
  BEGIN ${enqueue('SELECT customer_id FROM loyalty_stamp_events WHERE order_item_id = NEW.id')}
  END;
  CREATE TRIGGER IF NOT EXISTS trg_wallet_card_order_status AFTER UPDATE OF status ON orders
  WHEN NEW.status IS NOT OLD.status
  BEGIN ${enqueue(`
      SELECT customer_id FROM loyalty_stamp_events
      WHERE order_item_id IN (SELECT id FROM order_items WHERE order_id = NEW.id)`)}
  END;
  CREATE TRIGGER IF NOT EXISTS trg_wallet_card_phone AFTER UPDATE OF phone ON customers
  WHEN NEW.phone IS NOT OLD.phone
  BEGIN
    INSERT INTO wallet_card_phone_tombstones (phone, removed_at)
    SELECT OLD.phone, ${ISO_NOW} WHERE TRIM(OLD.phone) != ''
    ON CONFLICT (phone) DO UPDATE SET removed_at = excluded.removed_at;
    ${enqueue('SELECT NEW.id AS customer_id')}
  END;
`;

export const WALLET_CARD_LINKS = `
  CREATE TABLE IF NOT EXISTS wallet_card_links (
    customer_id TEXT PRIMARY KEY,
    phone_e164 TEXT NOT NULL,
    card_url TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
`;

/**
 * A customer can have several passes, because the key is the serial; the index serves the lookup
 * by customer. `attempts` starts at 1 in `wallet_card_unlinked`, so storing the row already counts
 * the first try.
 */
export const WALLET_CARD_PASSES = `
  CREATE TABLE IF NOT EXISTS wallet_card_passes (
    serial TEXT PRIMARY KEY,
    customer_id TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_wallet_card_passes_customer ON wallet_card_passes (customer_id);
  CREATE TABLE IF NOT EXISTS wallet_card_unlinked (
    serial TEXT PRIMARY KEY,
    remote_customer_id TEXT NOT NULL,
    reason TEXT NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
`;
