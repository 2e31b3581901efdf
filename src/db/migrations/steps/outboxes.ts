/**
 * SQL text for the tables that queue outgoing messages, one constant per destination. A queue row
 * carries its payload, a status that starts at 'pending', a count of attempts and the last error.
 * Each queue has an index led by status and next_attempt_at, so rows that are due can be found
 * without a full scan. Every statement uses IF NOT EXISTS, so running the text again leaves an
 * existing table as it is, even one with a different column list.
 */
export const CLOUD_SYNC_OUTBOX = `
  CREATE TABLE IF NOT EXISTS cloud_sync_outbox (
    id TEXT PRIMARY KEY,
    event_type TEXT NOT NULL,
    entity_type TEXT,
    entity_id TEXT,
    payload TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'sending', 'delivered', 'failed')),
    attempt_count INTEGER NOT NULL DEFAULT 0,
    next_attempt_at TEXT,
    last_error TEXT,
    delivered_at TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_cloud_sync_outbox_status ON cloud_sync_outbox (status, next_attempt_at, created_at);
  CREATE INDEX IF NOT EXISTS idx_cloud_sync_outbox_entity ON cloud_sync_outbox (entity_type, entity_id);
`;

/**
 * The ticket id is the key and has no default, so queueing the same ticket twice fails on the
 * primary key. Unlike in the cloud table, both created_at and updated_at must be given on insert.
 */
export const SUPPORT_TICKET_OUTBOX = `
  CREATE TABLE IF NOT EXISTS support_ticket_outbox (
    client_ticket_id TEXT PRIMARY KEY,
    payload TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'sending', 'delivered', 'failed')),
    support_code TEXT,
    attempt_count INTEGER NOT NULL DEFAULT 0,
    next_attempt_at TEXT,
    last_error TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    delivered_at TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_support_ticket_outbox_retry
    ON support_ticket_outbox (status, next_attempt_at, created_at);
`;

/**
 * The unique index covers only rows with a dedupe_key: two rows with the same key clash, while any
 * number may leave it null. next_attempt_at is required, so even a new row must say when it is
 * due. telegram_low_stock_alerts holds one row per item, and its outbox_id has no foreign key, so
 * deleting a queue row leaves the alert in place.
 */
export const TELEGRAM_OUTBOX = `
  CREATE TABLE IF NOT EXISTS telegram_outbox (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    kind TEXT NOT NULL CHECK (kind IN ('low_stock', 'shift_close', 'test')),
    dedupe_key TEXT,
    payload TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'sent', 'failed')),
    attempts INTEGER NOT NULL DEFAULT 0 CHECK (attempts >= 0),
    parts_sent INTEGER NOT NULL DEFAULT 0 CHECK (parts_sent >= 0),
    next_attempt_at TEXT NOT NULL,
    last_error TEXT,
    created_at TEXT NOT NULL,
    sent_at TEXT
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_telegram_outbox_dedupe ON telegram_outbox (dedupe_key)
    WHERE dedupe_key IS NOT NULL;
  CREATE INDEX IF NOT EXISTS idx_telegram_outbox_due ON telegram_outbox (status, next_attempt_at, id);
  CREATE TABLE IF NOT EXISTS telegram_low_stock_alerts (
    item_kind TEXT NOT NULL CHECK (item_kind IN ('supply', 'product', 'variant')),
    item_id TEXT NOT NULL,
    alerted_at TEXT NOT NULL,
    outbox_id INTEGER,
    PRIMARY KEY (item_kind, item_id)
  );
`;
