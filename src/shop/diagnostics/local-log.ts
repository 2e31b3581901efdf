import { withTxn } from '../../db/connection.ts';
import type { LocalDiagnosticRow } from '../../db/rows/outboxes.ts';
import { insertRow, sql } from '../../db/sql.ts';
import { type Fields, isPositiveInteger, isRecord, parseJson } from '../../rules/fields.ts';
import { addDiagnosticsDeliveryGap } from './gaps.ts';

/** The size of the local log, of the hourly counts and of the outbox alike. */
export const DIAGNOSTIC_LOG_MAX_ROWS = 200;
const DEFAULT_LIST_LIMIT = 50;

export interface LocalDiagnosticEntry extends Omit<LocalDiagnosticRow, 'metadata_json'> {
  metadata?: Fields;
}

export function recordLocalDiagnostic(entry: Omit<LocalDiagnosticEntry, 'id' | 'created_at'>, timestamp: string): void {
  const { metadata, ...columns } = entry;
  withTxn(() => {
    insertRow<LocalDiagnosticRow>('local_diagnostics', {
      ...columns,
      metadata_json: metadata ? JSON.stringify(metadata) : null,
      created_at: timestamp,
    });
    const { changes } = sql(`
      DELETE FROM local_diagnostics
      WHERE id <= (SELECT id FROM local_diagnostics ORDER BY id DESC LIMIT 1 OFFSET ?)`).run(DIAGNOSTIC_LOG_MAX_ROWS);
    // The receiver expects a deleted row to be reported as lost, although its hourly count still includes it.
    addDiagnosticsDeliveryGap('local_retention', changes);
  });
}

/** Newest first. */
export function listLocalDiagnostics(limit?: number): LocalDiagnosticEntry[] {
  const rows = sql<LocalDiagnosticRow>('SELECT * FROM local_diagnostics ORDER BY id DESC LIMIT ?').all(
    isPositiveInteger(limit) ? Math.min(limit, DIAGNOSTIC_LOG_MAX_ROWS) : DEFAULT_LIST_LIMIT,
  );
  return rows.map(({ metadata_json, occurred_at, created_at, ...row }) => {
    const metadata = parseJson(metadata_json);
    return { ...row, ...(isRecord(metadata) && { metadata }), occurred_at, created_at };
  });
}

/** The newest entries in the form that is handed to support. */
export function listRecentFailures(limit?: number) {
  return listLocalDiagnostics(limit).map(({ occurred_at, event_code, severity, signature, summary, metadata }) => ({
    occurred_at,
    event_code,
    severity,
    signature,
    summary,
    ...(metadata && { metadata }),
  }));
}

/** Empties the log alone, and gives the number of entries that it held. */
export function clearLocalDiagnostics(): number {
  return sql('DELETE FROM local_diagnostics').run().changes;
}
