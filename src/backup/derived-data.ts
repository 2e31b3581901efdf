import type { Database } from 'better-sqlite3';
import { executeSequenceRepair } from '../db/repairs/sequence-counters.ts';
import { upsertSettings } from '../db/settings/settings-store.ts';
import { hasTable } from '../db/tables.ts';
import { now } from '../db/timestamps.ts';
import { log } from '../platform/log.ts';

/** Data that is derived from the rows, and so must be rebuilt after they are replaced. */

const SEARCH_INDEXES = ['orders_search_fts', 'customers_search_fts'];

/** Keeps new order and bill numbers from colliding with those in the new rows. */
export function rebuildSequences(db: Database): void {
  executeSequenceRepair(db);
  upsertSettings({ sequence_repair_completed_at: now(), sequence_repair_pending: '0' });
}

/** Never throws: a stale search is no reason to give up the data. */
export function rebuildSearchIndex(db: Database): void {
  try {
    for (const index of SEARCH_INDEXES) {
      if (hasTable(db, index)) db.exec(`INSERT INTO ${index} (${index}) VALUES ('rebuild')`);
    }
  } catch (error) {
    log.error('[DB] rebuildSearchIndex error:', error);
  }
}
