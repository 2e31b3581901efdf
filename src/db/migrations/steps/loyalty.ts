/*
 * Database steps for the loyalty features: removing the old points scheme, creating tables for
 * stamps, card scans, sign-up sessions and a customer audit log, and adding columns to existing
 * tables. addLoyaltySafeguards alters loyalty_stamp_events, so STAMP_EVENTS has to run before it.
 */
import type { Database } from 'better-sqlite3';
import { addColumns, dropColumn, hasColumn } from '../schema-edits.ts';
import { deleteSettings, seedSettings } from '../setting-edits.ts';
import { WHATSAPP_DEFERRED_SENDS } from './whatsapp.ts';

/** The settings of the points scheme that cashback replaced. */
export const POINTS_SETTINGS = {
  loyalty_points_per_currency: '1',
  loyalty_redemption_rate: '100',
  loyalty_max_balance_enabled: '0',
  loyalty_max_balance_points: '10000',
  loyalty_expiry_enabled: '0',
  loyalty_expiry_months: '6',
  loyalty_min_redemption: '100',
  loyalty_max_redemption_percentage: '50',
};

export function retirePoints(db: Database): void {
  // Adding a key to POINTS_SETTINGS also makes this step delete it. The expiry in days is not in
  // that list, so it is named separately.
  deleteSettings(db, [...Object.keys(POINTS_SETTINGS), 'loyalty_expiry_days']);
  dropColumn(db, 'customers', 'loyalty_points');
}

export const STAMP_EVENTS = `
  CREATE TABLE IF NOT EXISTS loyalty_stamp_events (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    customer_id TEXT NOT NULL,
    kind TEXT NOT NULL CHECK (kind IN ('earn', 'redeem', 'adjust')),
    quantity INTEGER NOT NULL,
    order_id INTEGER,
    order_item_id INTEGER,
    note TEXT,
    actor_user_id TEXT,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_stamp_events_customer ON loyalty_stamp_events (customer_id);
  CREATE UNIQUE INDEX IF NOT EXISTS ux_stamp_events_item_kind ON loyalty_stamp_events (order_item_id, kind)
    WHERE order_item_id IS NOT NULL;
`;

/**
 * Needs customers.loyalty_code to exist already, or the first statement fails.
 */
export const CARD_SCANS = `
  CREATE UNIQUE INDEX IF NOT EXISTS ux_customers_loyalty_code ON customers (loyalty_code)
    WHERE loyalty_code IS NOT NULL;
  CREATE TABLE IF NOT EXISTS customer_scans (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    customer_id TEXT NOT NULL,
    source TEXT NOT NULL,
    actor_user_id TEXT,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_customer_scans_created ON customer_scans (created_at);
  CREATE INDEX IF NOT EXISTS idx_customer_scans_customer ON customer_scans (customer_id, created_at);
`;

/**
 * The phone number is the key, so a number has one session at a time.
 */
export const SIGNUP_SESSIONS = `
  CREATE TABLE IF NOT EXISTS loyalty_signup_sessions (
    phone_e164 TEXT PRIMARY KEY,
    step TEXT NOT NULL,
    name TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    updated_at TEXT NOT NULL,
    last_card_sent_at TEXT
  );
`;

const CUSTOMER_AUDIT_LOG = `
  CREATE TABLE IF NOT EXISTS customer_audit_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    customer_id TEXT NOT NULL,
    actor_user_id TEXT,
    action TEXT NOT NULL,
    details_json TEXT,
    created_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_customer_audit_customer ON customer_audit_log (customer_id, id);
`;

export function addLoyaltySafeguards(db: Database): void {
  // The check keeps the fill to the first run; repeating it would overwrite recorded times with
  // updated_at.
  if (!hasColumn(db, 'customers', 'birthday_set_at')) {
    addColumns(db, 'customers', { birthday_set_at: 'TEXT DEFAULT NULL' });
    // When the birthday was set is unknown, so use the latest possible time: the profile's last edit.
    db.exec('UPDATE customers SET birthday_set_at = updated_at WHERE birthday IS NOT NULL');
  }
  addColumns(db, 'loyalty_stamp_events', { actor_user_id: 'TEXT DEFAULT NULL' });
  // The scripts are joined as text, so the first must end with a semicolon.
  db.exec(WHATSAPP_DEFERRED_SENDS + CUSTOMER_AUDIT_LOG);
  seedSettings(db, { loyalty_guest_language: '' });
}
