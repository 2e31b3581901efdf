/** The cloud link's own sender of the support-ticket outbox. It runs only while cloud sync does. */
import type { SupportTicketOutboxRow } from '../../db/rows/outboxes.ts';
import { sql } from '../../db/sql.ts';
import { storeSupportTicket } from '../support/tickets/outbox.ts';
import type { SupportTicket } from '../support/tickets/payload.ts';
import { admitted, runBackground } from './background.ts';
import { assertAccepted, readAnswer, textOrUndefined, throwIfRequestAborted } from './network.ts';
import { Outbox } from './outbox.ts';
import { markConnected } from './settings.ts';
import { signedFetch } from './signed-request.ts';
import { isHalted } from './state.ts';

export const ticketOutbox: Outbox<SupportTicketOutboxRow> = new Outbox<SupportTicketOutboxRow>({
  table: 'support_ticket_outbox',
  keyColumn: 'client_ticket_id',
  batchSize: 10,
  push: pushTickets,
});

export async function queueSupportTicket(ticket: SupportTicket, signal?: AbortSignal) {
  const queue = () => {
    throwIfRequestAborted(signal);
    if (isHalted()) return false;
    storeSupportTicket(ticket);
    runBackground(ticketOutbox.flush(), 'support outbox flush');
    return true;
  };
  throwIfRequestAborted(signal);
  return { queued: !isHalted() && (await admitted(queue, signal)), client_ticket_id: ticket.client_ticket_id };
}

/** One request a ticket. The first failure ends the run, and the tickets behind it keep their state. */
async function pushTickets(rows: SupportTicketOutboxRow[]): Promise<void> {
  for (const { client_ticket_id: id, payload } of rows) {
    ticketOutbox.markSending([id]);
    const response = await signedFetch('/api/pos/support-ticket', { method: 'POST', body: payload });
    const answer = await readAnswer(response);
    if (isHalted()) return;
    assertAccepted(response, 'support ticket submission failed');
    const supportCode = textOrUndefined(answer.support_code) ?? null;
    sql('UPDATE support_ticket_outbox SET support_code = ? WHERE client_ticket_id = ?').run(supportCode, id);
    ticketOutbox.markDelivered([id]);
  }
  markConnected();
}
