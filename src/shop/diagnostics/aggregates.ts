/*
 * Keeps one row for each distinct failure and hour, with a count, a few example ids and the span
 * of times seen. A new occurrence is reduced to a key, and that key decides whether a row is
 * raised or inserted; what finds no room is added to the delivery gap instead. The lookup and the
 * write are separate statements, so they belong in one transaction, which the capture code opens
 * around the call.
 */
import type { DiagnosticsHourlyAggregateRow as AggregateRow } from '../../db/rows/outboxes.ts';
import { insertRow, one, sql } from '../../db/sql.ts';
import { sha256Hex } from '../../platform/digest.ts';
import type { OperationFailure } from '../../rules/diagnostics/operation-failure.ts';
import {
  type BuildFacts,
  MAX_EXAMPLES,
  type OccurrenceTimes,
  parseBoundedExamples,
} from '../../rules/diagnostics/report.ts';
import { addDiagnosticsDeliveryGap } from './gaps.ts';
import { DIAGNOSTIC_LOG_MAX_ROWS } from './local-log.ts';

/** One failure with its facts sorted, and when and on which build it happened. */
export type Occurrence = OperationFailure & OccurrenceTimes & BuildFacts;

/** What makes two failures equal. Stored keys are digests of these, in this order. */
const KEY_FIELDS = [
  'operation',
  'stage',
  'reason_code',
  'capture_point',
  'outcome',
  'window_start',
  'app_version',
  'app_build',
  'platform',
  'facts',
] as const;

/** Adds one to the count of equal failures in the same hour, or to the losses when there is no room for it. */
export function countOccurrence(occurrence: Occurrence, timestamp: string): void {
  const key = aggregateKeyOf(occurrence);
  const row = sql<AggregateRow>('SELECT * FROM diagnostics_hourly_aggregates WHERE aggregate_key = ?').get(key);
  // The row limit holds back only new keys, so a failure that already has a row is still counted
  // when the table is full. Such a row stops only where one more would pass the largest safe
  // integer, 9007199254740991.
  const hasRoom = row ? Number.isSafeInteger(row.count + 1) : aggregateTotals().rows < DIAGNOSTIC_LOG_MAX_ROWS;
  if (!hasRoom) addDiagnosticsDeliveryGap('local_retention', 1);
  else if (row) raiseAggregate(row, occurrence, timestamp);
  else insertAggregate(key, occurrence, timestamp);
}

export function aggregateTotals() {
  return one(
    sql<{ rows: number; occurrences: number }>(
      'SELECT COUNT(*) AS rows, TOTAL(count) AS occurrences FROM diagnostics_hourly_aggregates',
    ).get(),
  );
}

/** Oldest hours first. */
export function listAggregates(): AggregateRow[] {
  return sql<AggregateRow>('SELECT * FROM diagnostics_hourly_aggregates ORDER BY window_start, updated_at LIMIT ?').all(
    DIAGNOSTIC_LOG_MAX_ROWS,
  );
}

/**
 * The count is replaced, not reduced by the given number. Zero deletes the row, which frees room
 * for another key, and the next equal failure starts afresh at 1.
 */
export function setAggregateRemainder(key: string, count: number): void {
  if (count === 0) sql('DELETE FROM diagnostics_hourly_aggregates WHERE aggregate_key = ?').run(key);
  else sql('UPDATE diagnostics_hourly_aggregates SET count = ? WHERE aggregate_key = ?').run(count, key);
}

function aggregateKeyOf(occurrence: Occurrence): string {
  // The facts must arrive sorted, because JSON keeps property order: {a:1,b:2} and {b:2,a:1} would
  // get different keys. The correlation id is left out, or nearly every failure would get a row of
  // its own.
  return sha256Hex(JSON.stringify(KEY_FIELDS.map((field) => occurrence[field])));
}

/**
 * The correlation id and the facts are taken out because they are stored as JSON text. The other
 * fields pass through under their own names, so a field added to the occurrence needs a column
 * too.
 */
function insertAggregate(key: string, { correlation_id, facts, ...columns }: Occurrence, timestamp: string): void {
  insertRow<AggregateRow>('diagnostics_hourly_aggregates', {
    aggregate_key: key,
    ...columns,
    count: 1,
    examples_json: JSON.stringify(correlation_id ? [correlation_id] : []),
    facts_json: JSON.stringify(facts),
    updated_at: timestamp,
  });
}

function raiseAggregate(row: AggregateRow, occurrence: Occurrence, timestamp: string): void {
  const examples = parseBoundedExamples(row.examples_json);
  const id = occurrence.correlation_id;
  // The first distinct ids are kept. Once the list is full, later ones are dropped while the count
  // still rises.
  if (id && !examples.includes(id) && examples.length < MAX_EXAMPLES) examples.push(id);
  // Occurrences can arrive out of order, so the one time is held against both ends. With a span of
  // 10:10 to 10:20, 10:05 moves only the start and 10:15 moves neither.
  sql(`
    UPDATE diagnostics_hourly_aggregates
    SET count = count + 1, first_occurred_at = MIN(first_occurred_at, @at), last_occurred_at = MAX(last_occurred_at, @at),
      examples_json = @examples, updated_at = @timestamp
    WHERE aggregate_key = @key`).run({
    at: occurrence.first_occurred_at,
    examples: JSON.stringify(examples),
    timestamp,
    key: row.aggregate_key,
  });
}
