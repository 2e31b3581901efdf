/** The customers whose cards need a push. Triggers fill the queue too; all its times are ISO 8601. */

import type { WalletCardSyncQueueRow } from '../../db/rows/customers.ts';
import { one, sql } from '../../db/sql.ts';
import { backoffMs } from '../../rules/backoff.ts';
import { DAY_MS, MINUTE_MS } from '../../rules/durations.ts';

const BACKOFF = { firstMs: 30_000, maxMs: 30 * MINUTE_MS };
const INVALID_PHONE_RETRY_MS = 7 * DAY_MS;

/** A row that was queued again since it was read has a higher `rev`, and stays due whatever became of the push. */
const AS_IT_WAS_READ = 'customer_id = @customer_id AND rev = @rev';

export function isoTime(fromNowMs = 0): string {
  return new Date(Date.now() + fromNowMs).toISOString();
}

function enqueue(customers: string) {
  return sql(
    `INSERT INTO wallet_card_sync_queue (customer_id, queued_at, next_attempt_at) SELECT id, @at, @at FROM ${customers}
     ON CONFLICT (customer_id) DO UPDATE SET queued_at = @at, next_attempt_at = @at, attempts = 0, rev = rev + 1`,
  );
}

export function queueCustomer(id: string, at = isoTime()): void {
  enqueue('customers WHERE id = @id').run({ id, at });
}

/** Everyone with a phone, deleted or not. */
export function queueAllWalletCardCustomers(): void {
  enqueue("customers WHERE id IS NOT NULL AND TRIM(phone) != ''").run({ at: isoTime() });
}

export function walletCardQueueSize() {
  return one(
    sql<{ queued: number; invalidPhone: number }>(
      `SELECT COUNT(*) FILTER (WHERE last_error IS NOT 'phone_invalid') AS queued,
         COUNT(*) FILTER (WHERE last_error = 'phone_invalid') AS invalidPhone
       FROM wallet_card_sync_queue`,
    ).get(),
  );
}

export function listDueRows(limit: number): WalletCardSyncQueueRow[] {
  return sql<WalletCardSyncQueueRow>(
    'SELECT * FROM wallet_card_sync_queue WHERE next_attempt_at <= ? ORDER BY queued_at, rowid LIMIT ?',
  ).all(isoTime(), limit);
}

export function dequeue(row: WalletCardSyncQueueRow): void {
  sql(`DELETE FROM wallet_card_sync_queue WHERE ${AS_IT_WAS_READ}`).run(row);
}

export function setAsideInvalidPhone(row: WalletCardSyncQueueRow): void {
  postpone({ ...row, next_attempt_at: isoTime(INVALID_PHONE_RETRY_MS), last_error: 'phone_invalid' });
}

export function backOff(row: WalletCardSyncQueueRow, code: string): void {
  const attempts = row.attempts + 1;
  postpone({ ...row, attempts, next_attempt_at: isoTime(backoffMs(BACKOFF, attempts)), last_error: code });
}

function postpone(row: WalletCardSyncQueueRow): void {
  sql(
    `UPDATE wallet_card_sync_queue SET attempts = @attempts, next_attempt_at = @next_attempt_at, last_error = @last_error
     WHERE ${AS_IT_WAS_READ}`,
  ).run(row);
}
