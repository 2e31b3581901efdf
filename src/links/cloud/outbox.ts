import { withTxn } from '../../db/connection.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { now, toDbTimestamp } from '../../db/timestamps.ts';
import { errorMessage } from '../../rules/errors.ts';
import { admittedUnlessHalted } from './background.ts';
import { markError, syncingConfig } from './settings.ts';
import { type CloudConfig, isHalted, isShuttingDown } from './state.ts';

const MAX_BACKOFF_EXPONENT = 8;

interface OutboxOptions<Row> {
  table: 'cloud_sync_outbox' | 'support_ticket_outbox';
  keyColumn: keyof Row & string;
  batchSize: number;
  /** Sends due rows, oldest first. When it throws, the rows that it has marked as sending count as failed. */
  push(rows: Row[], config: CloudConfig): Promise<void>;
}

/** A table of things to send. Delivery is at least once, and a row is never given up. */
export class Outbox<Row> {
  /** The push that is under way, if any. */
  running: Promise<void> | undefined;

  constructor(private readonly options: OutboxOptions<Row>) {}

  /** Pushes one batch. Whoever asks during a push gets that push. */
  flush(): Promise<void> {
    if (isHalted()) return this.running ?? Promise.resolve();
    this.running ??= admittedUnlessHalted(() => this.pushDueRows()).finally(() => {
      this.running = undefined;
    });
    return this.running;
  }

  markSending(keys: readonly string[]): void {
    this.update(keys, "status = 'sending'");
  }

  markDelivered(keys: readonly string[]): void {
    this.update(keys, "status = 'delivered', delivered_at = @now, last_error = NULL");
  }

  private async pushDueRows(): Promise<void> {
    const config = syncingConfig();
    if (!config) return;
    try {
      // Left by a push that was cut off, which does not count as an attempt.
      this.update(this.sendingKeys(), "status = 'failed', next_attempt_at = @now");
      const rows = this.dueRows();
      if (rows.length > 0) await this.options.push(rows, config);
    } catch (error) {
      if (isShuttingDown()) return;
      this.failSendingRows(errorMessage(error));
      markError(error);
    }
  }

  private dueRows(): Row[] {
    return sql<Row>(
      `SELECT * FROM ${this.options.table}
       WHERE status IN ('pending', 'failed') AND (next_attempt_at IS NULL OR next_attempt_at <= ?)
       ORDER BY created_at, rowid LIMIT ?`,
    ).all(now(), this.options.batchSize);
  }

  private sendingKeys(): string[] {
    const { table, keyColumn } = this.options;
    return sqlValue<string>(`SELECT ${keyColumn} FROM ${table} WHERE status = 'sending'`).all();
  }

  private failSendingRows(message: string): void {
    const { table, keyColumn } = this.options;
    const sending = sql<{ key: string; attempts: number }>(
      `SELECT ${keyColumn} AS key, attempt_count + 1 AS attempts FROM ${table} WHERE status = 'sending'`,
    );
    withTxn(() => {
      for (const { key, attempts } of sending.all()) {
        const due = toDbTimestamp(Date.now() + 2 ** Math.min(attempts, MAX_BACKOFF_EXPONENT) * 1000);
        const assignments =
          "status = 'failed', attempt_count = @attempts, last_error = @message, next_attempt_at = @due";
        this.update([key], assignments, { attempts, message, due });
      }
    });
  }

  private update(keys: readonly string[], assignments: string, values: object = {}): void {
    if (keys.length === 0) return;
    const { table, keyColumn } = this.options;
    sql(
      `UPDATE ${table} SET ${assignments}, updated_at = @now WHERE ${keyColumn} IN (SELECT value FROM json_each(@keys))`,
    ).run({ ...values, now: now(), keys: JSON.stringify(keys) });
  }
}
