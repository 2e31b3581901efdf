/** The export screen asks for the same range once per file. The result is cached until the database changes. */
import { databaseRevision } from '../../../db/snapshot.ts';
import type { DateRange } from '../report-dates.ts';
import { buildDailySalesExportDataset, type DailySalesExportDataset } from './dataset.ts';

const DATASET_CACHE_TTL_MS = 10_000;
const DATASET_CACHE_MAX_ENTRIES = 4;

export interface DailySalesRequest {
  readonly range: DateRange;
  /** Changes with every database write, including a change of the time zone, day start or currency. */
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
