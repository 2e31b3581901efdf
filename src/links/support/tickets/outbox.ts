import { OutboxTable } from '../../../db/outbox-table.ts';
import type { SupportTicketOutboxRow } from '../../../db/rows/outboxes.ts';
import { one, sql, sqlValue } from '../../../db/sql.ts';
import { now } from '../../../db/timestamps.ts';
import { refuse } from '../../../rules/refusal.ts';
import { isClientTicketId, type SupportTicket, ticketPayload } from './payload.ts';

export const ticketRows = new OutboxTable<SupportTicketOutboxRow>('support_ticket_outbox', 'client_ticket_id');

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
