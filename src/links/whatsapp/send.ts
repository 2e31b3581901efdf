/** Every message is sent through here. Sends to one number run in order; a send that a rule refuses leaves no row. */

import { bindToDatabase, type DatabaseStep } from '../../db/maintenance/admission.ts';
import { ago } from '../../db/timestamps.ts';
import { MINUTE_MS } from '../../rules/durations.ts';
import { linkRefusal } from '../../rules/whatsapp/link-rule.ts';
import { maskPhone } from '../../rules/whatsapp/log-text.ts';
import { MAX_BODY_CHARS } from '../../rules/whatsapp/message-text.ts';
import { findBill } from '../../shop/billing/records.ts';
import { findOrder } from '../../shop/orders/records.ts';
import { isRecipientBlocked, resolveJid } from './addresses.ts';
import { isBlocked } from './blocklist.ts';
import { handOff, type QueuedMessage } from './hand-off.ts';
import { automationRefusal, isCoolingDown, isOverHourlyLimit, isRepeatedBody, remainingGapMs } from './limits.ts';
import { logFailure, logWhatsApp } from './log.ts';
import { hasInboundMessage, hasNthVisitMessageForOrder, isReportMessageKind, recordMessageRow } from './messages.ts';
import {
  failure,
  refusal,
  type SendFailure,
  SHUTTING_DOWN,
  sendFailed,
  type WhatsAppSendRequest,
  type WhatsAppSendResult,
} from './send-request.ts';
import { connectedSocket, service } from './state.ts';
import {
  abortableDelay,
  isCancelled,
  settledOrAborted,
  throwIfCancelled,
  trackWhatsAppWork,
  workSignal,
} from './work.ts';

/**
 * How recently the customer must have written for an answer to count as part of a conversation.
 */
const CONVERSATION_REPLY_WINDOW_MS = 5 * MINUTE_MS;

/** For each number, the end of the last send that is running or waiting. */
const sendLocks = new Map<string, Promise<unknown>>();

/** Every refusal and every failure of the socket is a result. Only an unexpected fault is thrown. */
export function sendMessage(request: WhatsAppSendRequest): Promise<WhatsAppSendResult> {
  const { phoneE164 } = request;
  // Nothing is awaited between this read and the `set` below, so two calls in a row cannot both
  // see the same predecessor.
  const earlier = sendLocks.get(phoneE164) ?? Promise.resolve();
  const send = trackWhatsAppWork(sendMessageWithLock(request, earlier));
  // A send that gives up its wait must not let the next one overtake those before it.
  const tail = Promise.allSettled([earlier, send]).then(() => {
    // Only the newest tail may clear the entry. If A ends while B waits, the map already holds B's
    // tail, and deleting that would let a third send start beside B.
    if (sendLocks.get(phoneE164) === tail) sendLocks.delete(phoneE164);
  });
  sendLocks.set(phoneE164, tail);
  return send;
}

/**
 * Waits for its turn, runs the send and logs the outcome. The duration counts from the request, so
 * it includes the time in the queue.
 */
async function sendMessageWithLock(request: WhatsAppSendRequest, turn: Promise<unknown>): Promise<WhatsAppSendResult> {
  const phone = maskPhone(request.phoneE164);
  const startedAt = Date.now();
  // Taken before the wait, so the send stays tied to the service's signal of this moment even if
  // `service.cancellation` is replaced meanwhile.
  const signal = workSignal(request.signal);
  const inSameDatabase = bindToDatabase();
  logWhatsApp('info', 'send_requested', { phone });

  // This never throws, so an earlier send that failed does not fail this one. After an abort, the
  // first check in `sendMessageInternal` stops the send.
  await settledOrAborted(turn, signal);
  const result = await sendMessageInternal(request, signal, inSameDatabase).catch((error: unknown) => {
    // A cancelled send becomes an ordinary failed result, which is logged below like the others. A
    // fault is logged here instead, since throwing skips that line.
    if (isCancelled(signal)) return SHUTTING_DOWN;
    logFailure('error', 'send_result', error, { phone, ok: false, reason: 'send_failed' });
    throw error;
  });
  const outcome = { ok: result.ok, reason: result.ok ? 'sent' : result.reason, durationMs: Date.now() - startedAt };
  logWhatsApp(result.ok ? 'info' : 'warn', 'send_result', { phone, ...outcome });
  return result;
}

/**
 * Checks that need no connection come first, then the address lookup, then the pacing, and last
 * the row. Cancellation is checked again after the waits, because the service may have stopped in
 * the meantime.
 */
