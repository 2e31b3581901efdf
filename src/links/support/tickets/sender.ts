import type { SupportTicketOutboxRow } from '../../../db/rows/outboxes.ts';
import { log } from '../../../platform/log.ts';
import { isOfflineMode, wasInterrupted } from '../../../platform/offline-mode.ts';
import { BackgroundSender } from '../../background-sender.ts';
import { redactedErrorText } from '../../telegram/errors.ts';
import { retryAfterFailure } from '../../telegram/retries.ts';
import { resolveTicketChannel, type TicketChannel } from './delivery.ts';
import {
  listDueTickets,
  markTicketDelivered,
  markTicketFailed,
  reclaimInterruptedTickets,
  setTicketStatus,
  storeSupportTicket,
} from './outbox.ts';
import type { SupportTicket } from './payload.ts';

/** Never gives a ticket up. Without a channel, tickets wait and no attempt is counted. */
export const supportTicketSender = new BackgroundSender({
  tickMs: 60_000,
  firstRunMs: 0,
  flush,
  onRunFailed: (error) => log.error('[SupportTelegram] Run failed:', redactedErrorText(error)),
});

export function queueSupportTicket(ticket: SupportTicket) {
  storeSupportTicket(ticket);
  supportTicketSender.kick();
  return { queued: true, client_ticket_id: ticket.client_ticket_id };
}

async function flush(stopping: AbortSignal): Promise<void> {
  const channel = isOfflineMode() ? null : resolveTicketChannel();
  if (!channel) return;
  reclaimInterruptedTickets();
  for (const row of listDueTickets()) {
    if (stopping.aborted || isOfflineMode() || (await deliver(row, channel, stopping)) === 'end') return;
  }
}

async function deliver(
  row: SupportTicketOutboxRow,
  send: TicketChannel,
  stopping: AbortSignal,
): Promise<'go on' | 'end'> {
  const id = row.client_ticket_id;
  setTicketStatus(id, 'sending');
  try {
    markTicketDelivered(id, await send(JSON.parse(row.payload), stopping));
    return 'go on';
  } catch (failure) {
    if (wasInterrupted(failure, stopping)) {
      setTicketStatus(id, 'pending');
      return 'end';
    }
    const attempts = row.attempt_count + 1;
    const { dueAt, throttled } = retryAfterFailure(failure, attempts);
    // Redacted, because a ticket's status is answered before sign-in.
    const error = redactedErrorText(failure);
    markTicketFailed(id, { attempts, dueAt, error });
    log.warn(`[SupportTelegram] Ticket delivery failed (attempt ${attempts}): ${error}`);
    return throttled ? 'end' : 'go on';
  }
}
