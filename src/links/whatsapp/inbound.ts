/** What comes in: customers' messages, among them stop words and sign-ups, and the receipts for our own. */
import { withTxn } from '../../db/connection.ts';
import { maskPhone } from '../../rules/whatsapp/log-text.ts';
import { isAutoOptOutText } from '../../rules/whatsapp/opt-out.ts';
import { type BotReply, handleSignupMessage } from '../../shop/customers/signup/dialogue.ts';
import { walletCardIssuer } from '../wallet-card/card-issue.ts';
import { GROUP_SUFFIX, PERSONAL_CHAT_SUFFIX, phoneOfAddress, STATUS_BROADCAST, translateJid } from './addresses.ts';
import { addToBlocklist, isBlocked } from './blocklist.ts';
import type { IncomingMessage, Socket, StatusUpdate } from './client.ts';
import { logFailure, logWhatsApp } from './log.ts';
import { advanceStatus, findMessageByExternalId, recordMessageRow } from './messages.ts';
import { sendMessage } from './send.ts';
import { getAutomationConfig, isGroupFilterOn } from './settings.ts';
import { isActiveSocket } from './state.ts';
import { inBackground, inDatabase, workSignal } from './work.ts';

const MAX_KEYWORD_LENGTH = 40;

const RECEIPT_STATUSES = new Map<unknown, 'sent' | 'delivered' | 'read'>([
  [2, 'sent'],
  [3, 'delivered'],
  [4, 'read'],
]);

export async function receiveMessages(messages: IncomingMessage[], socket: Socket): Promise<void> {
  for (const { key, message } of messages) {
    if (!isActiveSocket(socket)) return;
    const text =
      message?.conversation ||
      message?.extendedTextMessage?.text ||
      message?.imageMessage?.caption ||
      message?.videoMessage?.caption;
    if (key.fromMe || !text || !key.remoteJid || key.remoteJid === STATUS_BROADCAST) continue;

    const address = await translateJid(key.remoteJid, key.remoteJidAlt, socket, workSignal());
    if (!isActiveSocket(socket)) return;
    // Not waited for: messages that queue up behind a backup are stored even if the connection drops meanwhile.
    inBackground(
      'inbound_message_failed',
      inDatabase(() => persistIncoming(address, text, key.id ?? null)),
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
  if (!optedOut && address.endsWith(PERSONAL_CHAT_SUFFIX))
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

/** A message counts as sent only once the server says so, never because the socket took it. */
export function receiveStatusUpdates(updates: StatusUpdate[]): void {
  for (const { key, update } of updates) {
    const status = RECEIPT_STATUSES.get(update.status);
    if (!status || !key.id) continue;
    const row = findMessageByExternalId(key.id);
    if (row) advanceStatus(row, status);
  }
}
