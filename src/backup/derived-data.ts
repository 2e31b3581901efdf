import type { Database } from 'better-sqlite3';
import { executeSequenceRepair } from '../db/repairs/sequence-counters.ts';
import { upsertSettings } from '../db/settings/settings-store.ts';
import { hasTable } from '../db/tables.ts';
import { now } from '../db/timestamps.ts';
import { log } from '../platform/log.ts';

/** What follows from the rows, and so must be worked out again once they have been replaced. */

const SEARCH_INDEXES = ['orders_search_fts', 'customers_search_fts'];

/** Keeps new order and bill numbers clear of those that came with the rows. */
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
