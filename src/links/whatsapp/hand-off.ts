/** The last stretch of a send, which has a row: typing as a person would, then giving the message to the socket. */
import type { WhatsappMessageRow } from '../../db/rows/outboxes.ts';
import { now } from '../../db/timestamps.ts';
import { isBlocked } from './blocklist.ts';
import { type Socket, statusCodeOf } from './client.ts';
import { recordHandOff, startCooldown, typingTimeMs } from './limits.ts';
import { updateMessageRow } from './messages.ts';
import {
  refusal,
  type SendFailure,
  SHUTTING_DOWN,
  sendFailed,
  type WhatsAppSendRequest,
  type WhatsAppSendResult,
} from './send-request.ts';
import { service, setBounded } from './state.ts';
import { abortable, abortableDelay, ignore, inDatabase, isCancelled, throwIfCancelled } from './work.ts';

const RATE_LIMITED_STATUS_CODES: ReadonlySet<unknown> = new Set([429]);
const SENT_MESSAGE_CACHE_MAX = 256;

export interface QueuedMessage {
  readonly messageId: number;
  readonly kind: string;
}

interface Chat {
  readonly socket: Socket;
  readonly address: string;
  readonly isConversation: boolean;
  readonly signal: AbortSignal;
}

export async function handOff(
  request: WhatsAppSendRequest,
  row: QueuedMessage,
  chat: Chat,
): Promise<WhatsAppSendResult> {
  const { phoneE164, body, image } = request;
  const { socket, address, signal } = chat;
  const { messageId } = row;
  try {
    await showTyping(body, row, chat);
    // A stop word that came in during a backup is stored when that ends, and must be stored before this last look.
    await inDatabase(ignore);
    if (await inDatabase(() => isBlocked(phoneE164))) return await fail(messageId, refusal('blocked'));

    const sent = await abortable(() => socket.send(address, image ? { image, caption: body } : { text: body }), signal);
    throwIfCancelled(signal);
    const externalId = sent?.key.id ?? null;
    if (externalId && sent?.message)
      setBounded(service.sentMessageCache, externalId, sent.message, SENT_MESSAGE_CACHE_MAX);
    recordHandOff(phoneE164);
    await update(messageId, { external_message_id: externalId });
    return { ok: true, messageId };
  } catch (error) {
    if (isCancelled(signal)) return fail(messageId, SHUTTING_DOWN);
    if (RATE_LIMITED_STATUS_CODES.has(statusCodeOf(error))) startCooldown();
    return fail(messageId, sendFailed(error));
  }
}

async function showTyping(body: string, { messageId, kind }: QueuedMessage, chat: Chat): Promise<void> {
  const { socket, address, isConversation, signal } = chat;
  const courtesy = async (call: () => Promise<void>) => {
    await abortable(call, signal).catch(ignore);
    throwIfCancelled(signal);
  };
  if (kind === 'manual_reply') await update(messageId, { status: 'seen', seen_at: now() }).catch(ignore);
  await courtesy(() => socket.subscribeToPresence(address));
  await courtesy(() => socket.sendPresence('composing', address));
  await update(messageId, { status: 'typing', typing_at: now() });
  await abortableDelay(typingTimeMs(body, isConversation), signal);
  await courtesy(() => socket.sendPresence('paused', address));
}

async function fail(messageId: number, { error, reason }: SendFailure): Promise<SendFailure> {
  if (!service.terminalCleanup) await update(messageId, { status: 'failed', error, failed_at: now() });
  return { ok: false, messageId, error, reason };
}

function update(messageId: number, changes: Partial<WhatsappMessageRow>): Promise<void> {
  return inDatabase(() => updateMessageRow(messageId, changes));
}
