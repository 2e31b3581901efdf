/*
 * Creates the WhatsApp message tables and later rebuilds `whatsapp_messages` to admit new kinds of
 * message and a link to the day close. SQLite cannot alter a CHECK constraint, so each new kind
 * means a new table, a copy of the rows and fresh indexes. The attempts table refers to messages
 * with a cascading delete, so its rows are moved out before the last rebuild and brought back
 * after it. Column lists are kept for each stage of the schema.
 */
import type { Database } from 'better-sqlite3';
import { copyRows, hasColumn, rebuildTable, tableSql } from '../schema-edits.ts';
import { seedSettings } from '../setting-edits.ts';

/**
 * Shared by the first creation and by `admitZReportMessages`, so a table created by
 * `addWhatsappMessaging` already admits 'z_report'.
 */
const MESSAGES_AT_96 = `
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    bill_id INTEGER REFERENCES bills(id),
    customer_id TEXT REFERENCES customers(id),
    phone_e164 TEXT NOT NULL,
    direction TEXT NOT NULL CHECK (direction IN ('outbound', 'inbound')),
    kind TEXT NOT NULL DEFAULT 'manual_reply'
      CHECK (kind IN ('bill_receipt', 'manual_reply', 'auto_followup', 'z_report')),
    status TEXT NOT NULL DEFAULT 'queued'
      CHECK (status IN ('queued', 'seen', 'typing', 'sent', 'delivered', 'read', 'failed')),
    body TEXT NOT NULL,
    external_message_id TEXT,
    error TEXT,
    queued_at TEXT DEFAULT CURRENT_TIMESTAMP,
    seen_at TEXT,
    typing_at TEXT,
    sent_at TEXT,
    delivered_at TEXT,
    read_at TEXT,
    failed_at TEXT,
    created_by_user_id TEXT`;

/**
 * Differs from the earlier list in two ways: the kind 'daily_sales_report' and the column
 * `cash_closure_id`. Deleting a cash closure clears the link but keeps the message.
 */
const MESSAGES_AT_124 = `
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    bill_id INTEGER REFERENCES bills(id),
    customer_id TEXT REFERENCES customers(id),
    phone_e164 TEXT NOT NULL,
    direction TEXT NOT NULL CHECK (direction IN ('outbound', 'inbound')),
    kind TEXT NOT NULL DEFAULT 'manual_reply'
      CHECK (kind IN ('bill_receipt', 'manual_reply', 'auto_followup', 'z_report', 'daily_sales_report')),
    status TEXT NOT NULL DEFAULT 'queued'
      CHECK (status IN ('queued', 'seen', 'typing', 'sent', 'delivered', 'read', 'failed')),
    body TEXT NOT NULL,
    external_message_id TEXT,
    error TEXT,
    queued_at TEXT DEFAULT CURRENT_TIMESTAMP,
    seen_at TEXT,
    typing_at TEXT,
    sent_at TEXT,
    delivered_at TEXT,
    read_at TEXT,
    failed_at TEXT,
    created_by_user_id TEXT,
    cash_closure_id INTEGER REFERENCES cash_closures(id) ON DELETE SET NULL`;

/**
 * Dropping a table drops its indexes as well, so this has to run again after each rebuild. The
 * last index covers only inbound messages that are neither read nor failed, which keeps it small.
 */
const MESSAGE_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_whatsapp_messages_phone ON whatsapp_messages (phone_e164, queued_at DESC);
  CREATE INDEX IF NOT EXISTS idx_whatsapp_messages_status ON whatsapp_messages (status, queued_at DESC);
  CREATE INDEX IF NOT EXISTS idx_whatsapp_messages_bill ON whatsapp_messages (bill_id);
  CREATE INDEX IF NOT EXISTS idx_whatsapp_messages_inbound_unread
    ON whatsapp_messages (direction, status, queued_at DESC)
    WHERE direction = 'inbound' AND status NOT IN ('read','failed');
`;

/**
 * Only messages created by the day-close rule count here. The same closure may appear again on
 * messages from another creator, and messages without a closure are not limited.
 */
const ONE_AUTOMATIC_REPORT_A_CLOSE = `
  CREATE UNIQUE INDEX IF NOT EXISTS idx_whatsapp_messages_auto_z_closure ON whatsapp_messages (cash_closure_id)
    WHERE cash_closure_id IS NOT NULL AND created_by_user_id = 'rule:z_report_day_close';
`;

const BLOCKLIST = `
  CREATE TABLE IF NOT EXISTS whatsapp_blocklist (
    phone_e164 TEXT PRIMARY KEY,
    reason TEXT,
    blocked_at TEXT DEFAULT CURRENT_TIMESTAMP,
    blocked_by_user_id TEXT
  );
