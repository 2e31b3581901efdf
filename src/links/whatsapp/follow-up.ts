/** What can be done with a message that has a row already: send on it, retry it, wait for its acknowledgement. */
import { bindToDatabase, type DatabaseStep, withDatabaseRequest } from '../../db/maintenance/admission.ts';
import type { WhatsappMessageRow } from '../../db/rows/outboxes.ts';
import { isOfflineMode } from '../../platform/offline-mode.ts';
import { isOneOf } from '../../rules/fields.ts';
import { ACKNOWLEDGED_STATUSES, claimFailedMessage, failPendingMessage, findMessage } from './messages.ts';
import { sendMessage } from './send.ts';
import { failure, sendFailed, type WhatsAppSendResult } from './send-request.ts';
import { after } from './timing.ts';
import { ignore, trackWhatsAppWork } from './work.ts';

const ACK_POLL_MS = 100;

interface Sender {
  readonly userId?: string | null;
  readonly signal?: AbortSignal;
  /** Told of a send that threw. */
  onFault?(error: unknown): void;
}

export async function retryMessage(messageId: number, sender: Sender): Promise<WhatsAppSendResult> {
  const refused = (reason: string, error: string) => ({ ...failure(reason, error), messageId });
  if (isOfflineMode()) return refused('offline_mode', 'Offline mode is on.');
  const row = findMessage(messageId, 'outbound');
  if (!row) return failure('not_found', 'Message not found.');
  if (row.kind === 'auto_followup')
    return refused('not_retryable', 'Automated campaign messages are not retried manually.');
  if (!claimFailedMessage(messageId)) return refused('not_failed', 'Only a failed message can be retried.');
  return trackWhatsAppWork(sendClaimedRow(row, sender));
}

/** Never fails. Whatever keeps the message from going out is written into its row. */
export async function sendClaimedRow(row: WhatsappMessageRow, sender: Sender = {}): Promise<WhatsAppSendResult> {
  const inSameDatabase = bindToDatabase();
  const result = await sendMessage({
    phoneE164: row.phone_e164,
    body: row.body,
    billId: row.bill_id,
    customerId: row.customer_id,
    kind: row.kind,
    userId: sender.userId ?? row.created_by_user_id,
    signal: sender.signal,
    preclaimedMessageId: row.id,
  }).catch((error: unknown) => {
    sender.onFault?.(error);
    return sendFailed(error);
  });
  if (!result.ok) await releaseClaimedRow(row.id, result.error, inSameDatabase);
  return { ...result, messageId: row.id };
}

/** Never fails: a row that stays pending is failed by the next acknowledgement sweep. */
export function releaseClaimedRow(messageId: number, reason: string, inSameDatabase: DatabaseStep): Promise<void> {
  return inSameDatabase(() => failPendingMessage(messageId, reason)).catch(ignore);
}

/** "submitted" when the server has not confirmed the message within the time. */
export async function waitForMessageAck(messageId: number, timeoutMs = 1500, signal?: AbortSignal) {
  for (let leftMs = timeoutMs; ; leftMs -= ACK_POLL_MS) {
    const status = await withDatabaseRequest(() => findMessage(messageId, 'outbound')?.status);
    if (isOneOf(ACKNOWLEDGED_STATUSES, status)) return 'sent';
    if (!status || status === 'failed' || signal?.aborted || leftMs <= 0) return 'submitted';
    await new Promise<void>((resolve) => after(Math.min(ACK_POLL_MS, leftMs), resolve));
  }
}
