import type { Database } from 'better-sqlite3';
import { rowsIfReadable } from '../../db/replacement/unreadable.ts';
import { sql } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import type { Fields } from '../../rules/fields.ts';
import { insertSnapshotRows } from '../rows.ts';

/** What this installation has yet to send, and its diagnostics, by table. */
export type RestoreOutboxState = ReadonlyMap<string, readonly Fields[]>;

const MAX_LOCAL_DIAGNOSTICS = 200;

const OUTBOXES = ['cloud_sync_outbox', 'support_ticket_outbox', 'store_diagnostics_outbox'];

export function captureRestoreOutboxState(db: Database): RestoreOutboxState {
  const read = (table: string, selection: string) =>
    rowsIfReadable<Fields>(db, table, `SELECT * FROM ${table} ${selection}`);
  const undelivered = (outbox: string) => read(outbox, "WHERE status IN ('pending', 'failed', 'sending')").map(toRetry);
  const diagnostics = read('local_diagnostics', 'ORDER BY id').slice(-MAX_LOCAL_DIAGNOSTICS);
  return new Map([
    ...OUTBOXES.map((outbox): [string, Fields[]] => [outbox, undelivered(outbox)]),
    ['diagnostics_hourly_aggregates', read('diagnostics_hourly_aggregates', 'ORDER BY window_start, aggregate_key')],
    ['diagnostics_delivery_gaps', read('diagnostics_delivery_gaps', 'ORDER BY reason_code')],
    ['local_diagnostics', diagnostics.map(({ id: _, ...diagnostic }) => diagnostic)],
  ]);
}

/** The rows that came with the replaced data never survive: they have been sent before. */
export function mergeRestoreOutboxState(db: Database, state: RestoreOutboxState): void {
  for (const [table, rows] of state) {
    sql(`DELETE FROM ${table}`, db).run();
    insertSnapshotRows(db, table, rows);
  }
}

/** The outcome of a delivery that was in progress will never be recorded, so the sender must try it again. */
function toRetry(row: Fields): Fields {
  return {
    ...row,
    status: row.status === 'sending' ? 'failed' : row.status,
    next_attempt_at: row.next_attempt_at ?? now(),
    created_at: row.created_at ?? now(),
    updated_at: row.updated_at ?? now(),
  };
}