`;

/**
 * A message waits here until `not_before`, and the index finds the rows that are due. The customer
 * and bill ids have no foreign keys, so a waiting row does not block a delete in those tables.
 */
export const WHATSAPP_DEFERRED_SENDS = `
  CREATE TABLE IF NOT EXISTS whatsapp_deferred_sends (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    phone_e164 TEXT NOT NULL,
    customer_id TEXT,
    bill_id INTEGER,
    rule_key TEXT NOT NULL,
    body TEXT NOT NULL,
    not_before TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_whatsapp_deferred_sends_due ON whatsapp_deferred_sends (not_before);
`;

/**
 * With foreign keys on, dropping `whatsapp_messages` deletes its rows first, and the cascade would
 * empty the attempts table. The copy has no reference to messages, so it survives. A copy left
 * from an earlier run is dropped first, because the CREATE would fail on it.
 */
const SET_ATTEMPTS_ASIDE = `
  DROP TABLE IF EXISTS whatsapp_message_attempts_v122_bak;
  CREATE TABLE whatsapp_message_attempts_v122_bak (
    id INTEGER PRIMARY KEY,
    message_id INTEGER NOT NULL,
    external_message_id TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
  INSERT INTO whatsapp_message_attempts_v122_bak
  SELECT id, message_id, external_message_id, created_at FROM whatsapp_message_attempts;
  DROP TABLE whatsapp_message_attempts;
`;

export const MESSAGE_ATTEMPTS = `
  CREATE TABLE IF NOT EXISTS whatsapp_message_attempts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    message_id INTEGER NOT NULL REFERENCES whatsapp_messages(id) ON DELETE CASCADE,
    external_message_id TEXT NOT NULL UNIQUE,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_whatsapp_message_attempts_message_id ON whatsapp_message_attempts (message_id);
`;

/**
 * The table is created again with its foreign key, now against the rebuilt messages. OR IGNORE
 * skips duplicate ids but does not cover foreign key errors, hence the filter on messages that
 * exist. The original ids are kept, and the copy is dropped last.
 */
const BRING_ATTEMPTS_BACK = `
  ${MESSAGE_ATTEMPTS}
  INSERT OR IGNORE INTO whatsapp_message_attempts (id, message_id, external_message_id, created_at)
  SELECT id, message_id, external_message_id, created_at FROM whatsapp_message_attempts_v122_bak
  WHERE message_id IN (SELECT id FROM whatsapp_messages);
  DROP TABLE whatsapp_message_attempts_v122_bak;
`;

export function addWhatsappMessaging(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS whatsapp_messages (${MESSAGES_AT_96}); ${MESSAGE_INDEXES} ${BLOCKLIST}`);
  seedSettings(db, {
    whatsapp_enabled: 'false',
    whatsapp_activated_by_user_id: '',
    whatsapp_activated_at: '',
    whatsapp_disclosure_version_acknowledged: '',
    whatsapp_connected_phone: '',
    whatsapp_disclosure_version: '1',
    whatsapp_filter_groups: 'true',
    bill_show_logo: 'false',
    receipt_logo: '',
    receipt_logo_raster: '',
  });
}

export function admitZReportMessages(db: Database): void {
  // A table that has the day-close link is newer than this step, and the rebuild would drop that column.
  if (hasColumn(db, 'whatsapp_messages', 'cash_closure_id')) return;
  // The rows keep their data; what changes is the list of kinds that the CHECK constraint accepts.
  rebuildTable(db, 'whatsapp_messages', MESSAGES_AT_96, (rebuilt) => copyRows(db, 'whatsapp_messages', rebuilt));
  db.exec(MESSAGE_INDEXES);
}

/** Only a database from the other edition has the table of attempts. It is kept if it exists, and never created. */
export function linkMessagesToDayCloses(db: Database): void {
  // Has to be read before the attempts are set aside, since that drops the table and a later look
  // would find nothing to bring back.
  const hasAttempts = tableSql(db, 'whatsapp_message_attempts') !== undefined;
  if (hasAttempts) db.exec(SET_ATTEMPTS_ASIDE);
  // `cash_closure_id` is named for the copy because it is the column that the new list adds to the
  // old one.
  rebuildTable(
    db,
    'whatsapp_messages',
    MESSAGES_AT_124,
    (rebuilt) => copyRows(db, 'whatsapp_messages', rebuilt, ['cash_closure_id']),
    'whatsapp_messages_v122',
  );
  db.exec(MESSAGE_INDEXES + ONE_AUTOMATIC_REPORT_A_CLOSE);
  // Must follow the rebuild, because the restored rows are matched against the ids in the new
  // messages table.
  if (hasAttempts) db.exec(BRING_ATTEMPTS_BACK);
}
