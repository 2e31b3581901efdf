/** The export screen asks for one range several times, once a file. This keeps the answer while nothing is written. */
import { databaseRevision } from '../../../db/snapshot.ts';
import type { DateRange } from '../report-dates.ts';
import { buildDailySalesExportDataset, type DailySalesExportDataset } from './dataset.ts';

const DATASET_CACHE_TTL_MS = 10_000;
const DATASET_CACHE_MAX_ENTRIES = 4;

export interface DailySalesRequest {
  readonly range: DateRange;
  /** Moves with every write, and so also with the zone, day start and currency. */
  readonly key: string;
}

interface Entry {
  readonly key: string;
  readonly expiresAt: number;
  readonly dataset: DailySalesExportDataset;
}

/** Oldest first. */
let entries: readonly Entry[] = [];

/** Made on the register's own connection: a reader's connection is too short-lived to tell whether anything was written. */
export function dailySalesRequest(range: DateRange): DailySalesRequest {
  return { range, key: `${range.startDate} ${range.endDate} ${databaseRevision()}` };
}

/** The record may be shared with other callers: never change it. */
export function dailySalesDataset({ range, key }: DailySalesRequest): DailySalesExportDataset {
  const time = Date.now();
  entries = entries.filter(({ expiresAt }) => expiresAt > time);
  const hit = entries.find((entry) => entry.key === key);
  if (hit) return hit.dataset;

  const dataset = buildDailySalesExportDataset(range);
  entries = [...entries, { key, expiresAt: time + DATASET_CACHE_TTL_MS, dataset }].slice(-DATASET_CACHE_MAX_ENTRIES);
  return dataset;
}
