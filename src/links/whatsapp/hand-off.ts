/** The last step of a send, after its row is stored: show typing as a person would, then hand it to the socket. */
import type { DatabaseStep } from '../../db/maintenance/admission.ts';
import type { WhatsappMessageRow } from '../../db/rows/outboxes.ts';
import { now } from '../../db/timestamps.ts';
import { isRecipientBlocked } from './addresses.ts';
import { refusalCodeOf, type Socket } from './client.ts';
import { coolDownIfThrottled, isCoolingDown, recordHandOff, rememberBody, typingTimeMs } from './limits.ts';
import { updateMessageRow } from './messages.ts';
import {
  failure,
  refusal,
  type SendFailure,
  SHUTTING_DOWN,
  sendFailed,
  type WhatsAppSendRequest,
  type WhatsAppSendResult,
} from './send-request.ts';
import { service, setBounded } from './state.ts';
import { storeExternalId } from './statuses.ts';
import { abortable, abortableDelay, ignore, isCancelled, throwIfCancelled } from './work.ts';

const SENT_MESSAGE_CACHE_MAX = 256;

export interface QueuedMessage {
  readonly messageId: number;
  readonly kind: string;
}

interface Row extends QueuedMessage {
  readonly inSameDatabase: DatabaseStep;
}

interface Chat {
  readonly socket: Socket;
  readonly address: string;
  readonly isConversation: boolean;
  readonly signal: AbortSignal;
}

export async function handOff(request: WhatsAppSendRequest, row: Row, chat: Chat): Promise<WhatsAppSendResult> {
  const { phoneE164, body, image } = request;
  const { socket, address, isConversation, signal } = chat;
  const { messageId, inSameDatabase } = row;
  const at = Date.now();
  try {
    await showTyping(body, row, chat);
    // A stop word that arrived during a backup is stored when the backup ends. Wait for that before the last check.
    await inSameDatabase(ignore);
    if (await inSameDatabase(() => isRecipientBlocked(phoneE164, address))) return await fail(row, refusal('blocked'));
    if (isCoolingDown()) return await fail(row, refusal('cooldown'));

    const sent = await abortable(() => socket.send(address, image ? { image, caption: body } : { text: body }), signal);
    throwIfCancelled(signal);
    const externalId = sent?.key.id;
    if (externalId && sent?.message)
      setBounded(service.sentMessageCache, externalId, sent.message, SENT_MESSAGE_CACHE_MAX);
    recordHandOff(phoneE164);
    if (!isConversation) rememberBody(phoneE164, { body, at });
    return await inSameDatabase(() => handedOver(messageId, externalId));
  } catch (error) {
    if (isCancelled(signal)) return fail(row, SHUTTING_DOWN);
    coolDownIfThrottled(refusalCodeOf(error));
    return fail(row, sendFailed(error));
  }
}

async function showTyping(body: string, row: Row, chat: Chat): Promise<void> {
  const { socket, address, isConversation, signal } = chat;
  const courtesy = async (call: () => Promise<void>) => {
    await abortable(call, signal).catch(ignore);
    throwIfCancelled(signal);
  };
  if (row.kind === 'manual_reply') await update(row, { status: 'seen', seen_at: now() }).catch(ignore);
  await courtesy(() => socket.subscribeToPresence(address));
  await courtesy(() => socket.sendPresence('composing', address));
  await update(row, { status: 'typing', typing_at: now() });
  await abortableDelay(typingTimeMs(body, isConversation), signal);
  await courtesy(() => socket.sendPresence('paused', address));
}

/** A success, unless the server has rejected the message already. */
function handedOver(messageId: number, externalId: string | null | undefined): WhatsAppSendResult {
  const rejection = externalId && storeExternalId(messageId, externalId);
  return rejection ? { ...failure('send_failed', rejection), messageId } : { ok: true, messageId };
}

async function fail(row: Row, { error, reason }: SendFailure): Promise<SendFailure> {
  if (!service.terminalCleanup) await update(row, { status: 'failed', error, failed_at: now() });
  return { ok: false, messageId: row.messageId, error, reason };
}

function update({ messageId, inSameDatabase }: Row, changes: Partial<WhatsappMessageRow>): Promise<void> {
  return inSameDatabase(() => updateMessageRow(messageId, changes));
}
