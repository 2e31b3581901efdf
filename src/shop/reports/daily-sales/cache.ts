/** The export screen asks for one range several times, once a file. This keeps the answer while nothing is written. */
import type { Database } from 'better-sqlite3';
import { getDatabase } from '../../../db/connection.ts';
import { sqlValue } from '../../../db/sql.ts';
import type { DateRange } from '../report-dates.ts';
import { buildDailySalesExportDataset, type DailySalesExportDataset } from './dataset.ts';

const DATASET_CACHE_TTL_MS = 10_000;
const DATASET_CACHE_MAX_ENTRIES = 4;

interface Entry {
  readonly key: string;
  readonly expiresAt: number;
  readonly dataset: DailySalesExportDataset;
}

/** Oldest first. */
const caches = new WeakMap<Database, readonly Entry[]>();

/** The record may be shared with other callers: never change it. */
export function dailySalesDataset(range: DateRange): DailySalesExportDataset {
  const db = getDatabase();
  const time = Date.now();
  const keyNow = keyReader(range);
  const key = keyNow();
  const living = (caches.get(db) ?? []).filter(({ expiresAt }) => expiresAt > time);
  const hit = living.find((entry) => entry.key === key);
  if (hit) return hit.dataset;

  const dataset = buildDailySalesExportDataset(range);
  // Asked again, because the first build on a connection fills its own indexes, and that counts as a write.
  const entry = { key: keyNow(), expiresAt: time + DATASET_CACHE_TTL_MS, dataset };
  caches.set(db, [...living, entry].slice(-DATASET_CACHE_MAX_ENTRIES));
  return dataset;
}

/** The key moves with every write of this connection or another, and so also with the zone, day start and currency. */
function keyReader({ startDate, endDate }: DateRange): () => string {
  const dataVersion = sqlValue<number>('PRAGMA data_version').get();
  return () => `${startDate} ${endDate} ${sqlValue<number>('SELECT total_changes()').get()}:${dataVersion}`;
}