async function sendMessageInternal(
  request: WhatsAppSendRequest,
  signal: AbortSignal,
  inSameDatabase: DatabaseStep,
): Promise<WhatsAppSendResult> {
  const { phoneE164 } = request;
  throwIfCancelled(signal);
  const unwanted = await inSameDatabase(() => requestRefusal(request));
  if (unwanted) return unwanted;

  const socket = connectedSocket();
  if (!socket) return refusal('not_connected');
  const address = await resolveJid(phoneE164, socket, signal);
  throwIfCancelled(signal);
  // A second block check, now that the address is known too. It comes before the test for a
  // missing address, so a blocked number is reported as blocked.
  if (await inSameDatabase(() => isRecipientBlocked(phoneE164, address))) return refusal('blocked');
  if (!address) return refusal('not_on_whatsapp');
  if (isCoolingDown()) return refusal('cooldown');

  const isConversation = await inSameDatabase(() => isConversationReply(request));
  // Inside the gap a conversation reply waits for the remaining time, while other messages are
  // refused at once.
  const gap = remainingGapMs(request, isConversation);
  if (gap > 0 && !isConversation) return refusal('rate_limited');
  if (gap > 0) await abortableDelay(gap, signal);
  throwIfCancelled(signal);

  // The last checks and the row share one step with no await between them, and they run after the
  // wait, so they judge the state at the time of queueing.
  const queued = await inSameDatabase(() => pacingRefusal(request, isConversation) ?? queueMessage(request));
  // `error` tells the two apart; `messageId` would not, as a failure may have one as well.
  if ('error' in queued) return queued;
  return handOff(request, { ...queued, inSameDatabase }, { socket, address, isConversation, signal });
}

function requestRefusal(request: WhatsAppSendRequest): SendFailure | undefined {
  const { phoneE164, body, kind } = request;
  if (!service.enabled) return refusal('feature_off');
  if (!phoneE164) return refusal('no_phone');
  if (!body.trim()) return contentBlocked('Message must be a non-empty string.');
  // Only report kinds have their length checked here. A longer body of another kind passes this
  // step.
  if (isReportMessageKind(kind) && body.length > MAX_BODY_CHARS) {
    return contentBlocked(`Message must be a non-empty string of at most ${MAX_BODY_CHARS} characters.`);
  }
  return isBlocked(phoneE164) ? refusal('blocked') : automationRefusal(request);
}

/**
 * The caller's flag is not enough: there must also be an inbound message from this number within
 * the window.
 */
function isConversationReply({ replyToInbound, phoneE164 }: WhatsAppSendRequest): boolean {
  return replyToInbound === true && hasInboundMessage(phoneE164, ago(CONVERSATION_REPLY_WINDOW_MS));
}

/**
 * A conversation reply may repeat a recent text, but the hourly limit and the link rule are still
 * applied to it.
 */
function pacingRefusal(request: WhatsAppSendRequest, isConversation: boolean): SendFailure | undefined {
  if (isOverHourlyLimit(request, isConversation)) return refusal('rate_limited');
  const badLink = linkRefusal(request.body);
  if (badLink) return contentBlocked(badLink);
  if (isConversation || !isRepeatedBody(request)) return undefined;
  return contentBlocked('Identical message sent to this number recently.');
}

/** Decides the message's bill, customer and kind, and stores its row. */
function queueMessage(request: WhatsAppSendRequest): QueuedMessage | SendFailure {
  const bill = findBill(request.billId);
  if (bill && bill.payment_status !== 'paid') return failure('send_failed', 'Bill is not paid.');
  const orderCustomerId = bill && findOrder(bill.order_id)?.customer_id;
  // The request's customer wins, then the bill's, then that of the bill's order.
  const customerId = request.customerId ?? bill?.customer_id ?? orderCustomerId;
  const keepsKind = request.kind === 'auto_followup' || isReportMessageKind(request.kind);
  // If bill and order name the same customer, the message is filed as a receipt whatever kind was
  // asked for, except for follow-ups and reports. If the order has another customer or none, the
  // kind stays.
  const kind = !keepsKind && bill?.customer_id && bill.customer_id === orderCustomerId ? 'bill_receipt' : request.kind;

  const isMilestone = request.userId === 'rule:nth_visit';
  // Stops a second milestone message for the same order. Without a bill or a customer there is
  // nothing to look up, and the message goes on.
  if (isMilestone && bill && customerId && hasNthVisitMessageForOrder(bill.id, bill.order_id, customerId)) {
    return contentBlocked('Visit milestone message already sent for this order.');
  }
  // The existing row is reused, so none is inserted; the kind decided above is handed on with its
  // id.
  if (request.preclaimedMessageId) return { messageId: request.preclaimedMessageId, kind };
  try {
    const messageId = recordMessageRow({
      phone_e164: request.phoneE164,
      direction: 'outbound',
      kind,
      status: 'queued',
      body: request.body,
      bill_id: bill?.id,
      customer_id: customerId,
      created_by_user_id: request.userId,
    });
    return { messageId, kind };
  } catch (error) {
    // A row that cannot be stored ends the send as a failed result, before anything reaches the
    // socket.
    return sendFailed(error, 'Failed to record message.');
  }
}

function contentBlocked(error: string): SendFailure {
  return failure('content_blocked', error);
}
