import type { SupportTicketOutboxRow } from '../../../db/rows/outboxes.ts';
import { log } from '../../../platform/log.ts';
import { isOfflineMode, wasInterrupted } from '../../../platform/offline-mode.ts';
import { MINUTE_MS } from '../../../rules/durations.ts';
import { BackgroundSender } from '../../background-sender.ts';
import { Outage } from '../../outage.ts';
import { redactedErrorText } from '../../telegram/errors.ts';
import { retryAfterFailure } from '../../telegram/retries.ts';
import { resolveChannel, type TicketChannel } from './delivery.ts';
import { storeSupportTicket, ticketRows } from './outbox.ts';
import { type SupportTicket, supportCodeFor } from './payload.ts';

const BATCH_SIZE = 10;

const outage = new Outage();

/** Never gives a ticket up. Without a channel, tickets wait and no attempt is counted. */
export const supportTicketSender = new BackgroundSender({
  tickMs: MINUTE_MS,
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
  const channel = isOfflineMode() ? null : resolveChannel();
  if (!channel) return;
  ticketRows.reclaimInterrupted();
  for (const row of ticketRows.listDue(BATCH_SIZE)) {
    if (stopping.aborted || isOfflineMode() || (await deliver(row, channel, stopping)) === 'end') return;
  }
}

async function deliver(
  row: SupportTicketOutboxRow,
  send: TicketChannel,
  stopping: AbortSignal,
): Promise<'go on' | 'end'> {
  const id = row.client_ticket_id;
  ticketRows.markSending([id]);
  try {
    const attachmentFailure = await send(JSON.parse(row.payload), stopping);
    ticketRows.markDelivered([id], { support_code: supportCodeFor(id), last_error: attachmentFailure });
    if (outage.end()) log.info('[SupportTelegram] Tickets are delivered again');
    return 'go on';
  } catch (failure) {
    if (wasInterrupted(failure, stopping)) {
      ticketRows.update([id], { status: 'pending' });
      return 'end';
    }
    const attempts = row.attempt_count + 1;
    const { dueAt, throttled } = retryAfterFailure(failure, attempts);
    // Redacted, because a ticket's status is answered before sign-in.
    const error = redactedErrorText(failure);
    ticketRows.markFailed(id, { attempts, dueAt, error });
    log[outage.noteFailure(error)](`[SupportTelegram] Ticket delivery failed (attempt ${attempts}): ${error}`);
    return throttled ? 'end' : 'go on';
  }
}
