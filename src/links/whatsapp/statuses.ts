/** What WhatsApp says about our own messages: acknowledgements, rejections and receipts. */
import { withDatabaseRequest } from '../../db/maintenance/admission.ts';
import type { StatusUpdate } from './client.ts';
import { coolDownIfThrottled, forgetBody } from './limits.ts';
import { advanceStatus, failUnconfirmedMessage, findMessageByExternalId, updateMessageRow } from './messages.ts';
import { service, setBounded } from './state.ts';

const REJECTED_STATUS = 0;
const UNMATCHED_MESSAGES_MAX = 256;

const RECEIPT_STATUSES = new Map<unknown, 'sent' | 'delivered' | 'read'>([
  [2, 'sent'],
  [3, 'delivered'],
  [4, 'read'],
]);

/** A message counts as sent only once the server says so, never because the socket took it. */
export function receiveStatusUpdates(updates: StatusUpdate[]): Promise<void> {
  for (const update of updates) coolDownIfThrottled(Number(rejectionCode(update)));
  return withDatabaseRequest(() => updates.forEach(applyUpdate));
}

/**
 * The server may answer before the socket has told us the message's id, and those answers are applied here. Gives the
 * error text when the message has been rejected already.
 */
export function storeExternalId(messageId: number, externalId: string): string | undefined {
  const early = service.unmatchedStatuses.get(externalId) ?? [];
  service.unmatchedStatuses.delete(externalId);
  updateMessageRow(messageId, { external_message_id: externalId });
  early.forEach(applyUpdate);
  const code = early.map(rejectionCode).find(Boolean);
  return code && rejectionText(code);
}

function applyUpdate(update: StatusUpdate): void {
  const { id } = update.key;
  const status = RECEIPT_STATUSES.get(update.update.status);
  const code = rejectionCode(update);
  if (!id || !(status || code)) return;

  const row = findMessageByExternalId(id);
  if (!row) {
    const earlier = service.unmatchedStatuses.get(id) ?? [];
    setBounded(service.unmatchedStatuses, id, [...earlier, update], UNMATCHED_MESSAGES_MAX);
  } else if (status) {
    advanceStatus(row, status);
  } else if (code && failUnconfirmedMessage(row.id, rejectionText(code))) {
    forgetBody(row.phone_e164, row.body);
  }
}

function rejectionText(code: string): string {
  return `WhatsApp rejected this message (${code}).`;
}

function rejectionCode({ update }: StatusUpdate): string | undefined {
  return update.status === REJECTED_STATUS ? update.messageStubParameters?.[0] : undefined;
}
