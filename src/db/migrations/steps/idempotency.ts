/*
 * Creates the tables that remember answers to payment and order requests by idempotency key, and
 * later makes those keys belong to a user. The tables start with the key alone as primary key;
 * scopeIdempotencyToUsers rebuilds them around user and key, and findOwnersOfLegacyRecords then
 * replaces "legacy" owners it can resolve. The second function reads user_id, so it must run after
 * the first.
 */
import type { Database } from 'better-sqlite3';
import { hasColumn, rebuildTable } from '../schema-edits.ts';

const PAYMENT_RECORDS_INDEX = `
  CREATE INDEX IF NOT EXISTS idx_payment_idempotency_bill ON payment_idempotency (bill_id);
`;

export const PAYMENT_IDEMPOTENCY = `
  CREATE TABLE IF NOT EXISTS payment_idempotency (
    idempotency_key TEXT PRIMARY KEY,
    bill_id TEXT NOT NULL,
    request_hash TEXT NOT NULL,
    response_json TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
  ${PAYMENT_RECORDS_INDEX}`;

export const ORDER_IDEMPOTENCY = `
  CREATE TABLE IF NOT EXISTS order_idempotency (
    idempotency_key TEXT PRIMARY KEY,
    request_hash TEXT NOT NULL,
    response_json TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
`;

const PAYMENT_RECORDS_BY_USER = `
    user_id TEXT NOT NULL,
    idempotency_key TEXT NOT NULL,
    bill_id TEXT NOT NULL,
    request_hash TEXT NOT NULL,
    response_json TEXT NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (user_id, idempotency_key)`;

const ORDER_RECORDS_BY_USER = `
    user_id TEXT NOT NULL,
    idempotency_key TEXT NOT NULL,
    request_hash TEXT NOT NULL,
    response_json TEXT NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (user_id, idempotency_key)`;

/**
 * json_extract raises an error on malformed JSON, so json_valid is tested first. Bad JSON or a
 * missing user gives NULL, which callers turn into "legacy"; a numeric 7 becomes the text "7".
 */
const USER_IN_STORED_ANSWER =
  "CASE WHEN json_valid(response_json) THEN CAST(json_extract(response_json, '$.order.user_id') AS TEXT) END";

/**
 * Works only inside a statement on payment_idempotency, whose current row it reads. A bill_id of
 * "42" is cast to 42 to match the integer bills.id, and that bill's order supplies the user.
 */
const USER_OF_PAID_ORDER = `(
  SELECT CAST(orders.user_id AS TEXT) FROM bills JOIN orders ON orders.id = bills.order_id
  WHERE bills.id = CAST(payment_idempotency.bill_id AS INTEGER))`;

/** Records whose sender is unknown get the owner "legacy", which readers fall back on. */
export function scopeIdempotencyToUsers(db: Database): void {
  if (!hasColumn(db, 'payment_idempotency', 'user_id')) {
    rebuildTable(db, 'payment_idempotency', PAYMENT_RECORDS_BY_USER, (rebuilt) =>
      db.exec(`
        INSERT INTO ${rebuilt} (user_id, idempotency_key, bill_id, request_hash, response_json, created_at)
        SELECT 'legacy', idempotency_key, bill_id, request_hash, response_json, created_at FROM payment_idempotency`),
    );
  }
  // Runs whether or not the table was rebuilt, so the index is there on both paths.
  db.exec(PAYMENT_RECORDS_INDEX);
  if (!hasColumn(db, 'order_idempotency', 'user_id')) {
    rebuildTable(db, 'order_idempotency', ORDER_RECORDS_BY_USER, (rebuilt) =>
      db.exec(`
        INSERT INTO ${rebuilt} (user_id, idempotency_key, request_hash, response_json, created_at)
        SELECT COALESCE(${USER_IN_STORED_ANSWER}, 'legacy'), idempotency_key, request_hash, response_json, created_at
        FROM order_idempotency`),
    );
  }
}

/** A key that already has a real owner is left alone, so no record can collide with that owner's. */
export function findOwnersOfLegacyRecords(db: Database): void {
  const owners = { payment_idempotency: USER_OF_PAID_ORDER, order_idempotency: USER_IN_STORED_ANSWER };
  for (const [table, owner] of Object.entries(owners)) {
    // Each key has at most one "legacy" row, since user and key form the primary key. If user 7
    // already holds key k1, the legacy k1 keeps its owner.
    db.exec(`
      UPDATE ${table} SET user_id = COALESCE(${owner}, 'legacy')
      WHERE user_id = 'legacy'
        AND idempotency_key NOT IN (SELECT idempotency_key FROM ${table} WHERE user_id != 'legacy')`);
  }
}
