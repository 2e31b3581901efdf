import { type Fields, fieldsOf, isList, isPositiveInteger, isRecord, parseJson } from '../fields.ts';
import { isOperationReference, type OperationFailure } from './operation-failure.ts';

export const DIAGNOSTIC_SCHEMA_VERSION = 2;
export const DIAGNOSTIC_REPORT_MAX_COUNT = 100_000;
export const GAP_CAPTURE_POINT = 'hb.diagnostics.delivery.queue_gap';
export const MAX_EXAMPLES = 3;

export const PLATFORMS = ['win32', 'darwin', 'linux', 'unknown'] as const;

export interface BuildFacts {
  app_version: string;
  app_build: string;
  platform: (typeof PLATFORMS)[number];
}

/** ISO 8601 in UTC, to the second. Both occurrences lie in the hour that begins at `window_start`. */
export interface OccurrenceTimes {
  window_start: string;
  first_occurred_at: string;
  last_occurred_at: string;
}

/** How often one failure happened in one hour. Nothing else about a failure ever leaves the till. */
export interface DiagnosticReport extends Omit<OperationFailure, 'correlation_id'>, OccurrenceTimes, BuildFacts {
  schema_version: typeof DIAGNOSTIC_SCHEMA_VERSION;
  report_id: string;
  count: number;
  examples: { correlation_id: string }[];
}

export function isBuildLabel(label: unknown): boolean {
  return typeof label === 'string' && /^[\w.:+-]{1,64}$/.test(label);
}

export function timesOfOneOccurrence(instant: number): OccurrenceTimes {
  const time = `${new Date(instant).toISOString().slice(0, 19)}Z`;
  return { window_start: `${time.slice(0, 13)}:00:00Z`, first_occurred_at: time, last_occurred_at: time };
}

export function sortedFacts(facts: OperationFailure['facts']): OperationFailure['facts'] {
  return Object.fromEntries(Object.entries(facts).sort(([a], [b]) => (a < b ? -1 : 1)));
}

export function parseBoundedExamples(json: string): string[] {
  const ids = parseJson(json);
  return isList(ids) ? ids.filter(isOperationReference).slice(0, MAX_EXAMPLES) : [];
}

export function isCurrentReport(value: unknown): value is Fields {
  return isRecord(value) && value.schema_version === DIAGNOSTIC_SCHEMA_VERSION;
}

/** How many occurrences a stored report counts; 1 when that is unknown. */
export function occurrenceCountOf(report: unknown): number {
  const count = isCurrentReport(report) ? report.count : undefined;
  return isPositiveInteger(count) ? count : 1;
}

/** An answer counts only with the current schema version and, beside that, exactly the fields named. */
export function isExactAnswer(answer: unknown, names: readonly string[]): answer is Fields {
  const given = Object.keys(fieldsOf(answer));
  return isCurrentReport(answer) && given.length === names.length + 1 && names.every((name) => given.includes(name));
}
