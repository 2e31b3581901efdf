import type { SupportTicketOutboxRow } from '../../../db/rows/outboxes.ts';
import { one, sql, sqlValue } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { refuse } from '../../../rules/refusal.ts';
import { isClientTicketId, type SupportTicket, supportCodeFor, ticketPayload } from './payload.ts';

const BATCH_SIZE = 10;

type TicketStatus = Pick<SupportTicketOutboxRow, 'status' | 'support_code' | 'last_error'>;

/** The first ticket under an id stays, so a screen may safely repeat a submission. */
export function storeSupportTicket(ticket: SupportTicket): void {
  sql(
    `INSERT OR IGNORE INTO support_ticket_outbox (client_ticket_id, payload, status, created_at, updated_at)
     VALUES (@id, @payload, 'pending', @now, @now)`,
  ).run({ id: ticket.client_ticket_id, payload: JSON.stringify(ticketPayload(ticket)), now: now() });
}

export function getTicketStatus(id: string): TicketStatus {
  if (!isClientTicketId(id)) refuse(400, 'invalid client_ticket_id');
  const status = sql<TicketStatus>(
    'SELECT status, support_code, last_error FROM support_ticket_outbox WHERE client_ticket_id = ?',
  );
  return status.get(id) ?? refuse(404, 'not found');
}

export function countWaitingTickets(): number {
  return one(
    sqlValue<number>(
      "SELECT COUNT(*) FROM support_ticket_outbox WHERE status IN ('pending', 'sending', 'failed')",
    ).get(),
  );
}

/** Between runs, a ticket can only be "sending" because a process died while delivering it. */
export function reclaimInterruptedTickets(): void {
  sql("UPDATE support_ticket_outbox SET status = 'failed', updated_at = ? WHERE status = 'sending'").run(now());
}

export function listDueTickets(): SupportTicketOutboxRow[] {
  return sql<SupportTicketOutboxRow>(
    `SELECT * FROM support_ticket_outbox
     WHERE status IN ('pending', 'failed') AND (next_attempt_at IS NULL OR next_attempt_at <= ?)
     ORDER BY created_at, rowid LIMIT ${BATCH_SIZE}`,
  ).all(now());
}

export function setTicketStatus(id: string, status: 'pending' | 'sending'): void {
  sql('UPDATE support_ticket_outbox SET status = ?, updated_at = ? WHERE client_ticket_id = ?').run(status, now(), id);
}

export function markTicketFailed(id: string, failure: { attempts: number; dueAt: string; error: string }): void {
  sql(
    `UPDATE support_ticket_outbox
     SET status = 'failed', attempt_count = @attempts, next_attempt_at = @dueAt, last_error = @error, updated_at = @now
     WHERE client_ticket_id = @id`,
  ).run({ ...failure, id, now: now() });
}

export function markTicketDelivered(id: string, attachmentFailure: string | null): void {
  sql(
    `UPDATE support_ticket_outbox
     SET status = 'delivered', support_code = @code, delivered_at = @now, updated_at = @now, last_error = @attachmentFailure
     WHERE client_ticket_id = @id`,
  ).run({ id, code: supportCodeFor(id), attachmentFailure, now: now() });
}
