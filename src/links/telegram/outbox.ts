import { dueTimes, IS_DUE } from '../../db/outbox-table.ts';
import type { TelegramOutboxRow } from '../../db/rows/outboxes.ts';
import { one, sql, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { isDeliveryConfigured } from './settings.ts';

const BATCH_SIZE = 10;

interface Notice extends Pick<TelegramOutboxRow, 'kind' | 'payload'> {
  dedupeKey: string;
}

export interface OutboxSummary {
  pending_count: number;
  failed_count: number;
  last_sent_at: string | null;
  last_error: string | null;
}

/** The new row's id. Null when the key was used before, and while Telegram is off: such notices are never sent later. */
export function enqueueTelegramMessage(notice: Notice): number | null {
  if (!isDeliveryConfigured()) return null;
  const { changes, lastInsertRowid } = sql(
    `INSERT OR IGNORE INTO telegram_outbox (kind, dedupe_key, payload, status, attempts, next_attempt_at, created_at)
     VALUES (@kind, @dedupeKey, @payload, 'pending', 0, @now, @now)`,
  ).run({ ...notice, now: now() });
  return changes > 0 ? Number(lastInsertRowid) : null;
}

export function listDueMessages(): TelegramOutboxRow[] {
  return sql<TelegramOutboxRow>(
    `SELECT * FROM telegram_outbox WHERE status = 'pending' AND ${IS_DUE} ORDER BY id LIMIT ${BATCH_SIZE}`,
  ).all(dueTimes());
}

export function updateMessage(id: number, changes: Partial<TelegramOutboxRow>): void {
  updateRow('telegram_outbox', id, changes);
}

export function discardPendingMessage(id: number): void {
  sql("DELETE FROM telegram_outbox WHERE id = ? AND status = 'pending'").run(id);
}

export function discardPendingMessages(): void {
  sql("DELETE FROM telegram_outbox WHERE status = 'pending'").run();
}

/** Keeps `parts_sent`, so that the group sees no part twice. */
export function requeueFailedMessages(): number {
  return sql(
    "UPDATE telegram_outbox SET status = 'pending', attempts = 0, next_attempt_at = ? WHERE status = 'failed'",
  ).run(now()).changes;
}

export function summarizeOutbox(): OutboxSummary {
  return one(
    sql<OutboxSummary>(
      `SELECT COUNT(*) FILTER (WHERE status = 'pending') AS pending_count,
         COUNT(*) FILTER (WHERE status = 'failed') AS failed_count,
         MAX(sent_at) AS last_sent_at,
         (SELECT last_error FROM telegram_outbox WHERE status <> 'sent' AND last_error IS NOT NULL
          ORDER BY id DESC LIMIT 1) AS last_error
       FROM telegram_outbox`,
    ).get(),
  );
}
