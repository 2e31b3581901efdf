/**
 * SQL scripts for four diagnostics tables: an outbox of payloads with their delivery state, a
 * local event log, hourly counts, and a tally of delivery gaps by reason. They are plain strings
 * that do nothing until run against the database. Each statement uses IF NOT EXISTS, so running
 * one again is harmless, but an edit here does not reach a table that already exists. In the
 * outbox, a row inserted without a status starts as pending with 0 attempts.
 */
export const DIAGNOSTICS_OUTBOX = `
  CREATE TABLE IF NOT EXISTS store_diagnostics_outbox (
    event_id TEXT PRIMARY KEY,
    payload TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'sending', 'delivered', 'failed')),
    attempt_count INTEGER NOT NULL DEFAULT 0,
    next_attempt_at TEXT,
    last_error TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    delivered_at TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_store_diagnostics_outbox_retry
    ON store_diagnostics_outbox (status, next_attempt_at, created_at);
`;

/**
 * The index includes id because CURRENT_TIMESTAMP has one-second steps: rows written within the
 * same second still have a fixed order.
 */
export const LOCAL_DIAGNOSTICS = `
  CREATE TABLE IF NOT EXISTS local_diagnostics (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    event_code TEXT NOT NULL,
    severity TEXT NOT NULL,
    error_class TEXT NOT NULL,
    signature TEXT NOT NULL,
    summary TEXT NOT NULL,
    metadata_json TEXT,
    occurred_at TEXT NOT NULL,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_local_diagnostics_created ON local_diagnostics (created_at, id);
`;

/**
 * An hourly row must count at least 1, while a gap row may stand at 0. The gap table is keyed by
 * its checked reason_code, so it holds at most five rows, and a repeated reason has to update its
 * row.
 */
export const DIAGNOSTICS_AGGREGATES = `
  CREATE TABLE IF NOT EXISTS diagnostics_hourly_aggregates (
    aggregate_key TEXT PRIMARY KEY,
    capture_point TEXT NOT NULL,
    reason_code TEXT NOT NULL,
    classification TEXT NOT NULL CHECK (classification IN ('expected_rejection', 'unexpected_failure')),
    operation TEXT NOT NULL,
    stage TEXT NOT NULL,
    outcome TEXT NOT NULL CHECK (outcome IN ('not_applied', 'applied', 'partial', 'unknown', 'not_applicable')),
    window_start TEXT NOT NULL,
    count INTEGER NOT NULL CHECK (count > 0),
    first_occurred_at TEXT NOT NULL,
    last_occurred_at TEXT NOT NULL,
    app_version TEXT NOT NULL,
    app_build TEXT NOT NULL,
    platform TEXT NOT NULL CHECK (platform IN ('win32', 'darwin', 'linux', 'unknown')),
    examples_json TEXT NOT NULL DEFAULT '[]',
    facts_json TEXT NOT NULL DEFAULT '{}',
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_diagnostics_hourly_window
    ON diagnostics_hourly_aggregates (window_start, updated_at);
  CREATE TABLE IF NOT EXISTS diagnostics_delivery_gaps (
    reason_code TEXT PRIMARY KEY
      CHECK (reason_code IN ('queue_eviction', 'permanent_rejection', 'invalid_ack', 'report_id_mismatch', 'local_retention')),
    count INTEGER NOT NULL CHECK (count >= 0),
    first_occurred_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    last_occurred_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL
  );
`;
