/** The cloud link's own sender of the support-ticket outbox. It runs only while cloud sync does. */

import type { SupportTicketOutboxRow } from '../../db/rows/outboxes.ts';
import { textOrUndefined } from '../../rules/fields.ts';
import { storeSupportTicket, ticketRows } from '../support/tickets/outbox.ts';
import type { SupportTicket } from '../support/tickets/payload.ts';
import { admitted, runBackground } from './background.ts';
import { assertAccepted, readAnswer, throwIfRequestAborted } from './network.ts';
import { Outbox } from './outbox.ts';
import { markConnected } from './settings.ts';
import { signedFetch } from './signed-request.ts';
import { isHalted } from './state.ts';

export const ticketOutbox = new Outbox({ table: ticketRows, batchSize: 10, push: pushTickets });

/** Exported for tests; the register does not call it. */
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
    ticketRows.markSending([id]);
    const response = await signedFetch('/api/pos/support-ticket', { method: 'POST', body: payload });
    const answer = await readAnswer(response);
    if (isHalted()) return;
    assertAccepted(response, 'support ticket submission failed');
    ticketRows.markDelivered([id], { support_code: textOrUndefined(answer.support_code) ?? null });
  }
  markConnected();
}
