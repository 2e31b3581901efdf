/*
 * Brings stored timestamps in many tables to one text form, 'YYYY-MM-DD HH:MM:SS'. A fixed map
 * names the time columns of each table, and the function updates those that the database really
 * has. The map includes `settings.updated_at`, whose "T" is what `turnOnSeededCloudSync` reads as
 * the mark of a merchant's choice.
 */
import type { Database } from 'better-sqlite3';
import { allColumns } from '../schema-edits.ts';

const CREATED_AND_UPDATED = ['created_at', 'updated_at'];

const TIME_COLUMNS: Record<string, readonly string[]> = {
  orders: [...CREATED_AND_UPDATED, 'cooking_started_at', 'ready_at', 'served_at', 'completed_at', 'cancelled_at'],
  order_items: [...CREATED_AND_UPDATED, 'voided_at'],
  bills: [...CREATED_AND_UPDATED, 'paid_at', 'printed_at'],
  customers: CREATED_AND_UPDATED,
  users: [...CREATED_AND_UPDATED, 'terms_accepted_at', 'tokens_valid_after'],
  loyalty_ledger: [...CREATED_AND_UPDATED, 'expires_at'],
  products: CREATED_AND_UPDATED,
  addons: CREATED_AND_UPDATED,
  addon_groups: CREATED_AND_UPDATED,
  tables: CREATED_AND_UPDATED,
  settings: ['updated_at'],
  print_logs: ['printed_at'],
  order_item_addons: ['created_at'],
  whatsapp_messages: ['queued_at', 'seen_at', 'typing_at', 'sent_at', 'delivered_at', 'read_at', 'failed_at'],
  whatsapp_blocklist: ['blocked_at'],
  held_orders: CREATED_AND_UPDATED,
  kds_pairing_tokens: ['expires_at', 'created_at'],
  cloud_sync_outbox: [...CREATED_AND_UPDATED, 'next_attempt_at'],
  support_ticket_outbox: [...CREATED_AND_UPDATED, 'next_attempt_at', 'delivered_at'],
};

/** Times are compared as text, so ISO ones take SQLite's form. A zone offset is cut off, not applied. */
export function normalizeStoredTimes(db: Database): void {
  for (const [table, columns] of Object.entries(TIME_COLUMNS)) {
    const present = allColumns(db, table);
    for (const column of columns.filter((name) => present.includes(name))) {
      // '2024-05-01T09:30:00.000Z' becomes '2024-05-01 09:30:00', which is exactly 19 characters.
      // NULL and values already in that form do not match the filter, so a second run changes
      // nothing.
      db.exec(`UPDATE ${table} SET ${column} = SUBSTR(REPLACE(${column}, 'T', ' '), 1, 19) WHERE ${column} LIKE '%T%'`);
    }
  }
}
