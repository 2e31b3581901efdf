import type { Database } from 'better-sqlite3';
import { addColumns } from './schema-edits.ts';
import { MESSAGE_ATTEMPTS } from './steps/whatsapp.ts';

/**
 * Adds to a new database what only an upgraded one has, because a step kept it so as not to lose data: the add-on text
 * that version 30 could not read, and the send attempts that version 124 carried across.
 */
export function addUpgradeLeftovers(db: Database): void {
  addColumns(db, 'order_items', { addons: 'TEXT' });
  db.exec(MESSAGE_ATTEMPTS);
}
