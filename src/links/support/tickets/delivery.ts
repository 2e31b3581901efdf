import { join } from 'node:path';
import { getConfigDir } from '../../../db/paths.ts';
import { log } from '../../../platform/log.ts';
import { errorMessage } from '../../../rules/errors.ts';
import { toText } from '../../../rules/fields.ts';
import { callTelegram, isBotToken, sendChatMessage, type TelegramChat } from '../../telegram/bot-api.ts';
import { redactedErrorText } from '../../telegram/errors.ts';
import { splitTelegramText } from '../../telegram/message-parts.ts';
import { type HostedChannel, resolveHostedRelay } from '../channels.ts';
import { postJson } from '../post-json.ts';
import { readJsonFile } from '../state-files.ts';
import { renderAttachmentText, renderSupportTicketText, type SupportTicketPayload, supportCodeFor } from './payload.ts';

const CONFIG_FILE = 'support-telegram.json';
const RELAY_TIMEOUT_MS = 30_000;
const CAPTION_LIMIT = 1000;

/** Throws unless the ticket's text has arrived. Gives what kept the attachment from following it, or null. */
export type TicketChannel = (ticket: SupportTicketPayload, stopping: AbortSignal) => Promise<string | null>;

export function resolveChannel(): TicketChannel | null {
  const relay = resolveHostedRelay();
  if (relay) return (ticket, stopping) => postToRelay(relay, ticket, stopping);
  const chat = readSupportTelegramConfig();
  return chat && ((ticket, stopping) => postToChat(chat, ticket, stopping));
}

function readSupportTelegramConfig(): TelegramChat | null {
  try {
    const config = readJsonFile(join(getConfigDir(), CONFIG_FILE));
    const token = toText(config.token).trim();
    const chatId = toText(config.chat_id).trim();
    return isBotToken(token) && /^-?\d{1,20}$/.test(chatId) ? { token, chatId } : null;
  } catch (error) {
    log.warn(`[SupportTelegram] ${CONFIG_FILE} ignored:`, errorMessage(error));
    return null;
  }
}

async function postToRelay({ url, headers }: HostedChannel, ticket: SupportTicketPayload, signal: AbortSignal) {
  const body = {
    code: supportCodeFor(ticket.client_ticket_id),
    subject: ticket.subject,
    text: renderSupportTicketText(ticket),
    attachment: renderAttachmentText(ticket),
  };
  const response = await postJson(url, body, { headers, timeoutMs: RELAY_TIMEOUT_MS, signal });
  response.body?.cancel().catch(() => {});
  if (!response.ok) throw new Error(`support relay answered ${response.status}`);
  return null;
}

async function postToChat(chat: TelegramChat, ticket: SupportTicketPayload, signal: AbortSignal) {
  for (const part of splitTelegramText(renderSupportTicketText(ticket))) await sendChatMessage(chat, part, signal);
  const attachment = renderAttachmentText(ticket);
  if (attachment === null) return null;

  const code = supportCodeFor(ticket.client_ticket_id);
  const form = new FormData();
  form.append('document', new Blob([attachment], { type: 'text/plain' }), `${code}.txt`);
  form.append('caption', `${code}: ${ticket.subject}`.slice(0, CAPTION_LIMIT));
  form.append('chat_id', chat.chatId);
  try {
    await callTelegram(chat.token, 'sendDocument', form, signal);
    return null;
  } catch (error) {
    return redactedErrorText(`attachment not sent: ${errorMessage(error)}`);
  }
}
