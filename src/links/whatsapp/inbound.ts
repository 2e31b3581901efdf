/** What comes in: customers' messages, among them stop words and sign-ups. */
import { withTxn } from '../../db/connection.ts';
import { withDatabaseRequest } from '../../db/maintenance/admission.ts';
import { maskPhone } from '../../rules/whatsapp/log-text.ts';
import { isAutoOptOutText } from '../../rules/whatsapp/opt-out.ts';
import { type BotReply, handleSignupMessage } from '../../shop/customers/signup/dialogue.ts';
import { walletCardIssuer } from '../wallet-card/card-issue.ts';
import { chatOfMessage, GROUP_SUFFIX, PERSONAL_CHAT_SUFFIX, phoneOfAddress, translateJid } from './addresses.ts';
import { addToBlocklist, isBlocked } from './blocklist.ts';
import type { IncomingMessage, Socket } from './client.ts';
import { logFailure, logWhatsApp } from './log.ts';
import { recordMessageRow } from './messages.ts';
import { sendMessage } from './send.ts';
import { getAutomationConfig, isGroupFilterOn } from './settings.ts';
import { isMessagingOn, service } from './state.ts';
import { inBackground } from './work.ts';

const MAX_KEYWORD_LENGTH = 40;

/** Also stores the batch of a socket that has closed: the library has confirmed it, so it will not come again. */
export async function receiveMessages(messages: IncomingMessage[], socket: Socket): Promise<void> {
  for (const { key, message } of messages) {
    const chat = chatOfMessage(key);
    const text =
      message?.conversation ||
      message?.extendedTextMessage?.text ||
      message?.imageMessage?.caption ||
      message?.videoMessage?.caption;
    if (key.fromMe || !text || !chat) continue;

    const address = await translateJid(chat, key.remoteJidAlt, socket);
    // Not waited for, so that the whole batch is first in line when a backup ends.
    inBackground(
      'inbound_message_failed',
      withDatabaseRequest(() => persistIncoming(address, text, key.id ?? null)),
    );
  }
}

function persistIncoming(address: string, text: string, externalId: string | null): void {
  const isGroup = address.endsWith(GROUP_SUFFIX);
  if (isGroup && isGroupFilterOn()) return;
  const phone = phoneOfAddress(address);
  const optedOut = withTxn(() => {
    recordMessageRow({
      phone_e164: phone,
      direction: 'inbound',
      kind: 'manual_reply',
      status: 'delivered',
      body: text,
      external_message_id: externalId,
    });
    return !isGroup && processInboundOptOut(phone, text);
  });
  // The dialogue must not move on to an answer when its question cannot be sent.
  const canReply = isMessagingOn() && service.socket !== null;
  if (!optedOut && canReply && address.endsWith(PERSONAL_CHAT_SUFFIX))
    inBackground('loyalty_signup_failed', runLoyaltySignup(phone, text));
}

function processInboundOptOut(phone: string, text: string): boolean {
  if (!isAutoOptOutText(text) || !getAutomationConfig().safety.autoOptOutEnabled) return false;
  const keyword = text.trim().toUpperCase().slice(0, MAX_KEYWORD_LENGTH);
  addToBlocklist(phone, `Auto opt-out: ${keyword}`, 'system:auto_opt_out');
  return true;
}

/** Must be called where the database may be used: the dialogue writes before it first waits. */
async function runLoyaltySignup(phoneE164: string, text: string): Promise<void> {
  if (isBlocked(phoneE164)) return;
  const phone = maskPhone(phoneE164);
  const report = (event: string) => (error: unknown) => logFailure('error', event, error, { phone });
  const send = ({ text: body, image, customerId }: BotReply) =>
    sendMessage({ phoneE164, body, image, customerId, kind: 'manual_reply', userId: null, replyToInbound: true });

  const replies = await handleSignupMessage(phoneE164, text, walletCardIssuer).catch(report('loyalty_signup_failed'));
  for (const reply of replies ?? []) {
    const result = await send(reply);
    if (!result.ok) {
      logWhatsApp('warn', 'loyalty_signup_reply_failed', { phone, reason: result.reason });
      continue;
    }
    const further = await reply.followUp?.().catch(report('loyalty_signup_followup_failed'));
    if (further) await send({ text: further, customerId: reply.customerId });
  }
}
