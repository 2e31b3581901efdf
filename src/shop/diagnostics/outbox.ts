import { withTxn } from '../../db/connection.ts';
import { OutboxTable } from '../../db/outbox-table.ts';
import type { StoreDiagnosticsOutboxRow } from '../../db/rows/outboxes.ts';
import { insertRow, JSON_LIST, one, sql, sqlValue } from '../../db/sql.ts';
import { now, toDbTimestamp } from '../../db/timestamps.ts';
import { DIAGNOSTICS_GAP_REASONS } from '../../rules/diagnostics/fact-values.ts';
import { type DiagnosticReport, GAP_CAPTURE_POINT, occurrenceCountOf } from '../../rules/diagnostics/report.ts';
import { type GapReason, retryDelayMs } from '../../rules/diagnostics/verdicts.ts';
import { fieldsOf, isOneOf, parseJson } from '../../rules/fields.ts';
import { sumOf } from '../../rules/lists.ts';
import { addDiagnosticsDeliveryGap } from './gaps.ts';
import type { Transport } from './links.ts';
import { DIAGNOSTIC_LOG_MAX_ROWS } from './local-log.ts';

/** The most reports that one flush seals, and the most that it sends. */
export const DIAGNOSTIC_FLUSH_BATCH = 20;

const reportRows = new OutboxTable<StoreDiagnosticsOutboxRow>('store_diagnostics_outbox', 'event_id');

export interface DueReport extends Pick<StoreDiagnosticsOutboxRow, 'event_id' | 'payload' | 'attempt_count'> {
  carrier: Transport;
}

/** False when the outbox is full of reports that still await delivery: those are never evicted. */
export function enqueueDiagnosticReport(report: DiagnosticReport, transport: Transport): boolean {
  if (evictResolvedOutboxDiagnostics(DIAGNOSTIC_LOG_MAX_ROWS - 1) >= DIAGNOSTIC_LOG_MAX_ROWS) return false;
  const at = now();
  insertRow<StoreDiagnosticsOutboxRow>('store_diagnostics_outbox', {
    event_id: report.report_id,
    // An operation id could tie an anonymous report to a store.
    payload: JSON.stringify(transport === 'anonymous' ? { ...report, examples: [] } : report),
    status: 'pending',
    created_at: at,
    updated_at: at,
    transport,
  });
  return true;
}

/** Deletes delivered rows, then rejected ones, until `max` rows are left or none of those. Gives the number left. */
function evictResolvedOutboxDiagnostics(max: number): number {
  const rows = one(sqlValue<number>('SELECT COUNT(*) FROM store_diagnostics_outbox').get());
  if (rows <= max) return rows;
  const { changes } = sql(`
    DELETE FROM store_diagnostics_outbox WHERE rowid IN (
      SELECT rowid FROM store_diagnostics_outbox WHERE status = 'delivered' OR permanent_failure = 1
      ORDER BY status <> 'delivered', rowid LIMIT ?)`).run(rows - max);
  return rows - changes;
}

export function recoverInterruptedReports(): void {
  reportRows.reclaimInterrupted({ next_attempt_at: now() });
}

/** Rows of other transports are left out, or they could fill every batch forever. */
export function listDueReports(transports: readonly Transport[]): DueReport[] {
  return sql<DueReport>(`
    SELECT event_id, payload, attempt_count, IIF(transport = 'anonymous', 'anonymous', 'signed') AS carrier
    FROM store_diagnostics_outbox
    WHERE status IN ('pending', 'failed') AND permanent_failure = 0
      AND (next_attempt_at IS NULL OR next_attempt_at <= ?) AND carrier IN ${JSON_LIST}
    ORDER BY created_at, rowid LIMIT ?`).all(now(), JSON.stringify(transports), DIAGNOSTIC_FLUSH_BATCH);
}

export function markDiagnosticReportSending({ event_id }: DueReport): void {
  reportRows.markSending([event_id]);
}

export function markDiagnosticReportPending({ event_id }: DueReport): void {
  reportRows.update([event_id], { status: 'pending', next_attempt_at: null });
}

export function markDiagnosticReportDelivered({ event_id }: DueReport): void {
  reportRows.markDelivered([event_id], { next_attempt_at: null });
}

/** Stops retrying a report and counts its occurrences as lost. */
export function markDiagnosticReportRejected({ event_id, payload }: DueReport, reason: GapReason): void {
  withTxn(() => {
    countAsLost(parseJson(payload), reason);
    reportRows.update([event_id], {
      status: 'failed',
      permanent_failure: 1,
      next_attempt_at: null,
      last_error: reason,
    });
  });
}

/** When a gap report is rejected, its count goes back to the counter of its original reason. */
function countAsLost(report: unknown, reason: GapReason): void {
  const { capture_point, facts } = fieldsOf(report);
  const { gap_reason, gap_count } = fieldsOf(facts);
  if (capture_point !== GAP_CAPTURE_POINT) addDiagnosticsDeliveryGap(reason, occurrenceCountOf(report));
  else if (isOneOf(DIAGNOSTICS_GAP_REASONS, gap_reason)) {
    addDiagnosticsDeliveryGap(gap_reason, typeof gap_count === 'number' ? gap_count : occurrenceCountOf(report));
  }
}

export function retryDiagnosticReport(row: DueReport, reason: string, retryAfterMs?: number): void {
  const attempts = row.attempt_count + 1;
  const dueAt = toDbTimestamp(Date.now() + retryDelayMs(attempts, retryAfterMs));
  reportRows.markFailed(row.event_id, { attempts, dueAt, error: reason });
}

export function outboxTotals() {
  const pending = sqlValue<string>(
    "SELECT payload FROM store_diagnostics_outbox WHERE status <> 'delivered' AND permanent_failure = 0",
  ).all();
  return {
    pendingReports: pending.length,
    pendingOccurrences: sumOf(pending, (payload) => occurrenceCountOf(parseJson(payload))),
    rejectedReports: one(
      sqlValue<number>('SELECT COUNT(*) FROM store_diagnostics_outbox WHERE permanent_failure = 1').get(),
    ),
  };
}
