import { HOUR_MS } from '../rules/durations.ts';
import { sql } from './sql.ts';
import { now, toDbTimestamp } from './timestamps.ts';

/** The longest wait that a sender may store. A time that lies further ahead is from a clock that ran ahead. */
export const MAX_WAIT_MS = HOUR_MS;

/** Takes the parameters of `dueTimes`. */
export const IS_DUE = '(next_attempt_at IS NULL OR next_attempt_at <= @now OR next_attempt_at > @latest)';

export function dueTimes() {
  return { now: now(), latest: toDbTimestamp(Date.now() + MAX_WAIT_MS) };
}

/** The columns in which every outbox tracks a delivery. */
export interface OutboxRow {
  status: 'pending' | 'sending' | 'delivered' | 'failed';
  attempt_count: number;
  next_attempt_at: string | null;
  last_error: string | null;
  delivered_at: string | null;
}

interface FailedAttempt {
  readonly attempts: number;
  readonly dueAt: string;
  readonly error: string;
}

/** The states of a row that is delivered at least once. When to send it, and how long to wait, is up to its sender. */
export class OutboxTable<Row extends OutboxRow> {
  constructor(
    private readonly table: 'cloud_sync_outbox' | 'support_ticket_outbox' | 'store_diagnostics_outbox',
    private readonly keyColumn: keyof Row & string,
  ) {}

  /** Oldest first. */
  listDue(limit: number): Row[] {
    return sql<Row>(
      `SELECT * FROM ${this.table}
       WHERE status IN ('pending', 'failed') AND ${IS_DUE}
       ORDER BY created_at, rowid LIMIT @limit`,
    ).all({ ...dueTimes(), limit });
  }

  listSending(): { key: string; attempt_count: number }[] {
    return sql<{ key: string; attempt_count: number }>(
      `SELECT ${this.keyColumn} AS key, attempt_count FROM ${this.table} WHERE status = 'sending'`,
    ).all();
  }

  /** Call at the start of a run: a row that is still "sending" then was interrupted. No attempt is counted. */
  reclaimInterrupted(changes: Partial<OutboxRow> = {}): void {
    const keys = this.listSending().map(({ key }) => key);
    this.update(keys, { status: 'failed', ...changes });
  }

  markSending(keys: readonly string[]): void {
    this.update(keys, { status: 'sending' });
  }

  markDelivered(keys: readonly string[], changes: Partial<Row> = {}): void {
    this.update(keys, { status: 'delivered', delivered_at: now(), last_error: null, ...changes });
  }

  markFailed(key: string, { attempts, dueAt, error }: FailedAttempt): void {
    this.update([key], { status: 'failed', attempt_count: attempts, next_attempt_at: dueAt, last_error: error });
  }

  update(keys: readonly string[], changes: Partial<OutboxRow> | Partial<Row>): void {
    if (keys.length === 0) return;
    const assignments = Object.keys(changes).map((column) => `${column} = @${column}`);
    sql(
      `UPDATE ${this.table} SET ${assignments.join(', ')}, updated_at = @now
       WHERE ${this.keyColumn} IN (SELECT value FROM json_each(@keys))`,
    ).run({ ...changes, now: now(), keys: JSON.stringify(keys) });
  }
}
