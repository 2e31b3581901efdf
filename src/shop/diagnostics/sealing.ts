/*
 * Turns counted failures and counted delivery gaps into diagnostic reports and queues them for one
 * transport. Aggregates go first, because a row that can no longer be described is added to the
 * gaps, which the second pass then seals. Both passes split their counts the same way and write
 * back what did not go out, so that a later run continues from the remainder. A shared budget,
 * lowered with each queued report, limits how many reports a run makes.
 */
import { randomUUID } from 'node:crypto';
import { withTxn } from '../../db/connection.ts';
import type { DiagnosticsHourlyAggregateRow } from '../../db/rows/outboxes.ts';
import { type OperationFailure, serializeOperationFailure } from '../../rules/diagnostics/operation-failure.ts';
import {
  type BuildFacts,
  DIAGNOSTIC_REPORT_MAX_COUNT,
  DIAGNOSTIC_SCHEMA_VERSION,
  type DiagnosticReport,
  GAP_CAPTURE_POINT,
  type OccurrenceTimes,
  parseBoundedExamples,
  sortedFacts,
  timesOfOneOccurrence,
} from '../../rules/diagnostics/report.ts';
import { isPositiveInteger, isRecord, parseJson } from '../../rules/fields.ts';
import { aggregateTotals, listAggregates, setAggregateRemainder } from './aggregates.ts';
import { currentBuildFacts } from './build-facts.ts';
import { addDiagnosticsDeliveryGap, listOpenGaps, setGapRemainder } from './gaps.ts';
import type { Transport } from './links.ts';
import { DIAGNOSTIC_FLUSH_BATCH, enqueueDiagnosticReport } from './outbox.ts';

/** Where the reports of one flush go, and how many more it may seal. */
interface Batch {
  readonly transport: Transport;
  /**
   * Lowered in place by `sealCount`, so the code that made the object can read what is left.
   */
  budget: number;
}

/** Moves counts into the outbox in one transaction, so that an occurrence is either still counted or in one report. */
export function sealDiagnostics(transport: Transport): void {
  withTxn(() => {
    // Reserve one report for the losses. Otherwise a busy till would never report them.
    const reserved = aggregateTotals().rows > 0 && listOpenGaps().length > 0 ? 1 : 0;
    const batch = { transport, budget: DIAGNOSTIC_FLUSH_BATCH - reserved };
    sealDiagnosticAggregates(batch);
    // The budget is read after the aggregates have used theirs. With a reservation the gaps get
    // one report; without one they get whatever is left, so a gap first added by the aggregate
    // pass can still go out in this run.
    sealDiagnosticGaps({ transport, budget: reserved || batch.budget });
  });
}

function sealDiagnosticAggregates(batch: Batch): void {
  for (const row of listAggregates()) {
    if (batch.budget <= 0) return;
    const failure = registeredFailureOf(row);
    if (failure && isPositiveInteger(row.count)) {
      const examples = parseBoundedExamples(row.examples_json);
      const left = sealCount(batch, row.count, (count) => buildReport(failure, count, row, examples));
      setAggregateRemainder(row.aggregate_key, left);
    } else {
      // A row that cannot be reported becomes a loss of the same size: 7 occurrences add 7 to the
      // gap, and an invalid count adds 1. Setting the row to 0 keeps the loss from being added
      // again.
      addDiagnosticsDeliveryGap('local_retention', isPositiveInteger(row.count) ? row.count : 1);
      setAggregateRemainder(row.aggregate_key, 0);
    }
  }
}

function sealDiagnosticGaps(batch: Batch): void {
  // Gap reports carry the time and build of the sealing, not of the loss.
  const circumstances = { ...timesOfOneOccurrence(Date.now()), ...currentBuildFacts() };
  for (const { reason_code, count: total } of listOpenGaps()) {
    if (batch.budget <= 0) return;
    const left = sealCount(batch, total, (count) => {
      const facts = { gap_count: count, gap_reason: reason_code };
      const failure = serializeOperationFailure({ capture_point: GAP_CAPTURE_POINT, outcome: 'partial', facts });
      return failure && buildReport(failure, count, circumstances, []);
    });
    setGapRemainder(reason_code, left);
  }
}

/** Splits a count over reports while the budget and the outbox allow, and gives what is left of it. */
function sealCount(batch: Batch, total: number, reportOf: (count: number) => DiagnosticReport | null): number {
  let left = total;
  while (left > 0 && batch.budget > 0) {
    // With a maximum of M, a count of 2M + 1 becomes reports of M, M and 1, given a budget of at
    // least 3.
    const report = reportOf(Math.min(left, DIAGNOSTIC_REPORT_MAX_COUNT));
    // A report that cannot be built or queued ends the loop before the subtraction, so its
    // occurrences stay counted.
    if (!report || !enqueueDiagnosticReport(report, batch.transport)) break;
    left -= report.count;
    batch.budget -= 1;
  }
  return left;
}

/** Null when the current registry describes the failure differently from the version that counted it. */
function registeredFailureOf(row: DiagnosticsHourlyAggregateRow): OperationFailure | null {
  const facts = parseJson(row.facts_json);
  const { capture_point, outcome } = row;
  const failure = isRecord(facts) ? serializeOperationFailure({ capture_point, outcome, facts }) : null;
  const fields = ['reason_code', 'operation', 'stage', 'classification'] as const;
  return failure && fields.every((field) => failure[field] === row[field]) ? failure : null;
}

/**
 * Reports split from one aggregate row share its times, build, examples and facts, and differ only
 * in id and count.
 */
function buildReport(
  failure: OperationFailure,
  count: number,
  circumstances: OccurrenceTimes & BuildFacts,
  examples: string[],
): DiagnosticReport {
  return {
    schema_version: DIAGNOSTIC_SCHEMA_VERSION,
    report_id: randomUUID(),
    reason_code: failure.reason_code,
    classification: failure.classification,
    operation: failure.operation,
    stage: failure.stage,
    outcome: failure.outcome,
    capture_point: failure.capture_point,
    count,
    window_start: circumstances.window_start,
    first_occurred_at: circumstances.first_occurred_at,
    last_occurred_at: circumstances.last_occurred_at,
    app_version: circumstances.app_version,
    app_build: circumstances.app_build,
    platform: circumstances.platform,
    examples: examples.map((correlation_id) => ({ correlation_id })),
    facts: sortedFacts(failure.facts),
  };
}
