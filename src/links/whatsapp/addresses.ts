/** Chat addresses: from a phone number for a send, and from a local id (LID) for an incoming message. */
import { parsePhoneNumberFromString } from 'libphonenumber-js/max';
import { isBlocked } from './blocklist.ts';
import { type IncomingMessage, refusalCodeOf, type Socket } from './client.ts';
import { coolDownIfThrottled } from './limits.ts';
import { service } from './state.ts';
import { abortable } from './work.ts';

export const PERSONAL_CHAT_SUFFIX = '@s.whatsapp.net';
export const GROUP_SUFFIX = '@g.us';
const BROADCAST_SUFFIX = '@broadcast';
const STATUS_BROADCAST = 'status@broadcast';
const LID_SUFFIX = '@lid';

/** The part before the server and the device number. */
function userFromJid(address: string): string {
  return address.replace(/[@:].*/s, '');
}

export function phoneOfAddress(address: string): string {
  return `+${userFromJid(address)}`;
}

/** Null for a number that is not on WhatsApp. When the lookup fails, the address is built from the number itself. */
export async function resolveJid(phoneE164: string, socket: Socket, signal: AbortSignal): Promise<string | null> {
  const phone = parsePhoneNumberFromString(phoneE164);
  if (!phone?.isValid() && !phone?.isPossible()) return null;
  const address = phone.number.slice(1) + PERSONAL_CHAT_SUFFIX;
  try {
    const accounts = await abortable(() => socket.onWhatsApp(address), signal);
    if (!accounts) return address;
    return accounts[0]?.exists ? accounts[0].jid : null;
  } catch (error) {
    coolDownIfThrottled(refusalCodeOf(error));
    return address;
  }
}

/** A stop word blocks the number in the account's address, which in some countries is not the one that is dialled. */
export function isRecipientBlocked(phoneE164: string, address: string | null): boolean {
  return isBlocked(phoneE164) || (address !== null && isBlocked(phoneOfAddress(address)));
}

/** The person or group that a message is from. Null for anything else, such as a status update or a channel's post. */
export function chatOfMessage({ remoteJid, participant }: IncomingMessage['key']): string | null {
  const isToList = remoteJid?.endsWith(BROADCAST_SUFFIX) && remoteJid !== STATUS_BROADCAST;
  const chat = (isToList ? participant : remoteJid) ?? '';
  return [PERSONAL_CHAT_SUFFIX, LID_SUFFIX, GROUP_SUFFIX].some((suffix) => chat.endsWith(suffix)) ? chat : null;
}

/** The personal-chat address behind a LID, or the address as it is. Needs no connection: the library reads its files. */
export async function translateJid(address: string, alternative: string | undefined, socket: Socket): Promise<string> {
  if (!address.endsWith(LID_SUFFIX)) return address;
  const cached = service.lidToPhoneMap.get(userFromJid(address));
  if (cached) return cached;

  const carried = alternative?.endsWith(LID_SUFFIX) ? undefined : alternative;
  const phone = carried || (await lookUpLid(address, socket));
  return phone ? rememberLid(address, phone) : address;
}

async function lookUpLid(address: string, socket: Socket): Promise<string | null> {
  const found = await socket.phoneOfLid(address).catch(() => null);
  return found && userFromJid(found);
}

export function rememberLid(lid: string, phone: string): string {
  const address = phone.includes('@') ? phone : phone + PERSONAL_CHAT_SUFFIX;
  service.lidToPhoneMap.set(userFromJid(lid), address);
  return address;
}
