/**
 * Sends a report's text on WhatsApp and answers with what came of it. That takes a while, so maintenance need not wait for
 * the request.
 */
import { withDatabaseRequest } from '../../../db/maintenance/admission.ts';
import type { WhatsappMessageRow } from '../../../db/rows/outboxes.ts';
import { waitForMessageAck } from '../../../links/whatsapp/follow-up.ts';
import { findMessage } from '../../../links/whatsapp/messages.ts';
import { sendMessage } from '../../../links/whatsapp/send.ts';
import { refuse } from '../../../rules/refusal.ts';
import { type ApiRequest, userIdOf } from '../../http/request.ts';
import { getHttpRequestSignal } from '../../http/request-tracking.ts';

const ACK_TIMEOUT_MS = 1500;

interface ReportMessage {
  readonly phoneE164: string;
  readonly body: string;
  readonly kind: Extract<WhatsappMessageRow['kind'], 'z_report' | 'daily_sales_report'>;
}

/** Null when WhatsApp is not connected. Any other refusal of the send path is thrown. */
export async function sendReport(req: ApiRequest, message: ReportMessage): Promise<{ messageId: number } | null> {
  const sender = { userId: userIdOf(req), signal: getHttpRequestSignal(req) };
  const result = await sendMessage({ ...message, ...sender });
  if (result.ok) return result;
  const { error, reason } = result;
  if (reason === 'not_connected') return null;
  return refuse(reason === 'cooldown' || reason === 'rate_limited' ? 429 : 400, error, { reason });
}

/** Without a connection the text goes back, so that the sender can pass it on from their own phone. */
export async function deliverReport(req: ApiRequest, message: ReportMessage) {
  const { body } = message;
  const sent = await sendReport(req, message);
  if (!sent) return { fallback: true, reason: 'not_connected', body };
  const { messageId } = sent;
  const deliveryStatus = await waitForMessageAck(messageId, ACK_TIMEOUT_MS, getHttpRequestSignal(req));
  // The server's answer may have been a rejection.
  const row = await withDatabaseRequest(() => findMessage(messageId, 'outbound'));
  if (row?.status === 'failed' && row.error) refuse(400, row.error, { reason: 'send_failed' });
  return { success: true, deliveryStatus, messageId, body };
}
