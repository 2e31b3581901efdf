import { withTxn } from '../../db/connection.ts';
import type { OutboxRow, OutboxTable } from '../../db/outbox-table.ts';
import { now, toDbTimestamp } from '../../db/timestamps.ts';
import { backoffMs, OUTBOX_BACKOFF } from '../../rules/backoff.ts';
import { errorMessage } from '../../rules/errors.ts';
import { admittedUnlessHalted } from './background.ts';
import { markError, syncingConfig } from './settings.ts';
import { type CloudConfig, isHalted, isShuttingDown } from './state.ts';

interface OutboxOptions<Row extends OutboxRow> {
  table: OutboxTable<Row>;
  batchSize: number;
  /** Sends due rows, oldest first. When it throws, the rows that it has marked as sending count as failed. */
  push(rows: Row[], config: CloudConfig): Promise<void>;
}

/** Pushes a table to the admin service, one batch at a time. A row is never given up. */
export class Outbox<Row extends OutboxRow> {
  /** The push that is under way, if any. */
  running: Promise<void> | undefined;

  constructor(private readonly options: OutboxOptions<Row>) {}

  /** A call during a push returns that push's promise. */
  flush(): Promise<void> {
    if (isHalted()) return this.running ?? Promise.resolve();
    this.running ??= admittedUnlessHalted(() => this.pushDueRows()).finally(() => {
      this.running = undefined;
    });
    return this.running;
  }

  private async pushDueRows(): Promise<void> {
    const { table, batchSize, push } = this.options;
    const config = syncingConfig();
    if (!config) return;
    try {
      table.reclaimInterrupted({ next_attempt_at: now() });
      const rows = table.listDue(batchSize);
      if (rows.length > 0) await push(rows, config);
    } catch (error) {
      if (isShuttingDown()) return;
      this.failSendingRows(errorMessage(error));
      markError(error);
    }
  }

  private failSendingRows(error: string): void {
    const { table } = this.options;
    withTxn(() => {
      for (const { key, attempt_count } of table.listSending()) {
        const attempts = attempt_count + 1;
        const dueAt = toDbTimestamp(Date.now() + backoffMs(OUTBOX_BACKOFF, attempts));
        table.markFailed(key, { attempts, dueAt, error });
      }
    });
  }
}
