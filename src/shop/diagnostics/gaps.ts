/*
 * Keeps one row of lost occurrences per reason: losses add to its count, and a remainder
 * overwrites the count or removes the row.
 */
import type { DiagnosticsDeliveryGapRow } from '../../db/rows/outboxes.ts';
import { sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { timesOfOneOccurrence } from '../../rules/diagnostics/report.ts';
import type { GapReason } from '../../rules/diagnostics/verdicts.ts';
import { isPositiveInteger } from '../../rules/fields.ts';

/** Counts occurrences that will never be delivered, so that the receiver learns how much it did not see. */
export function addDiagnosticsDeliveryGap(reason: GapReason, count: number): void {
  // The local log passes its number of deleted rows, which is zero while the log has room, so such
  // a call must leave no row behind.
  if (!isPositiveInteger(count)) return;
  const { first_occurred_at: at } = timesOfOneOccurrence(Date.now());
  // A stored count of 3 and a new loss of 2 give 5; first_occurred_at keeps the time of the row's
  // first loss.
  sql(`
    INSERT INTO diagnostics_delivery_gaps (reason_code, count, first_occurred_at, last_occurred_at, updated_at)
    VALUES (?, ?, ?, ?, ?)
    ON CONFLICT (reason_code) DO UPDATE
    SET count = count + excluded.count, last_occurred_at = excluded.last_occurred_at, updated_at = excluded.updated_at`).run(
    reason,
    count,
    at,
    at,
    now(),
  );
}

export function listOpenGaps() {
  return sql<Pick<DiagnosticsDeliveryGapRow, 'reason_code' | 'count'>>(
    'SELECT reason_code, count FROM diagnostics_delivery_gaps WHERE count > 0 ORDER BY reason_code',
  ).all();
}

/**
 * The count replaces the stored one, so a loss added after the caller read the old count would be
 * overwritten. Without a row for the reason, nothing changes.
 */
export function setGapRemainder(reason: GapReason, count: number): void {
  // Deleting the row, rather than storing zero, lets the next loss start with a fresh
  // first_occurred_at.
  if (count === 0) sql('DELETE FROM diagnostics_delivery_gaps WHERE reason_code = ?').run(reason);
  else
    sql('UPDATE diagnostics_delivery_gaps SET count = ?, updated_at = ? WHERE reason_code = ?').run(
      count,
      now(),
      reason,
    );
}
